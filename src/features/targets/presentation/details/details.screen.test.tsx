/*
 * Runs the details sheet of a target in a browser against a fake hub and checks what the user sees
 * and which commands are sent. Each test opens the sheet, acts through test ids or labels, and
 * lets the hub change by showing new targets, link states or sessions. Commands are mocks, so a
 * test can hold, refuse or answer one at a chosen moment. The binding to the server, the places
 * and the right to configure are shared variables; the mock and the right are reset before each
 * test, while the places are made anew whenever a sheet is opened.
 */
import { ThemeProvider } from '@mui/material/styles';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays } from '@/core/ui';
import type { BoardPlace } from '../../application/target-management-controller';
import type { UntoldPlaces } from '../../application/untold-places';
import { TargetHubException, TargetLighting, type TargetMotorSpeedCalibrationStatus } from '../../hardware/domain';
import { type FakeTargetHub, hubSession, targetNode, targetStatus } from '../../hardware/testing/fake-target-hub';
import { placedBoard, placesOf } from '../../testing/told-places';
import { showTargetDetailsSheet } from './target-details-sheet';
import { calibration, configuration, detailsHub } from './testing';

/**
 * Takes the part of the server that learns which board sits at which place. It is handed to the
 * places, not to the sheet.
 */
const bind = vi.fn<(place: BoardPlace) => Promise<void>>();
let places: UntoldPlaces;
/**
 * The sheet gets a function that reads this variable, so a test can withdraw the right while the
 * sheet is open.
 */
let mayConfigure = true;

beforeEach(async () => {
  // Resetting also removes answers queued for a single call that an earlier test did not use up;
  // after it the mock needs its default answer again.
  bind.mockReset().mockResolvedValue(undefined);
  mayConfigure = true;
  await render(
    <ThemeProvider theme={AppTheme.dark}>
      <OverlayHost />
    </ThemeProvider>,
  );
});
afterEach(() => {
  // The overlays are shared by the whole module, so a sheet left open by one test would still be
  // there in the next.
  overlays.clear();
  vi.restoreAllMocks();
});

const at = (testId: string) => page.getByTestId(testId);
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * A function, so that the locator is built anew at each use, like the other two helpers.
 */
const problem = () => at('target-operation-error');

async function open(hub: FakeTargetHub): Promise<FakeTargetHub> {
  // Has to be there before the sheet opens, which receives it twice: as the places and as a source
  // of rebuilds. Tests that move a target note the new place in this same object.
  places = await placesOf(hub, bind);
  // Not awaited, since the tests go on while the sheet is open.
  void showTargetDetailsSheet({
    controller: hub,
    address: 1,
    canControlNow: () => true,
    canConfigureNow: () => mayConfigure,
    boardFirmwareBusyNow: () => false,
    onOpenFirmware: async () => {},
    places,
    rebuildSources: [places],
  });
  return hub;
}

/**
 * Makes a promise that the test settles by hand, so that a command can stay under way while other
 * things happen.
 */
function held<T>() {
  let end: { resolve: (value: T) => void; reject: (error: unknown) => void } | undefined;
  const work = new Promise<T>((resolve, reject) => {
    // The executor runs synchronously, so both functions are set before the helper returns. The
    // compiler cannot see that, hence the optional calls below.
    end = { resolve, reject };
  });
  return { work, resolve: (value: T) => end?.resolve(value), reject: (error: unknown) => end?.reject(error) };
}

it('a target is stopped while another command still runs, and nothing else can be started meanwhile', async () => {
  const hub = await open(detailsHub());
  const raising = held<void>();
  // Holds only the next call, the raising. The stop that follows uses the same mock but gets its
  // usual answer, so it does not wait for the raising.
  hub.targets.commands.runTargetCommand.mockReturnValueOnce(raising.work);
  await at('target-1-raise').click();
  await expect.element(at('target-1-lower')).toBeDisabled();
  await expect.element(at('target-1-front-light')).toBeDisabled();
  await at('target-1-stop').click();
  // 16 is the raising and 19 the stop. The stop is sent although the first call is still
  // unanswered.
  expect(hub.targets.commands.runTargetCommand.mock.calls).toEqual([
    [1, 16],
    [1, 19],
  ]);

  // The raising is still held while this stop is refused. The refusal has to be shown, and the
  // button has to be usable again for another attempt.
  hub.targets.commands.runTargetCommand.mockRejectedValueOnce(new TargetHubException('Мишень №1 не в сети'));
  await at('target-1-stop').click();
  await expect.element(problem()).toHaveTextContent('Не удалось остановить мишень: Мишень №1 не в сети');
  await expect.element(at('target-1-stop')).toBeEnabled();
});

it('while the hub plays with its targets one of them can only be stopped', async () => {
  const hub = detailsHub();
  // Set before the sheet opens, so the target is already limited to being stopped in the first
  // picture.
  hub.demonstration.isRunning = true;
  await open(hub);
  await expect.element(at('target-1-stop')).toBeEnabled();
  await expect.element(at('target-1-raise')).toBeDisabled();
  await expect.element(at('target-1-front-light')).toBeDisabled();
  await at('target-1-stop').click();
  // Nothing but the stop went out, so opening the sheet during the demonstration sends no movement
  // of its own.
  expect(hub.targets.commands.runTargetCommand).toHaveBeenCalledExactlyOnceWith(1, 19);
});

it('nothing is sent to another board that answers at the address', async () => {
  const hub = await open(detailsHub());
  await expect.element(at('target-1-raise')).toBeEnabled();
  // Same address, different uid: 'ab' twelve times gives the 24 hex digits of another board. The
  // sheet has to go by the uid, or its commands would move a device that the user did not open.
  hub.showTargets([targetNode({ uid: 'ab'.repeat(12) })]);
  await expect.element(page.getByText('Подключено другое устройство.')).toBeVisible();
  // The stop is included, unlike in the other blocked states, because it too would reach the other
  // board.
  for (const control of ['raise', 'lower', 'stop', 'cycle'])
    await expect.element(at(`target-1-${control}`)).toBeDisabled();
});

it('a target that the hub has lost is no other device', async () => {
  const hub = await open(detailsHub());
  // With an empty list there is no uid to compare, so the message must speak of a target that does
  // not answer, not of a replaced one.
  hub.showTargets([]);
  await expect.element(page.getByText('Мишень не отвечает. Проверьте её питание и кабель.')).toBeVisible();
});

it('the same board goes on under the address to which a change that was broken off has brought it', async () => {
  const hub = await open(detailsHub());
  const { uidHex } = hub.targets.node(1).identity;
  // The reverse of a replaced board: the uid stays and the address changes. The sheet was opened
  // for address 1, yet its test ids carry 9 afterwards, so it follows the board and not the
  // number.
  hub.showTargets([targetNode({ address: 9, uid: uidHex })]);
  await expect.element(at('target-9-raise')).toBeEnabled();
});

it('a command that a new connection overtook is neither called done nor repeated', async () => {
  const hub = await open(detailsHub());
  // The answer is held back across the reconnection, so that it belongs to a session that no
  // longer exists when it arrives.
  const lowering = held<void>();
  hub.targets.commands.runTargetCommand.mockReturnValueOnce(lowering.work);
  await at('target-1-lower').click();
  hub.show({ link: { session: undefined, phase: 'reconnecting' } });
  await expect.element(page.getByText('Восстановление связи…')).toBeVisible();
  hub.show({ link: { session: hubSession(), phase: 'ready' } });
  // Even a successful answer does not count here. The sheet cannot tell from it what state the
  // target is in under the new session, so it asks the user to check.
  lowering.resolve();
  await expect.element(problem()).toHaveTextContent('Команда не повторена; проверьте состояние мишени.');
  // One call is the lowering itself; a second would be a movement repeated without the user asking
  // for it.
  expect(hub.targets.commands.runTargetCommand).toHaveBeenCalledTimes(1);
});

it('each light is switched without touching the others', async () => {
  // A front value of 120 is neither off nor full, so a command that rebuilt it from on or off
  // instead of copying it would be noticed.
  const lighting = new TargetLighting({ front: 120, red: 255, green: 255, blue: 255 });
  const hub = await open(detailsHub(targetNode({ lighting, status: targetStatus({ redLed: true }) })));
  // White matches the current background, so this tap switches it off: three zeros, and the front
  // stays at 120.
  await at('target-1-backlight-white').click();
  expect(hub.targets.commands.setLighting).toHaveBeenLastCalledWith(
    1,
    new TargetLighting({ front: 120, red: 0, green: 0, blue: 0 }),
  );
  await at('target-1-backlight-blue').click();
  expect(hub.targets.commands.setLighting).toHaveBeenLastCalledWith(
    1,
    new TargetLighting({ front: 120, red: 0, green: 0, blue: 255 }),
  );
  // The red indicator was lit in the status, so it has to be sent along as lit.
  await at('target-1-led-green').click();
  expect(hub.targets.commands.setTestLeds).toHaveBeenLastCalledWith(1, { override: true, green: true, red: true });
  // The shown status reports no override, so the indicators are already automatic and the tap
  // sends nothing. The count stays at the one call made for green.
  await at('target-1-led-auto').click();
  expect(hub.targets.commands.setTestLeds).toHaveBeenCalledTimes(1);

  // From this firmware on the board can switch its status indication off, and doing so disables
  // the indicator buttons. The lights of the target do not depend on it, which the front light
  // shows by still being switched.
  hub.showTargets([targetNode({ firmwareMinor: 16, firmwarePatch: 15, statusIndicationEnabled: false })]);
  await expect.element(at('target-1-led-green')).toBeDisabled();
  await at('target-1-front-light').click();
  expect(hub.targets.commands.setLighting).toHaveBeenLastCalledWith(
    1,
    new TargetLighting({ front: 255, red: 0, green: 0, blue: 0 }),
  );
});

it('a series of test cycles is started with a number that the target can count', async () => {
  const hub = await open(detailsHub());
  await at('target-1-cycle').click();
  // One above the limit of 50 000. The refused number keeps the sheet open, so the chip can
  // replace it and the same start button then works.
  await page.getByLabelText('Количество циклов').fill('50001');
  await at('target-1-cycle-start').click();
  await expect.element(page.getByText('Введите число от 1 до 50 000')).toBeVisible();
  await button('1000').click();
  await at('target-1-cycle-start').click();
  await expect.poll(() => hub.targets.commands.runTargetCycles.mock.calls).toEqual([[1, 1000]]);

  await at('target-1-cycle').click();
  // The line becomes busy with another target only after the sheet was opened. The check therefore
  // has to be made when the cycles are started, not just when the button is offered.
  hub.show({ targets: { busyAddress: 2 } });
  await at('target-1-cycle-start').click();
  await expect.element(at('target-operation-error')).toHaveTextContent('Линия RS-485 занята. Команда не выполнена');
  // The one call is the earlier series of 1000; the second attempt did not reach the target.
  expect(hub.targets.commands.runTargetCycles).toHaveBeenCalledTimes(1);
});

it('the calibration of the drive stays on the screen until its stop is accepted', async () => {
  const hub = await open(detailsHub());
  await at('target-details-tab-settings').click();
  await button('Калибровать').click();
  // Keeps the calibration running until it is rejected further down, so both attempts to stop it
  // happen while it is under way.
  const calibrating = held<TargetMotorSpeedCalibrationStatus>();
  hub.targets.speed.autoCalibrateTargetMotorSpeed.mockReturnValueOnce(calibrating.work);
  await at('target-speed-calibration-start').click();
  // Going back must not close the dialog while the drive is being calibrated; the stop button
  // clicked next is inside it.
  overlays.back();
  // The first stop fails, and its reason appears in the dialog, which offers the stop again.
  hub.targets.commands.runTargetCommand.mockRejectedValueOnce(new TargetHubException('Связь прервалась'));
  await at('target-dialog-stop').click();
  await expect
    .element(at('target-speed-calibration'))
    .toHaveTextContent('Не удалось остановить калибровку: Связь прервалась');
  const stopping = held<void>();
  hub.targets.commands.runTargetCommand.mockReturnValueOnce(stopping.work);
  await at('target-dialog-stop').click();
  // It may have changed more than the speed before it was stopped.
  hub.targets.settings.readTargetSettings.mockClear();
  // The calibration ends before the stop is answered. The start button is back, but the dialog
  // must not close yet, because the stop itself is still unconfirmed.
  calibrating.reject(new TargetHubException('Калибровка остановлена'));
  await expect.element(at('target-speed-calibration-start')).toBeVisible();
  // Only now is the stop accepted, and with it the dialog closes and the settings are read again.
  stopping.resolve();
  await expect.element(at('target-speed-calibration')).not.toBeInTheDocument();
  await expect.poll(() => hub.targets.settings.readTargetSettings.mock.calls.length).toBeGreaterThan(0);
});

it('a target that a lost link left calibrating can be stopped where its calibration is shown, and why stays to be read', async () => {
  const hub = await open(detailsHub());
  await at('target-details-tab-settings').click();
  await button('Калибровать').click();
  const calibrating = held<TargetMotorSpeedCalibrationStatus>();
  hub.targets.speed.autoCalibrateTargetMotorSpeed.mockReturnValueOnce(calibrating.work);
  await at('target-speed-calibration-start').click();
  hub.show({ link: { session: undefined, phase: 'reconnecting' } });
  // The link goes first and the running call fails after it, so the dialog knows that the
  // calibration broke off but not what the drive is doing.
  calibrating.reject(new TargetHubException('Target Hub переподключился'));
  const dialog = at('target-speed-calibration');
  await expect.element(dialog).toHaveTextContent('проверьте состояние мишени');
  // The status that comes with the new link tells that the drive is still calibrating. This makes
  // the stop available although no call of this dialog is pending any more.
  hub.showTargets([targetNode({ status: targetStatus({ operation: 'motorSpeedCalibration', motorEnabled: true }) })]);
  hub.show({ link: { session: hubSession(), phase: 'ready' } });
  await expect.element(at('target-dialog-stop')).toBeEnabled();
  // Checked a second time, because the fresh status must not wipe out the explanation before the
  // user has read it.
  await expect.element(dialog).toHaveTextContent('проверьте состояние мишени');
});

it('says that a broken calibration has left its settings, and that a broken sensor keeps it from the next', async () => {
  const hub = detailsHub();
  // The original implementations are fetched before they are replaced. The new ones call them and
  // change only the Hall reading; calling the mock itself would end in endless recursion.
  const readSensors = hub.targets.settings.readTargetSensors.getMockImplementation();
  const readSettings = hub.targets.settings.readTargetSettings.getMockImplementation();
  const hall = { valid: false, state: 0, adc: 0 };
  hub.targets.settings.readTargetSensors.mockImplementation(
    async (address) => ({ ...(await readSensors?.(address)), hall }) as never,
  );
  // The settings bring their own copy of the sensor readings, so the broken sensor has to be put
  // in here as well, or the two sources would contradict each other.
  hub.targets.settings.readTargetSettings.mockImplementation(async (address) => {
    const settings = await readSettings?.(address);
    return { ...settings, sensors: { ...settings?.sensors, hall } } as never;
  });
  await open(hub);
  // The entry names the board by its uid. As long as it is listed, the sheet promises that the
  // former settings will come back; an empty list takes the message away.
  hub.show({ targets: { withTrialSettings: [{ uid: targetNode().identity.uidHex, place: '1-1-1' }] } });
  await expect.element(at('target-details')).toHaveTextContent('Прежние настройки вернутся сами');
  hub.show({ targets: { withTrialSettings: [] } });
  await expect.element(at('target-details')).not.toHaveTextContent('Прежние настройки');
  await at('target-details-tab-sensors').click();
  await at('target-1-auto-calibrate').click();
  await expect.element(page.getByText('Датчик Холла не отвечает.')).toBeVisible();
  // The reason is shown and the start is disabled, so the calibration cannot be begun with a
  // sensor that gives no valid reading.
  await expect.element(at('target-1-auto-start')).toBeDisabled();
});

it('the new firmware of a target shows how far it is, whoever began it', async () => {
  const hub = await open(detailsHub());
  // The transfer appears in the state of the hub without any tap in this sheet, so its progress
  // must come from there and not from something the sheet began itself.
  hub.show({
    targets: { busyAddress: 1 },
    firmware: { transfer: { fraction: 0.4, stage: 'Передача firmware · 40%' } },
  });
  await expect.element(at('target-details')).toHaveTextContent('Передача firmware · 40%');
  // It restarts into it.
  hub.showTargets([]);
  // An empty target list would otherwise be told as a target that does not answer. During the
  // transfer the progress has to stay.
  await expect.element(at('target-details')).toHaveTextContent('Передача firmware · 40%');
});

it('a setting that was not saved stays on the screen, and the search limit is not removed unasked', async () => {
  const hub = await open(detailsHub());
  await at('target-details-tab-settings').click();
  await page.getByText('Быстрый участок').click();
  // One above the accepted range, so it is refused in the dialog before anything is sent.
  await userEvent.fill(at('target-number-field'), '10001');
  await at('target-number-save').click();
  await expect.element(page.getByText('Допустимо 0…10000')).toBeVisible();
  await userEvent.fill(at('target-number-field'), '250');
  // Refuses the first valid save. The dialog has to stay open with the number in it, so that
  // saving again needs no new typing.
  hub.targets.settings.updateTargetConfiguration.mockRejectedValueOnce(
    new TargetHubException('Мишень не подтвердила новые настройки.'),
  );
  await at('target-number-save').click();
  await expect.element(at('target-number-error')).toHaveTextContent('Не удалось сохранить значение.');
  // The answer carries the configuration with the new value, and the row of the setting shows 250
  // from it.
  hub.targets.settings.updateTargetConfiguration.mockResolvedValueOnce(configuration.updating('raiseFastSteps', 250));
  await expect.poll(() => hub.targets.settings.readTargetSensors.mock.calls.length).toBeGreaterThan(0);
  await at('target-number-save').click();
  await expect.element(at('target-number-dialog')).not.toBeInTheDocument();
  await expect.element(at('target-setting-raiseFastSteps')).toHaveTextContent('250 шагов');

  await page.getByText('Предел поиска').click();
  // Zero would remove the search limit, so saving it asks first. Choosing to keep the protection
  // returns to the field with the 0 still in it and sends nothing.
  await userEvent.fill(at('target-number-field'), '0');
  await at('target-number-save').click();
  await button('Оставить защиту').click();
  await expect.element(at('target-number-field')).toHaveValue('0');
  // The two calls are the refused 250 and the accepted 250. Neither 10001 nor 0 reached the
  // target.
  expect(hub.targets.settings.updateTargetConfiguration).toHaveBeenCalledTimes(2);
});

it('a number of steps is tried, corrected and saved', async () => {
  const hub = await open(detailsHub());
  await at('target-details-tab-settings').click();
  // Several settings offer this button; the first one belongs to the extra steps after the first
  // Hall sensor, as the calls checked below show.
  await button('Проверить и довести').first().click();
  await button('Уменьшить значение на один шаг').click();
  await button('Проверить 19 шагов').click();
  await button('Добавить и выполнить один шаг вперёд').click();
  await button('Добавить и выполнить один шаг вперёд').click();
  // The value starts at 20. One less is tried as 19, and two single steps forward make 21, which
  // is one more than the start and so a correction of +1.
  await expect.element(page.getByText('поправка +1')).toBeVisible();
  hub.targets.settings.updateTargetConfiguration.mockResolvedValueOnce(
    configuration.updating('hallExtraStepsAfterFirst', 21),
  );
  await button('Сохранить').click();
  await expect.element(at('target-step-tuning')).not.toBeInTheDocument();
  // The position is tried once with 19; the two steps after it are sent as single jogs and not as
  // new positions. Only the final 21 is saved.
  expect(hub.targets.steps.positionTargetMotorSetting).toHaveBeenCalledWith(1, 'hallExtraStepsAfterFirst', 19);
  expect(hub.targets.steps.jogTargetMotorSetting).toHaveBeenCalledTimes(2);
  expect(hub.targets.settings.updateTargetConfiguration).toHaveBeenCalledWith(1, 'hallExtraStepsAfterFirst', 21);
});

it('a Hall calibration goes on where it was left, begins anew after its end, and can be begun anew', async () => {
  const hub = detailsHub();
  // Stands for the progress kept in the target. It starts as an ended calibration, so the dialog
  // begins with the neutral position although flags are set.
  let stageFlags = 7;
  // Read before the mock is replaced, so the new implementation can build on these settings
  // without calling itself.
  const settings = await hub.targets.settings.readTargetSettings(1);
  // The flags are looked up at each call, so a reading after a capture finds the progress that the
  // capture left behind.
  hub.targets.settings.readTargetSettings.mockImplementation(async () => ({
    ...settings,
    sensors: await hub.targets.settings.readTargetSensors(1),
    hallCalibration: { ...calibration, stageFlags },
  }));
  hub.targets.hall.captureTargetHallCalibration.mockImplementation(async (_, command) => {
    // Each capture leaves a fixed value: 9 gives 1, 10 gives 3, and 11 gives 15, which the dialog
    // takes as success. Any other command would reset the flags to 0.
    stageFlags = { 9: 1, 10: 3, 11: 15 }[command] ?? 0;
    return { ...calibration, stageFlags };
  });
  await open(hub);
  await at('target-details-tab-sensors').click();
  await at('target-1-calibrate').click();
  await at('target-1-capture-neutral').click();
  await at('target-1-capture-position-1').click();
  await expect.element(page.getByText('Шаг 3 из 3')).toBeVisible();
  // The sheet below the dialog can have a button of the same name, so the last one is taken.
  await button('Закрыть').last().click();
  await button('Продолжить').click();
  await button('Начать заново').click();
  await at('target-1-capture-neutral').click();
  await at('target-1-capture-position-1').click();
  await at('target-1-capture-position-2').click();
  await expect.element(at('target-1-calibration-success')).toBeVisible();
  // The first 9 and 10 come from the round that was left, the other three from the one begun anew.
  // Continuing and beginning anew send no capture of their own.
  expect(hub.targets.hall.captureTargetHallCalibration.mock.calls.map(([, command]) => command)).toEqual([
    9, 10, 9, 10, 11,
  ]);
});

it('after a lost connection to the server only the place is told again, not written again', async () => {
  const hub = await open(detailsHub());
  // Plays a target that accepts its new place: the place is noted first, which brings the server
  // into it, and then the hub shows the moved target.
  hub.places.setPlacement.mockImplementation(async (address, { cabinet, shelf, position }) => {
    const moved = targetNode({ address, place: [cabinet, shelf, position] });
    await places.note(placedBoard(moved));
    hub.showTargets([moved]);
  });
  // Only the first message to the server fails. The target has its new place by then, so the two
  // disagree and the sheet has to say which half is done.
  bind.mockRejectedValueOnce(new Error('offline'));
  await at('target-details-tab-settings').click();
  await at('target-settings-tab-placement').click();
  await userEvent.selectOptions(at('target-place-position'), '7');
  await expect
    .element(problem())
    .toHaveTextContent('Размещение сохранено в мишени, но серверная привязка не обновлена.');
  await button('Повторить').click();
  await expect.element(problem()).not.toBeInTheDocument();
  // The retry must not write to the target a second time. The server hears the same place twice,
  // the failed attempt and its repetition, both with address 1 and number 7.
  expect(hub.places.setPlacement).toHaveBeenCalledTimes(1);
  expect(bind.mock.calls.map(([{ rs485Address, targetNumber }]) => [rs485Address, targetNumber])).toEqual([
    [1, 7],
    [1, 7],
  ]);
});

it('a target stays open under its new address, and the server learns it', async () => {
  const hub = await open(detailsHub());
  // The uid has to be that of the board the sheet was opened for; with another one the sheet would
  // report a different device instead of following it to address 9.
  const moved = targetNode({ address: 9, uid: '1'.padStart(24, '0'), place: [1, 1, 1] });
  hub.places.addresses.changeTargetAddress.mockImplementation(async () => {
    await places.note(placedBoard(moved));
    hub.showTargets([moved]);
    return moved;
  });
  await at('target-details-tab-settings').click();
  await at('target-settings-tab-placement').click();
  await at('target-address-change').click();
  // One above the highest accepted address, 254, so it is refused in the dialog.
  await userEvent.fill(at('target-address-field'), '255');
  await at('target-address-save').click();
  await expect.element(page.getByText('Введите адрес от 1 до 254')).toBeVisible();
  // Leading zeros do not matter: 009 is taken as address 9.
  await userEvent.fill(at('target-address-field'), '009');
  await at('target-address-save').click();
  await expect.element(page.getByText('На связи · RS-485 №9')).toBeVisible();
  // Polled, because telling the server is not tied to the moment when the new address appears on
  // the screen.
  await expect.poll(() => bind.mock.lastCall?.[0].rs485Address).toBe(9);
});

it('a right that is lost while the sheet is open is lost at once', async () => {
  const hub = await open(detailsHub());
  await at('target-details-tab-settings').click();
  // Establishes that the right was there before, so that the disabled button at the end can only
  // come from its loss.
  await expect.element(button('Калибровать')).toBeEnabled();
  mayConfigure = false;
  // Changing a plain variable renders nothing by itself. An empty change of the hub makes the
  // sheet render again and ask for the right anew.
  hub.show({});
  await expect.element(button('Калибровать')).toBeDisabled();
});
