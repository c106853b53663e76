/*
 * Freezes the start of a game at one chosen step, restarts the console and checks what is left of
 * the game. One helper swaps the method behind the step for one that does its work and then never
 * answers; the table runs it for server games and for local ones. After the restart the board's
 * own shot limit decides which outcome is right: a running game, or a lane that is free again with
 * nothing left open at the server.
 */
import { describe, expect, it } from 'vitest';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { PlayedGame } from '@/features/range/testing/played-game';
import type { GameContext } from './game-context';
import type { RangeGameOrchestrator } from './game-orchestrator';

const on = PlayedGame.forEachTest();

/** The step takes effect, and the console never hears of it. Only "toArm" has none. */
function cutAt(step: string, { fleet, game }: { fleet: MultiKeloFleetController; game: RangeGameOrchestrator }) {
  const { collaborators } = Reflect.get(game, 'game') as GameContext;
  const { operations, offlineGameGateway, shotCheckpointStore } = collaborators;
  const isArming = step === 'armed' || step === 'toArm';
  const name = isArming ? 'startGame' : step;
  // Both the server and the fleet have a `startGame`. The plain step finds the server's first, so
  // the arming steps must look in the fleet alone.
  const places: readonly object[] = isArming
    ? [fleet]
    : [operations, offlineGameGateway ?? {}, shotCheckpointStore, fleet];
  // A step that no place knows ends in `{}`, and the `bind` below then throws instead of letting
  // the test pass uncut.
  const place = places.find((one) => name in one) ?? {};
  const work = Reflect.get(place, name).bind(place);
  let isDone = false;
  Reflect.set(place, name, async (...args: unknown[]) => {
    if (step !== 'toArm') await work(...args);
    isDone = true;
    // Never settles, so the start can neither go on nor run its error handling.
    return new Promise(() => undefined);
  });
  return () => isDone;
}

describe.each([
  ['on the server', ['createGame', 'startGame', 'loadGameDetail']],
  ['on this console', ['prepareGame', 'armGame', 'markRunning']],
])('a page that is left in the middle of a start %s', (place, steps) => {
  const isLocal = place === 'on this console';

  it.each([...steps, 'stopGame', 'replace', 'prepareSourceShotCapture', 'toArm', 'armed'])(
    'leaves a lane that can be played, and nobody pays for nothing: %s',
    async (step) => {
      const { fleet } = on.console_.boards;
      // Counted before the start, so that the `slice` below sees only games which this start has
      // created.
      const known = on.console_.gamesOnServer.length;
      const reached = cutAt(step, { fleet, game: on.game });
      const draft = on.console_.draft({ shotLimit: 20, timeLimitMs: 60_000 });
      (isLocal ? on.game.createAndStartOffline(draft) : on.game.createAndStart(draft)).catch(() => undefined);
      await until(reached, step);
      await on.restart();
      await passTime(45_000);
      const isArmed = on.board(1).limits.shots > 0;
      expect(on.game.phase).toBe(isArmed ? 'running' : on.game.activeGame ? 'finished' : 'idle');
      if (isArmed) return;
      await done(on.console_.coordinator.synchronize({ forcePending: true }));
      // A local game reaches the server only through the queue, hence the synchronisation first.
      expect(on.console_.gamesOnServer.slice(known).filter(({ status }) => status !== 'cancelled')).toEqual([]);
      await done(on.console_.operations.refresh());
      await on.start();
    },
  );
});
