import type { SimGame } from '@sim/server/game-records';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf, GameTablet } from '@/features/range/testing/game-tablet';
import type { RangeGameOrchestrator } from './game-orchestrator';

let console_: GameTablet;
let game: RangeGameOrchestrator;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  console_ = await GameTablet.open();
  game = console_.orchestrator();
});
afterEach(() => {
  console_.dispose();
  vi.useRealTimers();
});

const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
const played = () => console_.gamesOnServer.at(-1) as SimGame;
const isEnded = () => until(() => game.phase === 'finished', 'the end of the game');

async function shoot(board: number, shots: number): Promise<void> {
  console_.boards.board(board).fire(shots, 200);
  await passTime(shots * 200 + 1000);
}

describe.each(['on the server', 'without the server'])('a game %s', (place) => {
  const isLocal = place === 'without the server';
  const start = (options: Parameters<GameTablet['draft']>[0]) => {
    const draft = console_.draft(options);
    return done(isLocal ? game.createAndStartOffline(draft) : game.createAndStart(draft));
  };
  const handOver = async () => {
    if (isLocal) await done(console_.coordinator.synchronize({ forcePending: true }));
    else await done(console_.outbox.synchronize());
  };

  it('is shot to its end, corrected in its thirty seconds, and stands on the server with every shot', async () => {
    await start({ shotLimit: 20 });
    await shoot(1, 20);
    expect(game.shotCorrectionWindow?.remainingSeconds).toBeGreaterThan(25);
    await done(game.addLimitAllowance(new KeloLimitAllowanceChange({ shots: 3 })));
    expect(game.shotCorrectionWindow).toBeUndefined();
    await shoot(1, 3);
    await isEnded();
    await handOver();
    expect(played()).toMatchObject({ status: 'finished', endReason: 'shot_limit' });
    expect(console_.shotsOnServer(played().id)).toEqual(upTo(23));
    expect(console_.boards.board(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
  });

  it('goes on after the page was killed in the middle of it', async () => {
    await start({ shotLimit: 20 });
    await shoot(1, 6);
    console_.boards.board(1).fire(8, 100);
    await console_.crash(1);
    game = console_.orchestrator();
    await done(game.restoreActiveGame());
    expect(game.phase).toBe('running');
    await shoot(1, 2);
    await done(game.finish());
    await handOver();
    expect(played().status).toBe('finished');
    expect(console_.shotsOnServer(played().id)).toEqual(upTo(16));
  });

  it('is paused, keeps what was left, and goes on with it', async () => {
    await start({ shotLimit: 20 });
    await shoot(1, 6);
    await done(game.pause());
    expect(console_.boards.board(1).pullTrigger()).toBe(false);
    await passTime(60_000);
    await done(game.resume());
    expect(console_.boards.board(1).limits.shots).toBe(14);
    await shoot(1, 14);
    await isEnded();
    await handOver();
    expect(console_.shotsOnServer(played().id)).toEqual(upTo(20));
  });
});

it('gives a running game no shots for a resume that comes too late, and leaves the boards of a finished one alone', async () => {
  await done(game.createAndStart(console_.draft()));
  await shoot(1, 4);
  expect(await failureOf(game.resume())).toMatchObject({ message: 'Игра сейчас не находится на паузе.' });
  expect(console_.boards.board(1).limits.shots).toBe(6);
  await done(game.finish());
  await done(console_.operations.refresh());
  const next = console_.orchestrator({ ownershipKey: 'next' });
  await done(next.createAndStart(console_.draft()));
  for (const late of [() => game.pause(), () => game.finish(), () => game.emergencyStop('user_logout')]) {
    await failureOf(late());
    expect(console_.boards.board(1).limits.shots).toBe(10);
  }
});

it('plays a duel on two boards with both results', async () => {
  await done(game.createAndStart(console_.draft({ boards: [1, 2], shotLimit: 10 })));
  await Promise.all([shoot(1, 10), shoot(2, 4)]);
  expect(game.phase).toBe('running');
  await shoot(2, 6);
  await isEnded();
  await done(console_.outbox.synchronize());
  expect(played()).toMatchObject({ status: 'finished', endReason: 'limits_reached' });
  expect(played().lanes.map(({ shotsCount }) => shotsCount)).toEqual([10, 10]);
});
