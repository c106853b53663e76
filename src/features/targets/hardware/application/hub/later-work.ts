import { logFailure, unawaited } from '@/core/log';
import type { HubOccupation } from '../../domain';
import { logPrefix } from './hub-connection';
import type { HubParts } from './hub-parts';

const lookEveryMs = 1000;

interface Work {
  /** For the log. */
  readonly what: string;
  /** It may be done between two operations of this. */
  readonly beside?: HubOccupation;
  readonly isOpen: () => boolean;
  readonly goOn: () => Promise<void>;
}

/** What something has broken off, and what is gone on with by itself as soon as the hub is free for it. */
export class LaterWork {
  private readonly hub: Pick<HubParts, 'connection' | 'door'>;
  private readonly work: Work;
  private timer: ReturnType<typeof setInterval> | undefined;
  private isAtWork = false;

  constructor(hub: LaterWork['hub'], work: Work) {
    this.hub = hub;
    this.work = work;
  }

  /** There may be something to do, or nothing any more. */
  changed(): void {
    clearInterval(this.timer);
    if (this.hub.connection.disposed || !this.work.isOpen()) return;
    this.timer = setInterval(() => unawaited(this.look(), this.work.what, logPrefix), lookEveryMs);
  }

  private async look(): Promise<void> {
    const { connection, door } = this.hub;
    if (connection.disposed) return clearInterval(this.timer);
    if (!door.isFree(this.work.beside) || this.isAtWork) return;
    this.isAtWork = true;
    try {
      await this.work.goOn();
    } catch (error) {
      logFailure(this.work.what, error, logPrefix);
    } finally {
      this.isAtWork = false;
    }
  }
}
