/*
 * Turns the payload of a target operation into labelled rows for the audit view. The operation's
 * kind is normalised first, and keys that belong together are claimed and merged into one row,
 * such as an old and a new address. What the ChangeList still holds is then walked key by key:
 * sensitive keys are dropped, known ones get their label and wording from a table, and others get
 * a general label. The merging has to run before that walk, or its values would be shown
 * separately.
 */
import { ChangeList, isTechnicalKey, type Payload, type RangeAuditDetailItem } from './change-list';
import * as codes from './codes';
import * as target from './target-values';
import {
  anyValue,
  codeOf,
  duration,
  failure,
  filledText,
  number,
  placement,
  plain,
  rs485Address,
  version,
  type Words,
} from './values';

/**
 * A label paired with the function that words its value; the walk over the remaining keys reads
 * them as row[0] and row[1].
 */
type Row = readonly [label: string, words: Words];

/**
 * These rows are named because several payload keys share them: front, front_light and white_light
 * all lead to this one. They are consts used while the map below is built, so they have to stay
 * above it.
 */
const light: Row = ['Подсветка мишени', target.lightLevel];
const green: Row = ['Зелёный индикатор', target.onOff];
const red: Row = ['Красный индикатор', target.onOff];
const stage: Row = ['Точка калибровки', target.calibrationStage];
const setting: Row = ['Настройка', target.configurationField];
const newValue: Row = ['Новое значение', anyValue];
const newVersion: Row = ['Новая версия', version];
const reading: Row = ['Показание Hall', target.hallReading];
const error: Row = ['Ошибка', failure];

/**
 * Keys are matched exactly as written. The order here does not affect the order of display, which
 * follows changes.rest(). Being a Map, it finds nothing for a key such as 'constructor', which a
 * plain object would inherit.
 */
const rows: ReadonlyMap<string, Row> = new Map(
  Object.entries<Row>({
    duration_ms: ['Длительность', duration],
    hub_firmware_version: ['Прошивка Target Hub', version],
    target_serial_number: ['Серийный номер мишени', plain],
    target_firmware_version: ['Прошивка мишени', version],
    gateway_status: ['Ответ Target Hub', codes.gatewayStatus],
    target_status: ['Ответ мишени', codes.targetStatus],
    field: setting,
    field_label: setting,
    value: newValue,
    new_value: newValue,
    stage,
    calibration_point: stage,
    mode: ['Режим индикаторов', target.indicatorMode],
    front: light,
    front_light: light,
    white_light: light,
    green,
    green_led: green,
    red,
    red_led: red,
    blue: ['Синий канал фона', target.lightLevel],
    cabinet: ['Шкаф', number],
    shelf: ['Полка', number],
    position: ['Позиция', number],
    previous_address: ['Предыдущий адрес RS-485', rs485Address],
    new_address: ['Новый адрес RS-485', rs485Address],
    previous_version: ['Предыдущая версия', version],
    new_version: newVersion,
    firmware_version: newVersion,
    adc: reading,
    hall_adc: reading,
    error,
    error_message: error,
  }),
);

/**
 * Labels for keys whose values need no wording of their own; they go through anyValue, so
 * verified: true reads 'Да'.
 */
const otherLabels: ReadonlyMap<string, string> = new Map([
  ['attempts', 'Попыток связи'],
  ['cycles', 'Количество циклов'],
  ['cycle_count', 'Количество циклов'],
  ['source', 'Источник прошивки'],
  ['verified', 'Проверка'],
]);

/** What could name a piece of hardware or open a door is not shown. */
function isSensitive(key: string): boolean {
  // Expects a lower-cased key. Identifiers are recognised by their ending, as in 'device_id',
  // while token, secret and password count wherever they occur, so 'token_count' is hidden as
  // well.
  return isTechnicalKey(key) || /^uid$|_uid$|_id$|token|secret|password/.test(key);
}

/** What a target operation did, in the order in which a technician reads it. */
export function readableTargetDetails(
  operation: unknown,
  details: Payload,
  showsPlace: boolean,
): readonly RangeAuditDetailItem[] {
  const changes = new ChangeList(details);
  // Normalised so that 'hallCalibration' reaches the 'hall_calibration' case.
  const kind = codeOf(operation);
  const isPlacing = kind === 'placement' || kind === 'provision';
  // The order of the conditions matters: takes is not called unless a place is wanted and the kind
  // sets one, so otherwise cabinet, shelf and position are left for the loop and get a row each.
  if (showsPlace && isPlacing && changes.takes('cabinet', 'shelf', 'position')) {
    changes.add('Размещение', placement(details));
  }
  // Runs before rest() is read, so that the keys merged here are not repeated by the loop.
  addOperation(changes, kind, details);
  for (const [key, value] of changes.rest()) {
    // A unit means nothing without its value; configurationText puts it behind the number instead.
    if (isSensitive(key.toLowerCase()) || key === 'unit') continue;
    const row = rows.get(key);
    if (row) changes.items.push({ label: row[0], value: row[1](value) });
    else addOther(changes, key, value);
  }
  return changes.items;
}

/**
 * Adds the merged row for one kind of operation. A kind without a case adds nothing, and its
 * details are then shown one by one by the caller.
 */
function addOperation(changes: ChangeList, kind: string, details: Payload): void {
  switch (kind) {
    case 'configuration':
      if (changes.takes('field', 'field_label', 'value')) changes.add('Настройка', configurationText(details));
      // Called for its effect alone: the unit is already part of the configuration text.
      changes.takes('unit');
      break;
    case 'hall_calibration':
      if (changes.takes('stage')) changes.add('Точка калибровки', target.calibrationStage(details.stage));
      break;
    case 'indicators':
      if (changes.takes('mode', 'green', 'red')) {
        changes.takes('override');
        changes.add('Индикаторы', target.indicators(details));
      }
      break;
    case 'lighting':
      if (changes.takes('front', 'red', 'green', 'blue')) changes.add('Подсветка', target.lighting(details));
      break;
    case 'rs485_address':
      if (changes.takes('previous_address', 'new_address')) {
        changes.add('Адрес RS-485', `${rs485Address(details.previous_address)} → ${rs485Address(details.new_address)}`);
      }
      break;
    case 'provision':
      if (changes.takes('new_address')) changes.add('Назначенный адрес RS-485', rs485Address(details.new_address));
      break;
    case 'target_firmware':
    case 'hub_firmware':
      if (changes.takes('previous_version', 'new_version')) {
        // Tests for the key and not for its value. Without new_version the row reads 'v1.1 → Новая
        // версия'; with the key present but empty it ends in 'Не указана'.
        const after = 'new_version' in details ? version(details.new_version) : 'Новая версия';
        changes.add('Версия прошивки', `${version(details.previous_version)} → ${after}`);
      }
  }
}

/**
 * A label sent with the event wins over the table. With field 'hall_stabilize_ms', value 50 and
 * unit 'мс' the result is 'Ожидание стабилизации: 50 мс'; a blank unit is filtered out and leaves
 * no trailing space.
 */
function configurationText({ field, field_label, value, unit }: Payload): string {
  const name = filledText(field_label) ?? target.configurationField(field);
  return [`${name}: ${anyValue(value)}`, filledText(unit)].filter(Boolean).join(' ');
}

function addOther(changes: ChangeList, key: string, value: unknown): void {
  // typeof null is 'object' too, so null gets no row, just like nested objects and arrays.
  if (typeof value === 'object') return;
  const text = anyValue(value);
  // Compares with the exact text that anyValue gives for a missing or blank value. Rewording it
  // there without changing it here would bring empty rows into the list.
  if (text !== 'Не указано') changes.add(otherLabels.get(key) ?? 'Дополнительный параметр', text);
}
