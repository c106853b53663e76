/*
 * Words the values that concern targets: settings, calibration, indicators and lighting. Simple
 * codes go through lookup tables. The functions for calibration, indicators and lighting accept
 * either a single value or a whole object, from which they pick the known fields under their
 * alternative names and join the parts into one line. When nothing usable is found they still
 * return a general phrase, so the caller gets non-empty text.
 */
import { isObject } from '@/core/json';
import { anyValue, codeOf, fromCodes, fromTable, isAbsent, isYes, type Words, wholeNumber } from './values';

export const configurationField = fromCodes(
  {
    motor_max_speed_sps: 'Основная скорость',
    motor_low_speed_sps: 'Скорость поиска',
    raise_fast_steps: 'Быстрых шагов при подъёме',
    hall_low_threshold: 'Нижний порог Hall',
    hall_high_threshold: 'Верхний порог Hall',
    hall_extra_steps_after_first: 'Шагов после первого магнита',
    hall_extra_steps_after_second: 'Шагов после второго магнита',
    hall_stabilize_ms: 'Ожидание стабилизации',
    lower_batch_steps: 'Шагов за цикл опускания',
    lower_check_after_batch_ms: 'Пауза проверки при опускании',
    cycle_after_raise_wait_ms: 'Пауза после подъёма',
    cycle_after_lower_pause_ms: 'Пауза после опускания',
    default_cycle_count: 'Количество циклов',
    sensor_search_max_steps: 'Предел поиска датчика',
    photo_raised_level: 'Уровень датчика поднятой мишени',
    forward_dir_level: 'Направление двигателя',
    first_magnet_is_high: 'Полярность первого магнита',
    require_leave_first_magnet: 'Выход из первого магнита',
  },
  'Параметр мишени',
);

/**
 * The position_1 and position_2 codes are second names for the raised stages and must keep the
 * same wording as raised_locked and raised_free.
 */
export const calibrationStage = fromCodes(
  {
    neutral: 'Нейтраль',
    raised_locked: 'Поднята и зафиксирована',
    position_1: 'Поднята и зафиксирована',
    raised_free: 'Поднята и свободна',
    position_2: 'Поднята и свободна',
  },
  'Точка калибровки',
);

/**
 * With stage 'neutral' and adc 512 this gives 'Нейтраль · 512 АЦП'. A missing half is left out
 * together with its separator.
 */
export const calibration: Words = (value) => {
  if (!isObject(value)) return calibrationStage(value);
  const stage = value.stage ?? value.calibration_point;
  const reading = value.adc ?? value.hall_adc;
  const parts = [isAbsent(stage) ? '' : calibrationStage(stage), isAbsent(reading) ? '' : hallReading(reading)];
  return parts.filter(Boolean).join(' · ') || 'Данные калибровки сохранены';
};

export const hallReading: Words = (value) => `${anyValue(value)} АЦП`;

export const indicatorMode = fromCodes(
  {
    auto: 'Авто',
    green: 'Зелёный',
    red: 'Красный',
    green_red: 'Зелёный и красный',
    red_green: 'Зелёный и красный',
    both: 'Зелёный и красный',
    off: 'Выключены',
    disabled: 'Выключены',
  },
  'Режим изменён',
);

/**
 * The checks go from the most explicit to the least: a mode decides alone, then override: false
 * means automatic, and only then are the two lamps read.
 */
export const indicators: Words = (value) => {
  if (!isObject(value)) return indicatorMode(value);
  if ('mode' in value) return indicatorMode(value.mode);
  if (value.override === false) return 'Авто';
  // Green has to come before red, as the names are joined into a key of the mode table: both lit
  // give 'green_red', and none gives '' and so 'off'.
  const lit = [isYes(value.green ?? value.green_led) && 'green', isYes(value.red ?? value.red_led) && 'red'];
  return indicatorMode(lit.filter(Boolean).join('_') || 'off');
};

const onOffWord = fromTable(
  {
    off: 'Выключено',
    false: 'Выключено',
    disabled: 'Выключено',
    '0': 'Выключено',
    on: 'Включено',
    true: 'Включено',
    enabled: 'Включено',
    '1': 'Включено',
  },
  'Состояние изменено',
);

/**
 * Any number other than 0 counts as on, so 2 reads 'Включено'. The text '2' has no entry and reads
 * 'Состояние изменено'.
 */
export const onOff: Words = (value) =>
  typeof value === 'number' ? (value === 0 ? 'Выключено' : 'Включено') : onOffWord(codeOf(value));

/**
 * Booleans are answered without a level. Numbers are printed against 255 but not clamped: 128
 * gives 'Включена (128/255)'.
 */
export const lightLevel: Words = (value) => {
  if (typeof value === 'boolean') return value ? 'Включена' : 'Выключена';
  const level = wholeNumber(value);
  if (level === undefined) return 'Состояние изменено';
  return level === 0 ? 'Выключена' : `Включена (${level}/255)`;
};

/**
 * Front 128 with red 255 alone gives 'Мишень: включена (128/255) · Фон: RGB 255, 0, 0'.
 */
export const lighting: Words = (value) => {
  if (!isObject(value)) return onOff(value);
  const front = wholeNumber(value.front ?? value.front_light ?? value.white_light);
  const colour = [value.red, value.green, value.blue].map(wholeNumber);
  const parts: string[] = [];
  if (front !== undefined) parts.push(`Мишень: ${lightLevel(front).toLowerCase()}`);
  // One known channel is enough to describe the background, and the others then count as 0. With
  // no channel known the part is omitted, since that is not the same as switched off.
  if (colour.some((level) => level !== undefined)) {
    const levels = colour.map((level) => level ?? 0);
    parts.push(levels.some((level) => level !== 0) ? `Фон: RGB ${levels.join(', ')}` : 'Фон: выключен');
  }
  return parts.join(' · ') || 'Подсветка изменена';
};
