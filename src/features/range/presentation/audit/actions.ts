/*
 * Turns an audit action code into Russian words, a tone, a category and an icon name. Titles and
 * descriptions come from a table of exact codes, while tone, category and icon come from ordered
 * lists of patterns. The two target.operation codes take another path: whether the operation
 * failed is worked out from the action and payload.result, and that one answer steers title,
 * description and tone alike. A code that fits nowhere still gets general wording, a neutral tone
 * and the system icon.
 */
import type { RangeAuditEvent } from '@/features/range/domain';
import { codeOf, fromCodes } from './values';

type ActionWords = readonly [title: string, description: string];

/**
 * Stands in for a code the table lacks, so a new kind of action still reads as a sentence. Keys
 * are matched exactly, letter case included: 'Game.start' ends up here although 'game.start' is
 * listed.
 */
const unknownAction: ActionWords = ['Системное событие', 'Приложение зафиксировало служебное действие.'];

/**
 * A Map answers only for the keys put into it, whereas a plain object would also answer for
 * inherited names such as 'constructor'. The two target.operation entries have an empty
 * description because descriptionOf composes that sentence itself and does not read theirs.
 */
const actions: ReadonlyMap<string, ActionWords> = new Map(
  Object.entries<ActionWords>({
    'auth.login': ['Выполнен вход в аккаунт', 'Пользователь успешно вошёл в приложение.'],
    'auth.refresh': ['Сессия пользователя продлена', 'Приложение продлило авторизованную сессию.'],
    'organization.create': ['Создан новый тир', 'В системе появилась новая учётная запись тира.'],
    'location.create': ['Создана новая точка', 'К тиру добавлена новая рабочая точка.'],
    'location.update': ['Изменены настройки точки', 'Название или параметры точки были изменены.'],
    'member.invite': ['Приглашение сотруднику отправлено', 'Новому сотруднику отправлено приглашение в эту точку.'],
    'member.update': ['Изменены права сотрудника', 'Для сотрудника изменены роль или доступная точка.'],
    'member.suspend': ['Доступ сотрудника приостановлен', 'Сотрудник временно не может пользоваться приложением.'],
    'member.restore': ['Доступ сотрудника восстановлен', 'Сотрудник снова может пользоваться приложением.'],
    'member.revoke': ['Доступ сотрудника отозван', 'Доступ сотрудника окончательно закрыт.'],
    'invite.accept': ['Сотрудник принял приглашение', 'Приглашённый сотрудник получил доступ к приложению.'],
    'invite.resend': ['Приглашение отправлено повторно', 'Сотруднику повторно отправлено письмо с приглашением.'],
    'invite.revoke': ['Приглашение отменено', 'Ранее отправленное приглашение больше не действует.'],
    'device.bind': ['Привод привязан к точке', 'Обнаруженный привод закреплён за текущей точкой.'],
    'device.attach': ['Привод снова привязан к точке', 'Ранее отвязанный привод снова закреплён за точкой.'],
    'device.detach': ['Привод отвязан от точки', 'Привод больше не закреплён за этой точкой.'],
    'device.move': ['Привод перенесён в другую точку', 'Привод перенесён между точками одного тира.'],
    'device.update': ['Изменены настройки привода', 'Изменён номер рубежа или другие параметры привода.'],
    'device.handover.create': ['Начата передача привода', 'Создан код для передачи привода другому тиру.'],
    'device.handover.cancel': ['Передача привода отменена', 'Передача отменена, привод остался у текущего тира.'],
    'device.handover.accept': ['Передача привода принята', 'Другой тир успешно принял привод.'],
    'device.handover.accept_rejected': ['Не удалось принять привод', 'Попытка принять привод была отклонена системой.'],
    'device.maintenance.open': [
      'Привод отправлен на обслуживание',
      'Привод отмечен как требующий проверки или ремонта.',
    ],
    'device.maintenance.close': [
      'Обслуживание привода завершено',
      'Работы завершены, привод снова доступен для использования.',
    ],
    'game_profile.replace': ['Обновлён список игр', 'Настройки доступных игр сохранены и синхронизированы.'],
    'game.create': ['Создана игра', 'Создана новая игра для выбранных рубежей.'],
    'game.start': ['Игра запущена', 'Игра запущена, приводы получили выбранные лимиты.'],
    'game.pause': ['Игра поставлена на паузу', 'Ход игры временно остановлен.'],
    'game.resume': ['Игра продолжена', 'Игра продолжена после паузы.'],
    'game.finish': ['Игра завершена', 'Игра завершена, её результат сохранён в статистике.'],
    'game.cancel': ['Игра отменена', 'Игра отменена без обычного завершения.'],
    'game.finance.update': ['Изменена информация об оплате', 'Обновлён статус оплаты этой игры.'],
    'game.shotAllowance.add': ['Добавлены выстрелы', 'Лимит выстрелов игры был увеличен вручную.'],
    'target.controller.issue_token': [
      'Выдан доступ контроллеру мишеней',
      'Контроллер получил временное разрешение управлять мишенями.',
    ],
    'target.controller.revoke_token': [
      'Доступ контроллера мишеней отозван',
      'Разрешение контроллера управлять мишенями отключено.',
    ],
    'target.layout.create_default': [
      'Создана схема мишеней',
      'Для точки создана стандартная схема размещения мишеней.',
    ],
    'target.hardware.bind': [
      'Плата мишени привязана к месту',
      'UID платы, RS-485 адрес и Target Hub сохранены в схеме мишеней.',
    ],
    'target.command.batch': ['Команды отправлены на мишени', 'Сервер принял новую группу команд для мишеней.'],
    'target.operation.completed': ['Действие с мишенью выполнено', ''],
    'target.operation.failed': ['Действие с мишенью не выполнено', ''],
    'offline.bootstrap': [
      'Подготовлена работа без интернета',
      'На устройстве сохранлены данные для продолжительной работы без интернета.',
    ],
    'offline.grant.revoke': ['Офлайн-доступ отозван', 'Разрешение работать без интернета было отключено.'],
    'offline.game.import': [
      'Офлайн-игра загружена на сервер',
      'Игра, проведённая без интернета, добавлена в общую статистику.',
    ],
    'offline.game.import.duplicate': [
      'Повторная загрузка игры обработана',
      'Сервер распознал повторный запрос и не создал вторую игру.',
    ],
    'offline.game.import.rejected': ['Офлайн-игра не загружена', 'Сервер не смог принять сохранённую офлайн-игру.'],
  }),
);

/**
 * Works from the code alone, without a payload, so 'target.operation.completed' gets its general
 * title here even if the operation timed out. For a whole event use titleOf, which looks at the
 * result too.
 */
export function rangeAuditActionTitle(action: string): string {
  return (actions.get(action) ?? unknownAction)[0];
}

// --- Target operations

const targetOperations: Readonly<Record<string, readonly [name: string, done: string, failed: string]>> = {
  raise: ['Поднять мишень', 'Подъём мишени запущен', 'Не удалось поднять мишень'],
  lower: ['Опустить мишень', 'Опускание мишени запущено', 'Не удалось опустить мишень'],
  cycle: ['Запустить цикл', 'Цикл мишени запущен', 'Не удалось запустить цикл'],
  stop: ['Остановить мишень', 'Мишень остановлена', 'Не удалось остановить мишень'],
  clear_fault: ['Сбросить ошибку', 'Ошибка мишени сброшена', 'Не удалось сбросить ошибку мишени'],
  lighting: ['Изменить подсветку', 'Подсветка мишени изменена', 'Не удалось изменить подсветку'],
  indicators: ['Изменить индикаторы', 'Индикаторы мишени изменены', 'Не удалось изменить индикаторы'],
  configuration: ['Изменить настройки', 'Настройки мишени изменены', 'Не удалось изменить настройки мишени'],
  hall_calibration: ['Калибровать Hall-сенсор', 'Hall-сенсор откалиброван', 'Не удалось откалибровать Hall-сенсор'],
  placement: ['Изменить размещение', 'Размещение мишени изменено', 'Не удалось изменить размещение мишени'],
  rs485_address: ['Изменить адрес RS-485', 'Адрес RS-485 изменён', 'Не удалось изменить адрес RS-485'],
  provision: ['Назначить новую мишень', 'Новая мишень назначена', 'Не удалось назначить новую мишень'],
  target_firmware: ['Обновить прошивку мишени', 'Прошивка мишени обновлена', 'Не удалось обновить прошивку мишени'],
  hub_firmware: [
    'Обновить прошивку Target Hub',
    'Прошивка Target Hub обновлена',
    'Не удалось обновить прошивку Target Hub',
  ],
};

/**
 * Cuts one of the three texts out of every operation and keeps the operation code as the key. For
 * example column(1) holds raise: 'Подъём мишени запущен' and column(2) holds raise: 'Не удалось
 * поднять мишень'. Adding an operation to the table therefore feeds all three lookups below.
 */
const column = (at: 0 | 1 | 2) =>
  Object.fromEntries(Object.entries(targetOperations).map(([code, texts]) => [code, texts[at]]));

/**
 * Names the command itself, as the description quotes it and the change list repeats it. The
 * second argument is the text for an operation that is not in the table.
 */
export const targetOperationName = fromCodes(column(0), 'Действие с мишенью');
/**
 * The fallbacks here and below repeat the general titles of the two target.operation actions, so
 * an event without a known operation reads the same through either route.
 */
const doneTitle = fromCodes(column(1), 'Действие с мишенью выполнено');
const failedTitle = fromCodes(column(2), 'Действие с мишенью не выполнено');

/**
 * Compared with the output of codeOf, so entries must be lower case with underscores: 'TIMED-OUT'
 * from the server is found as 'timed_out'. A result outside this set, such as 'ok', counts as
 * success.
 */
const failedResults = new Set(['failed', 'failure', 'error', 'timeout', 'timed_out', 'cancelled']);

/**
 * Only these two fields decide wording and tone, so the functions below accept anything that
 * carries them, not just a full event.
 */
type Told = Pick<RangeAuditEvent, 'action' | 'payload'>;

/** Whether a target operation ended badly; nothing for every other event. */
function targetOperationFailed({ action, payload }: Told): boolean | undefined {
  // This action is a failure by itself; payload.result is not consulted.
  if (action === 'target.operation.failed') return true;
  // Completed means that the operation ended, not that it ended well, so the result has to be
  // read. Callers compare the answer with undefined: a plain falsy check would mix up a successful
  // operation (false) with an event that is no target operation at all (undefined).
  return action === 'target.operation.completed' ? failedResults.has(codeOf(payload.result)) : undefined;
}

/**
 * For a target operation the title names what happened to the target: 'target.operation.completed'
 * with operation 'lighting' and result 'ok' gives 'Подсветка мишени изменена', and with result
 * 'error' it gives 'Не удалось изменить подсветку'.
 */
export function titleOf(event: Told): string {
  const failed = targetOperationFailed(event);
  if (failed === undefined) return rangeAuditActionTitle(event.action);
  return (failed ? failedTitle : doneTitle)(event.payload.operation);
}

/**
 * Follows the same three-way answer as titleOf, so title and description cannot disagree about the
 * outcome.
 */
export function descriptionOf(event: Told): string {
  const failed = targetOperationFailed(event);
  if (failed === undefined) return (actions.get(event.action) ?? unknownAction)[1];
  // The raw operation goes in; the lookup copes with other spellings, such as 'hallCalibration'
  // for hall_calibration.
  const name = targetOperationName(event.payload.operation);
  return failed ? `Команда «${name}» завершилась ошибкой.` : `Команда «${name}» выполнена успешно.`;
}

// --- What kind of event it is

export type RangeAuditTone = 'neutral' | 'positive' | 'attention' | 'danger';

/** The first pattern that fits decides. */
const tones: readonly [RegExp, RangeAuditTone][] = [
  [/rejected|\.(revoke|cancel)$/, 'danger'],
  [/\.(finish|restore|accept|bind|attach|close)$|^offline\.game\.import$/, 'positive'],
  [/\.(pause|suspend|open)$|handover|^game\.shotAllowance\.add$/, 'attention'],
];

/**
 * Order matters for codes that fit several rows: 'device.handover.cancel' stops at danger and
 * 'device.handover.accept' at positive, while 'device.handover.create' falls through to attention.
 * The $ anchors count as well: 'target.controller.revoke_token' does not end in '.revoke' and
 * stays neutral.
 */
export function toneOf(event: Told): RangeAuditTone {
  // Target operations are settled before the patterns, none of which fits their codes; without
  // this step a failed operation would come out neutral.
  const failed = targetOperationFailed(event);
  if (failed !== undefined) return failed ? 'danger' : 'positive';
  // The patterns carry no g flag, so test keeps no position between calls and the shared
  // expressions answer alike each time.
  return tones.find(([pattern]) => pattern.test(event.action))?.[1] ?? 'neutral';
}

/**
 * These are plain names rather than components, which keeps this module free of React. The details
 * sheet maps them to icons through a Record over this union, so a name added here does not compile
 * until it has an icon there.
 */
export type RangeAuditIcon =
  | 'payment'
  | 'game'
  | 'maintenance'
  | 'handover'
  | 'device'
  | 'target'
  | 'staff'
  | 'offline'
  | 'place'
  | 'security'
  | 'system';

/** The first pattern that fits decides. */
const kinds: readonly [RegExp, category: string, RangeAuditIcon][] = [
  [/^game\.finance\./, 'ОПЛАТА', 'payment'],
  [/^game(_profile)?\./, 'ИГРА', 'game'],
  [/^target\./, 'МИШЕНИ', 'target'],
  [/^device\.maintenance\./, 'ОБОРУДОВАНИЕ', 'maintenance'],
  [/^device\.handover\./, 'ОБОРУДОВАНИЕ', 'handover'],
  [/^device\./, 'ОБОРУДОВАНИЕ', 'device'],
  [/^(member|invite)\./, 'СОТРУДНИКИ', 'staff'],
  [/^offline\./, 'СИНХРОНИЗАЦИЯ', 'offline'],
  [/^(location|organization)\./, 'НАСТРОЙКИ', 'place'],
  [/^auth\./, 'БЕЗОПАСНОСТЬ', 'security'],
  [/^/, 'СИСТЕМА', 'system'],
];

/**
 * Narrow patterns stand before wide ones: 'game.finance.update' is caught as payment before the
 * game row can claim it, and 'device.maintenance.open' before the general device row. The last
 * pattern matches every string, so the empty fallback only satisfies the type of find.
 */
export function categoryOf(action: string): string {
  return kinds.find(([pattern]) => pattern.test(action))?.[1] ?? '';
}

/**
 * Reads the same row as categoryOf, so badge and icon always belong together. The tone plays no
 * part here; it only colours the icon.
 */
export function rangeAuditActionIcon(action: string): RangeAuditIcon {
  return kinds.find(([pattern]) => pattern.test(action))?.[2] ?? 'system';
}
