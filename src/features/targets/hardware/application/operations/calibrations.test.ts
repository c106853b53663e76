/*
 * Runs whole calibrations of simulated targets through the console's controller, under fake time,
 * and checks what they leave behind: the settings, the motor and what the console reports. Most
 * speed tests read the settings first, disturb the trials by a stop, lost answers, a dropped link
 * or a reload, and then expect the same settings again. The Hall sensor and step tests check
 * results, refusals and the timeout.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import type { TargetSettingsData } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';

/**
 * Shared by all tests here and replaced on a reload, so that the hook after each test ends the
 * console that is current then.
 */
let console: ConsoleHub;

withFakeTime();
beforeEach(async () => {
  console = await ConsoleHub.open();
});
afterEach(() => outcome(console.end()));

/**
 * The first value is the one that the speed trials change, the second is the target's own pause,
 * which must outlast them.
 */
const settingsOf = async (address: number) => {
  const { configuration } = (await outcome(
    console.controller.targets.settings.readTargetSettings(address),
  )) as TargetSettingsData;
  return [configuration.value('hallStabilizeMs'), configuration.value('cycleAfterRaiseWaitMs')];
};

it('finds the speed and the shortest wait of a target, and gives it back its own pause', async () => {
  const [, pause] = await settingsOf(2);
  // A set keeps the order of first appearance, so repeated progress within a stage collapses and
  // the order of the stages can still be compared.
  const seen = new Set<string>();
  const work = console.controller.targets.speed.autoCalibrateTargetMotorSpeed(2, ({ stage }) => seen.add(stage));
  expect(await outcome(work)).toMatchObject({ state: 'complete' });
  const { selectedStabilizationMs } = await work;
  expect([...seen]).toEqual(['speed', 'stabilizationSearch', 'stabilizationVerify']);
  expect(await settingsOf(2)).toEqual([selectedStabilizationMs, pause]);
  expect(console.controller.targets.busyAddress).toBeUndefined();
});

it.each(['speed', 'stabilizationSearch', 'stabilizationVerify'])(
  'the operator stops it during "%s": the motor does not start again, and the settings are as before',
  async (when) => {
    const before = await settingsOf(2);
    console.range.hub.radio.faults.answerDelayMs = 60;
    let stop: Promise<void> | undefined;
    const work = console.controller.targets.speed.autoCalibrateTargetMotorSpeed(2, ({ stage }) => {
      // Progress comes more than once in a stage; only the first report schedules the stop, 260 ms
      // later, so that it falls inside the stage.
      if (stage === when) stop ??= sleep(260).then(() => console.controller.targets.commands.runTargetCommand(2, 19));
    });
    expect(await outcome(work)).toBe('Калибровка скорости остановлена.');
    await outcome(stop as Promise<void>);
    const { drive } = console.range.target(2);
    // Ten more seconds give a motor that wrongly started again the time to show it.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(drive.busy).toBe(false);
    expect(await settingsOf(2)).toEqual(before);
  },
);

// A poll of a calibrated target asks up to three times: after two lost answers the third attempt
// succeeds, while three lost ones use up every attempt. With 99 the answers needed for giving the
// settings back are lost as well, hence the other message.
it.each([
  [2, 'ends nothing', expect.objectContaining({ state: 'complete' })],
  [3, 'ends it, and the target gets its settings back', expect.stringContaining('command 0x3 failed')],
  [
    99,
    'ends it, and the operator reads of the settings',
    'Калибровка прервана. Прежние настройки мишени ещё не восстановлены.',
  ],
])('%i answers lost on the bus: that %s', async (loseReplies, _, end) => {
  const before = await settingsOf(2);
  const target = console.range.target(2);
  let isLosing = false;
  const work = console.controller.targets.speed.autoCalibrateTargetMotorSpeed(2, ({ stage }) => {
    if (stage !== 'stabilizationSearch' || isLosing) return;
    // Set once, or later reports of the stage would refill the count of answers to lose.
    isLosing = true;
    setTimeout(() => Object.assign(target, { loseReplies }), 300);
  });
  expect(await outcome(work)).toEqual(end);
  // This calibration completed, so the target rightly has new settings and there is nothing to
  // compare with the old ones.
  if (loseReplies === 2) return;
  // The bus answers again; the settings must then return without another call from the operator.
  target.loseReplies = 0;
  await vi.advanceTimersByTimeAsync(5000);
  expect(await settingsOf(2)).toEqual(before);
});

it.each([
  ['a lost link', async () => console.range.hub.radio.dropLink()],
  [
    'a reload',
    async () => {
      // The variable itself is replaced, so the waits and reads further down ask the console that
      // came after the reload.
      console = await console.again();
    },
  ],
])('a target has its own settings again after %s in the middle of its trials', async (_, happens) => {
  const before = await settingsOf(2);
  let isReached = false;
  const work = console.controller.targets.speed.autoCalibrateTargetMotorSpeed(2, ({ testStabilizationMs }) => {
    // Latches once a trial value of 150 ms is reported, so that the interruption comes while the
    // target runs on settings that are not its own.
    isReached ||= testStabilizationMs === 150;
  });
  const end = outcome(work);
  await console.until(() => isReached);
  await vi.advanceTimersByTimeAsync(200);
  await happens();
  expect(await end).toEqual(expect.any(String));
  const uid = console.range.target(2).uid;
  await console.until(() => console.controller.link.phase === 'ready');
  // The order of these checks matters: the target is first listed as still having trial settings,
  // then the list empties, and only then can its own settings be read.
  expect(console.controller.targets.withTrialSettings).toEqual([{ uid: hexUpper(uid), place: '1-1-2' }]);
  await console.until(() => console.controller.targets.withTrialSettings.length === 0, 10_000);
  expect(await settingsOf(2)).toEqual(before);
});

it('calibrates the magnetic sensor by itself, and point by point by hand', async () => {
  const { controller } = console;
  expect(await outcome(controller.targets.hall.autoCalibrateTargetHall(1, () => {}))).toMatchObject({ stageFlags: 15 });
  // Point 11 on its own is refused; either wording passes, the one about the order of points or
  // the one asking to raise the target.
  expect(await outcome(controller.targets.hall.captureTargetHallCalibration(1, 11))).toMatch(/по порядку|поднимите/);
});

it('every console knows of a target whose sensor somebody has left half calibrated', async () => {
  const [known, unknown] = [1, 2].map((address) => hexUpper(console.range.target(address).uid));
  const missing = () => [known, unknown].map((uid = '') => console.controller.targets.hall.isMissing(uid));
  // One point captured by hand leaves the calibration of target 2 unfinished, while target 1 is
  // untouched.
  await outcome(console.controller.targets.hall.captureTargetHallCalibration(2, 9));
  expect(missing()).toEqual([false, true]);
  console = await console.again();
  // A new console reports nothing missing at first and learns of target 2 only afterwards, so the
  // next check has to wait.
  expect(missing()).toEqual([false, false]);
  await console.until(() => missing()[1] === true);
  await outcome(console.controller.targets.hall.autoCalibrateTargetHall(2, () => {}));
  expect(missing()).toEqual([false, false]);
});

it('shows on the target where a setting of steps brings it', async () => {
  const { controller } = console;
  expect(await outcome(controller.targets.steps.positionTargetMotorSetting(1, 'lowerBatchSteps', 20))).toBeUndefined();
  expect(await outcome(controller.targets.steps.jogTargetMotorSetting(1, 'lowerBatchSteps', 1))).toBeUndefined();
  // A jog moves by one step only: 1 was accepted above, 2 is refused.
  expect(await outcome(controller.targets.steps.jogTargetMotorSetting(1, 'lowerBatchSteps', 2))).toMatch(/must be 1/);
});

it('a motor does not run on when its calibration takes longer than it may', async () => {
  const { drive } = console.range.target(2);
  // Bound before the spy replaces it, otherwise the mock would call itself without end.
  const perform = drive.perform.bind(drive);
  vi.spyOn(drive, 'perform').mockImplementation((operation, work) =>
    perform(operation, () => work(() => new Promise(() => {}))),
  );
  const work = console.controller.targets.hall.autoCalibrateTargetHall(2, () => {});
  expect(await outcome(work, 150_000)).toBe('Автокалибровка не завершилась вовремя. Двигатель остановлен.');
  expect(drive.busy).toBe(false);
});
