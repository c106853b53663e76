import { BoundedMap } from '@/core/async';
import { DeviceClock, type TimeSpan } from '@/core/time/device-clock';
import { type Instant, instantFromUs } from '@/core/time/instant';
import type { RunningClock } from '@/core/time/running-clock';
import { maxClockUncertaintyUs } from '@/features/devices/domain';

/** What two quartz clocks may drift apart. */
const driftRate = 50e-6;
const rememberedTotals = 256;

interface ClockReading {
  readonly bootId: string;
  readonly ticks: bigint;
  readonly tickHz: number;
  /** The console's running clock when the question left and when the answer came. */
  readonly askedUs: number;
  readonly answeredUs: number;
}

interface BoardRun {
  readonly bootId: string;
  readonly tickHz: number;
  readonly clock: DeviceClock;
  /** When the board told by itself that it has fired so many shots. Without power it may forget the last ones. */
  readonly totals: BoundedMap<number, number>;
}

/** Tells when, on the console's running clock, a board counted a tick. */
export class BoardClock {
  private run: BoardRun | undefined;
  private models = 0;

  observe({ bootId, ticks, tickHz, askedUs, answeredUs }: ClockReading): void {
    if (this.run?.bootId !== bootId) {
      this.run = { bootId, tickHz, clock: new DeviceClock(), totals: new BoundedMap(rememberedTotals) };
    }
    const boardUs = microseconds(ticks, tickHz);
    this.run.clock.exchanged({ sentUs: askedUs, receivedUs: boardUs, toldUs: boardUs, heardUs: answeredUs });
    this.models += 1;
  }

  heardTotal(totalShots: number, heardUs: number): void {
    if (!this.run?.totals.has(totalShots)) this.run?.totals.set(totalShots, heardUs);
  }

  /** Whoever hears of a shot at once knows its time better than by any question. */
  observeShot(bootId: string, { ticks, odoTotal }: { readonly ticks: bigint; readonly odoTotal: number }): void {
    if (this.run?.bootId !== bootId) return;
    const { clock, tickHz, totals } = this.run;
    const heardUs = totals.get(odoTotal);
    if (heardUs !== undefined) clock.heard(heardUs, microseconds(ticks, tickHz));
  }

  locate(
    bootId: string,
    ticks: bigint,
  ): { readonly between: TimeSpan; readonly modelId: number; readonly tickHz: number } | undefined {
    if (this.run?.bootId !== bootId) return undefined;
    const { clock, tickHz } = this.run;
    const between = clock.at(microseconds(ticks, tickHz));
    return between && { between, modelId: this.models, tickHz };
  }
}

function microseconds(ticks: bigint, tickHz: number): number {
  return (Number(ticks) * 1e6) / tickHz;
}

export interface ServerClock {
  /** By which shots are compared with the falls of targets; see `RunningClock`. */
  readonly runningClock: Pick<RunningClock, 'nowUs' | 'check'>;
  /** Shots get their time only once this was true. */
  readonly isServerClockUsable: () => boolean;
  readonly serverNow?: () => Instant;
  readonly serverClockUncertaintyUs: () => number;
}

/**
 * Server time for moments of the running clock. It outlives the estimate of the server clock, which ends with
 * the session: shots that are read while the boards are stopped after a sign-out still need their time.
 */
export class ServerTimeline {
  private readonly source: ServerClock;
  private anchor: { readonly offsetUs: number; readonly uncertaintyUs: number; readonly takenUs: number } | undefined;

  constructor(source: ServerClock) {
    this.source = source;
  }

  get known(): boolean {
    this.refresh();
    return this.anchor !== undefined;
  }

  at(runningUs: number): { readonly instant: Instant; readonly uncertaintyUs: number } | undefined {
    this.refresh();
    if (!this.anchor) return undefined;
    const drift = driftRate * Math.abs(this.source.runningClock.nowUs - this.anchor.takenUs);
    return {
      instant: instantFromUs(runningUs + this.anchor.offsetUs),
      uncertaintyUs: Math.min(this.anchor.uncertaintyUs + drift, maxClockUncertaintyUs),
    };
  }

  private refresh(): void {
    const { runningClock, isServerClockUsable, serverNow, serverClockUncertaintyUs } = this.source;
    if (!serverNow || !isServerClockUsable()) return;
    const takenUs = runningClock.nowUs;
    this.anchor = { offsetUs: serverNow() - takenUs, uncertaintyUs: serverClockUncertaintyUs(), takenUs };
  }
}

/** What is known of a board's clock serves whoever works with the board next. */
export class BoardClocks {
  private readonly known = new Map<string, BoardClock>();

  of(id: string): BoardClock {
    const clock = this.known.get(id) ?? new BoardClock();
    this.known.set(id, clock);
    return clock;
  }
}
