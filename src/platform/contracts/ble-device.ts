/*
 * Registers the tests that a BLE device port must pass against the trial device described below. A
 * stage is prepared before each test, and `open` then connects, discovers and picks the three
 * characteristics by UUID. The tests go through the life of a link: finding, writing, reporting,
 * refusal, timeout and loss. A characteristic belongs to the link on which it was found, so after
 * a loss a test calls `open` again and goes on with the new ones.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { StateError, TimeoutError } from '@/core/errors';
import { type BleDevice, type GattCharacteristic, GattError } from '@/platform/ports';

/**
 * The device on the stage has one service with three characteristics. What is written to the echo can be read again; the
 * device reports the value once before it answers the write, and once more, one higher, right after the answer. Reading the
 * counter counts on at once, and the device reports that. The lock refuses every read.
 */
export const trialDevice = {
  service: '7a1e0001-5c3b-4f7e-9a46-0d2f8b6c1e57',
  echo: '7a1e0002-5c3b-4f7e-9a46-0d2f8b6c1e57',
  counter: '7a1e0003-5c3b-4f7e-9a46-0d2f8b6c1e57',
  lock: '7a1e0004-5c3b-4f7e-9a46-0d2f8b6c1e57',
} as const;

interface BleDeviceStage {
  readonly device: BleDevice;
  /** While silent the device answers nothing for half a second. */
  silence(on: boolean): void;
  loseLink(): void;
  end?(): unknown;
}

export function bleDeviceContract(prepare: () => Promise<BleDeviceStage>): void {
  let stage: BleDeviceStage;
  let device: BleDevice;
  beforeEach(async () => {
    stage = await prepare();
    device = stage.device;
  });
  afterEach(async () => stage.end?.());

  async function open() {
    await device.connect(3000);
    const found = await device.discover(3000);
    const named = (uuid: string) => found.find((characteristic) => characteristic.uuid === uuid) as GattCharacteristic;
    return { echo: named(trialDevice.echo), counter: named(trialDevice.counter), lock: named(trialDevice.lock) };
  }
  const fail = (error: unknown) => expect.fail(String(error));

  it('finds what the device serves, and reads what was written', async () => {
    const { echo, counter } = await open();
    expect(echo).toMatchObject({ service: trialDevice.service, can: { read: true, write: true, notify: true } });
    expect(counter.can).toMatchObject({ read: true, write: false, notify: true });
    expect([device.connected, device.services]).toEqual([true, [trialDevice.service]]);
    await echo.write(Uint8Array.of(4, 0, 255), true, 1000);
    expect([...(await echo.read(1000))]).toEqual([4, 0, 255]);
  });

  it('delivers reports and answers in the order in which the device sent them', async () => {
    const { echo, counter } = await open();
    const heard: string[] = [];
    await echo.notify(([value]) => heard.push(`echo ${value}`), fail, 1000);
    await counter.notify(([value]) => heard.push(`counter ${value}`), fail, 1000);
    await echo.write(Uint8Array.of(7), true, 1000);
    heard.push('written');
    // Writing 7 makes the device report 7 before its answer and 8 after it. That last report may
    // come when the write has already resolved, hence the polling.
    await vi.waitFor(() => expect(heard).toEqual(['echo 7', 'written', 'echo 8']));

    // A reader who hears of the next count before he has the answer would take the old one for the newest.
    const [first = 0] = await counter.read(1000);
    heard.push(`read ${first}`);
    // The three entries of the echo are cut off. If the read gave 4, the rest must be `read 4` and
    // then `counter 5`, although the device counts on as soon as it is read.
    await vi.waitFor(() => expect(heard.slice(3)).toEqual([`read ${first}`, `counter ${first + 1}`]));
  });

  it('hears nothing more of a characteristic that it left', async () => {
    const { echo } = await open();
    const left = vi.fn();
    const leave = await echo.notify(left, fail, 1000);
    leave();
    leave();
    const kept = vi.fn();
    await echo.notify(kept, fail, 1000);
    await echo.write(Uint8Array.of(1), true, 1000);
    // One write causes two reports, here 1 and 2. Waiting for both on the new listener gives the
    // old one its full chance to be called before it is looked at.
    await vi.waitFor(() => expect(kept).toHaveBeenCalledTimes(2));
    expect(left).not.toHaveBeenCalled();
  });

  it('ends the link when an answer takes too long, after it has told so; the next link works', async () => {
    const { echo } = await open();
    const told: string[] = [];
    device.onDisconnected(() => told.push('lost'));
    stage.silence(true);
    const waiting = echo.read(100).catch((error) => told.push(error.name));
    // The write has 2 s of its own, but the read before it runs out after 100 ms and takes the
    // link along, so the write fails with the link.
    await expect(echo.write(Uint8Array.of(2), true, 2000)).rejects.toBeInstanceOf(StateError);
    await waiting;
    await vi.waitFor(() => expect(told).toEqual([TimeoutError.name, 'lost']));
    stage.silence(false);
    const again = await open();
    await again.echo.write(Uint8Array.of(3), true, 1000);
    expect([...(await again.echo.read(1000))]).toEqual([3]);
  });

  it('passes on that the device refuses', async () => {
    const { lock, echo } = await open();
    await expect(lock.read(1000)).rejects.toBeInstanceOf(GattError);
    // A refusal concerns that one read only: the link must stay up and take the next write.
    await echo.write(Uint8Array.of(1), true, 1000);
  });

  it('tells once that a link is lost, and fails what waits on it', async () => {
    const { echo } = await open();
    const lost = vi.fn();
    device.onDisconnected(lost);
    stage.silence(true);
    // Both limits of 3 s lie far beyond the 50 ms after which the link goes, so the loss ends
    // these operations and not a timeout.
    const waiting = [echo.read(3000), echo.write(Uint8Array.of(1), true, 3000)].map((operation) =>
      expect(operation).rejects.toBeInstanceOf(StateError),
    );
    await sleep(50);
    stage.loseLink();
    await Promise.all(waiting);
    stage.silence(false);
    expect([lost.mock.calls.length, device.connected]).toEqual([1, false]);

    const again = await open();
    // The device is connected again, yet the characteristic from the lost link must stay dead;
    // only the one from the second `open` works.
    await expect(echo.read(1000)).rejects.toBeInstanceOf(StateError);
    await again.echo.write(Uint8Array.of(9), true, 1000);
    await device.disconnect(1000);
    // The listener was registered once and outlives the reconnect. A disconnect that the caller
    // asked for counts as well, which makes two calls.
    expect([lost.mock.calls.length, device.connected]).toEqual([2, false]);
    await expect(again.echo.read(1000)).rejects.toBeInstanceOf(StateError);
  });
}
