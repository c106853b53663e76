/*
 * Takes in batched shots of one game and routes the other batch actions to handlers elsewhere. For
 * shots, the game is found once, then applyBatch works through the entries with two callbacks:
 * content gives the entry's content and prepare checks it. prepare changes nothing in the world
 * itself but returns the function that does.
 */
import { addAllowance } from '../games/allowance';
import { addedLimits } from '../games/game-answers';
import { findLane, gameToGoOn } from '../games/game-lookup';
import type { SimGame, SimLane } from '../games/game-records';
import { countShot, readShot, shotIndexKey } from '../games/shots';
import { type Actions, type Call, type Fields, refuse } from '../kernel';
import { targetCommands, targetHits, targetOperations, targetStates } from '../targets/target-rows';
import { applyBatch, type BatchAnswer } from './batch';

export const outboxRowsActions: Actions = {
  'shots.batch': shots,
  'game.limitAllowance.add': addAllowance,
  'target.state.batch': targetStates,
  'target.hit.batch': targetHits,
  'target.command.batch': targetCommands,
  'target.operation.batch': targetOperations,
};

/** Between the clocks of a board, the console and this server. */
const clockToleranceMs = 5000;

function shots(call: Call): BatchAnswer {
  const { scope, game } = gameToGoOn(call, 'operateGames');
  const laneOf = (entry: Fields) =>
    findLane(call.world, game, entry.id('game_lane_id')) ?? entry.refuse('game_lane_id', 'not a lane of the game');
  // Indexes claimed by earlier entries of this batch. The world learns of a shot only in the
  // returned function, so its own index may not show them yet.
  const inBatch = new Set<string>();
  return applyBatch(call, scope, {
    content: (entry) => ({ ...entry.raw, game_lane_id: laneOf(entry).id }),
    prepare: (entry) => {
      const lane = laneOf(entry);
      const shot = readShot(entry, lane.id);
      requireWithinGame(game, shot.shotAt);
      const index = shotIndexKey(lane, shot.shotIndex);
      if (inBatch.has(index) || call.world.shotsByIndex.has(index))
        refuse(409, 'shot_index_conflict', 'Выстрел с этим номером уже записан.', { shot_index: shot.shotIndex });
      inBatch.add(index);
      if (call.world.switches.strictShots) requireWithinLimit(game, lane, shot.shotIndex);
      return () => {
        countShot(call.world, game, lane, shot);
        const device = call.world.devices.get(lane.deviceId);
        // Shots can arrive late, so an older one must not move the time back.
        if (device) device.lastSeenAt = Math.max(device.lastSeenAt ?? 0, shot.shotAt);
      };
    },
  });
}

function requireWithinGame(game: SimGame, shotAt: number): void {
  // A running game has no end yet and so no upper bound. With a start at 100000, a shot at 95000
  // still passes and one at 94999 is refused.
  const { startedAt, endedAt = Number.POSITIVE_INFINITY } = game;
  if (startedAt === undefined || shotAt < startedAt - clockToleranceMs || shotAt > endedAt + clockToleranceMs)
    refuseShot();
}

function requireWithinLimit(game: SimGame, lane: SimLane, shotIndex: number): void {
  // Only this lane's adjustments count. A limit of 10 with 5 added lets index 15 pass and refuses
  // 16; a lane without a limit takes any index.
  const added = addedLimits(game.adjustments.filter((one) => one.laneId === lane.id)).extra_shots_granted;
  if (lane.shotLimit !== undefined && shotIndex > lane.shotLimit + added) refuseShot();
}

function refuseShot(): never {
  refuse(409, 'shot_outside_game', 'Выстрел сделан вне игры.');
}
