/*
 * Drives a simulated board through a radio that mixes damaged and outdated values into the real
 * ones, and checks that nothing false gets through. NoisyRadio wraps the central, its devices and
 * their characteristics, so the connector under test runs unchanged on top. Each round opens a
 * session, fires shots in bursts and reads them back while the noise goes on. Rounds repeat until
 * enough disturbances were counted.
 */
import { BoardYard } from '@sim/boards/board-yard';
import { seedBoards } from '@sim/boards/seed-boards';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { RangeAir } from '@sim/radio/range-air';
import { expect, it } from 'vitest';
import type { BoardLimits } from '@/platform/board-connection';
import { boardGatt } from '@/platform/board-wire';
import { type BleCentral, type BleDevice, bleId, type GattCharacteristic } from '@/platform/ports';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { GattBoardConnector } from './gatt-board-connector';

const disturbances = 10_000;

/** The same row of numbers in every run. */
function dice(seed: number) {
  // Each roll advances the state within 32 bits and scales it to 0 up to `sides` - 1. Seed 7 first
  // gives the state 1025555898, about 0.239 of the range, so a roll of 4 sides yields 0.
  let state = seed;
  return (sides: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

/** A radio that puts damaged values among the real ones, and answers of earlier questions among those of later ones. */
class NoisyRadio {
  disturbed = 0;
  private readonly roll = dice(7);
  private readonly earlier: Uint8Array[] = [];

  around(central: BleCentral): BleCentral {
    const device = (id: string) => this.aroundDevice(central.device(bleId(id)));
    // Everything but `device` is inherited from the real central.
    return Object.assign(Object.create(central), { device });
  }

  private aroundDevice(device: BleDevice): BleDevice {
    const discover = async (ms: number) => (await device.discover(ms)).map((one) => this.aroundCharacteristic(one));
    return new Proxy(device, {
      get: (of, name) => {
        if (name === 'discover') return discover;
        const value = Reflect.get(of, name, of);
        // Methods are bound to the real device, so that they work on its own state and not on the
        // proxy.
        return typeof value === 'function' ? value.bind(of) : value;
      },
    });
  }

  private aroundCharacteristic(real: GattCharacteristic): GattCharacteristic {
    const isOwn = real.service === boardGatt.control.service || real.service === boardGatt.shots.service;
    const isPlain = real.uuid === boardGatt.control.pairingStatus;
    // Characteristics of other services, and the pairing status, stay undisturbed.
    if (!isOwn || isPlain) return real;
    return {
      ...real,
      read: async (ms) => {
        const value = await real.read(ms);
        // One read in four is damaged on average, and it has no real value behind it: the caller
        // has to ask again.
        return this.roll(4) === 0 ? this.damage(value) : value;
      },
      notify: (hear, failed, ms) =>
        real.notify(
          (value) => {
            // Up to three damaged copies come first, but the real report still follows them
            // unharmed. An answer therefore gets through even where nothing is asked twice.
            for (let count = this.roll(4); count > 0; count -= 1) hear(this.damage(value));
            if (real.uuid === boardGatt.shots.answer) this.repeatEarlier(hear, value);
            hear(value);
          },
          failed,
          ms,
        ),
    };
  }

  private repeatEarlier(hear: (value: Uint8Array) => void, value: Uint8Array): void {
    // The roll may land one past the end, and then nothing is repeated, as with the very first
    // answer. An old answer is undamaged, so its contents alone do not betray it; its number has
    // to.
    const old = this.earlier[this.roll(this.earlier.length + 1)];
    if (old) {
      this.disturbed += 1;
      hear(old);
    }
    this.earlier.push(value);
    if (this.earlier.length > 50) this.earlier.shift();
  }

  private damage(value: Uint8Array): Uint8Array {
    this.disturbed += 1;
    const at = this.roll(value.length);
    // A cut loses at least the last byte, because `at` stays below the length.
    if (this.roll(3) === 0) return value.slice(0, at);
    const damaged = value.slice();
    // The mask lies between 1 and 255 and is never 0, so the byte at this place really changes.
    damaged[at] = (damaged[at] ?? 0) ^ (1 + this.roll(255));
    return damaged;
  }
}

it('damaged, short, late and repeated answers change nothing: no limits that the board never had, each shot once', async () => {
  const yard = new BoardYard(seedBoards());
  const board = yard.boards[0] as VirtualBoard;
  const radio = new NoisyRadio();
  const central = radio.around(await listeningRadio(new RangeAir(yard)));
  const connection = await new GattBoardConnector(central, 9).connect(board.make.radioId, 1000);
  // The limits the board has truly had. Only changes are heard below, so the pair for a blocked
  // board is entered by hand.
  const real = new Set(['0/0']);
  const text = ({ shots, timeSeconds }: BoardLimits) => `${shots}/${timeSeconds}`;
  board.limitsChanged.listen((limits) => real.add(text(limits)));
  const heard = new Set<string>();
  connection.onLimits((limits) => heard.add(text(limits)));

  /** What fails is asked again, as the fleet does. */
  async function insist<T>(ask: () => Promise<T>): Promise<T> {
    for (;;) {
      try {
        return await ask();
      } catch (error) {
        // Only 'malformed' may be asked again. Any other kind, such as a timeout, fails the test
        // here and ends the loop.
        expect(error).toMatchObject({ kind: 'malformed' });
      }
    }
  }
  const memory = connection.shots;
  if (!memory) return expect.fail('The board keeps no shots.');

  while (radio.disturbed < disturbances) {
    // Neither this nor the writes go through `insist`: they have to succeed at the first try
    // despite the noise.
    await memory.openSession();
    await connection.writeLimits({ shots: 40, timeSeconds: 255 }, false);
    const published: number[] = [];
    for (let burst = 0; burst < 4; burst += 1) {
      for (let shot = 0; shot < 5; shot += 1) board.pullTrigger();
      const { sessionId, newestSequence } = await insist(() => memory.status());
      while (published.length < newestSequence) {
        // Each read goes on behind the last shot received. A reply cut short by noise adds fewer
        // shots, and the loop fetches the rest.
        const shots = await insist(() => memory.read(sessionId ?? 0, published.length + 1));
        published.push(...shots.map(({ sequence }) => sequence));
      }
      expect(text(await insist(() => connection.readLimits()))).toBe(text(board.limits));
    }
    // Four bursts of five shots make 20, numbered from 1 in each session. A shot lost, doubled or
    // out of order would break the row.
    expect(published).toEqual(Array.from({ length: 20 }, (_, index) => index + 1));
    await connection.writeLimits({ shots: 0, timeSeconds: 0 }, false);
    expect(text(board.limits)).toBe('0/0');
  }
  // Listeners may have missed a change, but they must not have heard limits that the board never
  // had.
  expect([...heard].filter((limits) => !real.has(limits))).toEqual([]);
});
