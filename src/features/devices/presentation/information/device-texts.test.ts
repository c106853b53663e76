/*
 * Checks the wording for signal strength, for the number of first shots and for the note under
 * that setting, largely at the values where one text gives way to the next.
 */
import { expect, it } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import { initialShotsLabel, initialShotsNote, signalLabel } from './device-texts';

// Both sides of each step are tried: -60 is still отличный, -61 already хороший.
it.each([
  [undefined, '—'],
  [-60, '-60 dBm · отличный'],
  [-61, '-61 dBm · хороший'],
  [-75, '-75 dBm · хороший'],
  [-76, '-76 dBm · слабый'],
  [-88, '-88 dBm · слабый'],
  [-89, '-89 dBm · очень слабый'],
])('a signal of %s', (rssi, label) => {
  expect(signalLabel(rssi)).toBe(label);
});

// 0 and 255 have their own texts; 1, 22 and 254 check the Russian plural forms.
it.each([
  [0, 'Заблокировано до запуска игры'],
  [1, 'Доступно 1 выстрел'],
  [22, 'Доступно 22 выстрела'],
  [254, 'Доступно 254 выстрела'],
  [255, 'Без ограничений'],
])('%s first shots', (value, label) => {
  expect(initialShotsLabel(value)).toBe(label);
});

// The first row meets two conditions at once and shows that the missing connection is named before
// the update. A failure without a text of its own gets a standard one.
it.each<[string, Partial<KeloDeviceSnapshotFields>]>([
  ['Подключите устройство по Bluetooth', { phase: 'readingInfo', firmwareUpdate: { phase: 'installing' } }],
  ['Недоступно во время обновления прошивки', { firmwareUpdate: { phase: 'downloading' } }],
  ['Применится после следующего включения', { initialShots: { phase: 'ready', value: 5, text: 'Сохранено.' } }],
  ['Не удалось обновить', { initialShots: { phase: 'failed', value: 5, text: 'Не удалось обновить' } }],
  ['Настройка не сохранена', { initialShots: { phase: 'failed', value: 5 } }],
])('the first shots say "%s"', (note, fields) => {
  const seenAt = instantFromUs(0);
  // The row's fields come last, so they can replace the ready phase.
  const board = {
    id: bleId('b'),
    name: 'Kelo 1',
    phase: 'ready',
    firstSeenAt: seenAt,
    lastSeenAt: seenAt,
    ...fields,
  } as const;
  expect(initialShotsNote(new KeloDeviceSnapshot(board))).toBe(note);
});
