/*
 * Plays the hub demonstration against a simulated hub, from start to stop, through lost answers,
 * broken links, reloaded pages and refused starts. A fresh console is opened before each test and
 * ended after it, and time is faked, so waiting means advancing timers. Calls go through outcome,
 * which yields undefined on success and the message on failure, so both are compared as plain
 * values. Several tests look at the console's belief and at the hub's own running flag, because
 * the two may differ while there is no link.
 */
import { newTarget } from '@sim/hub/seed-hub';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { defaultTargetDemoSettings as settings } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';

/**
 * Replaced when a test reloads the page, so anything taken from the old one, such as its
 * demonstration, must be fetched again.
 */
let console: ConsoleHub;

withFakeTime();
beforeEach(async () => {
  console = await ConsoleHub.open();
});
afterEach(() => outcome(console.end()));

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

it('plays until the operator stops it; meanwhile nobody else moves a target', async () => {
  const { controller } = console;
  const { demonstration } = console.controller;
  // The repeated address is dropped before the start, so this plays with targets 1 and 2.
  expect(await outcome(demonstration.startSequentialTargetDemo([1, 1, 2], settings))).toBeUndefined();
  expect(demonstration.isRunning).toBe(true);
  await console.until(() => /^(Подъём|Все мишени подняты|Опускание)/.test(demonstration.statusText ?? ''));
  // A running demonstration occupies the hub's traffic, and that refuses even target 3, which does
  // not take part.
  expect(await outcome(controller.targets.commands.runTargetCommand(3, 16))).toBe(
    'Another target command is in progress',
  );
  expect(await outcome(demonstration.startSequentialTargetDemo([1], settings))).toBe('Демо мишеней уже запущено');
  expect(await outcome(demonstration.stopSequentialTargetDemo())).toBeUndefined();
  expect([demonstration.isRunning, demonstration.isBusy]).toEqual([false, false]);
  expect(demonstration.statusText).toMatch(/^Демо остановлено/);
});

it.each(['sequential', 'randomRange'] as const)('is stopped at any moment of its start: %s', async (mode) => {
  const { range, preferences } = console;
  preferences.durable = () => sleep(8);
  const { demonstration } = console.controller;
  // The delays let the stop fall before, during and after the handing over of the start. The
  // rounds share one console, so each must end completely: a start is refused while anything still
  // counts as running.
  for (const afterMs of [0, 2, 5, 10, 20]) {
    const started = outcome(demonstration.startSequentialTargetDemo([1, 2], { ...settings, mode }));
    await pass(afterMs);
    const stopped = outcome(demonstration.stopSequentialTargetDemo());
    // Neither call may fail: a start that was overtaken by a stop asks for the status instead of
    // beginning.
    expect([await started, await stopped]).toEqual([undefined, undefined]);
    expect([demonstration.isRunning, range.hub.show.status.running]).toEqual([false, false]);
  }
});

it('is stopped again when an answer is lost', async () => {
  const { range } = console;
  const { demonstration } = console.controller;
  await outcome(demonstration.startSequentialTargetDemo([1, 2], settings));
  range.hub.channel.loseResults = 1;
  const first = outcome(demonstration.stopSequentialTargetDemo());
  await pass(100);
  // Without an answer the targets may still move, so the demonstration counts as running while the
  // stop is open.
  expect([demonstration.isRunning, demonstration.isStopping]).toEqual([true, true]);
  expect(await outcome(demonstration.stopSequentialTargetDemo(), 2000)).toBeUndefined();
  // The first request has to end too, since the demonstration stays busy while one stop is open.
  await first;
  expect([demonstration.isRunning, demonstration.isBusy]).toEqual([false, false]);
});

it('goes on without the tablet, which says so, finds it running and can stop it', async () => {
  const { controller, range } = console;
  const { demonstration } = console.controller;
  await outcome(demonstration.startSequentialTargetDemo([1, 2], settings));
  range.hub.radio.dropLink();
  await console.until(() => controller.link.phase !== 'ready');
  // A lost link alone is not out of sight; that also takes a reported connection error or a stop
  // that is still owed.
  expect([demonstration.isRunning, demonstration.isOutOfSight]).toEqual([true, false]);
  expect([demonstration.statusText, demonstration.error]).toEqual([
    expect.stringContaining('не подходите к мишеням'),
    undefined,
  ]);
  await console.until(() => controller.link.phase === 'ready');
  // The new connection asks the hub for its status and takes the demonstration over as running.
  expect([demonstration.isRunning, demonstration.isOutOfSight]).toEqual([true, false]);
  await pass(2000);
  expect(await outcome(demonstration.stopSequentialTargetDemo())).toBeUndefined();
  expect(demonstration.isRunning).toBe(false);
});

it('is known to a page that was reloaded out of reach of the hub, and stops when somebody has wanted that', async () => {
  const { range } = console;
  await outcome(console.controller.demonstration.startSequentialTargetDemo([1, 2], settings));
  range.hub.radio.moveInRange(false);
  // The new page knows of the demonstration just from the note that the start wrote before the hub
  // was told.
  console = await console.again();
  await pass(100);
  const { demonstration } = console.controller;
  expect(demonstration.statusText).toMatch(/^Связываемся .* может продолжаться/);
  await console.until(() => demonstration.isOutOfSight);
  expect(demonstration.statusText).toMatch(/прервалась\. Демо может продолжаться/);
  // With no session this sends nothing; it notes that the hub is to be stopped later, and the note
  // outlives the next reload.
  await outcome(demonstration.stopSequentialTargetDemo());
  console = await console.again();
  await pass(100);
  expect([console.controller.demonstration.isStopping, range.hub.show.status.running]).toEqual([true, true]);
  range.hub.radio.moveInRange(true);
  // On connecting, the owed stop is sent in place of the usual question for the status.
  await console.until(() => !range.hub.show.status.running);
  await console.until(() => !console.controller.demonstration.isRunning);
  // One more reload shows that the note was erased once the hub reported the end.
  console = await console.again();
  await pass(100);
  expect(console.controller.demonstration.isOutOfSight).toBe(false);
});

it.each(['before', 'while', 'after'])(
  'a stop that is pressed %s the link breaks is obeyed when it is back',
  async (when) => {
    const { controller, range } = console;
    const { demonstration } = controller;
    await outcome(demonstration.startSequentialTargetDemo([1, 2], settings));
    if (when === 'before') range.hub.radio.faults.loseWrites = 99;
    if (when === 'after') range.hub.radio.moveInRange(false);
    // Just the last case waits here for the session to go; the other two press stop while it still
    // stands.
    await console.until(() => when !== 'after' || controller.link.session === undefined);
    const stopped = outcome(demonstration.stopSequentialTargetDemo());
    if (when === 'while') range.hub.radio.moveInRange(false);
    await console.until(() => controller.link.session === undefined);
    expect([demonstration.isStopping, demonstration.statusText]).toEqual([
      true,
      expect.stringContaining('остановится'),
    ]);
    // The interrupted stop ends without an error although the hub plays on, because it has become
    // an order for the next connection.
    expect([await stopped, range.hub.show.status.running]).toEqual([undefined, true]);
    // Writes must get through again before the owed stop can reach the hub.
    range.hub.radio.faults.loseWrites = 0;
    range.hub.radio.moveInRange(true);
    await console.until(() => !range.hub.show.status.running);
    await console.until(() => controller.link.phase === 'ready' && !demonstration.isRunning);
    expect(demonstration.isBusy).toBe(false);
  },
);

it('a target without power ends no demonstration that never ran', async () => {
  const { controller, range } = console;
  range.target(3).switchPower(false);
  await console.until(() => controller.targets.nodes.get(3)?.online === false);
  // An offline target is named as the culprit just when the hub itself has broken a demonstration
  // off.
  expect(controller.demonstration.error).toBeUndefined();
});

it('the hub obeys also when its targets take long to come to rest', async () => {
  const { demonstration } = console.controller;
  const { drive } = console.range.target(2);
  // Bound before the spy replaces it, so that the delayed call still lowers the real drive.
  const lower = drive.lower.bind(drive);
  await outcome(demonstration.startSequentialTargetDemo([1, 2], settings));
  await console.until(() => /^Все мишени подняты/.test(demonstration.statusText ?? ''));
  // 20 seconds is well past the 6 seconds allowed for a stop. That limit starts anew whenever the
  // hub reports its stopping stage, so slow targets do not make the stop fail.
  vi.spyOn(drive, 'lower').mockImplementation(() => void setTimeout(lower, 20_000));
  vi.spyOn(drive, 'busy', 'get').mockImplementation(() => drive.raised);
  expect(await outcome(demonstration.stopSequentialTargetDemo())).toBeUndefined();
  expect([demonstration.isRunning, demonstration.error]).toEqual([false, undefined]);
});

it('names the target that broke it off', async () => {
  const { range } = console;
  const { demonstration } = console.controller;
  range.target(2).drive.jammed = true;
  await outcome(demonstration.startSequentialTargetDemo([1, 2], settings));
  await console.until(() => !demonstration.isRunning);
  // The culprit is looked up whenever the error is read, so a fault that becomes known after the
  // end still gives the target its name.
  await pass(1000);
  expect(String(demonstration.error)).toContain('Мишень №1-1-2 не двигается');
});

it('plays with as many targets as the hub can be told', async () => {
  const { controller, range } = console;
  const { demonstration } = console.controller;
  // These are 125 more boards beside the ones already there, so the list exceeds the limit of 125
  // and is cut.
  for (let address = 6; address <= 130; address += 1) {
    const board = newTarget(address);
    board.switchPower(true);
    // A target without a placement would make the whole start fail.
    Object.assign(board, { address, location: { cabinet: 2, shelf: 1, position: address } });
    range.hub.bus.connect(board);
  }
  // Addresses are checked against the known nodes, so the new boards must be read in first.
  await outcome(controller.targets.refreshInventory());
  expect(
    await outcome(demonstration.startSequentialTargetDemo([...controller.targets.nodes.keys()], settings)),
  ).toBeUndefined();
  expect(demonstration.statusText).toContain('первые 125 мишеней');
});

it('is refused before anything is sent when a target is missing', async () => {
  const { demonstration } = console.controller;
  const random = { ...settings, mode: 'randomRange' } as const;
  // Two equal addresses count as one target, too few for a random change.
  expect(await outcome(demonstration.startSequentialTargetDemo([1, 1], random))).toMatch(/минимум две мишени/);
  expect(await outcome(demonstration.startSequentialTargetDemo([], settings))).toBe('Нет мишеней для запуска демо');
  expect(await outcome(demonstration.startSequentialTargetDemo([1, 9], settings))).toMatch(
    /^Мишень RS-485 №9 недоступна/,
  );
  // The refusals come before the traffic is occupied, so there is nothing to release.
  expect(demonstration.isRunning).toBe(false);
});
