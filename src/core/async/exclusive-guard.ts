import { refusal } from '@/core/api';
import type { Work } from './serial-queue';

/** Refuses a second operation while one runs, instead of queueing it. */
export class ExclusiveGuard {
  private readonly message: string;
  private readonly status?: number;
  private running = false;

  constructor(message: string, status?: number) {
    this.message = message;
    this.status = status;
  }

  get busy(): boolean {
    return this.running;
  }

  /** For operations that check more before they run. */
  requireFree(message = this.message): void {
    if (this.running) throw refusal('operation_in_progress', message, this.status);
  }

  /** `changed` hears when the guard becomes busy and free again. */
  async run<T>(work: Work<T>, changed: () => void = () => {}): Promise<T> {
    this.requireFree();
    this.running = true;
    try {
      changed();
      return await work();
    } finally {
      this.running = false;
      changed();
    }
  }
}
