/*
 * Exercises the device sheet against a simulated fleet, a signed-in owner's tablet and a real
 * operations controller. The tests click through the settings and then look at two places: the
 * text on the screen and the state of the board or controller behind it. Each test opens its own
 * sheet on top of the state that beforeEach builds, and afterEach takes it down again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { RangeApiException } from '@/core/api';
import { openSheet, overlays } from '@/core/ui';
import { startSimulatedFleet, until } from '@/features/devices/testing/simulated-fleet';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import { RangeDeviceRecord, RangeLocationScope } from '@/features/range/domain';
import { ScreenTablet } from '@/features/workspace/testing/screen-tablet';
import { cachedDeviceSnapshot } from '../device-list/merge-devices';
import { DeviceInfoSheet, type DeviceInfoSheetProps } from './device-info-sheet';

const at = (testId: string) => page.getByTestId(testId);
const snack = () => expect.element(at('snack'));

let tablet: ScreenTablet;
let boards: Awaited<ReturnType<typeof startSimulatedFleet>>;
let operations: RangeOperationsController;

beforeEach(async () => {
  // Boards 1 and 4 are simulated. The server knows board 1 as dev_1 but not board 4, and it also
  // knows dev_2, which has no simulated board here.
  [tablet, boards] = await Promise.all([ScreenTablet.signedIn('owner'), startSimulatedFleet({ boards: [1, 4] })]);
  const scope = new RangeLocationScope({ organizationId: 'org_demo', locationId: 'loc_arena' });
  operations = new RangeOperationsController({ ...tablet.platform, session: tablet.session, scope });
  await operations.refresh();
  await tablet.show(null);
});
afterEach(() => {
  // Sheets listen to both controllers, so they are cleared before the controllers are disposed.
  overlays.clear();
  operations.dispose();
  boards.fleet.dispose();
  vi.restoreAllMocks();
});

/**
 * Values in how come last and win, so an explicit undefined takes onChooseFirmware away again. No
 * detach is given by default, which hides the detach section.
 */
function open(board: number, how: Partial<DeviceInfoSheetProps> = {}) {
  const { fleet } = boards;
  const given = { fleet, operations, board: boards.device(board), mayEdit: true, detachBlockedReason: () => undefined };
  return openSheet((close) => <DeviceInfoSheet {...given} onChooseFirmware={() => close(true)} {...how} />);
}

async function save(value: string): Promise<void> {
  await at('device-setting-input').fill(value);
  await at('save-device-setting').click();
}

it('the lane of a board that the server knows is kept there, and only there', async () => {
  void open(1);
  await at('edit-lane-number').click();
  // Lane 2 is held by another board. The error goes as soon as the field changes, before a new
  // save.
  await save('2');
  await expect.element(at('device-setting-error')).toHaveTextContent('Этот номер рубежа уже занят другим приводом.');
  await at('device-setting-input').fill('0');
  await expect.element(at('device-setting-error')).not.toBeInTheDocument();
  await at('save-device-setting').click();
  await expect.element(page.getByText('Введите число от 1 до 999')).toBeVisible();
  // A leading zero is dropped: 012 is saved as 12.
  await save('012');
  await snack().toHaveTextContent('Рубеж 12 сохранён');
  await expect.element(at('edit-lane-number')).toHaveTextContent(/12$/);
  // The lane went into the server's record, so the fleet's own copy stays empty.
  expect(boards.device(1).laneNumber).toBeUndefined();

  // Offline, the tap gives a message and the editor does not open, since this lane is not kept on
  // the console.
  vi.spyOn(operations, 'mayBeOnline', 'get').mockReturnValue(false);
  await at('edit-lane-number').click();
  await snack().toHaveTextContent('Для изменения номера рубежа нужен интернет.');
  await expect.element(at('device-setting-input')).not.toBeInTheDocument();
});

it('the lane of any other board is kept on this console, also without a connection', async () => {
  vi.spyOn(operations, 'mayBeOnline', 'get').mockReturnValue(false);
  void open(4);
  await at('edit-lane-number').click();
  await save('4');
  await snack().toHaveTextContent('Рубеж 4 сохранён');
  expect(boards.device(4).laneNumber).toBe(4);
  await at('edit-lane-number').click();
  // An empty value clears the lane, which is then shown as a hyphen.
  await save('');
  await snack().toHaveTextContent('Рубеж - сохранён');
});

it('writes the name and the first shots into the board', async () => {
  void open(1);
  await at('edit-bluetooth-name').click();
  // The editor leaves out the Kelo prefix and the save puts it back: Альфа is typed and the row
  // shows Kelo Альфа.
  await expect.element(at('device-setting-input')).toHaveValue('1');
  await save('Альфа');
  await snack().toHaveTextContent('Имя сохранено.');
  await expect.element(at('edit-bluetooth-name')).toHaveTextContent('Kelo Альфа');

  await at('initial-shots-setting').click();
  await at('initial-shots-mode-limited').click();
  // 255 stands for no limit in this setting, so a limited count ends at 254.
  await at('initial-shots-custom-input').fill('255');
  await at('save-initial-shots').click();
  await expect.element(page.getByText('Введите число от 1 до 254', { exact: true })).toBeVisible();
  await at('initial-shots-custom-input').fill('3');
  // The rejection is used up by the first save; the second reaches the real method with the 3
  // still in the field.
  vi.spyOn(boards.fleet, 'setInitialShots').mockRejectedValueOnce(new Error('GATT error'));
  await at('save-initial-shots').click();
  await expect.element(at('initial-shots-error')).toHaveTextContent('Не удалось сохранить. Проверьте соединение');
  await at('save-initial-shots').click();
  await snack().toHaveTextContent('Сохранено.');
  await expect.element(at('initial-shots-setting')).toHaveTextContent('Доступно 3 выстрела');
  expect(boards.board(1).initialShots).toBe(3);
});

it('detaches the board once, after a question, and explains a refusal', async () => {
  const detach = vi.fn(async () => {});
  const closed = open(1, { detach });
  await at('detach-device-from-location').click();
  await page.getByText('Отмена').click();
  expect(detach).not.toHaveBeenCalled();

  // The refusal leaves the sheet open, so the same two clicks can be repeated with the plain mock,
  // and that success closes the sheet.
  detach.mockRejectedValueOnce(new RangeApiException({ code: 'device_busy', message: 'busy' }));
  await at('detach-device-from-location').click();
  await at('confirm-device-detach').click();
  await expect.element(at('detach-device-error')).toHaveTextContent('Сначала завершите активную игру на этом приводе.');

  await at('detach-device-from-location').click();
  await at('confirm-device-detach').click();
  expect(await closed).toBeUndefined();
  expect(detach).toHaveBeenLastCalledWith(operations.devices.find(({ id }) => id === 'dev_1'));
});

it('of a board out of reach it shows what the server knows, and changes nothing', async () => {
  const known = operations.devices.find(({ id }) => id === 'dev_2');
  if (!known) throw new Error('The arena has lost its second board.');
  const record = new RangeDeviceRecord({ ...known, bindingState: 'unassigned' });
  vi.spyOn(operations, 'devices', 'get').mockReturnValue([record]);
  const refresh = vi.spyOn(boards.fleet, 'refreshInitialShots');
  const reason = 'Для отвязки устройства подключитесь к интернету.';
  // A snapshot made from the record takes the place of board 1, so the number passed to open does
  // not decide what is shown.
  const absent = { board: cachedDeviceSnapshot(record), mayEdit: false, onChooseFirmware: undefined };
  void open(1, { ...absent, detach: async () => {}, detachBlockedReason: () => reason });
  await expect.element(at('device-info-status')).toHaveTextContent('Найдено');
  await expect.element(at('edit-lane-number')).toBeDisabled();
  await expect.element(at('edit-lane-number')).toHaveTextContent(/2$/);
  await expect.element(page.getByLabelText('Состояние: Не закреплён')).toBeVisible();
  await expect.element(at('initial-shots-setting')).not.toBeInTheDocument();
  await expect.element(at('detach-device-from-location')).toBeDisabled();
  await expect.element(at('detach-device-helper')).toHaveTextContent(reason);
  // A cached record has no board to ask for its first shots.
  expect(refresh).not.toHaveBeenCalled();
});

it('follows the board, and a double tap on its firmware leads to others', async () => {
  const closed = open(1);
  await expect.element(at('device-info-status')).toHaveTextContent('Подключено');
  await at('device-firmware-version-row').dblClick();
  expect(await closed).toBe(true);

  void open(1);
  // Switching the board off disables the name, which is written into the board, but not the lane,
  // which the server keeps.
  boards.board(1).switchPower(false);
  await until(() => !boards.isReady(1));
  await expect.element(at('edit-bluetooth-name')).toBeDisabled();
  await expect.element(at('edit-lane-number')).toBeEnabled();
});
