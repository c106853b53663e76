/*
 * Runs the same tests against a simulated device twice, once directly and once through a real
 * socket, so both ways must behave alike. Each test gets a fresh peripheral and a central that has
 * already heard it. The first group applies the shared device contract; the second checks what a
 * phone adds, such as remembered services, bonds and an agreed packet size.
 */
import { BoardYard } from '@sim/boards/board-yard';
import { RangeAir } from '@sim/radio/range-air';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { StateError, TimeoutError } from '@/core/errors';
import { bleDeviceContract, trialDevice } from '@/platform/contracts/ble-device';
import { bleId, GattError } from '@/platform/ports';
import { SimCentral } from './sim-central';
import { radioOverSocket } from './testing/radio-server';
import { trialId as id, trialPeripheral } from './testing/trial-peripheral';

const transports = {
  'the devices themselves': async (air: RangeAir) => ({ radio: air, end: () => undefined }),
  'a socket': radioOverSocket,
};

describe.each(Object.entries(transports))('a device over %s', (_name, connect) => {
  async function prepare() {
    const peripheral = trialPeripheral();
    // There are no boards in the yard; the trial peripheral is the only device on the air.
    const { radio, end } = await connect(new RangeAir(new BoardYard([]), () => [peripheral]));
    const central = new SimCentral(radio, 1);
    await central.startScan();
    const device = central.device(id);
    // The name arrives with the first advertisement. Before that, connect would refuse the device
    // as not in range.
    await vi.waitFor(() => expect(device.name).toBe('Trial'));
    return { peripheral, end, central, device };
  }

  describe('keeps the contract', () =>
    bleDeviceContract(async () => {
      const { peripheral, device, end } = await prepare();
      return {
        device,
        end,
        // The answers are not lost but come after 600 ms, which is too late for a caller with a
        // shorter limit.
        silence: (on) => Object.assign(peripheral.faults, { answerDelayMs: on ? 600 : 0 }),
        loseLink: () => peripheral.dropLink(),
      };
    }));

  describe('as a phone knows it', () => {
    let stage: Awaited<ReturnType<typeof prepare>>;
    beforeEach(async () => {
      stage = await prepare();
    });
    afterEach(() => stage.end());

    // Discovers anew at each call, because a characteristic stays tied to the link on which it was
    // found.
    async function characteristics() {
      const found = await stage.device.discover(1000);
      return Object.fromEntries(found.map((characteristic) => [characteristic.uuid, characteristic]));
    }
    // Returns a function, so nothing is written until that is called: written(value)().
    const written = (value: Uint8Array) => async () =>
      (await characteristics())[trialDevice.echo]?.write(value, true, 200);

    it('waits for a device that comes, not for one that stays away', async () => {
      const { peripheral, device, central } = stage;
      peripheral.moveInRange(false);
      // The device comes back after 100 ms, well within the 2000 ms that connect may wait.
      setTimeout(() => peripheral.moveInRange(true), 100);
      await device.connect(2000);
      // The link stands, but the services are not yet known, so the search by service finds
      // nothing until discover has run.
      expect(await central.connected(trialDevice.service)).toEqual([]);
      await device.discover(1000);
      expect(await central.connected(trialDevice.service)).toEqual([device]);
      // An address that was never heard is refused with a StateError, while a device that was
      // heard but does not take the link ends in a TimeoutError below.
      await expect(central.device(bleId('C4:5B:BE:00:01:01')).connect(100)).rejects.toBeInstanceOf(StateError);

      peripheral.dropLink();
      peripheral.faults.notConnectable = true;
      // The loss is told by an event, which over the socket takes a moment to arrive.
      await vi.waitFor(() => expect(device.connected).toBe(false));
      await expect(device.connect(100)).rejects.toBeInstanceOf(TimeoutError);
      peripheral.faults.notConnectable = false;
      await device.connect(1000);
      central.switchAdapter('off');
      await vi.waitFor(() => expect([device.connected, peripheral.connected]).toEqual([false, false]));
    });

    it('sends as much at once as both sides agreed on', async () => {
      const { device } = stage;
      await device.connect(1000);
      // A write needs three bytes of the MTU for its header. With the initial 23 only 20 bytes
      // fit, so 21 fail; with 185 there is room for exactly 182.
      await expect(written(new Uint8Array(21))()).rejects.toBeInstanceOf(GattError);
      await device.requestMtu(185, 1000);
      expect(device.mtu).toBe(185);
      await written(new Uint8Array(182))();
    });

    it('a lost write and a lost answer look the same', async () => {
      const { peripheral, device } = stage;
      const readAnew = async () => {
        await device.connect(1000);
        return [...((await (await characteristics())[trialDevice.echo]?.read(1000)) ?? [])];
      };
      // The order matters: the first round writes 5, which is stored although its answer is lost.
      // The second writes 6, which never arrives, so 5 is still there. The writer sees a timeout
      // and a lost link both times.
      for (const [fault, kept] of [
        ['loseAnswers', 5],
        ['loseWrites', 5],
      ] as const) {
        await device.connect(1000);
        peripheral.faults[fault] = 1;
        await expect(written(Uint8Array.of(fault === 'loseAnswers' ? 5 : 6))()).rejects.toBeInstanceOf(TimeoutError);
        await vi.waitFor(() => expect(device.connected).toBe(false));
        expect(await readAnew()).toEqual([kept]);
      }
    });

    it('remembers services until it is told to forget them', async () => {
      const { peripheral, device } = stage;
      await device.connect(1000);
      await device.discover(1000);
      // Only the first characteristic stays in what is remembered, so discover finds one until
      // clearCache makes it find all three again.
      peripheral.remembered = peripheral.remembered?.slice(0, 1);
      expect(await device.discover(1000)).toHaveLength(1);
      await device.clearCache();
      expect(device.services).toBeNull();
      expect(await device.discover(1000)).toHaveLength(3);
    });

    it('pairs when neither side knows the other, and fails when only one does', async () => {
      const { peripheral, device } = stage;
      await device.connect(1000);
      expect([await device.bondState(), [...peripheral.pairingStatus]]).toEqual(['none', [2, 0]]);
      await device.createBond();
      expect([await device.bondState(), [...peripheral.pairingStatus]]).toEqual(['bonded', [2, 7]]);
      await device.removeBond();
      // Only the tablet has forgotten the bond; the peripheral still has its own, and so refuses a
      // new one.
      await expect(device.createBond()).rejects.toBeInstanceOf(GattError);
    });
  });
});
