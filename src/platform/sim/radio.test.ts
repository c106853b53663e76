/*
 * Tests the simulated radio from the central down to the virtual boards. A new yard is made for
 * each test, and its first board is the one under test. The main suite runs twice, with
 * `SimCentral` directly on a `RangeAir` and with a socket between them, so both ways have to
 * behave alike. The tests after it cover a board without limits, a page that goes away and a
 * server that restarts. Shutdown steps collected in `cleanUp` run after each test.
 */
import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { RangeAir } from '@sim/radio/range-air';
import { boardImage } from '@sim/server/updates/board-image';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BoardConnection } from '@/platform/board-connection';
import { GattBoardConnector } from '@/platform/boards/gatt-board-connector';
import { boardConnectionContract } from '@/platform/contracts/board-connection';
import { SimCentral } from './sim-central';
import { listeningRadio } from './testing/listening-radio';
import { pageRadio, radioOverSocket, serveRadio } from './testing/radio-server';

let yard: BoardYard;
let board: VirtualBoard;
let cleanUp: (() => void)[] = [];

beforeEach(() => {
  yard = new BoardYard();
  board = yard.boards[0] as VirtualBoard;
});
afterEach(() => {
  // Last opened, first closed: a page registered after its server is closed before it.
  for (const step of cleanUp.reverse()) step();
  cleanUp = [];
});

/**
 * Resolves at the first matching advertisement and ignores other devices. It has no time limit of
 * its own: if the device stays silent, the test runs into Vitest's timeout.
 */
const heard = (central: SimCentral, id: string) =>
  new Promise((resolve) => {
    const unsubscribe = central.onAdvertisement((advertisement) => {
      if (advertisement.id !== id) return;
      // `unsubscribe` is set once `onAdvertisement` has returned, so this relies on the listener
      // not being called during the subscription itself.
      unsubscribe();
      resolve(advertisement);
    });
  });

/**
 * Reads `board` at the time of the call, so it reaches the board of the current test. The connect
 * gets 500 ms.
 */
const link = (central: SimCentral): Promise<BoardConnection> =>
  new GattBoardConnector(central, central.maxLinks).connect(board.make.radioId, 500);

/**
 * Both ways have the same shape, a radio and an `end`, so the suite need not know which one it
 * runs on.
 */
const transports = {
  'the boards themselves': async (air: RangeAir) => ({ radio: air, end: () => undefined }),
  'a socket': radioOverSocket,
};

describe.each(Object.entries(transports))('the radio over %s', (_name, connectRadio) => {
  // Returns after the board has been heard, so a test starts with a running scan and a board
  // within reach.
  async function open() {
    const { radio, end } = await connectRadio(new RangeAir(yard));
    cleanUp.push(end);
    const central = new SimCentral(radio);
    await central.startScan();
    await heard(central, board.make.radioId);
    return central;
  }

  describe('reaches boards that keep the contract', () =>
    boardConnectionContract(async () => {
      const central = await open();
      const boards = new GattBoardConnector(central, central.maxLinks);
      return {
        connect: (ms) => boards.connect(board.make.radioId, ms),
        pullTrigger: () => board.pullTrigger(),
        // Changes the existing `faults` object and leaves its other settings as they are.
        slowDown: (ms) => Object.assign(board.faults, { answerDelayMs: ms }),
        leaveRange: () => board.moveInRange(false),
        newFirmware: { image: boardImage('Palvex v3', '10.9.0', 2048), version: '10.9.0' },
      };
    }));

  it('hears boards that are on and free, again and again', async () => {
    const central = await open();
    expect(await heard(central, board.make.radioId)).toMatchObject({ names: ['Kelo 1'], connectable: true });
    const connection = await link(central);
    const others = vi.fn();
    central.onAdvertisement(others);
    // Hearing another board twice shows that the scan goes on during the link. Without this, the
    // absence of the linked board checked below could just mean that nothing was reported at all.
    await heard(central, 'C4:5B:BE:00:00:02');
    await heard(central, 'C4:5B:BE:00:00:02');
    expect(others.mock.calls.map(([{ id }]) => id)).not.toContain(board.make.radioId);
    await connection.close();
    // Completes only if the board advertises again once its link is closed.
    await heard(central, board.make.radioId);
  });

  it('without Bluetooth: no links, no scan', async () => {
    const central = await open();
    const connection = await link(central);
    // Subscribed before the adapter goes off, so the closing cannot be missed.
    const closed = new Promise<void>((resolve) => connection.onClosed(resolve));
    central.switchAdapter('off');
    await closed;
    // Over a socket the board may learn of the lost link later than the central does, so this
    // polls instead of checking once.
    await vi.waitFor(() => expect(board.connected).toBe(false));
    await expect(link(central)).rejects.toMatchObject({ kind: 'disconnected' });
    await expect(central.startScan()).rejects.toThrow();
  });
});

it('says what a board cannot do', async () => {
  board.fit('noLimits');
  const connection = await link(await listeningRadio(new RangeAir(yard)));
  expect(connection).toMatchObject({ limitsAccess: 'none', shots: null, nameAccess: { write: true } });
  await expect(connection.writeLimits({ shots: 1, timeSeconds: 1 }, false)).rejects.toMatchObject({
    name: 'BoardLinkError',
    kind: 'rejected',
  });
});

async function openPage(port: number) {
  const air = pageRadio(port);
  // The test of a page that is gone closes the air itself, so `close` has to bear a second call
  // here.
  cleanUp.push(() => air.close());
  const central = new SimCentral(air);
  await central.startScan();
  await heard(central, board.make.radioId);
  return { air, central };
}

it('frees the boards of a page that is gone; they go on counting', async () => {
  const server = await serveRadio(new RangeAir(yard));
  cleanUp.push(server.stop);
  const { air, central } = await openPage(server.port);
  await (await link(central)).writeLimits({ shots: 9, timeSeconds: 255 }, false);
  air.close();
  // The server notices the closed page in its own time, hence the polling before the trigger is
  // pulled.
  await vi.waitFor(() => expect(board.connected).toBe(false));
  expect(board.pullTrigger()).toBe(true);
  // The 9 shots written over the link outlive it: one accepted pull leaves 8, so the board does
  // its own counting.
  expect(board.limits.shots).toBe(8);
});

it('finds a restarted server again and goes on scanning', async () => {
  const first = await serveRadio(new RangeAir(yard));
  const { central } = await openPage(first.port);
  const connection = await link(central);
  const closed = new Promise<void>((resolve) => connection.onClosed(resolve));
  first.stop();
  await closed;
  // Checked while no server is running: a call on the old connection must fail, not wait for a new
  // server.
  await expect(connection.readLimits()).rejects.toMatchObject({ kind: 'disconnected' });
  // The same port, because that is where the page looks, and the same yard, so the board keeps its
  // id. The test neither reconnects nor starts another scan; hearing the board shows that the page
  // did both by itself.
  cleanUp.push((await serveRadio(new RangeAir(yard), first.port)).stop);
  await heard(central, board.make.radioId);
});
