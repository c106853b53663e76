/*
 * Plays both sides of a simulated board: methods of `board` stand for what happens at the weapon,
 * and `link` is the console that reaches it through the GATT connector and the simulated air. Each
 * test starts with a new yard, its first board and an open link. Timers move only when a test
 * advances the clock. Whatever restarts the board or drops the link makes `link` useless, so a
 * test that goes on must assign a new one, which the helpers then use.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BoardConnection } from '@/platform/board-connection';
import { GattBoardConnector } from '@/platform/boards/gatt-board-connector';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { RangeAir } from '../radio/range-air';
import { boardImage } from '../server/updates/board-image';
import { publishedVersions } from '../server/updates/update-server';
import { BoardYard } from './board-yard';
import type { VirtualBoard } from './virtual-board';

let yard: BoardYard;
let board: VirtualBoard;
let link: BoardConnection;
let connector: GattBoardConnector;

async function connect(): Promise<BoardConnection> {
  // The tablet has to hear first that an earlier link has ended.
  await new Promise((resolve) => setImmediate(resolve));
  // Reads `board` at the time of the call, so a test may choose another board first.
  return connector.connect(board.make.radioId, 1000);
}

beforeEach(async () => {
  // `setImmediate` stays real, or the wait in `connect` would never end. `performance` is replaced
  // because the board derives the ticks of its shots from it.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
  });
  yard = new BoardYard();
  board = yard.boards[0] as VirtualBoard;
  connector = new GattBoardConnector(await listeningRadio(new RangeAir(yard)), 9);
  link = await connect();
});
afterEach(() => vi.useRealTimers());

/**
 * The `false` does not lift an earlier restriction to semi-automatic fire; the board keeps that
 * until 0/0.
 */
const allow = (shots: number, timeSeconds: number) => link.writeLimits({ shots, timeSeconds }, false);
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const ring = () => {
  if (!link.shots) throw new Error('The board keeps no shots.');
  return link.shots;
};

describe('counters', () => {
  it('fires only while shots and seconds are left, and counts the seconds from the first shot', async () => {
    expect(board.pullTrigger()).toBe(false);
    await allow(2, 5);
    // No shot has fallen yet, so the 5 seconds are untouched.
    await seconds(3);
    expect(board.limits).toEqual({ shots: 2, timeSeconds: 5 });
    // The third pull finds no shots left. It must not raise the total either, which therefore
    // grows by 2.
    expect([board.pullTrigger(), board.pullTrigger(), board.pullTrigger()]).toEqual([true, true, false]);
    await seconds(2);
    expect(board.limits).toEqual({ shots: 0, timeSeconds: 3 });
    expect(board.statistics.totalShots).toBe(board.make.totalShots + 2);
  });

  it('keeps the shots that are left when the seconds run out', async () => {
    await allow(9, 1);
    board.pullTrigger();
    // The first second takes the counter from 1 to 0 and the next leaves it there. A board needs
    // both counters above 0 to fire, so the 8 shots are of no use.
    await seconds(2);
    expect(board.limits).toEqual({ shots: 8, timeSeconds: 0 });
    expect(board.pullTrigger()).toBe(false);
  });

  it('never counts down what is unlimited', async () => {
    await allow(255, 255);
    board.fire(3, 0);
    await seconds(3);
    expect(board.limits).toEqual({ shots: 255, timeSeconds: 255 });
  });

  it('lets the seconds run on when a running board is raised, and stops them with 0/0', async () => {
    await link.writeLimits({ shots: 5, timeSeconds: 20 }, true);
    board.pullTrigger();
    await seconds(2);
    // 18 of the 20 seconds are left here. The new grant replaces them with 28 and keeps the
    // interval, so one second later 27 are left without another shot.
    await allow(9, 28);
    await seconds(1);
    expect(board.limits).toEqual({ shots: 9, timeSeconds: 27 });
    expect(board.semiAutomaticOnly).toBe(true);
    await allow(0, 0);
    expect(board.semiAutomaticOnly).toBe(false);
    // After 0/0 the seconds wait for a first shot again, so 5 idle seconds take nothing.
    await allow(5, 20);
    await seconds(5);
    expect(board.limits).toEqual({ shots: 5, timeSeconds: 20 });
  });

  it('fires a burst in its rhythm, whether or not a console is connected', async () => {
    await allow(10, 255);
    // The shots fall at 0, 500, 1000 and 1500 ms. After one second three have fallen, which leaves
    // 7 of 10, and the last one leaves 6.
    board.fire(4, 500);
    await link.close();
    await seconds(1);
    expect(board.limits.shots).toBe(7);
    await seconds(5);
    expect(board.limits.shots).toBe(6);
  });
});

describe('shot memory', () => {
  it('keeps each shot with its time before it tells of it, and stays readable after 0/0', async () => {
    await ring().openSession();
    await allow(3, 255);
    await link.readLimits();
    const seen: number[] = [];
    // Looks into the ring at the moment of each report. With a second between the shots, 1, 2, 3
    // means that each shot was already kept when the console heard of it.
    link.onLimits(() => seen.push(board.ring.state.newestSequence));
    board.fire(3, 1000);
    await seconds(2);
    expect(seen).toEqual([1, 2, 3]);
    expect(await ring().status()).toMatchObject({ active: true, oldestSequence: 1, newestSequence: 3 });

    // Blocking the board ends its session but keeps the shots, so they can still be read by the
    // session's number.
    await allow(0, 0);
    const { sessionId, active, tickHz } = await ring().status();
    expect(active).toBe(false);
    const shots = await ring().read(sessionId ?? 0, 2);
    expect(shots.map(({ sequence }) => sequence)).toEqual([2, 3]);
    // The shots fell 1000 ms apart, which is exactly `tickHz` ticks.
    expect(Number((shots[1]?.ticks ?? 0n) - (shots[0]?.ticks ?? 0n))).toBe(tickHz);
  });

  it('forgets the oldest shots of a ring that is too small, and everything of a replaced session', async () => {
    await ring().openSession();
    await allow(255, 255);
    // Of five shots a ring of two keeps numbers 4 and 5. The numbering goes on although the older
    // ones are gone.
    board.ring.capacity = 2;
    board.fire(5, 0);
    await seconds(1);
    const before = await ring().status();
    expect(before).toMatchObject({ oldestSequence: 4, newestSequence: 5 });
    // Opened at the board and not over the link, as if by another console. The new session has
    // another number, so a read with the old one is refused.
    board.openSession();
    await expect(ring().read(before.sessionId ?? 0, 1)).rejects.toMatchObject({ kind: 'rejected' });
    expect(await ring().status()).toMatchObject({ newestSequence: 0 });
  });
});

it('starts anew after a power cut: other boot, no session, initial shots, the new name', async () => {
  await ring().openSession();
  const { bootId } = await ring().status();
  await link.writeInitialShots(12);
  await link.writeName(new TextEncoder().encode('Kelo Альфа'));
  await allow(20, 30);
  // The written name is shown only from the next boot on.
  expect(board.shownName).toBe('Kelo 1');

  const closed = vi.fn();
  link.onClosed(closed);
  board.powerCycle();
  link = await connect();
  expect(closed).toHaveBeenCalledOnce();
  expect(board.shownName).toBe('Kelo Альфа');
  // The 20/30 granted before is lost with the power. Booting grants the 12 initial shots with
  // unlimited seconds.
  expect(await link.readLimits()).toEqual({ shots: 12, timeSeconds: 255, initialShots: 12 });
  const status = await ring().status();
  expect(status).toMatchObject({ sessionId: null, active: false, newestSequence: 0 });
  expect(status.bootId).not.toBe(bootId);
});

describe('faults', () => {
  // The console sees the same timeout in both cases, but the board differs: a lost answer leaves
  // 7/7 in force, a lost write leaves 0/0.
  it.each([
    ['loseAnswers', { shots: 7, timeSeconds: 7 }],
    ['loseWrites', { shots: 0, timeSeconds: 0 }],
  ] as const)('%s: one write gives no answer, and ends the link', async (fault, limits) => {
    board.faults[fault] = 1;
    // The expectation is attached before the clock moves, because the rejection comes while it
    // advances and would otherwise count as unhandled.
    const write = expect(allow(7, 7)).rejects.toMatchObject({ kind: 'timeout' });
    await vi.advanceTimersByTimeAsync(5000);
    await write;
    expect(board.limits).toEqual(limits);
    await expect(allow(3, 3)).rejects.toMatchObject({ kind: 'disconnected' });
    await vi.advanceTimersByTimeAsync(1);
    link = await connect();
    await allow(3, 3);
    expect(board.limits).toEqual({ shots: 3, timeSeconds: 3 });
  });

  it('a lost link fails what waits for an answer at once; what has not arrived has no effect', async () => {
    board.faults.answerDelayMs = 1000;
    const write = expect(allow(7, 7)).rejects.toMatchObject({ kind: 'disconnected' });
    board.dropLink();
    // Settles without advancing the clock, so the failure does not wait for the delayed answer.
    await write;
    // Longer than the delay, so a write that still arrived late would show.
    await vi.advanceTimersByTimeAsync(2000);
    expect(board.limits.shots).toBe(0);
    await expect(link.readLimits()).rejects.toMatchObject({ kind: 'disconnected' });
  });

  it('auto-off ends the link unless it is switched off', async () => {
    board.faults.autoOffAfterMs = 3000;
    // The timer armed on connecting still has the default time. Setting auto-off arms it again,
    // now with 3000 ms.
    await link.writeAutoOff(true);
    await seconds(4);
    expect(board.connected).toBe(false);
    link = await connect();
    await link.writeAutoOff(false);
    await seconds(4);
    expect(board.connected).toBe(true);
  });

  it.each([
    { phone: false, device: false, works: true },
    { phone: true, device: false, works: false },
    { phone: false, device: true, works: false },
  ])('pairing when phone has keys: $phone, board has keys: $device', async ({ works, ...bonds }) => {
    // A new board starts with both bonds set, so each case replaces both. Keys on one side only
    // make the pairing fail.
    Object.assign(board.bonds, bonds);
    const pairing = link.pairing?.triggerSecurity(12_000);
    if (works) await pairing;
    else await expect(pairing).rejects.toMatchObject({ kind: 'rejected' });
    const [version, flags] = (await link.pairing?.readStatus()) ?? [];
    // After a failed pairing the flags are 1 if the board still has its keys and 0 if not.
    expect([version, flags]).toEqual([2, works ? 7 : Number(bonds.device)]);
  });
});

describe('firmware', () => {
  const { newer, installed } = publishedVersions.boards;

  async function install(image: Uint8Array): Promise<void> {
    const upload = link.uploadFirmware(image, () => undefined);
    // A refusal may come while the clock advances, before anything awaits the upload. The empty
    // handler keeps it from counting as unhandled, and the `await` below still throws it.
    upload.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(3000);
    await upload;
    await link.activateFirmware();
    // Leaves time for the restart, which takes 100 ms until the board halts and 1500 ms until it
    // boots. The link is gone afterwards.
    await vi.advanceTimersByTimeAsync(5000);
  }

  it.each(['Palvex v3', 'Palvex v2'])('takes the published image for a %s and reports its version', async (model) => {
    board = yard.boards.find(({ make }) => make.model === model) as VirtualBoard;
    link = await connect();
    // Fitting restarts a board that is switched on, which drops the link just made.
    board.fit('noReadBack');
    link = await connect();
    await install(boardImage(model, newer));
    expect(board.connected).toBe(false);
    link = await connect();
    expect(await link.readIdentity()).toMatchObject({ model, firmwareVersion: newer });
    expect(link.limitsAccess).toBe('readWrite');
  });

  it('goes on after a lost link where the upload was broken off', async () => {
    const image = boardImage('Palvex v3', newer);
    const upload = link.uploadFirmware(image, () => undefined);
    const broken = expect(upload).rejects.toMatchObject({ kind: 'disconnected' });
    // Long enough for a part of the image, too short for all of it.
    await vi.advanceTimersByTimeAsync(800);
    board.dropLink();
    await broken;
    link = await connect();
    const progress: number[] = [];
    const rest = link.uploadFirmware(image, (fraction) => progress.push(fraction));
    await vi.advanceTimersByTimeAsync(3000);
    await rest;
    // An upload from the start would first report a smaller fraction.
    expect(progress[0]).toBeGreaterThan(0.2);
    expect(progress.at(-1)).toBe(1);
  });

  it('is kept when the console has spoken to it, and given up when nobody could', async () => {
    // A function, because the version has to be read anew after each restart.
    const version = () => board.abilities.firmwareVersion;
    await install(boardImage('Palvex v3', newer));
    expect(version()).toBe(newer);
    // Nobody has confirmed the new version since it started, so the next boot returns to the
    // installed one.
    board.powerCycle();
    expect(version()).toBe(installed);
    link = await connect();
    await install(boardImage('Palvex v3', newer));
    link = await connect();
    await link.pairing?.triggerSecurity(1000);
    // Confirmed over a paired link, the new version outlasts the power cut.
    await link.keepFirmware();
    board.powerCycle();
    expect(version()).toBe(newer);
  });

  it('refuses an image for another model and a damaged one', async () => {
    const damaged = boardImage('Palvex v3', newer);
    // One flipped bit is enough damage.
    damaged[500] = (damaged[500] ?? 0) ^ 1;
    // All three go over the same link, so a refusal must not end it: the next image would then
    // fail as disconnected.
    for (const image of [boardImage('Palvex v2', newer), damaged, new Uint8Array(3)]) {
      await expect(install(image)).rejects.toMatchObject({ kind: 'rejected' });
    }
  });

  it('is given up when the board asks for the same part for ever', async () => {
    board.faults.firmware = 'stuck';
    await expect(install(boardImage('Palvex v3', newer))).rejects.toMatchObject({ kind: 'rejected' });
  });

  // With `wrongVersion` the board boots again, but with its old firmware. With `neverBack` it
  // halts and no boot follows, so it stays off the air.
  it.each([
    ['wrongVersion', true],
    ['neverBack', false],
  ] as const)('%s: keeps the old version', async (fault, isBack) => {
    board.faults.firmware = fault;
    await install(boardImage('Palvex v3', newer));
    expect(board.radio.isOnAir).toBe(isBack);
    expect(board.abilities.firmwareVersion).toBe(installed);
  });
});
