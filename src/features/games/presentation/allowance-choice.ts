import { shotsAndTime } from '@/core/text';

/** What is added to the limits of one lane; 0 adds nothing of that kind. */
export interface ManualLimitAllowanceSelection {
  readonly shots: number;
  readonly timeSeconds: number;
}

/** What may be added now, and what must be because the lane has run out of it. */
export interface AllowanceBounds {
  readonly maxShots: number;
  readonly maxTimeSeconds: number;
  readonly shotsRequired: boolean;
  readonly timeRequired: boolean;
}

export function firstSelection(bounds: AllowanceBounds): ManualLimitAllowanceSelection {
  return {
    shots: bounds.shotsRequired ? Math.min(1, bounds.maxShots) : 0,
    timeSeconds: bounds.timeRequired ? Math.min(10, bounds.maxTimeSeconds) : 0,
  };
}

export function canSubmit({ shots, timeSeconds }: ManualLimitAllowanceSelection, bounds: AllowanceBounds): boolean {
  if (shots === 0 && (timeSeconds === 0 || bounds.shotsRequired)) return false;
  return timeSeconds > 0 || !bounds.timeRequired;
}

export function confirmationLabel(selection: ManualLimitAllowanceSelection): string {
  const label = shotsAndTime(selection);
  return label ? `Добавить ${label}` : 'Выберите, что добавить';
}
