/*
 * Plays radio faults against a simulated fleet under fake time and checks that a live gun still
 * gets its stop, stays known, or loses its alarm. Gun 1 is started with 20 shots before each test.
 * The tests share `range`; the restart test puts a second fleet there, and the clean-up disposes
 * whichever one it holds last.
 */
import { TabletLink } from '@sim/radio/tablet-link';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { boardGatt } from '@/platform/board-wire';
import type { AirRequest } from '@/platform/sim/radio-air';
import { withFakeTime } from '../testing/fake-time';
import { passTime, SimulatedFleet, startSimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();
let range: SimulatedFleet;
beforeEach(async () => {
  range = await startSimulatedFleet();
  await range.fleet.prepareSourceShotCapture({ deviceId: range.id(1) });
  await range.fleet.startGame({ deviceId: range.id(1), semiAutomaticOnly: false, shots: 20, timeSeconds: 255 });
});
afterEach(() => range.fleet.dispose());

const isLive = () => range.board(1).limits.shots > 0;

/**
 * The first matching request made while gun 1 is connected gets a promise that never settles;
 * later ones go through.
 */
function loseAnswer(isIt: (request: AirRequest) => boolean): void {
  // Taken before the spy is set, or the mock would call itself.
  const { ask } = TabletLink.prototype;
  let isLost = false;
  vi.spyOn(TabletLink.prototype, 'ask').mockImplementation(function (this: TabletLink, request) {
    if (isLost || !isIt(request) || !range.board(1).connected) return ask.call(this, request);
    isLost = true;
    return new Promise(() => {});
  });
}

it.each([
  ['is being secured', boardGatt.control.settings],
  ['tells how it is paired', boardGatt.control.pairingStatus],
  ['tells whose it is', boardGatt.shots.request],
  ['is told to report its answers', boardGatt.shots.answer],
  ['tells what it has left', boardGatt.control.limits],
])('a stop reaches a live gun soon though an answer is lost while it %s', async (_, characteristic) => {
  range.board(1).dropLink();
  await until(() => range.device(1).phase !== 'ready');
  // Set once the old link is gone, so that the loss falls on the new one.
  loseAnswer((request) => 'handle' in request && request.handle.endsWith(characteristic));
  await passTime(2000);
  // Not awaited, since fake time has to pass meanwhile; when stopGame fails, the stop is left to
  // blockWhenReached.
  void range.fleet.stopGame(range.id(1)).catch(() => range.fleet.blockWhenReached(range.id(1)));
  await passTime(2500);
  expect(isLive()).toBe(false);
});

it('a stop reaches a live gun soon after a restart, though the answer is lost that tells which gun it is', async () => {
  // Otherwise one of them could use up the single loss with its own serial number.
  for (const number of [2, 3, 4]) range.board(number).switchPower(false);
  range.kill();
  const { yard, preferences } = range;
  range = new SimulatedFleet({ yard, preferences });
  loseAnswer((request) => 'handle' in request && request.handle.endsWith(boardGatt.identity.serialNumber));
  await range.fleet.start();
  await range.fleet.blockAfterRestart('PLX-0001');
  await passTime(3000);
  expect(isLive()).toBe(false);
});

it('a live gun is never given up, however many of its answers are cut off', async () => {
  const { radio } = range.board(1);
  const report = radio.report.bind(radio);
  const cutting = vi.spyOn(radio, 'report').mockImplementation((characteristic, value) => {
    // Only these answers are cut: 50 bytes arrive as 20, and up to 20 stay whole.
    report(characteristic, characteristic.uuid === boardGatt.shots.answer ? value.slice(0, 20) : value);
  });
  range.board(1).dropLink();
  await passTime(20_000);
  expect(range.device(1).phase).not.toBe('failed');
  cutting.mockRestore();
  range.fleet.blockWhenReached(range.id(1));
  await until(() => !isLive(), 'the stop');
});

it('a gun in play stays known though its serial number is cut off when it is back', async () => {
  const { make } = range.board(1);
  const { serialNumber } = make;
  range.board(1).dropLink();
  // Not empty, so it could pass for a serial number; readIdentity keeps the one already known.
  Object.assign(make, { serialNumber: 'PLX-' });
  await passTime(5000);
  Object.assign(make, { serialNumber });
  expect(range.device(1).serialNumber).toBe(serialNumber);
});

it('a gun that reads 0/0 is called dangerous no longer, though no command reaches it', async () => {
  const board = range.board(1);
  board.dropLink();
  // Changed while unlinked, so the console still remembers a live gun; with its writes lost,
  // reading 0/0 has to end the alarm.
  board.writeLimits({ shots: 0, timeSeconds: 0 }, false);
  board.faults.loseWrites = 1000;
  range.fleet.blockWhenReached(range.id(1));
  expect(range.device(1).requiresSafetyStop).toBe(true);
  await until(() => !range.device(1).requiresSafetyStop, 'the end of the alarm');
});
