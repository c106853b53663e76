import { Lifetime } from '@/core/async';
import { StateError } from '@/core/errors';

interface Turn {
  readonly isUrgent: boolean;
  readonly life: Lifetime;
  begin(): Promise<void>;
}

/**
 * Links are opened one at a time, and a device that is switched off may be called for long: whoever is urgent comes first,
 * and ends the call of whoever is not.
 */
export class ConnectTurns {
  private readonly waiting: Turn[] = [];
  private running: Turn | undefined;

  /** `open` gives up when `life` ends. */
  take<T>(open: (life: Lifetime) => Promise<T>, isUrgent = false): Promise<T> {
    return new Promise((resolve, reject) => {
      const life = new Lifetime();
      const begin = () => open(life).then(resolve, reject);
      const behind = isUrgent ? this.waiting.findIndex((turn) => !turn.isUrgent) : -1;
      this.waiting.splice(behind < 0 ? this.waiting.length : behind, 0, { isUrgent, life, begin });
      if (isUrgent && this.running?.isUrgent === false)
        this.running.life.end(new StateError('Another device comes first.'));
      this.next();
    });
  }

  private next(): void {
    if (this.running) return;
    this.running = this.waiting.shift();
    void this.running?.begin().finally(() => {
      this.running = undefined;
      this.next();
    });
  }
}
