interface Parcel {
  dueMs: number;
  readonly deliver: () => void;
}

/**
 * One direction of a link: everything arrives after the same time and in the order in which it was sent, and whoever
 * waited for one thing has dealt with it before the next arrives.
 */
export class Airway {
  private readonly delayMs: () => number;
  private readonly parcels: Parcel[] = [];
  private travelling?: { readonly timer?: ReturnType<typeof setTimeout> };

  constructor(delayMs: () => number) {
    this.delayMs = delayMs;
  }

  /** Nothing is on its way, and the next thing would arrive at once. */
  get isImmediate(): boolean {
    return this.parcels.length === 0 && this.delayMs() <= 0;
  }

  send(deliver: () => void): void {
    this.parcels.push({ dueMs: performance.now() + this.delayMs(), deliver });
    this.travel();
  }

  /** The way has ended: what is on it arrives now or never. */
  hurry(): void {
    for (const parcel of this.parcels) parcel.dueMs = 0;
    const timer = this.travelling?.timer;
    if (!timer) return;
    clearTimeout(timer);
    this.travelling = undefined;
    this.travel();
  }

  private travel(): void {
    const [next] = this.parcels;
    if (!next || this.travelling) return;
    const restMs = next.dueMs - performance.now();
    this.travelling = restMs > 0 ? { timer: setTimeout(() => this.arrive(), restMs) } : {};
    if (restMs <= 0) afterEverythingWaiting(() => this.arrive());
  }

  private arrive(): void {
    this.travelling = undefined;
    const parcel = this.parcels.shift();
    this.travel();
    parcel?.deliver();
  }
}

/** Node runs its next ticks when no promise has anything left to do; a browser knows only timers. */
function afterEverythingWaiting(work: () => void): void {
  if (typeof process === 'undefined' || !process.nextTick) setTimeout(work, 0);
  else queueMicrotask(() => process.nextTick(work));
}
