/*
 * Makes a peripheral with three characteristics whose behaviour a test can foresee: one returns
 * what was written, one counts its reads, and one refuses to be read. Their state lives in the
 * closure, so each call gives a fresh device.
 */
import { Peripheral, type ServedCharacteristic } from '@sim/radio/peripheral';
import { trialDevice } from '@/platform/contracts/ble-device';
import { bleId, GattError } from '@/platform/ports';

export const trialId = bleId('C4:5B:BE:00:01:00');
const read = { read: true, write: false, writeWithoutResponse: false, notify: false };

/** The device of the contract, as the simulated range would hold it. */
export function trialPeripheral(): Peripheral {
  const { service } = trialDevice;
  let value = new Uint8Array();
  let count = 0;
  const echo: ServedCharacteristic = {
    service,
    uuid: trialDevice.echo,
    can: { read: true, write: true, writeWithoutResponse: true, notify: true },
    read: () => value,
    write: (written) => {
      // A copy, so that later changes to the writer's array do not reach the stored value.
      value = written.slice();
      peripheral.report(echo, value);
      // Writing 5 reports 5 at once and then 6. The sum wraps at a byte, so 255 is followed by 0,
      // and an empty write by 1.
      queueMicrotask(() => peripheral.report(echo, Uint8Array.of((written[0] ?? 0) + 1)));
    },
  };
  const counter: ServedCharacteristic = {
    service,
    uuid: trialDevice.counter,
    can: { ...read, notify: true },
    read: () => {
      // The first read answers 0 and then reports 1, which is also what the next read answers.
      const answer = Uint8Array.of(count);
      count += 1;
      queueMicrotask(() => peripheral.report(counter, Uint8Array.of(count)));
      return answer;
    },
  };
  const lock: ServedCharacteristic = {
    service,
    uuid: trialDevice.lock,
    can: read,
    read: () => {
      throw new GattError('It is locked.');
    },
  };
  const peripheral = new Peripheral({
    id: trialId,
    isRunning: () => true,
    name: () => 'Trial',
    advertises: [service],
    table: () => [echo, counter, lock],
  });
  return peripheral;
}
