/*
 * Tests how a board changes its location: moved here from another one, received by handover, or
 * detached. Each test opens a fresh `BoardList` under fake time, runs a flow whose dialog is
 * answered for it, and reads the last snack as what the operator was told. A board's number leads
 * to both its serial and its record id, so `resolutionOf(6)` and `record(6)` speak of the same
 * board before and after its move.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import { showSnack } from '@/core/ui';
import { answering, BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import {
  RangeDeviceBinding,
  RangeDeviceHandoverClaim,
  type RangeDeviceRecord,
  type RangeDeviceResolution,
} from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import type { DeviceList } from '../device-list/device-list';
import { handleBindingResolution } from './binding-resolution';
import { detachDevice, deviceDetachBlockedReason } from './detach-device';
import { startDefaultGame } from './start-game';

// Vitest lifts this call above the imports, so the flows under test get the mocked `showSnack`
// too. The rest of the module stays real.
vi.mock('@/core/ui', async (original) => ({ ...(await original<object>()), showSnack: vi.fn() }));

withFakeTime();

let boards: BoardList;
let list: DeviceList;

beforeEach(async () => {
  // The mock outlives a single test, and without this `told` could read the message of the one
  // before.
  vi.mocked(showSnack).mockClear();
  boards = await BoardList.open();
  list = boards.list;
});
afterEach(() => boards.dispose());

const told = () => vi.mocked(showSnack).mock.lastCall?.[0];
/**
 * Breaks only the memory of this console; the server's part of the flow still succeeds. It has to
 * be called inside a test, once `list` is set.
 */
const saveFails = () =>
  vi.spyOn(list.fleet, 'clearSavedLaneNumberForSerial').mockRejectedValue(new StateError('Не удалось сохранить.'));

/** What the server answers about a board that was asked for. */
async function resolutionOf(number: number): Promise<RangeDeviceResolution> {
  const serialNumber = `PLX-000${number}`;
  // Asking to bind a board that is held elsewhere leaves a pending resolution behind, and that is
  // what the flows start from.
  await done(list.operations.ensureDeviceBound(new RangeDeviceBinding({ serialNumber })));
  const resolution = list.operations.pendingResolutionForSerial(serialNumber);
  // Stops at once on a board that raised no question, so a wrong number does not look like a
  // broken flow.
  if (!resolution) throw new Error(`Board ${number} waits for nobody.`);
  return resolution;
}

function record(number: number): RangeDeviceRecord {
  // Serves as a check as well: after a move, finding the record at all shows that the board is now
  // bound here.
  const found = list.operations.devices.find(({ id }) => id === `dev_${number}`);
  if (!found) throw new Error(`Board ${number} is not bound here.`);
  return found;
}

describe('a board of another location', () => {
  it.each([
    ['and its saved lane is forgotten', () => undefined, 'Привод перенесён в текущую точку. Номер рубежа сброшен.'],
    ['also when its lane stays', saveFails, 'Привод перенесён в текущую точку. Проверьте номер рубежа.'],
  ])('comes here after a yes, %s', async (_, prepare, text) => {
    // The failure has to be in place before the flow starts, because the lane is cleared within
    // it.
    prepare();
    await answering(handleBindingResolution(list, await resolutionOf(6)), true);
    expect(record(6).laneNumber).toBeUndefined();
    expect(told()).toBe(text);
  });

  it('comes also while the console asks about another board that has just connected', async () => {
    const flow = handleBindingResolution(list, await resolutionOf(6));
    let asking: Promise<unknown> | undefined;
    // This runs while the question about board 6 is still open, so the request for board 7 falls
    // between the question and the yes.
    await answering(flow, true, () => {
      asking = resolutionOf(7);
    });
    expect(told()).toBe('Привод перенесён в текущую точку. Номер рубежа сброшен.');
    // Waited for so that the request about board 7 does not run on into the next test.
    await asking;
  });

  // The last row has a code without a text of its own, so the server's message is expected word
  // for word.
  it.each([
    ['device_busy', 'Сначала завершите активную игру на этом приводе.'],
    [
      'binding_version_conflict',
      'Состояние привода изменилось. Данные уже обновлены — проверьте их и повторите действие.',
    ],
    ['other', 'Нет.'],
  ])('stays there when the server says "%s"', async (code, text) => {
    const resolution = await resolutionOf(6);
    vi.spyOn(list.operations, 'moveDeviceHere').mockRejectedValue(new RangeApiException({ code, message: 'Нет.' }));
    await answering(handleBindingResolution(list, resolution), true);
    expect(told()).toBe(text);
  });
});

describe('a board that is handed over', () => {
  it('is told as received even when its saved lane stays', async () => {
    const claim = RangeDeviceHandoverClaim.code({ handoverId: 'dho_demo', claimCode: 'KELO-DEMO-0001' });
    const resolution = await resolutionOf(8);
    // `answering` closes the dialog with a ready result and nobody types a claim, so the record is
    // obtained from the operations beforehand.
    const accepted = await done(list.operations.acceptDeviceHandover(claim));
    saveFails();
    await answering(handleBindingResolution(list, resolution), accepted);
    expect(told()).toBe('Привод получен и закреплён за текущей точкой. Проверьте номер рубежа.');
  });

  it('is received by owners only', async () => {
    const resolution = await resolutionOf(8);
    // No dialog is answered here: the refusal has to come before one opens, or the call below
    // would wait for it.
    vi.spyOn(list.operations, 'canManageDeviceHandovers', 'get').mockReturnValue(false);
    await handleBindingResolution(list, resolution);
    expect(told()).toBe('Получить привод может только владелец организации.');
  });
});

describe('detaching a board', () => {
  it.each([
    [() => undefined, 'Привод отвязан от точки. История игр сохранена.'],
    [saveFails, 'Привод отвязан. При повторном добавлении проверьте номер рубежа.'],
  ])('is reported whatever becomes of its saved lane', async (prepare, text) => {
    prepare();
    await done(detachDevice(list, record(2)));
    // Holds for both rows: the board has left the location even where its saved lane could not be
    // cleared.
    expect(list.operations.devices.map(({ id }) => id)).not.toContain('dev_2');
    expect(told()).toBe(text);
  });

  it('waits for the end of the game, and offline for the server before that', async () => {
    // A function, so that each check below reads the card and the record as they are by then.
    const reason = () => deviceDetachBlockedReason(list, boards.card(1), record(1));
    expect(reason()).toBeUndefined();
    await done(startDefaultGame(list, boards.card(1)));
    expect(reason()).toBe('Сначала остановите активную игру на этом приводе.');
    // The game is still running, so the changed answer shows that the connection is asked about
    // before the game.
    boards.tablet.tablet.play({ outage: true });
    await done(list.operations.refresh());
    expect(reason()).toBe('Для отвязки устройства подключитесь к интернету.');
    // Offline and in a game as well, yet the missing right is named first. The copy lasts for this
    // test only, since `beforeEach` sets `list` anew.
    list = { ...list, canConfigureEquipment: false };
    expect(reason()).toBe('Отвязать устройство может только владелец или техник.');
  });
});
