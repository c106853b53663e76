import type { Instant } from '@/core/time/instant';
import {
  isBlocked,
  type KeloInitialShotsSettingSnapshot,
  type KeloLimitsSafetyCapability,
  type KeloLimitsSnapshot,
  type KeloStatsSnapshot,
} from './limits';
import type { KeloSourceShotCapabilityState } from './source-shots';

export const keloDevicePhases = [
  'discovered',
  'waitingForSlot',
  'connecting',
  'readingInfo',
  'ready',
  'reconnectWaiting',
  'failed',
] as const;
export type KeloDevicePhase = (typeof keloDevicePhases)[number];

export type KeloFirmwareUpdatePhase =
  'idle' | 'checking' | 'available' | 'downloading' | 'transferring' | 'installing' | 'success' | 'failed';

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

export interface KeloDeviceSnapshotFields {
  /** Bluetooth id; "cached:" and the record's id for a board known only from the server. */
  readonly id: string;
  readonly name: string;
  readonly phase: KeloDevicePhase;
  readonly firstSeenAt: Instant;
  readonly lastSeenAt: Instant;
  readonly rssi?: number;
  readonly batteryPercent?: number;
  readonly model?: string;
  readonly serialNumber?: string;
  readonly firmwareVersion?: string;
  /** Nothing until read. */
  readonly limits?: KeloLimitsSnapshot;
  readonly limitsSafetyCapability?: KeloLimitsSafetyCapability;
  /** A write may have armed the board without confirmation; the fleet blocks it and clears this. */
  readonly requiresSafetyStop?: boolean;
  /** Limits are on their way to it: it may shoot before anybody has read them. */
  readonly isArming?: boolean;
  readonly initialShots?: KeloInitialShotsSettingSnapshot;
  readonly statistics?: KeloStatsSnapshot;
  readonly sourceShotCapability?: KeloSourceShotCapabilityState;
  readonly firmwareUpdate?: KeloFirmwareUpdateSnapshot;
  /** Stored on this console. */
  readonly laneNumber?: number;
  readonly lanePending?: boolean;
  readonly statusText?: string;
  readonly isCachedRecord?: boolean;
  /** Another console has armed it for a game; this one leaves it alone. */
  readonly playedElsewhere?: boolean;
}

export const playedElsewhereText = 'Идёт игра на другом планшете';

/** The live view of one board. */
export class KeloDeviceSnapshot implements KeloDeviceSnapshotFields {
  readonly id: string;
  readonly name: string;
  readonly phase: KeloDevicePhase;
  readonly firstSeenAt: Instant;
  readonly lastSeenAt: Instant;
  readonly rssi?: number;
  readonly batteryPercent?: number;
  readonly model?: string;
  readonly serialNumber?: string;
  readonly firmwareVersion?: string;
  readonly limits?: KeloLimitsSnapshot;
  readonly limitsSafetyCapability: KeloLimitsSafetyCapability;
  readonly requiresSafetyStop: boolean;
  readonly isArming: boolean;
  readonly initialShots: KeloInitialShotsSettingSnapshot;
  readonly statistics?: KeloStatsSnapshot;
  readonly sourceShotCapability: KeloSourceShotCapabilityState;
  readonly firmwareUpdate: KeloFirmwareUpdateSnapshot;
  readonly laneNumber?: number;
  readonly lanePending: boolean;
  readonly statusText?: string;
  readonly isCachedRecord: boolean;
  readonly playedElsewhere: boolean;

  constructor(fields: KeloDeviceSnapshotFields) {
    this.id = fields.id;
    this.name = fields.name;
    this.phase = fields.phase;
    this.firstSeenAt = fields.firstSeenAt;
    this.lastSeenAt = fields.lastSeenAt;
    this.rssi = fields.rssi;
    this.batteryPercent = fields.batteryPercent;
    this.model = fields.model;
    this.serialNumber = fields.serialNumber;
    this.firmwareVersion = fields.firmwareVersion;
    this.limits = fields.limits;
    this.limitsSafetyCapability = fields.limitsSafetyCapability ?? 'unknown';
    this.requiresSafetyStop = fields.requiresSafetyStop ?? false;
    this.isArming = fields.isArming ?? false;
    this.initialShots = fields.initialShots ?? { phase: 'unavailable' };
    this.statistics = fields.statistics;
    this.sourceShotCapability = fields.sourceShotCapability ?? 'unknown';
    this.firmwareUpdate = fields.firmwareUpdate ?? { phase: 'idle' };
    this.laneNumber = fields.laneNumber;
    this.lanePending = fields.lanePending ?? false;
    this.statusText = fields.statusText;
    this.isCachedRecord = fields.isCachedRecord ?? false;
    this.playedElsewhere = fields.playedElsewhere ?? false;
  }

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
