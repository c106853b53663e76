import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { RangeAir } from '@sim/radio/range-air';
import { boardImage } from '@sim/server/updates/board-image';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { utf8 } from '@/core/bytes';
import { SimCentral } from './sim-central';
import type { SocketAir } from './socket-air';
import { pageRadio, serveRadio } from './testing/radio-server';

let yard: BoardYard;
let board: VirtualBoard;
let central: SimCentral;
let cleanUp: (() => void)[] = [];

beforeEach(() => {
  yard = new BoardYard();
  board = yard.boards[0] as VirtualBoard;
});
afterEach(() => {
  for (const step of cleanUp.reverse()) step();
  cleanUp = [];
});

async function serve(port?: number) {
  const server = await serveRadio(new RangeAir(yard), port);
  cleanUp.push(server.stop);
  return server;
}

function page(port: number): SocketAir {
  const air = pageRadio(port);
  cleanUp.push(() => air.close());
  return air;
}

const heard = (id: string) =>
  new Promise((resolve) => {
    const unsubscribe = central.onAdvertisement((advertisement) => {
      if (advertisement.id !== id) return;
      unsubscribe();
      resolve(advertisement);
    });
  });

const transports = {
  'the boards themselves': async () => new SimCentral(new RangeAir(yard)),
  'a socket': async () => new SimCentral(page((await serve()).port)),
};

describe.each(Object.entries(transports))('the radio over %s', (_name, connectRadio) => {
  const connect = () => central.connect(board.make.radioId, 500);

  beforeEach(async () => {
    central = await connectRadio();
    await central.startScan();
    await heard(board.make.radioId);
  });

  it('hears boards that are on and free, again and again', async () => {
    expect(await heard(board.make.radioId)).toMatchObject({ names: ['Kelo 1'], connectable: true });
    const connection = await connect();
    const others = vi.fn();
    central.onAdvertisement(others);
    await heard('C4:5B:BE:00:00:02');
    await heard('C4:5B:BE:00:00:02');
    expect(others.mock.calls.map(([{ id }]) => id)).not.toContain(board.make.radioId);
    await connection.close();
    await heard(board.make.radioId);
  });

  it('reads, writes and reports in the order in which things happen', async () => {
    const connection = await connect();
    const events: unknown[] = [];
    connection.onLimits((limits) => events.push(limits.shots));
    connection.onStatistics(({ totalShots }) => events.push(totalShots - board.make.totalShots));
    await connection.shots?.openSession();
    await connection.writeLimits({ shots: 5, timeSeconds: 255 }, true);
    events.push('written');
    board.pullTrigger();
    expect(await connection.readLimits()).toEqual({ shots: 4, timeSeconds: 255, initialShots: 0 });
    expect(events).toEqual([5, 'written', 4, 1]);
    expect(board.semiAutomaticOnly).toBe(true);

    const { sessionId, ticks } = (await connection.shots?.status()) ?? {};
    const [shot] = (await connection.shots?.read(sessionId ?? 0, 1)) ?? [];
    expect(shot).toMatchObject({ sequence: 1, source: 1, odoTotal: board.make.totalShots + 1 });
    expect(ticks).toBeTypeOf('bigint');
    await connection.writeName(utf8('Kelo Ю'));
    expect(await connection.readName()).toEqual(utf8('Kelo Ю'));
    expect(await connection.pairing?.readStatus()).toEqual(Uint8Array.of(2, 1));
  });

  it('tells once that a link is lost, and fails what still waits', async () => {
    const connection = await connect();
    const closed = vi.fn();
    const limits = vi.fn();
    connection.onClosed(closed);
    connection.onLimits(limits);
    board.faults.answerDelayMs = 9000;
    const read = expect(connection.readLimits()).rejects.toMatchObject({ kind: 'disconnected' });
    await new Promise((resolve) => setTimeout(resolve, 30));
    board.moveInRange(false);
    await read;
    await expect(connection.readBattery()).rejects.toMatchObject({ kind: 'disconnected' });
    board.writeLimits({ shots: 1, timeSeconds: 1 }, false);
    expect([closed.mock.calls.length, limits.mock.calls.length]).toEqual([1, 0]);
    await expect(connect()).rejects.toMatchObject({ kind: 'timeout' });
  });

  it('says what a board cannot do and what it refuses', async () => {
    board.fit('noLimits');
    const connection = await connect();
    expect(connection).toMatchObject({ limitsAccess: 'none', shots: null, nameAccess: { write: true } });
    await expect(connection.writeLimits({ shots: 1, timeSeconds: 1 }, false)).rejects.toMatchObject({
      name: 'BoardLinkError',
      kind: 'rejected',
    });
  });

  it('carries firmware and its progress', async () => {
    const connection = await connect();
    const progress: number[] = [];
    await connection.uploadFirmware(boardImage('Palvex v3', '10.9.0'), (fraction) => progress.push(fraction));
    expect(progress.at(-1)).toBe(1);
    await connection.activateFirmware();
    await new Promise<void>((resolve) => connection.onClosed(resolve));
  });

  it('without Bluetooth: no links, no scan', async () => {
    const connection = await connect();
    const closed = new Promise<void>((resolve) => connection.onClosed(resolve));
    central.switchAdapter('off');
    await closed;
    await vi.waitFor(() => expect(board.connected).toBe(false));
    await expect(connect()).rejects.toMatchObject({ kind: 'disconnected' });
    await expect(central.startScan()).rejects.toThrow();
  });
});

it('frees the boards of a page that is gone; they go on counting', async () => {
  const air = page((await serve()).port);
  central = new SimCentral(air);
  await central.startScan();
  await heard(board.make.radioId);
  const connection = await central.connect(board.make.radioId, 500);
  await connection.writeLimits({ shots: 9, timeSeconds: 255 }, false);
  air.close();
  await vi.waitFor(() => expect(board.isOnAir).toBe(true));
  expect(board.pullTrigger()).toBe(true);
  expect(board.limits.shots).toBe(8);
});

it('finds a restarted server again and goes on scanning', async () => {
  const first = await serve();
  central = new SimCentral(page(first.port));
  await central.startScan();
  await heard(board.make.radioId);
  const connection = await central.connect(board.make.radioId, 500);
  const closed = new Promise<void>((resolve) => connection.onClosed(resolve));
  first.stop();
  await closed;
  await expect(connection.readLimits()).rejects.toMatchObject({ kind: 'disconnected' });
  await serve(first.port);
  await heard(board.make.radioId);
});
