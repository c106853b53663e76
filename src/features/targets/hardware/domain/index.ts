export { clearClocksUs } from './correlation/candidates';
export * from './correlation/range-habits';
export * from './correlation/shot-target-correlator';
export * from './correlation/timed-events';
export { Timeline } from './correlation/timeline';
export * from './evidence/hub-hearing';
export * from './evidence/kept-shot';
export * from './evidence/letter';
export * from './firmware/hub-image';
export * from './firmware/target-catalog-version';
export * from './firmware/target-firmware-catalog';
export {
  type TargetFirmwareImage,
  TargetFirmwarePackage,
  TargetFirmwareVersion,
} from './firmware/target-firmware-package';
export * from './hardware-id';
export * from './hub-errors';
export * from './hub-occupation';
export * from './target-auto-numbering';
export * from './target-configuration';
export * from './target-cycle-time';
export * from './target-demo-settings';
export * from './target-models';
export * from './target-operation-audit';
export * from './target-sensors';
