/*
 * Measures in real time how long it takes from a command until simulated guns change their limits,
 * for the console's actions and for bare radio exchanges beside them. A single board with its own
 * connection gives the baseline, and eight boards of a signed-in console play the rest. The setup
 * runs once for both groups, while every prepares each iteration outside the measured time.
 * Measured code subscribes with become before it sends anything, and lastStop hands an unfinished
 * stop to the next preparation.
 */
import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { RangeAir } from '@sim/radio/range-air';
import { controlAnswer } from '@sim/server/control';
import { type BenchOptions, bench, describe } from 'vitest';
import { sleep } from '@/core/async';
import { until } from '@/features/devices/testing/simulated-fleet';
import { GattBoardConnector } from '@/platform/boards/gatt-board-connector';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from './whole-console';

const lanes = [1, 2, 3, 4, 5, 6, 7, 8];
const live = { shots: 200, timeSeconds: 255 };

/** Each press needs a range of its own; bringing it there does not count. */
function every(prepare: () => Promise<unknown>, times: BenchOptions = { iterations: 10, warmupIterations: 1 }) {
  const setup = (task: object) => Object.assign(task, { opts: { beforeEach: prepare } });
  // With both times at zero the iteration counts alone decide how often a case runs.
  return { time: 0, warmupTime: 0, setup: setup as never, ...times };
}

function become(state: 'live' | 'blocked', boards: readonly VirtualBoard[]): Promise<unknown> {
  return Promise.all(
    boards.map(
      (board) =>
        new Promise<void>((resolve) => {
          const leave = board.limitsChanged.listen(({ shots }) => {
            // Waiting for 'blocked', a change to 200 shots is passed over and one to 0 ends the
            // wait.
            if (shots > 0 !== (state === 'live')) return;
            leave();
            resolve();
          });
        }),
    ),
  );
}

const bareRange = new BoardYard();
const radio = await listeningRadio(
  new RangeAir(
    bareRange,
    () => [],
    () => weathers.ordinary,
  ),
);
const bareBoard = bareRange.boards[0] as VirtualBoard;
const connect = () => new GattBoardConnector(radio, 9).connect(bareBoard.make.radioId, 10_000);
let connection = await connect();

const tablet = await WholeConsole.signedIn();
tablet.weather = weathers.ordinary;
controlAnswer(tablet.wire.server.world, 'POST', 'equip', { location_id: 'loc_arena' });
for (const lane of lanes) tablet.board(lane).switchPower(true);
for (const lane of lanes) await tablet.seen(lane);
await tablet.user.reconnect();
const { laneGames } = tablet.location;
const boards = lanes.map((lane) => tablet.board(lane));

/**
 * A measured stop ends when the gun is blocked, which may be before the stop itself has settled.
 */
let lastStop: Promise<unknown> = Promise.resolve();

async function playEverywhere(): Promise<void> {
  await lastStop;
  if (laneGames.commandsHalted) laneGames.resumeCommands();
  await until(() => !laneGames.commandsHalted, 'lanes that may play');
  // Only blocked lanes get a new game: lane 1 after a single stop, all eight after a stop of
  // everything.
  await Promise.all(lanes.filter((lane) => tablet.isBlocked(lane)).map((lane) => tablet.playOn(lane)));
  for (const board of boards) board.fire(3, 200);
  await sleep(500);
}

describe('from the press to the blocked gun, while eight lanes play', () => {
  bench(
    'the bare command over the radio',
    async () => {
      const blocked = become('blocked', [bareBoard]);
      // Not awaited, since the measurement ends with the change on the gun and not with the reply.
      void connection.writeLimits({ shots: 0, timeSeconds: 0 }, false);
      await blocked;
    },
    every(() => connection.writeLimits(live, false)),
  );

  bench(
    'Stop',
    async () => {
      const blocked = become('blocked', boards.slice(0, 1));
      lastStop = laneGames.stop(await tablet.seen(1));
      await blocked;
    },
    every(playEverywhere),
  );

  bench(
    'Остановить все',
    async () => {
      // Resolves when the last of the eight guns is blocked, so the slowest one sets the time.
      const blocked = become('blocked', boards);
      lastStop = laneGames.emergencyStopAll('operator_stop_all');
      await blocked;
    },
    every(playEverywhere),
  );
});

describe('from the tap to the live gun, which had no link', () => {
  bench(
    'the bare exchanges over the radio',
    async () => {
      const armed = become('live', [bareBoard]);
      connection = await connect();
      await connection.readLimits();
      await connection.shots?.openSession();
      await connection.shots?.status();
      void connection.writeLimits(live, false);
      await armed;
    },
    every(async () => {
      // The limits go to zero while there is still a link, so that the next run sees a real change
      // to live.
      if (bareBoard.connected) await connection.writeLimits({ shots: 0, timeSeconds: 0 }, false);
      await connection.close();
    }),
  );

  // Each run needs a gun without a link, so each takes the next lane: the first waits on boards[0]
  // and plays lane 1. Eight iterations without warm-up use up the eight lanes exactly.
  let next = 0;
  bench(
    'Play',
    async () => {
      const armed = become('live', boards.slice(next, next + 1));
      next += 1;
      void tablet.playOn(next);
      await armed;
    },
    every(restEverywhere, { iterations: lanes.length, warmupIterations: 0 }),
  );

  async function restEverywhere(): Promise<void> {
    await lastStop;
    if (laneGames.commandsHalted) laneGames.resumeCommands();
    // With next at 3, lanes 4 to 8 must have no link yet; the lanes already played may keep
    // theirs.
    const others = boards.slice(next);
    await until(() => others.every(({ connected }) => !connected), 'guns that rest');
  }
});
