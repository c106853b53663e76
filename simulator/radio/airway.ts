interface Parcel {
  readonly dueMs: number;
  readonly deliver: () => void;
}

/**
 * One direction of a link: everything arrives after the same time and in the order in which it was sent, each in a turn
 * of the event loop of its own.
 */
export class Airway {
  private readonly delayMs: () => number;
  private readonly parcels: Parcel[] = [];
  private travelling = false;

  constructor(delayMs: () => number) {
    this.delayMs = delayMs;
  }

  send(deliver: () => void): void {
    this.parcels.push({ dueMs: performance.now() + this.delayMs(), deliver });
    this.travel();
  }

  private travel(): void {
    const [next] = this.parcels;
    if (!next || this.travelling) return;
    this.travelling = true;
    const restMs = next.dueMs - performance.now();
    if (restMs > 0) setTimeout(() => this.arrive(), restMs);
    else setImmediate(() => this.arrive());
  }

  private arrive(): void {
    this.travelling = false;
    const parcel = this.parcels.shift();
    this.travel();
    parcel?.deliver();
  }
}
