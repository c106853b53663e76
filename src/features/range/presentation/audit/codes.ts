/*
 * Supplies the Russian wording for fixed values found in audit events: reasons, roles, statuses,
 * currencies, errors and device answers. Each export is a function from an unknown value to text,
 * built once when the module loads, so a call is just a lookup. Tables made with fromTable need
 * the exact spelling, while those made with fromCodes first bring the value to snake_case. A value
 * without an entry gets the fallback given as the second argument, which is a fixed phrase or a
 * function of the raw value.
 */
import { fromCodes, fromTable, isAbsent, textOf, type Words, wholeNumber } from './values';

/**
 * Builds a fallback that separates a missing or blank value from an unfamiliar one. It is a const
 * called while the module loads, so it has to stand above reason.
 */
const orNotNamed =
  (none: string, other: Words): Words =>
  (value) =>
    isAbsent(value) || textOf(value).trim() === '' ? none : other(value);

/**
 * An unfamiliar reason is shown as it was written, because a reason can be free text; null and '
 * ' give 'Не указана'.
 */
export const reason = fromTable(
  {
    rate_limit: 'Слишком много попыток за короткое время',
    invalid_credential: 'Неверный код или QR-код передачи',
    expired: 'Срок действия передачи истёк',
    serial_mismatch: 'Серийный номер не совпал',
    device_status_changed: 'Изменилось состояние устройства',
    device_binding_changed: 'Изменилась привязка устройства',
    member_access_revoked: 'Доступ сотрудника отозван',
    member_access_suspended: 'Доступ сотрудника приостановлен',
  },
  orNotNamed('Не указана', textOf),
);

export const role = fromTable(
  { owner: 'Владелец', admin: 'Администратор', operator: 'Оператор', technician: 'Техник' },
  'Не указана',
);

/**
 * One table serves devices, people and games alike. A status without an entry, say 'archived',
 * reads 'Изменено', so the raw code stays out of sight.
 */
export const status = fromTable(
  {
    active: 'Активен',
    maintenance: 'На обслуживании',
    disabled: 'Отключён',
    suspended: 'Приостановлен',
    revoked: 'Отозван',
    pending: 'Ожидает',
    created: 'Создана',
    running: 'Идёт',
    paused: 'На паузе',
    finished: 'Завершена',
    cancelled: 'Отменена',
    unassigned: 'Не привязан',
    bound: 'Привязан',
    handover_pending: 'Передаётся',
  },
  (value) => (isAbsent(value) || value === '' ? 'Не указано' : 'Изменено'),
);

const currencies: Readonly<Record<string, string>> = {
  RUB: 'Российский рубль (RUB)',
  USD: 'Доллар США (USD)',
  EUR: 'Евро (EUR)',
};

/**
 * Upper-cases before the lookup, so 'usd' finds 'Доллар США (USD)'. An unlisted 'gbp' comes back
 * as 'GBP'.
 */
export const currency: Words = (value) => {
  // Has to come first: textOf turns null into 'null', which would otherwise be displayed as the
  // currency NULL.
  if (isAbsent(value) || value === '') return 'Не указана';
  return fromTable(currencies, textOf)(textOf(value).toUpperCase());
};

export const paymentStatus = fromTable(
  {
    not_required: 'Оплата не требуется',
    unpaid: 'Не оплачено',
    partially_paid: 'Оплачено частично',
    paid: 'Оплачено',
    partially_refunded: 'Частичный возврат',
    refunded: 'Возвращено',
    cancelled: 'Оплата отменена',
  },
  'Статус обновлён',
);

export const offlineMode = fromTable(
  { cutoff: 'Запретить новые офлайн-игры', hard: 'Полностью отозвать доступ' },
  'Доступ отключён',
);

export const importError = fromTable(
  {
    offline_game_payload_conflict: 'Эта игра уже была загружена с другими данными',
    offline_grant_revoked: 'Офлайн-доступ был отозван',
    offline_grant_expired: 'Срок офлайн-доступа истёк',
    offline_scope_mismatch: 'Игра относится к другой точке',
    bad_request: 'В сохранённых данных обнаружена ошибка',
    internal_error: 'Сервер временно не смог обработать игру',
  },
  'Данные игры не прошли проверку сервера',
);

/**
 * Several spellings share one wording. The lookup goes through codeOf, so 'timedOut' and
 * 'timed-out' both reach the timed_out entry.
 */
export const operationResult = fromCodes(
  {
    completed: 'Выполнено',
    success: 'Выполнено',
    succeeded: 'Выполнено',
    ok: 'Выполнено',
    failed: 'Не выполнено',
    failure: 'Не выполнено',
    error: 'Не выполнено',
    timeout: 'Истекло время ожидания',
    timed_out: 'Истекло время ожидания',
    cancelled: 'Отменено',
  },
  'Результат записан',
);

export const targetError = fromCodes(
  {
    timeout: 'Нет ответа от устройства',
    not_ready: 'Target Hub не готов',
    queue_full: 'Очередь Target Hub заполнена',
    io_error: 'Ошибка линии RS-485',
    busy: 'Мишень занята',
  },
  'Ошибка устройства',
);

export const gatewayStatus = fromCodes(
  {
    response: 'Ответ получен',
    broadcast_sent: 'Команда отправлена всем мишеням',
    timeout: 'Мишень не ответила',
    cancelled: 'Команда отменена',
    invalid_raw: 'Некорректный ответ RS-485',
    queue_full: 'Очередь команд заполнена',
    not_ready: 'Target Hub не готов',
    expired: 'Время команды истекло',
    io_error: 'Ошибка линии RS-485',
    id_conflict: 'Конфликт номера команды',
    in_progress: 'Команда ещё выполняется',
    unsupported_command: 'Команда не поддерживается',
  },
  'Ошибка обмена с Target Hub',
);

/**
 * The position is the status number, starting from 0: 4 gives 'Мишень занята'. Inserting or
 * reordering entries would shift the meaning of the numbers after them.
 */
const targetAnswers = [
  'Выполнено',
  'Неизвестная команда',
  'Некорректная длина команды',
  'Некорректные параметры',
  'Мишень занята',
  'Команда недоступна в текущем состоянии',
  'Активна ошибка мишени',
  'Команда не поддерживается',
  'Внутренняя ошибка мишени',
  'Пропущено событие мишени',
  'Событий больше нет',
];

/**
 * Index -1 stands in for an unreadable number. Like 11 or any other index outside the list, it
 * yields undefined and so the general error text.
 */
export const targetStatus: Words = (value) => targetAnswers[wholeNumber(value) ?? -1] ?? 'Мишень вернула ошибку';
