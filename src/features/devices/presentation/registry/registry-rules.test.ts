/*
 * Pins the wording of the registry: the state word and tone of a board, its readiness text, and
 * the title and lines of an ownership event. Records and events are built through `fromJson`, so
 * the cases pass through the same field names as server data. An expected text that changes here
 * is a text that operators see changed.
 */
import { expect, it } from 'vitest';
import { RangeDeviceOwnershipEvent, RangeDeviceRecord } from '@/features/range/domain';
import { deviceStanding, readinessText } from './device-standing';
import { ownershipEntry } from './ownership-event';

/**
 * The reason alone decides readiness: without one the board is ready and the list is empty, with
 * one it is not ready and carries a single reason.
 */
function device(status: string, reason?: string): RangeDeviceRecord {
  const reasons = reason ? [{ code: reason, message: 'Нет.' }] : [];
  return RangeDeviceRecord.fromJson({
    id: 'dev_1',
    serial_number: 'PLX-0001',
    display_name: 'Привод 1',
    status,
    game_readiness: { ready: !reason, reasons },
  });
}

// The first two rows differ only in reach: the standing changes, the readiness text does not.
// `new_reason` stands for a code without a wording of its own, which must fall back to the general
// texts.
it.each([
  [device('active'), true, 'Готов', 'ready', 'Допуск подтверждён'],
  [device('active'), false, 'BT офлайн', 'plain', 'Допуск подтверждён'],
  [device('active', 'device_busy'), true, 'Занят игрой', 'warning', 'Участвует в игре'],
  [device('active', 'device_handover_pending'), true, 'Передаётся', 'warning', 'Ожидает передачи'],
  [device('active', 'new_reason'), true, 'Не готов', 'warning', 'Нет допуска к игре'],
  [device('maintenance', 'device_in_maintenance'), true, 'Обслуживание', 'warning', 'На обслуживании'],
  [device('disabled', 'device_disabled'), true, 'Отключён', 'dimmed', 'Нет допуска к игре'],
])('a board that is %o, in reach: %s', (record, isConnected, word, tone, readiness) => {
  expect(deviceStanding(record, isConnected)).toEqual({ word, tone });
  expect(readinessText(record)).toBe(readiness);
});

// A missing side is told as a dash, while an empty `to` object counts as a side without a
// location.
it.each([
  [
    'move',
    { from: { location: { id: 'l', name: 'Север' }, lane_number: 1 } },
    ['Перенос между точками', 'Север · рубеж 1 → —'],
  ],
  ['bind', { to: {}, actor: {} }, ['Первичная привязка', '— → Без точки', 'Пользователь']],
  [
    'split',
    { from: { external: true }, actor: { external: true, display_name: 'Пётр' }, reason: 'Обмен' },
    ['Изменение владения', 'Другая организация → —', 'Сотрудник другой организации', 'Обмен'],
  ],
])('tells of an event "%s"', (eventType, json, told) => {
  // The time is built from local parts, where month 2 is March, and turned into ISO; the expected
  // line shows the same local time, so the machine's time zone does not matter.
  const event = RangeDeviceOwnershipEvent.fromJson({
    id: 'own_1',
    event_type: eventType,
    created_at: new Date(2025, 2, 5, 9, 7).toISOString(),
    before_binding_version: 1,
    after_binding_version: 2,
    ...json,
  });
  const { title, lines } = ownershipEntry(event);
  expect([title, ...lines]).toEqual([told[0], '05.03.2025 09:07 · версия 1 → 2', ...told.slice(1)]);
});
