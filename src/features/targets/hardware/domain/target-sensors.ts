/*
 * Groups what is read from one target for display, its status with its Hall reading and its
 * settings with both, and passes on the hub's types for calibration and statistics.
 */
import type { Instant } from '@/core/time/instant';
import type { TargetConfiguration, TargetHallCalibration, TargetHallReading, TargetStatus } from '@/platform/hub-wire';

export {
  hallStage,
  type TargetHallAutoCalibrationError,
  type TargetHallAutoCalibrationPhase,
  type TargetHallAutoCalibrationState,
  TargetHallAutoCalibrationStatus,
  TargetHallCalibration,
  TargetHallReading,
  TargetLifetimeStatistics,
  type TargetMotorCalibrationStage,
  type TargetMotorSpeedCalibrationState,
  TargetMotorSpeedCalibrationStatus,
} from '@/platform/hub-wire';

export interface TargetSensorSnapshot {
  readonly status: TargetStatus;
  readonly hall: TargetHallReading;
  /**
   * One time covers both the status and the Hall reading.
   */
  readonly readAt: Instant;
}

/** What the settings of a target show. */
export interface TargetSettingsData {
  readonly configuration: TargetConfiguration;
  /** None when the target's sensor cannot be calibrated. */
  readonly hallCalibration?: TargetHallCalibration;
  /**
   * The time of reading is in here; the configuration beside it gets none.
   */
  readonly sensors: TargetSensorSnapshot;
}
