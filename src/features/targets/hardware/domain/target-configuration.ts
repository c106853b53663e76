/*
 * Gives the settings of a target their Russian label, unit and group, and passes on the
 * configuration types of the hub's wire format to the rest of the domain. It also names the two
 * waits that a trial search varies. The operator's own values for those waits are kept in a record
 * derived from the same list, so that both stay in step.
 */
import type { TargetConfigField } from '@/platform/hub-wire';

export { type TargetConfigField, TargetConfiguration, targetConfigBounds } from '@/platform/hub-wire';

/**
 * The names are the Russian words themselves, so rewording one means changing the table entries
 * that use it, and the compiler points them out.
 */
type TargetConfigGroup = 'Двигатель' | 'Датчики' | 'Цикл';
interface TargetConfigWords {
  readonly label: string;
  /**
   * Missing for the bare count of cycles and for settings whose label states a yes or no.
   */
  readonly unit?: string;
  readonly group: TargetConfigGroup;
}

/**
 * The Record type keeps the table complete: a field added to TargetConfigField does not compile
 * until it has words here.
 */
export const targetConfigWords: Readonly<Record<TargetConfigField, TargetConfigWords>> = {
  motorMaxSpeedSps: { label: 'Основная скорость', unit: 'шаг/с', group: 'Двигатель' },
  motorLowSpeedSps: { label: 'Скорость поиска', unit: 'шаг/с', group: 'Двигатель' },
  raiseFastSteps: { label: 'Быстрых шагов при подъёме', unit: 'шагов', group: 'Двигатель' },
  hallLowThreshold: { label: 'Нижний порог Hall', unit: 'АЦП', group: 'Датчики' },
  hallHighThreshold: { label: 'Верхний порог Hall', unit: 'АЦП', group: 'Датчики' },
  hallExtraStepsAfterFirst: { label: 'Шагов после первого магнита', unit: 'шагов', group: 'Двигатель' },
  hallExtraStepsAfterSecond: { label: 'Шагов после второго магнита', unit: 'шагов', group: 'Двигатель' },
  hallStabilizeMs: { label: 'Ожидание стабилизации', unit: 'мс', group: 'Двигатель' },
  lowerBatchSteps: { label: 'Шагов за цикл опускания', unit: 'шагов', group: 'Двигатель' },
  lowerCheckAfterBatchMs: { label: 'Пауза проверки при опускании', unit: 'мс', group: 'Двигатель' },
  cycleAfterRaiseWaitMs: { label: 'Пауза после подъёма', unit: 'мс', group: 'Цикл' },
  cycleAfterLowerPauseMs: { label: 'Пауза после опускания', unit: 'мс', group: 'Цикл' },
  defaultCycleCount: { label: 'Количество циклов', group: 'Цикл' },
  sensorSearchMaxSteps: { label: 'Предел поиска датчика', unit: 'шагов', group: 'Датчики' },
  photoRaisedLevel: { label: 'HIGH означает поднятую мишень', group: 'Датчики' },
  forwardDirLevel: { label: 'Прямое направление: HIGH', group: 'Двигатель' },
  firstMagnetIsHigh: { label: 'Первый магнит: HIGH', group: 'Датчики' },
  requireLeaveFirstMagnet: { label: 'Выйти из первого магнита перед поиском', group: 'Датчики' },
  motorLowerSpeedSps: { label: 'Скорость опускания', unit: 'шаг/с', group: 'Двигатель' },
};

/** What a search for the shortest wait changes from trial to trial. */
export const trialFields = ['hallStabilizeMs', 'cycleAfterRaiseWaitMs'] as const satisfies readonly TargetConfigField[];

/** The operator's settings of a target that may still have those of a trial. */
export interface OwedTargetSettings extends Readonly<Record<(typeof trialFields)[number], number>> {
  /**
   * The waits themselves come from the extended record: a field added to trialFields becomes a
   * required number here too.
   */
  readonly hubSerial: string;
  /** Cabinet, shelf and position, for whoever has to go there: a target that does not answer is nameless. */
  readonly place: string;
}
