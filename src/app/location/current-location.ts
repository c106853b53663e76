import { SerialQueue } from '@/core/async';
import { logFailure } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { addMs, type Instant, instantFromUs } from '@/core/time/instant';
import { closedTexts, LocationClosed } from '@/features/offline/application/location-closed';
import type { StopReason } from '@/features/range/application/game/game-orchestrator';
import type { Clock } from '@/platform/ports';

/** A location as one person works there. */
export interface Place {
  /** See `runtimeKey`. */
  readonly key: string;
  readonly accountId: string;
  readonly organizationId: string;
  readonly locationId: string;
}

/** Stands in place of a location that cannot be opened. */
export interface LocationGate {
  readonly message: string;
  readonly isRetrying: boolean;
  /** By the tablet's own clock. */
  readonly retryAvailableAt?: Instant;
}

interface LocationWork<Runtime> {
  /** Fails with a LocationClosed. Gives up soon when the signal says that another location is wanted. */
  open(place: Place, signal: AbortSignal): Promise<Runtime>;
  /** The location is open and its controllers may begin. */
  begin(runtime: Runtime): void;
  /** Stops whatever may be armed and ends the controllers, if there are any. Never fails. */
  leave(runtime: Runtime | undefined, reason: StopReason): Promise<void>;
}

/**
 * The location that the console works for. Changes follow one another: the next one is opened only when nothing of the
 * last one runs any more, so there are never two at once.
 */
export class CurrentLocation<Runtime> extends ChangeNotifier {
  private readonly work: LocationWork<Runtime>;
  private readonly clock: Pick<Clock, 'wallUs'>;
  private readonly moves = new SerialQueue();
  private wanted: Place | undefined;
  private turn = new AbortController();
  private openRuntime: Runtime | undefined;
  private shownGate: LocationGate | undefined;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(work: LocationWork<Runtime>, clock: Pick<Clock, 'wallUs'>) {
    super();
    this.work = work;
    this.clock = clock;
  }

  get place(): Place | undefined {
    return this.wanted;
  }

  /** Nothing while the location is being opened, or is closed. */
  get runtime(): Runtime | undefined {
    return this.openRuntime;
  }

  /** Nothing of another location runs any more, and none is being opened. */
  get isSettled(): boolean {
    return this.moves.pending === 0;
  }

  get gate(): LocationGate | undefined {
    return this.shownGate;
  }

  /** Completes when the last location is left and the new one open, closed, or no longer wanted. */
  async goTo(place: Place | undefined, reason: StopReason): Promise<void> {
    if (place?.key === this.wanted?.key) return this.moves.idle();
    const left = this.wanted && { runtime: this.openRuntime };
    this.turn.abort();
    this.turn = new AbortController();
    const { signal } = this.turn;
    this.wanted = place;
    this.openRuntime = undefined;
    this.showGate(undefined);
    this.notify();
    await this.moves.run(async () => {
      if (left) await this.work.leave(left.runtime, reason);
      if (place) await this.open(place, signal);
    });
  }

  /** Tries to open the closed location once more. */
  async retry(): Promise<void> {
    const gate = this.shownGate;
    const place = this.wanted;
    if (!gate || !place || gate.isRetrying || this.mustWait(gate)) return;
    this.showGate({ ...gate, isRetrying: true });
    this.notify();
    const { signal } = this.turn;
    await this.moves.run(() => this.open(place, signal));
  }

  private async open(place: Place, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    try {
      const runtime = await this.work.open(place, signal);
      if (signal.aborted) return await this.work.leave(runtime, 'scope_access_lost');
      this.openRuntime = runtime;
      this.showGate(undefined);
      this.work.begin(runtime);
    } catch (error) {
      if (signal.aborted) return;
      if (!(error instanceof LocationClosed)) logFailure('prepare the location', error);
      this.close(error instanceof LocationClosed ? error : new LocationClosed(closedTexts.unreadableStorage));
    }
    this.notify();
  }

  /** The timer stands still while the tablet sleeps; the clock goes on. */
  private mustWait({ retryAvailableAt }: LocationGate): boolean {
    return retryAvailableAt !== undefined && retryAvailableAt > instantFromUs(this.clock.wallUs());
  }

  private close({ message, retryAfterMs }: LocationClosed): void {
    const gate = { message, isRetrying: false };
    this.showGate(gate);
    if (retryAfterMs === undefined) return;
    this.shownGate = { ...gate, retryAvailableAt: addMs(instantFromUs(this.clock.wallUs()), retryAfterMs) };
    // Not by the clock, which somebody may set back.
    this.retryTimer = setTimeout(() => {
      this.showGate(gate);
      this.notify();
    }, retryAfterMs);
  }

  private showGate(gate: LocationGate | undefined): void {
    clearTimeout(this.retryTimer);
    this.shownGate = gate;
  }
}
