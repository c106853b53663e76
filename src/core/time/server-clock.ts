import type { RangeApiTiming } from '@/core/api/envelope';
import { ArgumentError, FormatError } from '@/core/errors';
import { isObject, readInt } from '@/core/json/values';
import type { Clock } from '@/platform/ports';
import { formatUtc, type Instant, instantFromUs, parseIso, usPerMs } from './instant';

const defaultResolutionUs = 1_000_000;
const maxDriftPpm = 50;
const restorePenaltyUs = 2_000_000;
/** A phone clock standing further before the snapshot than this cannot tell how much time has passed. */
const maxPhoneStepBackUs = 300_000_000;
/** More than the slowest answer can mislead the estimate. */
const maxLeadUs = 15_000_000;
const yearUs = 31_536_000_000_000;

export type RangeServerClockQuality = 'unavailable' | 'networkSynchronized' | 'restored';

/** What of the clock survives a restart; stored inside the session. */
export class RangeServerClockSnapshot {
  readonly serverReferenceUtc: Instant;
  readonly phoneReferenceUtc: Instant;
  readonly uncertaintyUs: number;
  readonly lastNetworkSampleAtUtc: Instant;

  constructor(init: {
    serverReferenceUtc: Instant;
    phoneReferenceUtc: Instant;
    uncertaintyUs: number;
    lastNetworkSampleAtUtc: Instant;
  }) {
    this.serverReferenceUtc = init.serverReferenceUtc;
    this.phoneReferenceUtc = init.phoneReferenceUtc;
    this.uncertaintyUs = init.uncertaintyUs;
    this.lastNetworkSampleAtUtc = init.lastNetworkSampleAtUtc;
  }

  static fromJson(json: Readonly<Record<string, unknown>>): RangeServerClockSnapshot {
    const version = readInt(json.version, { numberText: true });
    const uncertaintyUs = readInt(json.uncertainty_us, { numberText: true });
    if (version !== 1 || typeof uncertaintyUs !== 'number' || uncertaintyUs < 0 || uncertaintyUs > yearUs) {
      throw invalidSnapshot();
    }
    return new RangeServerClockSnapshot({
      serverReferenceUtc: storedInstant(json.server_reference_utc),
      phoneReferenceUtc: storedInstant(json.phone_reference_utc),
      uncertaintyUs,
      lastNetworkSampleAtUtc: storedInstant(json.last_network_sample_at_utc),
    });
  }

  static tryFromJson(json: unknown): RangeServerClockSnapshot | undefined {
    if (!isObject(json)) return undefined;
    try {
      return RangeServerClockSnapshot.fromJson(json);
    } catch (error) {
      if (error instanceof FormatError) return undefined;
      throw error;
    }
  }

  toJson() {
    return {
      version: 1,
      server_reference_utc: formatUtc(this.serverReferenceUtc),
      phone_reference_utc: formatUtc(this.phoneReferenceUtc),
      uncertainty_us: this.uncertaintyUs,
      last_network_sample_at_utc: formatUtc(this.lastNetworkSampleAtUtc),
    };
  }
}

function invalidSnapshot(): FormatError {
  return new FormatError('Stored server-clock snapshot is invalid.');
}

function storedInstant(value: unknown): Instant {
  const instant = typeof value === 'string' ? parseIso(value.trim(), 'local') : null;
  if (instant === null) throw invalidSnapshot();
  return instant;
}

/** Server time at one reading of the monotonic clock. */
interface Anchor {
  readonly serverUtc: Instant;
  readonly monotonicUs: number;
  readonly uncertaintyUs: number;
}

interface GivenOut {
  readonly utc: Instant;
  readonly monotonicUs: number;
}

/**
 * The range server's time on this machine, with a bound of its error. It learns from the time stamp of
 * every answer and runs on the monotonic clock between them, so a wrong wall clock does not reach games and shots.
 */
export class RangeServerClock {
  private readonly clock: Clock;
  private anchor?: Anchor;
  private lastGiven?: GivenOut;
  private lastNetworkSampleAtUtc?: Instant;
  private stored: RangeServerClockSnapshot | undefined;
  private currentQuality: RangeServerClockQuality = 'unavailable';

  constructor(clock: Clock) {
    this.clock = clock;
  }

  get quality(): RangeServerClockQuality {
    return this.currentQuality;
  }

  /** Of what `nowUtc` gives. Grows by the largest drift since the last sample; nothing before the first one. */
  get estimatedUncertaintyUs(): number | undefined {
    if (!this.anchor) return undefined;
    const monotonicUs = this.clock.monotonicUs();
    const leadUs = this.steady(project(this.anchor, monotonicUs), monotonicUs) - project(this.anchor, monotonicUs);
    return uncertaintyAt(this.anchor, monotonicUs) + leadUs;
  }

  observe(serverTime: Instant | undefined, resolutionUs: number | undefined, timing: RangeApiTiming): void {
    if (serverTime === undefined) return;
    const resolution = resolutionUs ?? defaultResolutionUs;
    if (resolution < 0) throw new ArgumentError('must not be negative', 'timestampResolution', resolution);

    const monotonicUs = this.clock.monotonicUs();
    const sample: Anchor = {
      serverUtc: instantFromUs(serverTime + timing.oneWayUncertaintyUs + timing.elapsedSinceReceiveUs),
      monotonicUs,
      uncertaintyUs: resolution + timing.oneWayUncertaintyUs,
    };
    const isFirst = !this.anchor;
    this.anchor = this.reconcile(sample);
    // A clock that was set forward by hours would otherwise run slowly for hours.
    const leadUs = (this.lastGiven?.utc ?? 0) - this.anchor.serverUtc;
    if (isFirst || leadUs > maxLeadUs) this.lastGiven = undefined;
    this.lastNetworkSampleAtUtc = timing.receivedAtUtc;
    this.currentQuality = 'networkSynchronized';
  }

  /** Never goes back, unless the clock turns out to have been set: an estimate that was ahead runs slowly until then. */
  nowUtc(): Instant {
    const monotonicUs = this.clock.monotonicUs();
    const now = this.anchor ? project(this.anchor, monotonicUs) : instantFromUs(this.clock.wallUs());
    const utc = this.steady(now, monotonicUs);
    this.lastGiven = { utc, monotonicUs };
    return utc;
  }

  private steady(now: Instant, monotonicUs: number): Instant {
    const last = this.lastGiven;
    if (!last || now >= last.utc) return now;
    return Math.max(now, last.utc + Math.floor((monotonicUs - last.monotonicUs) / 2)) as Instant;
  }

  /** How far the server is ahead of the phone. */
  clockOffsetMilliseconds(phoneNowUtc: Instant = instantFromUs(this.clock.wallUs())): number {
    return Math.trunc((this.nowUtc() - phoneNowUtc) / usPerMs) + 0;
  }

  snapshot(): RangeServerClockSnapshot | undefined {
    if (!this.anchor || this.lastNetworkSampleAtUtc === undefined) return undefined;
    const monotonicUs = this.clock.monotonicUs();
    return new RangeServerClockSnapshot({
      serverReferenceUtc: project(this.anchor, monotonicUs),
      phoneReferenceUtc: instantFromUs(this.clock.wallUs()),
      uncertaintyUs: uncertaintyAt(this.anchor, monotonicUs),
      lastNetworkSampleAtUtc: this.lastNetworkSampleAtUtc,
    });
  }

  /** Goes on from a stored snapshot, trusting the phone clock for the time between. False: it could not. */
  restore(snapshot: RangeServerClockSnapshot | undefined): boolean {
    this.reset();
    this.stored = snapshot;
    return this.restoreAgain();
  }

  /** Somebody may have set the phone clock right since. True: that was it. */
  restoreAgain(): boolean {
    const { stored: snapshot } = this;
    if (!snapshot || this.anchor) return false;
    const elapsedUs = this.clock.wallUs() - snapshot.phoneReferenceUtc;
    if (elapsedUs < -maxPhoneStepBackUs) return false;
    const forwardUs = Math.max(elapsedUs, 0);
    const stepBackUs = Math.max(-elapsedUs, 0);
    this.anchor = {
      serverUtc: instantFromUs(snapshot.serverReferenceUtc + forwardUs),
      monotonicUs: this.clock.monotonicUs(),
      uncertaintyUs: snapshot.uncertaintyUs + driftUs(forwardUs) + stepBackUs + restorePenaltyUs,
    };
    this.lastNetworkSampleAtUtc = snapshot.lastNetworkSampleAtUtc;
    this.currentQuality = 'restored';
    return true;
  }

  reset(): void {
    this.stored = undefined;
    this.anchor = undefined;
    this.lastGiven = undefined;
    this.lastNetworkSampleAtUtc = undefined;
    this.currentQuality = 'unavailable';
  }

  /**
   * A slow answer tells the time badly: half of its way may lie before or behind the server's stamp. So an estimate
   * that is as good and agrees with it stays, and one that was ahead goes back for a clearly better sample only.
   */
  private reconcile(sample: Anchor): Anchor {
    if (!this.anchor) return sample;
    const serverUtc = project(this.anchor, sample.monotonicUs);
    const uncertaintyUs = uncertaintyAt(this.anchor, sample.monotonicUs);
    const behindUs = serverUtc - sample.serverUtc;
    const agrees = Math.abs(behindUs) <= sample.uncertaintyUs;
    if (agrees && uncertaintyUs <= sample.uncertaintyUs) return { ...sample, serverUtc, uncertaintyUs };
    const isClearlyBetter = sample.uncertaintyUs * 2 <= uncertaintyUs;
    if (behindUs <= 0 || isClearlyBetter || this.wasMisledByPhoneClock(behindUs, sample)) return sample;
    return { ...sample, serverUtc, uncertaintyUs: sample.uncertaintyUs + behindUs };
  }

  /**
   * A restored estimate rests on the phone clock. When that clock was changed since, the estimate can be years ahead,
   * and keeping it would stamp every game from then on with a wrong time.
   */
  private wasMisledByPhoneClock(behindUs: number, sample: Anchor): boolean {
    if (this.currentQuality !== 'restored' || !this.anchor) return false;
    return behindUs > sample.uncertaintyUs + uncertaintyAt(this.anchor, sample.monotonicUs);
  }
}

function project(anchor: Anchor, monotonicUs: number): Instant {
  return instantFromUs(anchor.serverUtc + monotonicUs - anchor.monotonicUs);
}

function uncertaintyAt(anchor: Anchor, monotonicUs: number): number {
  return anchor.uncertaintyUs + driftUs(monotonicUs - anchor.monotonicUs);
}

function driftUs(durationUs: number): number {
  return durationUs <= 0 ? 0 : Math.floor((durationUs * maxDriftPpm) / 1_000_000);
}
