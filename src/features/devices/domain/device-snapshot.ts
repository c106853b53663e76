import { type InitOf, kept, record, withDefault } from '@/core/record';
import type { Instant } from '@/core/time/instant';
import type { BleId } from '@/platform/ports';
import {
  isBlocked,
  type KeloInitialShotsSettingSnapshot,
  type KeloLimitsSafetyCapability,
  type KeloLimitsSnapshot,
  type KeloStatsSnapshot,
} from './limits';
import type { KeloSourceShotCapabilityState } from './source-shots';

const keloDevicePhases = [
  'discovered',
  'waitingForSlot',
  'connecting',
  'readingInfo',
  'ready',
  'reconnectWaiting',
  'failed',
] as const;
export type KeloDevicePhase = (typeof keloDevicePhases)[number];

/** `handedOver`: the board has all of it and was told to restart, but was not met since. */
export type KeloFirmwareUpdatePhase =
  | 'idle'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'transferring'
  | 'installing'
  | 'handedOver'
  | 'success'
  | 'failed';

export interface KeloFirmwareUpdateSnapshot {
  readonly phase: KeloFirmwareUpdatePhase;
  /** The newest one offered, or the one being installed. */
  readonly targetVersion?: string;
  /** The one being installed, then the installed one. */
  readonly resultVersion?: string;
  /** Fraction of the present stage. */
  readonly progress?: number;
  readonly error?: string;
}

export const playedElsewhereText = 'Идёт игра на другом планшете';
export const pausedElsewhereText = 'Игра на паузе на другом планшете';
/** Of a board that was stopped here: its own console comes first. */
export const givenBackText = 'Остановлена · ждём её планшет';

/** The live view of one board. */
export class KeloDeviceSnapshot extends record({
  /** Bluetooth id; "cached:" and the record's id for a board known only from the server. */
  id: kept<BleId>(),
  name: kept<string>(),
  phase: kept<KeloDevicePhase>(),
  firstSeenAt: kept<Instant>(),
  lastSeenAt: kept<Instant>(),
  rssi: kept<number | undefined>(),
  batteryPercent: kept<number | undefined>(),
  model: kept<string | undefined>(),
  serialNumber: kept<string | undefined>(),
  firmwareVersion: kept<string | undefined>(),
  /** Nothing until read. */
  limits: kept<KeloLimitsSnapshot | undefined>(),
  limitsSafetyCapability: withDefault(kept<KeloLimitsSafetyCapability>(), 'unknown'),
  /** A write may have armed the board without confirmation; the fleet blocks it and clears this. */
  requiresSafetyStop: withDefault(kept<boolean>(), false),
  /** Limits are on their way to it: it may shoot before anybody has read them. */
  isArming: withDefault(kept<boolean>(), false),
  initialShots: withDefault(kept<KeloInitialShotsSettingSnapshot>(), { phase: 'unavailable' }),
  statistics: kept<KeloStatsSnapshot | undefined>(),
  sourceShotCapability: withDefault(kept<KeloSourceShotCapabilityState>(), 'unknown'),
  firmwareUpdate: withDefault(kept<KeloFirmwareUpdateSnapshot>(), { phase: 'idle' }),
  /** Stored on this console. */
  laneNumber: kept<number | undefined>(),
  lanePending: withDefault(kept<boolean>(), false),
  statusText: kept<string | undefined>(),
  isCachedRecord: withDefault(kept<boolean>(), false),
  /** Nobody has a link to it here, or has heard it just now: somebody else may be arming it. */
  isSilent: withDefault(kept<boolean>(), false),
  /** Another console has armed it for a game; this one leaves it alone. */
  playedElsewhere: withDefault(kept<boolean>(), false),
  /** It stands blocked there: its game is paused. */
  pausedElsewhere: withDefault(kept<boolean>(), false),
  /** Another console has played with it since this one: whatever was due here is over. */
  takenElsewhere: withDefault(kept<boolean>(), false),
}) {
  /** A field given as undefined is cleared. */
  copyWith(changes: Partial<KeloDeviceSnapshotFields>): KeloDeviceSnapshot {
    return new KeloDeviceSnapshot({ ...this, ...changes });
  }

  /** Blocked beyond doubt: nothing else may begin a game. */
  get hasCanonicalIdleLimits(): boolean {
    return (
      this.phase === 'ready' &&
      this.limitsSafetyCapability === 'verifiedReadback' &&
      !this.requiresSafetyStop &&
      this.limits !== undefined &&
      isBlocked(this.limits)
    );
  }

  get isV2(): boolean {
    return this.calledOneOf('v2', 'palvex 2');
  }

  get isV3(): boolean {
    return this.calledOneOf('v3', 'palvex 3');
  }

  private calledOneOf(...words: readonly string[]): boolean {
    const text = `${this.model ?? ''} ${this.name}`.toLowerCase();
    return words.some((word) => text.includes(word));
  }
}

export type KeloDeviceSnapshotFields = InitOf<typeof KeloDeviceSnapshot>;

const inOrder = new Intl.Collator('ru', { numeric: true });

/** The order of lists. Boards without a lane come last. */
export function byLane(a: KeloDeviceSnapshot, b: KeloDeviceSnapshot): number {
  return (
    (a.laneNumber ?? Number.POSITIVE_INFINITY) - (b.laneNumber ?? Number.POSITIVE_INFINITY) ||
    inOrder.compare(a.name, b.name) ||
    inOrder.compare(a.id, b.id)
  );
}
