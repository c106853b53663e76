import type { Instant } from '@/core/time/instant';
import type { KeloDeviceSnapshot, KeloStatsSnapshot } from '@/features/devices/domain';

/** What one board shows at one moment. A counter that was not read is absent. */
export interface RangeShotTelemetryReading {
  readonly observedAt: Instant;
  /** Shots over the board's life; wraps at 2^32. */
  readonly odometer?: number | undefined;
  /** 255: unlimited. */
  readonly remainingShots?: number | undefined;
  readonly remainingTimeSeconds?: number | undefined;
  readonly batteryMv?: number | undefined;
  readonly statistics?: KeloStatsSnapshot | undefined;
  /** The board's shots are read from its memory. */
  readonly sourceRamAvailable: boolean;
  /** What its counters tell now was fired in somebody else's game. */
  readonly isOthers?: boolean;
}

/** By server device. */
export type ShotReadings = ReadonlyMap<string, RangeShotTelemetryReading>;

export function sameCounters(a: ShotReadings, b: ShotReadings): boolean {
  return (
    a.size === b.size &&
    [...a].every(([deviceId, { odometer, remainingShots, remainingTimeSeconds }]) => {
      const other = b.get(deviceId);
      return (
        other !== undefined &&
        odometer === other.odometer &&
        remainingShots === other.remainingShots &&
        remainingTimeSeconds === other.remainingTimeSeconds
      );
    })
  );
}

export function batteryMv(board: KeloDeviceSnapshot | undefined): number | undefined {
  return board?.statistics?.batteryMv || undefined;
}
