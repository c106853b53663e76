import { logLine } from '@/core/log';
import { GameStatus, RangeGameDetail, RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';

/** Brings a duel up to date, beside everything else: the shots as they are known here, all the rest by the server. */
export async function refreshActiveGameScoreboard(game: GameRuntime): Promise<void> {
  if (!game.played.isOver) showOwnShots(game);
  await readScore(game);
}

/** All hits have reached the server: what was asked before that may lack some. False: ask again later. */
export async function readFinalScore(game: GameRuntime): Promise<boolean> {
  await game.scoreboardRefreshes.idle();
  return readScore(game);
}

/** Who has won a duel of an earlier run, unless somebody has read it. */
export async function recallResult({ played, stored }: GameRuntime): Promise<void> {
  const isFree = () => played.phase === 'idle';
  const result = isFree() ? await stored.loadResult() : undefined;
  if (result && isFree()) played.recall(result);
}

async function readScore(game: GameRuntime): Promise<boolean> {
  const { detail } = game.played;
  if (!detail || !canRefresh(game, detail)) return false;
  return game.scoreboardRefreshes.run(() => refresh(game, detail));
}

/** True when the score is shown as the server has it. */
async function refresh(game: GameRuntime, shown: RangeGameDetail): Promise<boolean> {
  const { played, collaborators } = game;
  const { phase } = played;
  try {
    const gameId = await serverIdOf(game, shown);
    if (gameId === undefined) return false;
    const loaded = await collaborators.operations.loadGameDetailInBackground(gameId);
    const isCurrent = played.phase === phase && played.detail?.game.id === shown.game.id;
    if (!isCurrent || !fits(loaded, shown, phase === 'finished')) return false;
    played.showScore(withOwnShots(game, loaded));
    return true;
  } catch (error) {
    logLine(`Could not refresh live duel scoreboard: ${error}`, error instanceof Error ? error.stack : '');
    return false;
  }
}

function showOwnShots(game: GameRuntime): void {
  const detail = game.played.require();
  const counted = withOwnShots(game, detail);
  if (counted !== detail) game.played.update(counted);
}

/** What was fired is known here first, and while the server is away nowhere else. The very same detail if that is no more. */
export function withOwnShots({ captures }: GameRuntime, detail: RangeGameDetail): RangeGameDetail {
  const lanes = detail.lanes.map((lane) => {
    const shotsCount = captures.recordedShots(lane.deviceId);
    return shotsCount > lane.shotsCount ? new RangeServerGameLane({ ...lane, shotsCount }) : lane;
  });
  if (lanes.every((lane, index) => lane === detail.lanes[index])) return detail;
  const shotsCount = lanes.reduce((sum, lane) => sum + lane.shotsCount, 0);
  return new RangeGameDetail({ ...detail, game: new RangeServerGame({ ...detail.game, shotsCount }), lanes });
}

/** A game that was played without the server gets another id there, once it has ended. Also one of an earlier run. */
async function serverIdOf({ records, collaborators, played }: GameRuntime, { game: { id } }: RangeGameDetail) {
  const isLocal = records.isLocal(id);
  if (!isLocal && !played.isScoreOld) return id;
  return (await collaborators.offlineGameGateway?.serverGameId(id)) ?? (isLocal ? undefined : id);
}

/** An answer of the server that is behind the console, or ahead of it, is left to the game's own procedures. */
function fits(loaded: RangeGameDetail, shown: RangeGameDetail, isFinished: boolean): boolean {
  return isFinished ? GameStatus.isTerminal(loaded.game.status) : loaded.game.status === shown.game.status;
}

function canRefresh(game: GameRuntime, shown: RangeGameDetail): boolean {
  const { played, commands, scoreboardRefreshes, collaborators, records } = game;
  return (
    !game.disposed &&
    !scoreboardRefreshes.busy &&
    commands.idle &&
    // Also while it does not tell its lists.
    collaborators.operations.session.state !== 'signedInOffline' &&
    (played.phase === 'finished' || !records.isLocal(shown.game.id)) &&
    played.phase !== 'idle' &&
    played.phase !== 'error'
  );
}
