/*
 * Checks that Stop brings a moving target to rest within a second, whatever else keeps the hub,
 * the radio or the console busy. The console is connected to a simulated bus with addresses up to
 * 80, and target 80 is the one that moves and is stopped. The tests differ in what competes with
 * the stop: single troubles, a flood of noted events, a queue of requests, or a demonstration of
 * all targets. Time is simulated, so the second is counted on the fake clock.
 */
import { newTarget } from '@sim/hub/seed-hub';
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hearLog } from '@/features/range/testing/random-play';
import { weathers } from '@/platform/sim/weather';
import { defaultTargetDemoSettings } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';
import { stoppingStage } from '../demonstration/demo-status-text';

let console: ConsoleHub;
withFakeTime();
beforeEach(async () => {
  hearLog();
  console = new ConsoleHub({ weather: weathers.ordinary });
  const { controller, range } = console;
  // The boards join those that the simulated range already has. So many are needed to make
  // readings and queues long enough for a stop to be held up by them.
  for (let address = 6; address <= 80; address += 1) {
    const board = newTarget(address);
    board.switchPower(true);
    board.address = address;
    range.hub.bus.connect(board);
  }
  // The hub gets to look for the new boards before the console connects.
  range.hub.watch.rescan();
  await vi.advanceTimersByTimeAsync(100);
  controller.start();
  await console.until(() => controller.link.phase === 'ready');
});
afterEach(() => outcome(console.end()));

/**
 * Starts the trouble and returns at once or with a promise; the test does not wait for it to end.
 */
const situations: Readonly<Record<string, (console: ConsoleHub) => unknown>> = {
  'the targets are read anew': ({ controller }) => controller.targets.refreshInventory(),
  'another target takes its firmware': ({ controller }) =>
    controller.firmware.updateTargetFirmware(2, targetPackage('1.18.0', 20_000)),
  'the hub takes its firmware': ({ controller }) => controller.firmware.updateHubFirmware(hubImage('2.2.0')),
  'every target has something to tell': ({ range }) => {
    for (const board of range.hub.bus.targets.slice(0, 79)) board.drive.hit();
  },
  'an answer gets lost': ({ controller, range }) => {
    range.hub.channel.loseResults = 1;
    return controller.targets.settings.readTargetSensors(2);
  },
  'its own answer gets lost': ({ range }) => Object.assign(range.hub.channel, { loseResults: 1 }),
  'a command gets lost': ({ controller, range }) => {
    range.hub.radio.faults.loseWrites = 1;
    return controller.targets.settings.readTargetSensors(2);
  },
  'its own command gets lost': ({ range }) => Object.assign(range.hub.radio.faults, { loseWrites: 1 }),
  'the confirmation of its command gets lost': ({ range }) => Object.assign(range.hub.radio.faults, { loseAnswers: 1 }),
  'the radio is used for a board': ({ boards }) => Object.assign(boards, { areUpdating: true }),
  'a new link was made': ({ range }) => range.hub.radio.dropLink(),
};

it.each(Object.keys(situations))('a moving target stands still within a second while %s', async (name) => {
  const { controller, range } = console;
  const { drive } = range.target(80);
  // 3000 cycles keep the motor running far beyond the test, so a target at rest has been stopped
  // and has not just finished.
  await outcome(controller.targets.commands.runTargetCycles(80, 3000));
  // The disturbing work may fail because of the stop or the trouble itself. That is not what is
  // tested, so its rejection is swallowed.
  Promise.resolve(situations[name]?.(console)).catch(() => undefined);
  await vi.advanceTimersByTimeAsync(300);
  // A dropped link has to be made again first: the second is counted from a moment at which there
  // is a session to send on.
  await console.until(() => controller.link.session !== undefined);
  // Without this a trouble that had itself ended the movement would let the test pass.
  expect(drive.busy).toBe(true);
  const stopped = controller.targets.commands.runTargetCommand(80, 19);
  await console.until(() => !drive.busy, 1000);
  expect(await outcome(stopped)).toBeUndefined();
  // Time for anything late, such as a repeated command, to set the motor going again.
  await vi.advanceTimersByTimeAsync(5000);
  expect(drive.busy).toBe(false);
  // The array must match in length as well, so this also proves that a single press leaves a
  // single audit record.
  expect(console.audits.filter(({ kind }) => kind === 'stop')).toMatchObject([{ address: 80, result: 'completed' }]);
});

it('a moving target stands within a second while the hub tells what it noted alone, and however often somebody presses Stop, nothing of that is lost', async () => {
  const { controller, range } = console;
  const { bus, radio } = range.hub;
  const [noted, heard] = [vi.fn(), vi.fn()];
  bus.noted.listen(noted);
  controller.journal.movements.listen(heard);
  await outcome(controller.targets.commands.runTargetCycles(80, 3000));
  // Without a link the hub must keep to itself what happens: 8 rounds over 79 boards are 632 hits,
  // which is why more than 500 notes are expected below.
  radio.dropLink();
  await console.until(() => controller.link.session === undefined);
  for (let round = 0; round < 8; round += 1) {
    for (const { drive } of bus.targets.slice(0, 79)) {
      drive.hit();
      drive.raised = true;
    }
  }
  await console.until(() => controller.link.session !== undefined);
  await vi.advanceTimersByTimeAsync(500);
  // A press may fail while others are under way. What counts is the target and the notes, so the
  // rejection is dropped.
  const stop = () => controller.targets.commands.runTargetCommand(80, 19).catch(() => undefined);
  // Pressed once by hand, because the interval fires for the first time only after 500 ms, half of
  // the time allowed.
  void stop();
  const presses = setInterval(stop, 500);
  await console.until(() => !range.target(80).drive.busy, 1000);
  await console.until(() => controller.link.phase === 'ready');
  clearInterval(presses);
  expect(noted.mock.calls.length).toBeGreaterThan(500);
  // Equal numbers show that the repeated stops have pushed none of the noted events out of the
  // way.
  await console.until(() => heard.mock.calls.length === noted.mock.calls.length);
});

it('a movement that still waits for its turn does not begin after the stop', async () => {
  const { controller, range } = console;
  const { drive } = range.target(80);
  // 79 requests are put ahead of the cycles, which are therefore still waiting when Stop is
  // pressed 10 ms later.
  for (let address = 1; address < 80; address += 1)
    controller.targets.settings.readTargetStatus(address).catch(() => undefined);
  const cycles = outcome(controller.targets.commands.runTargetCycles(80, 3000));
  await vi.advanceTimersByTimeAsync(10);
  expect(await outcome(controller.targets.commands.runTargetCommand(80, 19))).toBeUndefined();
  expect(await cycles).toBe('Мишень остановлена.');
  // Not one cycle was ever asked of the drive: the order was taken out of the queue and not
  // stopped after its start.
  expect(drive.cycles.requested).toBe(0);
});

it.each(['their new reading', 'a lost command'])(
  'a demonstration of all targets is being ended within a second after %s',
  async (trouble) => {
    const { controller, range } = console;
    range.hub.bus.targets.forEach((board, index) => {
      // Gives the boards places of their own, 20 to a shelf: index 45 hangs on shelf 3, position
      // 6.
      board.location = { cabinet: 1, shelf: 1 + Math.floor(index / 20), position: 1 + (index % 20) };
    });
    await outcome(controller.targets.refreshInventory());
    await outcome(
      controller.demonstration.startSequentialTargetDemo(
        [...controller.targets.nodes.keys()],
        defaultTargetDemoSettings,
      ),
    );
    // Makes the hub read its targets again during the demonstration. The check below makes sure
    // that both really overlap.
    range.hub.watch.rescan();
    await vi.advanceTimersByTimeAsync(300);
    expect([controller.demonstration.isRunning, controller.link.phase]).toEqual([true, 'discovering']);
    if (trouble === 'a lost command') range.hub.radio.faults.loseWrites = 1;
    const stopped = outcome(controller.demonstration.stopSequentialTargetDemo());
    const { show } = range.hub;
    // Within the second it is enough that the hub has begun to end the demonstration; the targets
    // may still be moving. The order itself only has to succeed.
    await console.until(() => !show.status.running || show.status.phase === stoppingStage, 1000);
    expect(await stopped).toBeUndefined();
  },
);
