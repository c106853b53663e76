/*
 * Runs a signed-in tablet's outbox on fake time against a simulated server and checks when it
 * looks for that server and in which order the delivery and the two hooks follow. Before each test
 * a game is started and hooks are attached that write to the shared `calls`. A test then sets
 * faults through `tablet.play`, moves the clock with `seconds`, and reads `calls`, the game's
 * status on the server, the number of requests or the session's state.
 */
import type { SimGame } from '@sim/server/games/game-records';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { arena } from '@/features/range/testing/signed-in-location';
import { OutboxTablet } from '../testing/outbox-tablet';

let tablet: OutboxTablet;
let game: SimGame;
let calls: string[];

withFakeTime();

beforeEach(async () => {
  tablet = await OutboxTablet.open();
  game = await tablet.startedGame();
  calls = [];
  attach();
});
afterEach(() => tablet.outbox.close());

/** Notes each call with the state that the game has on the server by then. */
function attach(name = '', failure?: Error): void {
  const hook = (call: string) => async () => {
    // Noted before the throw below, so that a failing hook leaves its trace too.
    calls.push(`${name}${call}, game ${game.status}`);
    if (failure) throw failure;
  };
  tablet.outbox.attachOnlineSynchronizationHooks(hook('refresh'), ({ forcePending }) =>
    hook(forcePending ? 'import all' : 'import due')(),
  );
}

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const probes = () => tablet.requestsOf('health').length;

async function loseServer(): Promise<void> {
  tablet.play({ outage: true });
  // Meets the outage before the end of the game is queued, so the entry has to wait and neither
  // hook may run in the 20 seconds that follow.
  await tablet.outbox.resume();
  await tablet.enqueueTransition(game, 'game.finish');
  await seconds(20);
  expect(calls).toEqual([]);
}

it('imports, delivers and refreshes when the server is back, and only looks after it from then on', async () => {
  await loseServer();
  tablet.play({ outage: undefined });
  await seconds(5);
  // `splice(0)` hands out the notes and empties the list, so the later check covers the next 61
  // seconds alone. The import found the game running and the refresh found it finished: the
  // delivery ran between the two.
  expect(calls.splice(0)).toEqual(['import all, game running', 'refresh, game finished']);
  const before = probes();
  await seconds(61);
  expect(calls).toEqual(['import due, game finished', 'import due, game finished']);
  expect(probes() - before).toBe(2);
});

it('refreshes at the next contact when the disk refused a delivery at the first one', async () => {
  await loseServer();
  const refresh = vi.fn(async () => undefined);
  // Its first call makes the next SQL statement fail. The hook itself succeeds, so the error hits
  // the outbox's own work after it, and the refresh has to wait for the next contact.
  const breakDisk = vi
    .fn(async () => undefined)
    .mockImplementationOnce(async () => {
      tablet.platform.sqlite.failNextStatement();
    });
  tablet.outbox.attachOnlineSynchronizationHooks(refresh, breakDisk);
  tablet.play({ outage: undefined });
  await seconds(5);
  expect([breakDisk.mock.calls.length, refresh.mock.calls.length]).toEqual([1, 0]);
  await seconds(30);
  expect([game.status, refresh.mock.calls.length]).toEqual(['finished', 1]);
});

it('asks less and less often for what the server cannot give', async () => {
  const refresh = vi.fn(async () => {
    throw new Error('One list is missing.');
  });
  tablet.outbox.attachOnlineSynchronizationHooks(refresh, async () => undefined);
  await tablet.outbox.resume();
  await seconds(3600);
  // At most 24 calls in 3600 seconds, so the gaps must average 150 seconds or more.
  expect(refresh.mock.calls.length).toBeLessThan(25);
  refresh.mockResolvedValue(undefined as never);
  await seconds(400);
  // The first 400 seconds leave room for the one retry that succeeds. Clearing forgets the counted
  // calls but keeps the result, so any call after this would show that the asking went on.
  refresh.mockClear();
  await seconds(400);
  expect(refresh).not.toHaveBeenCalled();
});

it('looks for the server at once when another part of the console got no answer', async () => {
  tablet.play({ lose: { 'device.list': 1 } });
  await tablet.session.authorizedGet('device.list', { ...arena.toParameters() }).catch(() => undefined);
  expect(tablet.session.state).toBe('signedInOffline');
  await seconds(1);
  expect(tablet.session.state).toBe('signedIn');

  tablet.play({ outage: true });
  await tablet.session.authorizedGet('device.list', { ...arena.toParameters() }).catch(() => undefined);
  // This look still falls into the outage, so the return to `signedIn` below has to come from a
  // later one.
  await seconds(1);
  tablet.play({ outage: undefined });
  await seconds(5);
  expect(tablet.session.state).toBe('signedIn');
});

it('looks for the server at once when a network appears', async () => {
  const { network } = tablet.platform;
  await loseServer();
  network.change('none');
  tablet.play({ outage: undefined });
  network.change('wifi');
  // Lets due work run without moving the clock: the new network itself has to start the heartbeat,
  // not the next timer.
  await seconds(0);
  expect(calls).toEqual(['import all, game running', 'refresh, game finished']);
});

it('goes on without the hooks that were replaced and in spite of those that fail', async () => {
  attach('second ', new Error('broken'));
  await tablet.enqueueTransition(game, 'game.finish');
  await tablet.outbox.resume();
  // No note without the prefix `second ` may appear, and the refresh must run although the import
  // threw before it.
  expect(calls).toEqual([expect.stringContaining('second import all'), 'second refresh, game finished']);
});

it('runs one more forced heartbeat for all who ask during one', async () => {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  const refresh = vi.fn(() => held);
  tablet.outbox.attachOnlineSynchronizationHooks(refresh, async () => undefined);
  const first = tablet.outbox.resume();
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledTimes(1));
  const later = [tablet.outbox.resume(), tablet.outbox.resume()];
  // A hook may deliver what it has queued itself.
  await tablet.outbox.synchronize();
  // The first heartbeat is still held in its refresh, yet `synchronize` has returned. The two
  // later calls of `resume` wait and then share one heartbeat, which makes two refreshes in the
  // end and not three.
  expect(refresh).toHaveBeenCalledTimes(1);
  release();
  await Promise.all([first, ...later]);
  expect(refresh).toHaveBeenCalledTimes(2);
});

it('delivers again after the pause that a busy server asked for', async () => {
  tablet.play({ fail: { 'game.pause': { status: 503, code: 'temporary_failure', times: 1 } } });
  await tablet.enqueueTransition(game, 'game.pause');
  await seconds(1);
  // Nothing here calls `resume` or `synchronize`, so the second attempt has to come from the
  // outbox's own timer.
  expect(game.status).toBe('running');
  await seconds(30);
  expect(game.status).toBe('paused');
});
