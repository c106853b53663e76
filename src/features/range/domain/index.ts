export * from './audit';
export * from './client-ids';
export * from './devices/device';
export * from './devices/device-cache';
export * from './devices/device-readiness';
export * from './devices/device-resolution';
export * from './devices/device-transfer';
export * from './devices/maintenance';
export * from './game/active-game';
export type { StatisticsOverlay } from './game/allowances';
export * from './game/display-timer';
export * from './game/duel-result';
export * from './game/game';
export * from './game/game-actor';
export * from './game/game-catalog';
export * from './game/game-detail';
export * from './game/game-draft';
export * from './game/game-finance';
export * from './game/game-lane';
export * from './game/game-rules';
export * from './game/game-status';
export * from './game/limit-adjustment';
export * from './game/offline-game-error';
export * from './location-scope';
export * from './shots/shot-checkpoint';
export * from './shots/shot-event';
export {
  maxShotIndex,
  namesSourceSession,
  type RangeShotPosition,
  RangeShotTelemetryMode,
} from './shots/shot-position';
export * from './targets/target';
export * from './targets/target-command';
export { TargetCorrelationMethod, TargetHit } from './targets/target-hit';
export * from './targets/target-layout';
