import { Lifetime } from '@/core/async';
import { StateError } from '@/core/errors';

/** Whoever is there answers within this time. */
const presentMs = 3000;

interface Turn {
  readonly isUrgent: boolean;
  readonly life: Lifetime;
  begin(): Promise<void>;
}

/**
 * Links are opened one at a time, and a device that is switched off may be called for long: its call ends when somebody
 * else waits, and at once for whoever is urgent.
 */
export class ConnectTurns {
  private readonly waiting: Turn[] = [];
  private running: Turn | undefined;
  private isOverdue = false;

  /** `open` gives up when `life` ends. */
  take<T>(open: (life: Lifetime) => Promise<T>, isUrgent = false): Promise<T> {
    return new Promise((resolve, reject) => {
      const life = new Lifetime();
      const begin = () => open(life).then(resolve, reject);
      const behind = isUrgent ? this.waiting.findIndex((turn) => !turn.isUrgent) : -1;
      this.waiting.splice(behind < 0 ? this.waiting.length : behind, 0, { isUrgent, life, begin });
      this.next();
    });
  }

  private next(): void {
    const { running } = this;
    const [first] = this.waiting;
    if (!first) return;
    if (running) {
      const givesWay = this.isOverdue || (first.isUrgent && !running.isUrgent);
      if (givesWay) running.life.end(new StateError('Another device comes first.'));
      return;
    }
    this.waiting.shift();
    this.running = first;
    this.isOverdue = false;
    const timer = setTimeout(() => {
      this.isOverdue = true;
      this.next();
    }, presentMs);
    void first.begin().finally(() => {
      clearTimeout(timer);
      this.running = undefined;
      this.next();
    });
  }
}
