import { type TargetConfigField, targetConfigBounds, targetConfigWords } from '../../../hardware/domain';

/** The calibration of the Hall sensor sets them, better than a person could. */
export const hallFields: ReadonlySet<TargetConfigField> = new Set([
  'hallLowThreshold',
  'hallHighThreshold',
  'firstMagnetIsHigh',
]);

/** Step counts that are found by having the target move. */
export const tunedFields: ReadonlySet<TargetConfigField> = new Set([
  'hallExtraStepsAfterFirst',
  'hallExtraStepsAfterSecond',
  'lowerBatchSteps',
]);

export function isSwitch(field: TargetConfigField): boolean {
  return targetConfigBounds(field).max === 1;
}

export function valueText(field: TargetConfigField, value: number): string {
  if (field === 'requireLeaveFirstMagnet') return value === 1 ? 'Включено' : 'Выключено';
  if (isSwitch(field)) return value === 1 ? 'HIGH' : 'LOW';
  return withUnit(field, String(value));
}

export function withUnit(field: TargetConfigField, text: string): string {
  const { unit } = targetConfigWords[field];
  return unit ? `${text} ${unit}` : text;
}
