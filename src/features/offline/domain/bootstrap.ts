import type { Instant } from '@/core/time/instant';
import type { RangeDeviceRecord, RangeGameModeRecord } from '@/features/range/domain';
import type { RangeOfflineScope } from './scope';

/** What the server has signed: who may start games without it, where, on which installation and until when. */
export interface RangeOfflineGrant {
  readonly id: string;
  readonly userId: string;
  readonly scope: RangeOfflineScope;
  readonly installationId: string;
  readonly notBefore: Instant;
  readonly expiresAt: Instant;
  readonly snapshotSha256: string;
}

/** What a location needs to play without the server. */
export interface RangeOfflineSnapshot {
  readonly scope: RangeOfflineScope;
  readonly generatedAt: Instant;
  readonly devices: readonly RangeDeviceRecord[];
  /** Ids of the boards that may start a game. */
  readonly startableDevices: ReadonlySet<string>;
  readonly gameModes: readonly RangeGameModeRecord[];
}

/** A grant and its snapshot whose signature, holder and digest were checked on this device. */
export interface RangeVerifiedOfflineBootstrap {
  readonly grant: RangeOfflineGrant;
  readonly snapshot: RangeOfflineSnapshot;
}

export interface RangeOfflineAuthorization {
  /** Absent when nothing is stored, or when what is stored does not verify. */
  readonly verifiedBootstrap?: RangeVerifiedOfflineBootstrap;
}
