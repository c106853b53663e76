/*
 * Runs RangeDeviceAutoBinder under fake time against simulated boards and a simulated server, and
 * checks which boards it binds, how often it asks and when it keeps still. beforeEach opens
 * everything as the user tech but leaves start() to the test, so that failures or delays can be
 * set up first. The count of device.resolve requests on the server measures how often a binding
 * was attempted.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, type SimulatedFleet, startSimulatedFleet, until } from '@/features/devices/testing/simulated-fleet';
import { SignedInTablet } from '@/features/range/testing/signed-in-location';
import type { RangeOperationsController } from '../operations-controller';
import { RangeDeviceAutoBinder } from './device-auto-binder';

let tablet: SignedInTablet;
let boards: SimulatedFleet;
let operations: RangeOperationsController;
let binder: RangeDeviceAutoBinder;
const onDeviceBound = vi.fn();

async function open(user: string): Promise<void> {
  tablet = await SignedInTablet.of(user);
  boards = await startSimulatedFleet();
  operations = tablet.open();
  operations.boundDevices.listen(onDeviceBound);
  binder = new RangeDeviceAutoBinder({ fleet: boards.fleet, operations });
}

withFakeTime();

beforeEach(async () => {
  // The mock is shared by the tests, so its calls are cleared before new operations can report to
  // it.
  onDeviceBound.mockClear();
  await open('tech');
});
afterEach(() => {
  binder.dispose();
  boards.fleet.dispose();
});

const isBound = (serial: string) => operations.devices.some(({ serialNumber }) => serialNumber === serial);
const resolutions = () => tablet.world.requests.filter(({ action }) => action === 'device.resolve').length;

it('binds a new board that connects, and keeps the Bluetooth of all boards of the location on', async () => {
  binder.start();
  await until(() => isBound('PLX-0004'));
  await passTime(5000);
  expect(onDeviceBound).toHaveBeenCalledTimes(1);
  expect([1, 2, 3, 4].map((number) => boards.board(number).autoOff)).toEqual([false, false, false, false]);
});

it('tries again after 1, 2, 5, 10 and then every 30 seconds while the server fails', async () => {
  // With the operations already loaded, start() has no refresh to wait for, and the first try
  // falls at about zero.
  await operations.refresh();
  tablet.play({ fail: { 'device.resolve': { status: 503, code: 'temporary_failure' } } });
  binder.start();
  await passTime(100);
  const tries = [resolutions()];
  for (const seconds of [1, 2, 5, 10, 30, 30]) {
    // Each sample falls about 100 ms before the next try is due. At 900 ms the count is still 1;
    // the try at 1000 ms makes it 2 at the 2900 ms sample, and the one at 3000 ms makes it 3 at
    // 7900 ms.
    await passTime(seconds * 1000 - 200);
    tries.push(resolutions());
    await passTime(200);
  }
  expect(tries).toEqual([1, 1, 2, 3, 4, 5, 6]);
});

it('leaves a board to a person until it connects again', async () => {
  boards.board(6).switchPower(true);
  binder.start();
  await boards.ready(6);
  await until(() => isBound('PLX-0004'));
  await passTime(60_000);
  const asked = resolutions();
  expect(operations.pendingResolutionForSerial('PLX-0006')?.binding.canMove).toBe(true);
  // Another minute is longer than the longest retry delay of 30 seconds, so an unchanged count
  // shows that the board is blocked and not just waiting.
  await passTime(60_000);
  expect(resolutions()).toBe(asked);
  boards.board(6).powerCycle();
  await passTime(60_000);
  expect(resolutions()).toBe(asked + 1);
});

it('binds nothing for a person who may not configure equipment', async () => {
  binder.dispose();
  await open('operator');
  binder.start();
  await passTime(30_000);
  expect(resolutions()).toBe(0);
  expect(boards.board(1).autoOff).toBe(false);
});

it('waits for the binding under way when it is paused, and binds nothing until it goes on', async () => {
  await operations.refresh();
  tablet.play({ delay: { 'device.resolve': 3000 } });
  binder.start();
  await until(() => operations.isMutating);
  const drained = vi.fn();
  const draining = binder.pauseAndDrain().then(drained);
  // The server takes 3000 ms to resolve, so after 1000 ms the binding must still hold up the
  // drain.
  await passTime(1000);
  expect(drained).not.toHaveBeenCalled();
  await passTime(10_000);
  await draining;
  const asked = resolutions();
  boards.board(5).switchPower(true);
  await passTime(30_000);
  expect(resolutions()).toBe(asked);
  binder.resume();
  await passTime(10_000);
  expect(resolutions()).toBeGreaterThan(asked);
});
