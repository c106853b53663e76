import { Lifetime } from '@/core/async';
import { StateError } from '@/core/errors';

/** Whoever is there answers within this time. */
const presentMs = 3000;

interface Turn {
  readonly device: object;
  readonly isUrgent: boolean;
  readonly life: Lifetime;
  begin(): Promise<void>;
  callOff(reason: Error): void;
}

/**
 * Links are opened one at a time, and a device that is switched off may be called for long: its call ends when somebody
 * else waits, and at once for whoever is urgent.
 */
export class ConnectTurns {
  private readonly waiting: Turn[] = [];
  private running: Turn | undefined;
  private isOverdue = false;
  /** Urgent calls that have ended in a row for one another. */
  private cutOff = 0;

  /** `open` gives up when `life` ends. */
  take<T>(device: object, open: (life: Lifetime) => Promise<T>, isUrgent = false): Promise<T> {
    return new Promise((resolve, reject) => {
      const life = new Lifetime();
      const opened = (result: T) => {
        this.cutOff = 0;
        resolve(result);
      };
      const begin = () => open(life).then(opened, reject);
      const behind = isUrgent ? this.waiting.findIndex((turn) => !turn.isUrgent) : -1;
      this.waiting.splice(behind < 0 ? this.waiting.length : behind, 0, {
        device,
        isUrgent,
        life,
        begin,
        callOff: reject,
      });
      this.next();
    });
  }

  /** Nobody wants the links any more that were still to be opened to the device. */
  callOff(device: object): void {
    if (this.running?.device === device) this.running.life.end(calledOff());
    for (const turn of this.waiting.filter((one) => one.device === device)) {
      this.waiting.splice(this.waiting.indexOf(turn), 1);
      turn.callOff(calledOff());
    }
  }

  private next(): void {
    const { running } = this;
    const [first] = this.waiting;
    if (!first) return;
    if (running) {
      const givesWay = this.isOverdue || (first.isUrgent && !running.isUrgent);
      if (!givesWay) return;
      if (running.isUrgent && running.life.open) this.cutOff += 1;
      running.life.end(new StateError('Another device comes first.'));
      return;
    }
    this.waiting.shift();
    this.running = first;
    this.isOverdue = false;
    // When all links broke at once over a slow radio, each gun would make room for the next one for ever.
    const patienceMs = first.isUrgent ? presentMs * (1 + this.cutOff) : presentMs;
    const timer = setTimeout(() => {
      this.isOverdue = true;
      this.next();
    }, patienceMs);
    void first.begin().finally(() => {
      clearTimeout(timer);
      this.running = undefined;
      this.next();
    });
  }
}

function calledOff(): StateError {
  return new StateError('The connect was called off.');
}
