import { RangeApiException } from '@/core/api';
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

  /** `changed` hears when the guard becomes busy and free again. */
  async run<T>(work: Work<T>, changed: () => void = () => {}): Promise<T> {
    if (this.running) {
      throw new RangeApiException({
        code: 'operation_in_progress',
        message: this.message,
        statusCode: this.status,
      });
    }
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
