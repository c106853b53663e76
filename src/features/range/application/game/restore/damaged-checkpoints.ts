import { logFailure } from '@/core/log';
import { unlimited } from '@/features/devices/domain';
import { RangeGameDetail, RangeServerGameLane, RangeShotCheckpointCorruptException } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { telemetryReadings } from '../shots/shot-telemetry';
import { mayHaveBeenArmed } from './restored-captures';

/** More than a gun fires in the longest game: shots that are already stored keep their numbers to themselves. */
const beyondAnyNumber = 10_000;

/** Also true for a game whose checkpoints storage has damaged: its shots are counted anew from here. */
export async function wasArmed(game: GameRuntime, gameId: string): Promise<boolean> {
  try {
    return await mayHaveBeenArmed(game, gameId);
  } catch (error) {
    if (!(error instanceof RangeShotCheckpointCorruptException)) throw error;
    logFailure('read the shot checkpoints of a game', error);
    const detail = await knownDetail(game, gameId);
    if (!detail) throw error;
    await countAnew(game, detail);
    return true;
  }
}

async function knownDetail(game: GameRuntime, gameId: string): Promise<RangeGameDetail | undefined> {
  const stored = await game.stored.loadSnapshot(gameId);
  if (stored || game.records.isLocal(gameId)) return stored;
  return game.server(() => game.collaborators.operations.loadGameDetail(gameId));
}

/** Which session of a board's memory belongs to the game is lost, so its plain counters tell of the shots from now on. */
async function countAnew(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  const { played, boards, records } = game;
  played.take(detail, undefined);
  boards.follow();
  const lanes = detail.lanes.map((lane) => new RangeServerGameLane({ ...lane, shotsCount: firedOn(game, lane) }));
  await records.recorder?.countAnew({
    detail: new RangeGameDetail({ ...detail, lanes }),
    readings: telemetryReadings(game, detail),
  });
}

function firedOn({ boards }: GameRuntime, lane: RangeServerGameLane): number {
  const limit = lane.effectiveShotLimit ?? lane.shotLimit;
  const left = boards.of(lane.deviceId)?.limits?.shots;
  if (limit === undefined || left === undefined || left === unlimited || left > limit) return beyondAnyNumber;
  return Math.max(lane.shotsCount, limit - left);
}
