/*
 * Runs the firmware flow against a test fleet with fake time and answers its sheet and its
 * question as an operator would. Results are read in two places: the last snack, and the firmware
 * version on the card of the board. Each test opens a board list of its own and disposes of it
 * afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { StateError } from '@/core/errors';
import { overlays, showSnack } from '@/core/ui';
import { answer, answering, BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { done } from '@/features/range/testing/game-tablet';
import type { DeviceList } from '../device-list/device-list';
import { openAllFirmwareReleases, openFirmwareUpdates } from './firmware-flow';

// Only showSnack is replaced, so the overlays stay real. The mock returns a function because the
// flow calls it to hide the loading message.
vi.mock('@/core/ui', async (original) => ({ ...(await original<object>()), showSnack: vi.fn(() => () => {}) }));

withFakeTime();

let boards: BoardList;
let list: DeviceList;

beforeEach(async () => {
  // Otherwise told() could still read the last message of the test before.
  vi.mocked(showSnack).mockClear();
  boards = await BoardList.open();
  list = boards.list;
});
afterEach(() => boards.dispose());

const told = () => vi.mocked(showSnack).mock.lastCall?.[0];
const installed = () => boards.card(1).firmwareVersion;

async function newest() {
  const [release] = await list.fleet.firmwareReleasesFor(boards.card(1).id);
  return release;
}

it('installs what the operator chose and confirmed; a second tap meanwhile opens nothing', async () => {
  const release = await newest();
  const flow = openFirmwareUpdates(list, boards.card(1));
  // The first flow is still open, so this one returns at once. The single overlay below proves
  // that it opened no second sheet.
  await done(openFirmwareUpdates(list, boards.card(1)));
  await answer(release, () => expect(overlays.list).toHaveLength(1));
  await answering(flow, true);
  expect(told()).toBe('Прошивка 10.8.0 установлена');
  expect(installed()).toBe('10.8.0');

  // The lock was released after the installation, so the flow runs again and now finds nothing
  // newer than 10.8.0.
  await done(openFirmwareUpdates(list, boards.card(1)));
  expect(told()).toBe('Для Palvex v3 уже установлена последняя прошивка');
});

it('installs nothing without a yes', async () => {
  const flow = openAllFirmwareReleases(list, boards.card(1));
  await answer(await newest());
  await answering(flow, false);
  expect(installed()).toBe('10.7.0');
  // A refusal must release the board, too, or its next flow would never open.
  expect(list.state.openFirmwareFlows.size).toBe(0);
});

// A StateError is shown in its own words, while another error gives way to the general text of the
// flow.
it.each([
  [new StateError('Обновление этой платы уже выполняется'), 'Обновление этой платы уже выполняется'],
  [new Error('offline'), 'Не удалось проверить обновления. Проверьте интернет-соединение'],
])('says why there is nothing to choose from: %s', async (failure, text) => {
  vi.spyOn(list.fleet, 'firmwareUpdatesFor').mockRejectedValue(failure);
  await done(openFirmwareUpdates(list, boards.card(1)));
  expect(told()).toBe(text);
});

it('says why the installation failed', async () => {
  const flow = openFirmwareUpdates(list, boards.card(1));
  await answer(await newest());
  // The failure is set only at the confirmation. Set before the flow opens, it would hit the
  // loading of the releases, and no installation would be tried.
  await answering(flow, true, () => {
    boards.tablet.boards.catalog.failure = new Error('cut off');
  });
  // The flow's own text for a failed installation is a different one. This one comes through
  // gameErrorMessage, which the flow uses for a StateError only.
  expect(told()).toBe('Не удалось обновить прошивку');
  expect(installed()).toBe('10.7.0');
});
