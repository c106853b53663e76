/*
 * Pins down two rules of the firmware screens in tables, without drawing anything: how a release
 * is marked in the list, and what the operator is warned of before an installation. Both compare
 * the version of the release with the one on the board and with the one that the catalog calls its
 * last.
 */
import { expect, it } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import { FirmwareRelease } from '@/features/firmware/domain';
import { bleId } from '@/platform/ports';
import { installQuestion } from './install-question';
import { releaseLook } from './release-look';

/**
 * Without catalogLastVersion the catalog names no current version, and a release can be neither
 * above nor below it.
 */
const release = (version: string, catalogLastVersion?: string) =>
  new FirmwareRelease({ version, uri: `https://update.test/${version}`, catalogLastVersion });

/**
 * By default neither the firmware version nor the signal is known. A test names just the fields
 * that its case is about.
 */
const board = (fields: Partial<KeloDeviceSnapshotFields>) =>
  new KeloDeviceSnapshot({
    id: bleId('1'),
    name: 'Kelo 1',
    phase: 'ready',
    firstSeenAt: instantFromUs(0),
    lastSeenAt: instantFromUs(0),
    ...fields,
  });

// Being installed outranks the rest: 1.9 on a board with 1.9 is marked so, though 2.0 is current.
// A build suffix does not count, so 2.1+7 on the board matches 2.1. A blank version is treated
// like an unknown one. The place in the list earns a badge only where no version is current.
it.each([
  ['2.1', '2.0', '2.0', false, 'ВЫШЕ АКТУАЛЬНОЙ', 'warning', 'warning'],
  ['2.0', '2.0', '2.0', false, 'УСТАНОВЛЕНА · АКТУАЛЬНАЯ', 'success', 'success'],
  ['2.1', '2.1+7', '2.0', true, 'УСТАНОВЛЕНА · ВЫШЕ АКТУАЛЬНОЙ', 'success', 'success'],
  ['1.9', '1.9', '2.0', false, 'УСТАНОВЛЕНА', 'success', 'success'],
  ['1.9', '2.0', '2.0', false, 'ПРЕДЫДУЩАЯ ВЕРСИЯ', 'neutral', undefined],
  ['2.0', '1.9', '2.0', false, 'АКТУАЛЬНАЯ', 'info', 'info'],
  ['1.9', '1.8', '2.0', false, 'ДОСТУПНА', 'info', undefined],
  ['1.9', undefined, undefined, true, 'САМАЯ НОВАЯ В КАТАЛОГЕ', 'info', 'info'],
  ['1.8', ' ', undefined, false, 'ДОСТУПНА', 'info', undefined],
] as const)(
  'among all releases %s, with %s on the board and %s current',
  (version, installedVersion, current, isFirst, badge, tone, outline) => {
    // The expected isInstalled is derived from the badge, so the two cannot drift apart unnoticed.
    const look = releaseLook(release(version, current), { offer: 'all', isFirst, installedVersion });
    expect(look).toEqual({ badge, tone, outline, isInstalled: badge.startsWith('УСТАНОВЛЕНА') });
  },
);

it('only the first of the updates is recommended', () => {
  // Both releases are the same 2.0, so the place in the list alone makes the difference.
  const badges = [true, false].map(
    (isFirst) => releaseLook(release('2.0', '2.0'), { offer: 'updates', isFirst, installedVersion: '1.9' }).badge,
  );
  expect(badges).toEqual(['РЕКОМЕНДУЕМАЯ', undefined]);
});

// The signal limit lies between -75, which passes, and -76, which warns. Older is measured against
// the board and untested against the catalog, so 2.1 on a board with 2.2 and a current 2.0 earns
// both. A board of unknown version gets no warning of an older release.
it.each([
  ['an update', { firmwareVersion: '1.9', rssi: -75 }, release('2.0', '2.0'), false, 'Обновить', ['power']],
  [
    'an older one',
    { firmwareVersion: '2.0' },
    release('1.9', '2.0'),
    true,
    'Понизить версию',
    ['power', 'older', 'game'],
  ],
  ['a test release', { firmwareVersion: '1.9' }, release('2.1', '2.0'), false, 'Установить', ['power', 'untested']],
  ['a far board', { rssi: -76 }, release('2.0', '2.0'), false, 'Обновить', ['power', 'signal']],
  [
    'an older test release',
    { firmwareVersion: '2.2' },
    release('2.1', '2.0'),
    false,
    'Понизить версию',
    ['power', 'older', 'untested'],
  ],
] as const)('warns before %s', (_, fields, chosen, hasGame, confirm, signs) => {
  const question = installQuestion(board(fields), chosen, hasGame);
  expect(question.confirm).toBe(confirm);
  // Compares the order as well: power comes first in each case.
  expect(question.warnings.map(({ sign }) => sign)).toEqual(signs);
});
