/*
 * Registers the tests that a board connection must pass, whatever board the stage puts behind it.
 * Each test starts with a newly prepared stage and an open connection in `board`. The stage acts
 * as the world around the board: it pulls the trigger, delays answers or leaves the range, while
 * the test watches through the connection. Covered are settings, the order of events, the memory
 * of shots, a lost link and a firmware update, which replaces `board` by a second connection.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { utf8 } from '@/core/bytes';
import type { BoardConnection } from '@/platform/board-connection';

/** A board that blocks and is not connected, with a weapon that somebody may fire. */
interface BoardStage {
  connect(timeoutMs: number): Promise<BoardConnection>;
  /** False: the board holds the trigger. */
  pullTrigger(): boolean;
  /** From now on each answer takes so long. */
  slowDown(ms: number): void;
  leaveRange(): void;
  /** Firmware for this board, newer than its own. */
  readonly newFirmware: { readonly image: Uint8Array; readonly version: string };
  end?(): unknown;
}

export function boardConnectionContract(prepare: () => Promise<BoardStage>): void {
  let stage: BoardStage;
  let board: BoardConnection;
  beforeEach(async () => {
    stage = await prepare();
    board = await stage.connect(2000);
  });
  afterEach(async () => stage.end?.());

  it('identifies the board, and changes what can be changed', async () => {
    const identity = await board.readIdentity();
    expect(identity.serialNumber).toBeTruthy();
    expect(identity.chipId).toMatch(/^[0-9A-F]{16}$/);
    await board.writeInitialShots(7);
    await board.writeName(utf8('Kelo Ю'));
    await board.writeAutoOff(false);
    // Initial shots are a setting of their own: 7 is stored while the current limits stay at 0.
    expect(await board.readLimits()).toEqual({ shots: 0, timeSeconds: 0, initialShots: 7 });
    expect([await board.readName(), await board.readAutoOff()]).toEqual([utf8('Kelo Ю'), false]);
    await board.writeInitialShots(0);
    expect(await board.readBattery()).toBeGreaterThan(0);
  });

  it('reads, writes and reports in the order in which things happen', async () => {
    // The board may have counted shots before, so the test counts from the present total, or from
    // 0 when there are no statistics.
    const { totalShots = 0 } = (await board.readStatistics()) ?? {};
    await board.readLimits();
    const events: unknown[] = [];
    board.onLimits(({ shots }) => events.push(shots));
    board.onStatistics((statistics) => events.push(`shot ${statistics.totalShots - totalShots}`));
    await board.writeLimits({ shots: 5, timeSeconds: 255 }, true);
    events.push('written');
    expect(stage.pullTrigger()).toBe(true);
    const { shots } = await board.readLimits();
    events.push(`read ${shots}`);
    expect(events).toContain('shot 1');
    // The report of the shot has no fixed place, so it is taken out before the order is compared:
    // 5 reported, write done, 4 reported after the shot, and only then 4 read.
    expect(events.filter((event) => event !== 'shot 1')).toEqual([5, 'written', 4, 'read 4']);
  });

  it('gives each shot once and in order, as often as it is asked', async () => {
    const memory = board.shots;
    if (!memory) return expect.fail('The board keeps no shots.');
    await memory.openSession();
    // The limit must exceed the hundred shots below, or the board would hold the trigger before
    // they are fired.
    await board.writeLimits({ shots: 255, timeSeconds: 255 }, false);
    for (let shot = 0; shot < 100; shot += 1) stage.pullTrigger();
    const { sessionId, newestSequence, oldestSequence, bootId, active } = await memory.status();
    expect({ newestSequence, oldestSequence, active }).toEqual({
      newestSequence: 100,
      oldestSequence: 1,
      active: true,
    });
    expect(bootId).toMatch(/^[0-9A-F]{16}$/);
    const sequences: number[] = [];
    while (sequences.length < newestSequence) {
      // One read may give only a part, so the next starts behind what has come: after 40 shots it
      // asks from 41. A repeated or skipped shot would spoil the comparison below.
      const shots = await memory.read(sessionId ?? 0, sequences.length + 1);
      sequences.push(...shots.map(({ sequence }) => sequence));
    }
    expect(sequences).toEqual(Array.from({ length: 100 }, (_, index) => index + 1));
    // Reading just past the newest shot is no error and gives an empty list, whereas a session
    // number that does not fit is rejected.
    expect(await memory.read(sessionId ?? 0, 101)).toEqual([]);
    await expect(memory.read((sessionId ?? 0) + 1, 1)).rejects.toMatchObject({ kind: 'rejected' });
    await board.writeLimits({ shots: 0, timeSeconds: 0 }, false);
    expect((await memory.status()).active).toBe(false);
  });

  it('tells once that a link is lost, and fails what still waits', async () => {
    const closed = vi.fn();
    const limits = vi.fn();
    board.onClosed(closed);
    board.onLimits(limits);
    stage.slowDown(3000);
    // Answers now take 3 s and the range is left after 30 ms, so these requests are still open
    // when the link goes.
    const waiting = [board.readLimits(), board.shots?.status()].map((operation) =>
      expect(operation).rejects.toMatchObject({ kind: 'disconnected' }),
    );
    setTimeout(() => stage.leaveRange(), 30);
    await Promise.all(waiting);
    await expect(board.readBattery()).rejects.toMatchObject({ kind: 'disconnected' });
    expect([closed.mock.calls.length, limits.mock.calls.length]).toEqual([1, 0]);
    stage.slowDown(0);
    await expect(stage.connect(200)).rejects.toMatchObject({ kind: 'timeout' });
  });

  it('installs firmware that the board keeps', async () => {
    const { image, version } = stage.newFirmware;
    const progress: number[] = [];
    // Listening begins before the activation, because the link may close before that call has
    // returned.
    const closed = new Promise<void>((resolve) => board.onClosed(resolve));
    await board.uploadFirmware(image, (fraction) => progress.push(fraction));
    expect(progress.at(-1)).toBe(1);
    // The list equals its sorted copy only if progress never went back; equal values in a row are
    // allowed.
    expect(progress).toEqual([...progress].sort((a, b) => a - b));
    await board.activateFirmware();
    await closed;
    board = await stage.connect(5000);
    expect((await board.readIdentity()).firmwareVersion).toBe(version);
  });
}
