import { type Instant, instantFromUs } from '@/core/time/instant';
import { maxClockUncertaintyUs } from '@/features/devices/domain';
import type { MultiKeloFleetOptions } from './context';

/** What two quartz clocks may drift apart. */
const driftRate = 50e-6;

export interface ClockReading {
  readonly bootId: string;
  readonly ticks: bigint;
  readonly tickHz: number;
  /** The console's monotonic clock when the question left and when the answer came. */
  readonly askedUs: number;
  readonly answeredUs: number;
}

interface ClockModel extends ClockReading {
  readonly id: number;
}

/** Tells when, on the console's monotonic clock, a board counted a tick. */
export class BoardClock {
  private model: ClockModel | undefined;
  private models = 0;

  /** Keeps the sharper model: an answer that took long says little. */
  observe(reading: ClockReading): void {
    if (this.model?.bootId === reading.bootId && halfTrip(reading) > uncertaintyAt(this.model, reading.answeredUs)) {
      return;
    }
    this.models += 1;
    this.model = { ...reading, id: this.models };
  }

  locate(bootId: string, ticks: bigint) {
    const { model } = this;
    if (model?.bootId !== bootId) return undefined;
    const sinceModelUs = (Number(ticks - model.ticks) * 1e6) / model.tickHz;
    const monotonicUs = middle(model) + sinceModelUs;
    return { monotonicUs, uncertaintyUs: uncertaintyAt(model, monotonicUs), modelId: model.id, tickHz: model.tickHz };
  }
}

const halfTrip = (reading: ClockReading) => (reading.answeredUs - reading.askedUs) / 2;
const middle = (reading: ClockReading) => reading.askedUs + halfTrip(reading);

function uncertaintyAt(reading: ClockReading, monotonicUs: number): number {
  return halfTrip(reading) + driftRate * Math.abs(monotonicUs - middle(reading));
}

type ServerClock = Pick<
  MultiKeloFleetOptions,
  'clock' | 'isServerClockUsable' | 'serverNow' | 'serverClockUncertaintyUs'
>;

/**
 * Server time for moments of the monotonic clock. It outlives the estimate of the server clock, which ends with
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

  at(monotonicUs: number): { readonly instant: Instant; readonly uncertaintyUs: number } | undefined {
    this.refresh();
    if (!this.anchor) return undefined;
    const drift = driftRate * Math.abs(this.source.clock.monotonicUs() - this.anchor.takenUs);
    return {
      instant: instantFromUs(monotonicUs + this.anchor.offsetUs),
      uncertaintyUs: Math.min(this.anchor.uncertaintyUs + drift, maxClockUncertaintyUs),
    };
  }

  private refresh(): void {
    const { clock, isServerClockUsable, serverNow, serverClockUncertaintyUs } = this.source;
    if (!serverNow || !isServerClockUsable()) return;
    const takenUs = clock.monotonicUs();
    this.anchor = { offsetUs: serverNow() - takenUs, uncertaintyUs: serverClockUncertaintyUs(), takenUs };
  }
}
