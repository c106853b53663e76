interface Parcel {
  dueMs: number;
  readonly deliver: () => void;
}

/** Both sides take turns at each tick; neither a tablet nor a board sends much more. */
const PACKETS_PER_TICK = 6;
/** What arrives at a tick is answered at the next one at the earliest. */
const TURNAROUND_MS = 1;

/** When a link carries anything: at its ticks, or at any time when they are 0 ms apart. */
export class LinkTicks {
  private readonly intervalMs: number;
  private readonly firstMs = performance.now();

  constructor(intervalMs: number) {
    this.intervalMs = intervalMs;
  }

  get isConstant(): boolean {
    return this.intervalMs <= 0;
  }

  /** The first tick for what is ready at that moment. */
  after(readyMs: number): number {
    if (this.isConstant) return readyMs;
    const ticks = Math.ceil((readyMs + TURNAROUND_MS - this.firstMs) / this.intervalMs);
    return this.firstMs + ticks * this.intervalMs;
  }
}

/**
 * One direction of a link: everything arrives in the order in which it was sent, at the ticks of the link, and whoever
 * waited for one thing has dealt with it before the next arrives.
 */
export class Airway {
  private readonly delayMs: () => number;
  private readonly ticks: LinkTicks;
  private readonly parcels: Parcel[] = [];
  private travelling?: { readonly timer?: ReturnType<typeof setTimeout> };
  private hasEnded = false;

  constructor(delayMs: () => number, ticks: LinkTicks) {
    this.delayMs = delayMs;
    this.ticks = ticks;
  }

  /** Nothing is on its way, and the next thing would arrive at once. */
  get isImmediate(): boolean {
    return this.ticks.isConstant && this.parcels.length === 0 && this.delayMs() <= 0;
  }

  send(deliver: () => void): void {
    this.parcels.push({ dueMs: this.dueMs(), deliver });
    this.travel();
  }

  private dueMs(): number {
    if (this.hasEnded) return 0;
    const dueMs = this.ticks.after(performance.now() + this.delayMs());
    if (this.ticks.isConstant) return dueMs;
    const lastMs = Math.max(dueMs, this.parcels.at(-1)?.dueMs ?? 0);
    const isFull = this.parcels.filter((parcel) => parcel.dueMs === lastMs).length >= PACKETS_PER_TICK;
    return isFull ? this.ticks.after(lastMs) : lastMs;
  }

  /** The way has ended: what is on it arrives now or never. */
  hurry(): void {
    this.hasEnded = true;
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
