import { type RangeApiException, refusal } from '@/core/api';
import { SerialQueue, type Work } from '@/core/async';
import { StateError } from '@/core/errors';
import type { GameAudience } from './collaborators';

export const commandInProgress = 'Дождитесь завершения текущей команды.';

/** One action at a time in the order of the calls. A location's games share one for their server requests. */
export class RangeGameOperationGate extends SerialQueue {}

/** Lets a game do one thing at a time. */
export class GameCommands {
  private readonly gate = new RangeGameOperationGate();
  private readonly audience: GameAudience;
  private accepted = 0;
  private running = false;

  constructor(audience: GameAudience) {
    this.audience = audience;
  }

  /** An operation holds the game now. */
  get busy(): boolean {
    return this.running;
  }

  /** Operations that were accepted and have not ended. */
  get pending(): number {
    return this.accepted;
  }

  get idle(): boolean {
    return !this.running && this.accepted === 0;
  }

  /** Refused while anything else runs or waits, unless `waits` is set: then it takes its turn. */
  async schedule<T>(operation: Work<T>, { waits = false } = {}): Promise<T> {
    this.requireAlive();
    if (!waits && !this.idle) throw operationInProgress();
    this.accepted += 1;
    this.audience.notify();
    try {
      return await this.gate.run(async () => {
        this.requireAlive();
        return operation();
      });
    } finally {
      this.accepted -= 1;
      this.audience.notify();
    }
  }

  async exclusive<T>(work: Work<T>): Promise<T> {
    if (this.running) throw operationInProgress();
    this.running = true;
    try {
      return await work();
    } finally {
      this.running = false;
      this.audience.notify();
    }
  }

  private requireAlive(): void {
    if (this.audience.disposed) throw new StateError('Управление игрой уже остановлено.');
  }
}

export function operationInProgress(): RangeApiException {
  return refusal('operation_in_progress', commandInProgress);
}
