/*
 * Checks detaching, adding back and the history of boards against a simulated list, judging them
 * by the last snack and by the records or overlays left behind. Each test opens a fresh BoardList
 * and wraps its operations and fleet in a small registry that takes the place of the screen. Time
 * is faked, so steps that wait go through helpers such as done, answering and passTime.
 */
import type { ReactElement } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import { overlays, showSnack } from '@/core/ui';
import { answer, answering, BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import type { DeviceSetting } from '../settings/device-setting-dialog';
import { boardsToAdd } from './registry';
import { addToLocation, detachDevice, type ShownRegistry, showOwnershipHistory } from './registry-actions';

// Only showSnack is replaced; the rest of the module stays real, so dialogs and sheets still land
// in overlays, where the tests reach them.
vi.mock('@/core/ui', async (original) => ({ ...(await original<object>()), showSnack: vi.fn() }));

withFakeTime();

let boards: BoardList;
let registry: ShownRegistry;

beforeEach(async () => {
  // The mock lives on between tests, and without this told could give a text from the test before.
  vi.mocked(showSnack).mockClear();
  boards = await BoardList.open();
  const { operations, fleet } = boards.list;
  // The screen counts as shown throughout, and the work passes through without a busy mark.
  registry = { operations, fleet, isShown: () => true, during: (_, work) => work };
});
afterEach(() => boards.dispose());

const told = () => vi.mocked(showSnack).mock.lastCall?.[0];
/**
 * Looked up anew at each call, so it follows the records. The cast hides that it gives undefined
 * once dev_1 is detached, which the first test checks.
 */
const first = () => registry.operations.devices.find(({ id }) => id === 'dev_1') as RangeDeviceRecord;
/**
 * Lets only the forgetting of the lane number fail, while the detaching itself goes through.
 */
const laneCannotBeForgotten = () =>
  vi.spyOn(registry.fleet, 'clearSavedLaneNumberForSerial').mockRejectedValue(new StateError('Нет места.'));

it('a board leaves the location after a yes, and comes back by a tap', async () => {
  // After a no the record must still be there, so nothing may be detached before the answer.
  await answering(detachDevice(registry, first()), false);
  expect(first()).toBeDefined();
  await answering(detachDevice(registry, first()), true);
  expect([first(), told()]).toEqual([undefined, 'Привод отвязан от точки. История сохранена.']);

  const waiting = boardsToAdd(registry);
  expect(waiting.map(({ board }) => board.serialNumber)).toEqual(['PLX-0001']);
  await done(Promise.all(waiting.map(({ resolution }) => addToLocation(registry, resolution))));
  expect([first().bindingState, told()]).toEqual(['bound', 'Привод добавлен на точку. Назначьте рубеж.']);
  expect(boardsToAdd(registry)).toEqual([]);

  // Here is no card that would lead to the lane.
  vi.mocked(showSnack).mock.lastCall?.[1]?.action?.run();
  // The action of the snack has put the lane dialog on top of the overlays; saving '7' there must
  // give the record the number 7.
  await answer(undefined, () => {
    const dialog = overlays.list.at(-1)?.render(() => {}) as ReactElement<DeviceSetting>;
    return done(dialog.props.save('7'));
  });
  expect(first().laneNumber).toBe(7);
});

it('a detached board that is out of reach is not offered', async () => {
  // The board is switched off and five seconds pass before the detaching; in the first test, with
  // the power on, the same board is offered again.
  boards.tablet.boards.board(1).switchPower(false);
  await passTime(5000);
  await answering(detachDevice(registry, first()), true);
  expect(boardsToAdd(registry)).toEqual([]);
});

it('tells of a lane that this console still remembers', async () => {
  laneCannotBeForgotten();
  await answering(detachDevice(registry, first()), true);
  expect(told()).toBe('Привод отвязан, но локальный номер рубежа сбросить не удалось.');
});

// A known code gets a text of its own, another code shows the server's message, and an error of a
// different class gets the general advice.
it.each([
  [new RangeApiException({ code: 'device_busy', message: 'Нет.' }), 'Сначала завершите активную игру на этом приводе.'],
  [new RangeApiException({ code: 'other', message: 'Нет.' }), 'Нет.'],
  [new Error('?'), 'Не удалось отвязать привод. Проверьте интернет и повторите.'],
])('says why a board stays: %s', async (refusal, text) => {
  vi.spyOn(registry.operations, 'detachDevice').mockRejectedValue(refusal);
  await answering(detachDevice(registry, first()), true);
  expect(told()).toBe(text);
});

it('shows the history, or why there is none', async () => {
  // Not awaited at once: the answer has to close the sheet first.
  const history = showOwnershipHistory(registry, first());
  await answer(undefined);
  await done(history);
  expect(told()).toBeUndefined();

  boards.tablet.tablet.play({ outage: true });
  await done(showOwnershipHistory(registry, first()));
  // Overlays still closing from the first half are left out, so this proves that the failed
  // request opened no sheet.
  expect(overlays.list.filter(({ closing }) => !closing)).toEqual([]);
  expect(told()).toBe('Не удалось выполнить запрос к серверу.');
});
