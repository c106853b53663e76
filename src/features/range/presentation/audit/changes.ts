/*
 * Turns an event's payload into labelled lines a person can read, and names the target an event is
 * about. Readable changes are gathered in a ChangeList, which remembers the keys already handled:
 * target operations, before-and-after pairs and location moves claim theirs first, and the rows
 * table then covers what remains. This order both arranges the lines and prevents one fact from
 * being told twice. Unknown and technical keys are left out.
 */
import { isObject } from '@/core/json';
import { boardsWord, invitationsWord, shotsWord } from '@/core/text';
import { targetOperationName } from './actions';
import { ChangeList, isTechnicalKey, type Payload, type RangeAuditDetailItem } from './change-list';
import * as codes from './codes';
import { readableTargetDetails } from './target-details';
import * as target from './target-values';
import {
  anyValue,
  counted,
  date,
  duration,
  either,
  failure,
  filledText,
  lane,
  layout,
  layoutTemplate,
  number,
  placement,
  placementOf,
  placeText,
  plain,
  rs485Address,
  version,
  type Words,
  wholeNumber,
  yesNo,
} from './values';

type Row = readonly [label: string, words: Words];

/**
 * counted takes the three Russian noun forms used with 1, 2 and 5, in that order, as the next line
 * shows: 1 команда, 2 команды, 5 команд.
 */
const shots = counted(...shotsWord);
const commands = counted('команда', 'команды', 'команд');

/**
 * Links a payload key to its label and the function that words its value. A key without an entry
 * is not shown, so a new server field stays hidden until it is added here. The order of entries
 * has no effect on display; remaining keys appear in payload order.
 */
const rows: ReadonlyMap<string, Row> = new Map(
  Object.entries<Row>({
    name: ['Название', plain],
    reason: ['Причина', codes.reason],
    role: ['Роль сотрудника', codes.role],
    serial_number: ['Серийный номер', plain],
    event_at: ['Время выполнения', date()],
    duration_ms: ['Длительность', duration],
    hub_serial_number: ['Target Hub', plain],
    hub_firmware_version: ['Прошивка Target Hub', version],
    target_serial_number: ['Серийный номер мишени', plain],
    target_firmware_version: ['Прошивка мишени', version],
    rs485_address: ['Адрес RS-485', rs485Address],
    placement: ['Размещение', placement],
    cabinet: ['Шкаф', number],
    shelf: ['Полка', number],
    position: ['Позиция', number],
    config_field: ['Настройка', target.configurationField],
    config_value: ['Новое значение', anyValue],
    lighting: ['Подсветка', target.lighting],
    leds: ['Индикаторы', target.indicators],
    indicators: ['Индикаторы', target.indicators],
    calibration: ['Калибровка Hall', target.calibration],
    error: ['Ошибка', failure],
    error_message: ['Ошибка', failure],
    error_code: ['Код ошибки', codes.targetError],
    gateway_status: ['Ответ Target Hub', codes.gatewayStatus],
    target_status: ['Ответ мишени', codes.targetStatus],
    reattached: ['Тип привязки', either('Повторная привязка', 'Первая привязка')],
    target_organization_id: [
      'Кому передаётся',
      (value) => ((value ?? '') === '' ? 'Любому тиру с кодом передачи' : 'Выбранному тиру'),
    ],
    failed_attempts: ['Неудачных попыток', counted('попытка', 'попытки', 'попыток')],
    locked: ['Передача заблокирована', yesNo],
    accepted_by_external_owner: ['Принято другим тиром', yesNo],
    amount: ['Добавлено', shots],
    lanes: ['Приводов в игре', counted(...boardsWord)],
    payment_status: ['Статус оплаты', codes.paymentStatus],
    currency: ['Валюта', codes.currency],
    has_note: ['Комментарий к обслуживанию', either('Добавлен', 'Не добавлен')],
    due_at: ['Срок обслуживания', date('Без срока')],
    expires_at: ['Доступ действует до', date()],
    email_sent: ['Письмо отправлено', either('Отправлено', 'Не удалось отправить')],
    superseded_invitation_count: ['Предыдущих приглашений отменено', counted(...invitationsWord)],
    profile_count: ['Игр в списке', counted('игра', 'игры', 'игр')],
    version: ['Версия списка', plain],
    mode: ['Режим отключения', codes.offlineMode],
    devices: ['Устройств сохранено', counted('устройство', 'устройства', 'устройств')],
    shots: ['Выстрелов в игре', shots],
    detailed_shots: ['Выстрелов с подробностями', shots],
    shot_allowance_adjustments: ['Поправок лимита', counted('поправка', 'поправки', 'поправок')],
    extra_shots_granted: ['Дополнительных выстрелов', shots],
    inserted: ['Новых команд', commands],
    duplicates: ['Повторных команд пропущено', commands],
    requested: ['Запрошено', layoutTemplate],
    created: ['Создано', layout],
    replayed: ['Повторный запрос', yesNo],
    race_replay: ['Повторный запрос', yesNo],
    machine_error_code: ['Почему игра не загружена', codes.importError],
  }),
);

/**
 * Pairs of keys that make one line together. Unlike the rows above, their order here is the order
 * on screen.
 */
const transitions: readonly [before: string, after: string, label: string, words: Words][] = [
  ['status_before', 'status_after', 'Состояние привода', codes.status],
  ['from_status', 'to_status', 'Доступ сотрудника', codes.status],
  ['from_role', 'to_role', 'Роль сотрудника', codes.role],
  ['lane_number_before', 'lane_number_after', 'Номер рубежа', lane],
];

/** What an event changed, in the order in which a person reads it. */
export function readableChanges(action: string, payload: Payload): readonly RangeAuditDetailItem[] {
  // Tracks the told keys for this one call; the payload itself is not changed.
  const changes = new ChangeList(payload);
  const isTargetOperation = action.startsWith('target.operation.');
  // Has to come first, so that action, result and placement head the list and their keys are
  // claimed before the general loop.
  if (isTargetOperation) addTargetOperation(changes, action, payload);
  for (const [before, after, label, words] of transitions) {
    // One key of the pair is enough. The absent side is worded as undefined: with only to_role
    // 'admin' the line reads 'Не указана → Администратор'.
    if (changes.takes(before, after)) changes.add(label, `${words(payload[before])} → ${words(payload[after])}`);
  }
  // The payload holds bare location IDs, which mean nothing to a reader, so only the fact of the
  // move is told. Presence is what counts: to_location_id: null still produces the line.
  if (changes.takes('from_location_id', 'to_location_id')) {
    const label = action === 'member.update' ? 'Рабочая точка сотрудника' : 'Рабочая точка';
    changes.add(label, action === 'device.detach' ? 'Привод удалён из точки' : 'Точка изменена');
  }
  // The version numbers are claimed but not shown.
  if (changes.takes('before_binding_version', 'after_binding_version')) changes.add('Привязка устройства', 'Обновлена');
  for (const [key, value] of changes.rest()) {
    // Technical keys are ruled out before the table is asked, so they would stay hidden even if a
    // row existed for them.
    const row = isTechnicalKey(key) ? undefined : rows.get(key);
    // A count of zero cancelled invitations says nothing new, so that line is skipped; other
    // counts are shown even at zero.
    if (!row || (key === 'superseded_invitation_count' && wholeNumber(value) === 0)) continue;
    // The key version has two meanings: firmware in a target operation, and the list of games
    // elsewhere.
    const label = key === 'version' && isTargetOperation ? 'Версия прошивки' : row[0];
    changes.items.push({ label, value: row[1](value) });
  }
  return changes.items;
}

/**
 * Adds to the list it is given and claims the keys it uses, so the caller's general loop does not
 * repeat them.
 */
function addTargetOperation(changes: ChangeList, action: string, payload: Payload): void {
  const { operation, result, details } = payload;
  if (changes.takes('operation')) changes.add('Действие', targetOperationName(operation));
  if (changes.takes('result')) {
    const outcome = action === 'target.operation.failed' ? 'failed' : 'done';
    changes.add('Результат', codes.operationResult(result), outcome);
  }
  // The place may be nested under placement or lie flat in the payload; the nested form wins.
  const place = placementOf(payload.placement) ?? placementOf(payload);
  if (place) {
    // Called only for its side effect of claiming the keys in both forms; the returned boolean is
    // not needed.
    changes.takes('placement', 'cabinet_number', 'shelf_number', 'target_number');
    changes.add('Размещение', placeText(place));
  }
  if (!isObject(details)) return;
  changes.takes('details');
  // The last argument is true only when no place was added above.
  changes.items.push(...readableTargetDetails(operation, details, place === undefined));
}

// --- Whom or what the event is about

export function targetSubject(payload: Payload): string {
  // Looks up the place exactly as addTargetOperation does, so the subject and the placement line
  // agree.
  const place = placementOf(payload.placement) ?? placementOf(payload);
  const target = place ? `Мишень ${place.cabinet}-${place.shelf}-${place.position}` : 'Мишень';
  // An address given as text is accepted too: '17' ends as 'RS-485 №17'. It takes precedence over
  // serial number and name.
  const address = wholeNumber(payload.rs485_address);
  if (address !== undefined) return `${target} · RS-485 №${address}`;
  // The empty object lets the lookup below run without a separate check.
  const details = isObject(payload.details) ? payload.details : {};
  // The first filled text wins: the serial number in the payload, then the one in details, then
  // the target's name.
  const name =
    filledText(payload.target_serial_number) ??
    filledText(details.target_serial_number) ??
    filledText(payload.target_name);
  return name === undefined ? target : `${target} · ${name}`;
}
