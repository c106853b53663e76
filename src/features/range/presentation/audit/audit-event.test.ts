/*
 * Checks the wording of audit events from server JSON to the finished presentation. The helper
 * builds a real domain event with fromJson, so field mapping, tables and formatters are exercised
 * together without mocks. The tables cover category, tone and icon, then outcomes of target
 * operations, the subject line and the list of changes.
 */
import { expect, it } from 'vitest';
import { RangeAuditEvent } from '@/features/range/domain';
import { rangeAuditActionIcon } from './actions';
import { rangeAuditEventPresentation } from './audit-event';

/**
 * The third argument is spread last and sits beside the payload, not in it: it adds top-level
 * fields such as device or entity, and could replace the defaults.
 */
function told(action: string, payload: object = {}, about: object = {}) {
  const event = RangeAuditEvent.fromJson({
    id: 'aud_1',
    request_id: 'req_1',
    action,
    created_at: '2025-03-05T09:07:03Z',
    payload,
    ...about,
  });
  return rangeAuditEventPresentation(event);
}

// Chosen mostly where several patterns compete or nearly fit: a cancelled handover must be danger
// rather than attention, finance must win over game, and 'Game.start' with a capital letter must
// fall to the system row.
it.each([
  ['device.handover.cancel', 'ОБОРУДОВАНИЕ', 'danger', 'handover'],
  ['device.handover.accept', 'ОБОРУДОВАНИЕ', 'positive', 'handover'],
  ['device.maintenance.open', 'ОБОРУДОВАНИЕ', 'attention', 'maintenance'],
  ['game_profile.replace', 'ИГРА', 'neutral', 'game'],
  ['game.finance.update', 'ОПЛАТА', 'neutral', 'payment'],
  ['offline.game.import.rejected', 'СИНХРОНИЗАЦИЯ', 'danger', 'offline'],
  ['offline.game.import', 'СИНХРОНИЗАЦИЯ', 'positive', 'offline'],
  ['target.controller.revoke_token', 'МИШЕНИ', 'neutral', 'target'],
  ['Game.start', 'СИСТЕМА', 'neutral', 'system'],
])('%s is %s, %s', (action, category, tone, icon) => {
  // toMatchObject looks only at these two fields, so rewording a title does not break this table.
  expect(told(action)).toMatchObject({ category, tone });
  expect(rangeAuditActionIcon(action)).toBe(icon);
});

it('an operation that ended badly is told as failed from its title to its colour', () => {
  // Spelled unlike the table keys hall_calibration and timed_out on purpose of the check: camel
  // case, capitals and a hyphen must all be recognised.
  const timedOut = { operation: 'hallCalibration', result: 'TIMED-OUT' };
  // The action says completed, so only the result can turn title, description and tone to failure.
  expect(told('target.operation.completed', timedOut)).toMatchObject({
    title: 'Не удалось откалибровать Hall-сенсор',
    description: 'Команда «Калибровать Hall-сенсор» завершилась ошибкой.',
    tone: 'danger',
  });
  // The same operation with just the result replaced, which shows that nothing else decides the
  // outcome.
  expect(told('target.operation.completed', { ...timedOut, result: 'ok' })).toMatchObject({
    title: 'Hall-сенсор откалиброван',
    description: 'Команда «Калибровать Hall-сенсор» выполнена успешно.',
    tone: 'positive',
  });
  // Without an operation in the payload the general failure title has to appear.
  expect(told('target.operation.failed').title).toBe('Действие с мишенью не выполнено');
});

/**
 * Shared by both tables below: it becomes 'Мишень 2-1-5' in a subject and 'Шкаф 2 · полка 1 ·
 * позиция 5' in a change.
 */
const placed = { placement: { cabinet: 2, shelf: 1, position: 5 } };

// The rows fix the precedence: a device name beats the entity type, and an RS-485 address, even
// sent as the text '17', beats the target name. The type 'constructor' guards against finding a
// property inherited from Object.prototype.
it.each([
  [
    { device: { id: 'd', display_name: 'Привод 3', lane_number: 7 }, entity: { type: 'game' } },
    {},
    'Рубеж 7 · Привод 3',
  ],
  [
    { entity: { type: 'target' } },
    { ...placed, rs485_address: '17', target_name: 'Левая' },
    'Мишень 2-1-5 · RS-485 №17',
  ],
  [{ entity: { type: 'target' } }, { target_name: 'Левая' }, 'Мишень · Левая'],
  [{ entity: { type: 'target_hub' } }, { hub_serial_number: 'KTH-1' }, 'Target Hub · KTH-1'],
  [{ entity: { type: 'location' } }, {}, 'Точка'],
  [{ entity: { type: 'constructor' } }, {}, undefined],
])('the event %j with %j is about %s', (about, payload, subject) => {
  // The action 'x.y' is in no table, so the subject can come only from the entity, the device and
  // the payload.
  expect(told('x.y', payload, about).subject).toBe(subject);
});

// The expected lists cover what must stay silent, such as technical and unknown keys or a zero
// count of cancelled invitations, as well as formatting limits: 12,345 ms reads as 12.3 с, and an
// error of 300 characters is cut to 252 plus an ellipsis.
it.each<[action: string, payload: object, changes: string[]]>([
  ['device.update', { client_request_id: 'a', snapshot_sha256: 'b', unheard_of: 1 }, []],
  [
    'member.update',
    { to_role: 'admin', from_location_id: 'l' },
    ['Роль сотрудника: Не указана → Администратор', 'Рабочая точка сотрудника: Точка изменена'],
  ],
  [
    'device.detach',
    { lane_number_after: 5, to_location_id: null },
    ['Номер рубежа: Без номера → Рубеж 5', 'Рабочая точка: Привод удалён из точки'],
  ],
  [
    'x',
    { duration_ms: 12_345, due_at: '', currency: 'usd', superseded_invitation_count: 0 },
    ['Длительность: 12.3 с', 'Срок обслуживания: Без срока', 'Валюта: Доллар США (USD)'],
  ],
  [
    'x',
    { requested: { cabinets: 2, shelves: 3, targets: 5 }, created: { cabinets: 2 } },
    ['Запрошено: 2 шкафа × 3 полки × 5 мишеней', 'Создано: 2 шкафа'],
  ],
  ['x', { version: 'v3', error: 'e'.repeat(300) }, ['Версия списка: v3', `Ошибка: ${'e'.repeat(252)}…`]],
  [
    'target.operation.failed',
    {
      operation: 'lighting',
      result: 'failed',
      ...placed,
      details: { front: 128, red: 0, hub_token: 'secret', attempts: 3, cabinet: 2 },
    },
    [
      'Действие: Изменить подсветку',
      'Результат: Не выполнено',
      'Размещение: Шкаф 2 · полка 1 · позиция 5',
      'Подсветка: Мишень: включена (128/255) · Фон: выключен',
      'Попыток связи: 3',
      'Шкаф: №2',
    ],
  ],
  [
    'target.operation.completed',
    { operation: 'configuration', details: { field: 'hall_stabilize_ms', value: 50, unit: 'мс' }, version: '1.2' },
    ['Действие: Изменить настройки', 'Настройка: Ожидание стабилизации: 50 мс', 'Версия прошивки: 1.2'],
  ],
  [
    'target.operation.completed',
    { details: { mode: 'red_green', new_version: '2.0' }, indicators: { override: false } },
    ['Режим индикаторов: Зелёный и красный', 'Новая версия: v2.0', 'Индикаторы: Авто'],
  ],
])('%s with %j changed %j', (action, payload, changes) => {
  // toEqual on the whole array also checks the order and that no extra item appears; the outcome
  // is left out of the comparison.
  expect(told(action, payload).changes.map(({ label, value }) => `${label}: ${value}`)).toEqual(changes);
});
