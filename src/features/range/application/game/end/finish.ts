import { unawaited } from '@/core/log';
import { GameStatus, type RangeGameDetail, RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { settleCorrection } from '../play/open-correction';
import { refreshActiveGameScoreboard } from '../play/scoreboard';
import { closeSourceShots } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { flushShotTelemetry } from '../shots/shot-telemetry';
import type { GameEnd } from '../state/game-ends';
import { blockAtOnce, blockForGood, restAfterFailedStop } from './block-boards';
import { leaveGame } from './leave-game';
import { EndRefused, recordEnd } from './record-end';

/** Who ends the game decides what may be lost with it. */
type EndedBy =
  /** Goes on without shots that a board has forgotten: there must always be a way to end a game. */
  | 'operator'
  /** Does not wait for boards without a link either. */
  | 'operatorAlone'
  /** The limits ran out: shots that a board has forgotten are made up where their number is certain. */
  | 'limits'
  /** A restored game that ran out, or whose end had begun. */
  | 'restore'
  /** The game was stopped, and is complete. */
  | 'recovery';

export function finish(game: GameRuntime, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'finished', reason }, 'operator');
}

/** Some of its boards may never return. Whatever they have told counts. */
export function finishWithoutBoards(game: GameRuntime, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'finished', reason }, 'operatorAlone');
}

/** The game did not take place: nobody waits for what a board without a link may still tell of it. */
export function cancel(game: GameRuntime, reason: string): Promise<void> {
  const isAnyAway = game.boards.absent.length > 0;
  return scheduleEnd(game, { status: 'cancelled', reason }, isAnyAway ? 'operatorAlone' : 'operator');
}

export function finishAutomatically(game: GameRuntime, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'finished', reason }, 'limits');
}

async function scheduleEnd(game: GameRuntime, end: GameEnd, by: EndedBy): Promise<void> {
  const { played, recovery } = game;
  // Nobody is sent away because of what the console does with the game by itself.
  const waits = played.isArming || (isOperator(by) && recovery.isAtWork);
  if (isOperator(by)) {
    const wasLaunching = played.isLaunching;
    blockAtOnce(game);
    if (wasLaunching) return startTakenBack(game);
    game.ends.allowAutomatic();
  }
  try {
    await played.stoppingInput(() =>
      game.commands.schedule(async () => (waits && played.isOver ? undefined : endGame(game, end, by)), { waits }),
    );
  } catch (error) {
    if (isOperator(by)) restAfterFailedStop(game);
    // Nobody may be there to press anything: it is tried until it succeeds.
    else if (!(error instanceof EndRefused)) game.background.emergencyStop('stop_failed');
    throw error;
  }
  const isFinishedDuel = played.phase === 'finished' && (played.detail?.lanes.length ?? 0) > 1;
  if (end.status === 'finished' && isFinishedDuel) {
    unawaited(refreshActiveGameScoreboard(game), 'load the final score of a duel');
  }
}

/** The start itself takes back what it has done, unless somebody has fired already. */
async function startTakenBack({ commands, recovery }: GameRuntime): Promise<void> {
  await commands.schedule(async () => undefined, { waits: true });
  await recovery.stops.idle();
}

/** Blocks the boards, stores every shot, and only then records the end. Runs inside an operation. */
export async function endGame(game: GameRuntime, end: GameEnd, by: EndedBy = 'recovery'): Promise<void> {
  // One that ends by itself needs nobody: its person may have lost the right to play, or be signed out.
  if (isOperator(by)) game.requireCanOperateGames();
  const detail = game.played.require();
  const proven = by === 'limits' && sourceShotExhaustionProven(game, detail);
  if (!proven) blockAtOnce(game);
  await game.exclusive(() =>
    game.played.finishing(async () => {
      await markStopping(game, detail.game.id, end);
      if (by === 'operatorAlone') await closeWithoutBoards(game, detail);
      else await closeGame(game, { proven, mayLoseShots: by === 'operator' });
      await settleCorrection(game);
      const hasResult = end.status === 'cancelled' || (await wasPlayed(game, detail));
      await game.boards.release();
      const ended = game.played.require();
      await leaveGame(game, await recordEnd(game, ended, hasResult ? end : unplayed(detail, end, by)));
    }),
  );
}

function isOperator(by: EndedBy): boolean {
  return by === 'operator' || by === 'operatorAlone';
}

/** Nobody pays for a game without a shot. Mostly the console was left in the middle of its start. */
function unplayed({ game }: RangeGameDetail, { reason }: GameEnd, by: EndedBy): GameEnd {
  const wasStarted = isOperator(by) && !GameStatus.isBeforeStart(game.status);
  return { status: 'cancelled', reason: wasStarted ? reason : 'recovered_incomplete_start' };
}

/** Shots that a board has forgotten were fired all the same. */
async function wasPlayed({ records, played }: GameRuntime, { game }: RangeGameDetail): Promise<boolean> {
  if (GameStatus.isBeforeStart(game.status)) return false;
  return played.lostShots > 0 || (await records.recorder?.hasShots(game.id)) === true;
}

/** Whatever keeps the boards from being blocked now, the game ends once they are. A restart knows that of a local one. */
async function markStopping(game: GameRuntime, gameId: string, end: GameEnd): Promise<void> {
  if (game.records.isLocal(gameId)) await game.collaborators.offlineGameGateway?.markStopping(gameId);
  game.ends.begin(gameId, end);
}

/** Nothing is fired any more, and everything that was fired is stored. */
export async function closeGame(
  game: GameRuntime,
  { proven, mayLoseShots }: { readonly proven: boolean; readonly mayLoseShots: boolean },
): Promise<void> {
  if (proven) await flushShotTelemetry(game);
  // When the end fails the game may still go on with what its players have left.
  await blockForGood(game);
  await closeSourceShots(game, { proven, mayLoseShots });
  await flushShotTelemetry(game);
}

/** What the boards in reach still remember is read as ever. */
export async function closeWithoutBoards(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  const { boards, captures, intake, played, counters } = game;
  const { absent } = boards;
  await boards.lockPresent();
  await game.records.recorder?.recoverPendingBatches(detail.game.id);
  await intake.requireStored();
  await keepUnreadGuns(game, detail, absent);
  if (absent.length > 0) played.loseShots(counters.forgottenShots, 'away');
  captures.giveUp(absent);
  await closeSourceShots(game, { proven: false, mayLoseShots: true });
  await flushShotTelemetry(game);
}

/** They may be at another console, and come back with shots that were fired before the end. */
async function keepUnreadGuns(game: GameRuntime, detail: RangeGameDetail, absent: readonly string[]): Promise<void> {
  const { keepUnreadGun, ownershipKey } = game.collaborators;
  if (!keepUnreadGun || ownershipKey === undefined) return;
  const { endedAt = game.nowInGame() } = detail.game;
  const ended = new RangeServerGame({ ...detail.game, endedAt });
  const unread = detail.lanes.filter(({ deviceId }) => absent.includes(deviceId) && !game.captures.isRead(deviceId));
  const found = (shots: number) => game.played.findShots(ended.id, shots);
  for (const lane of unread) {
    const known = new RangeServerGameLane({ ...lane, shotsCount: game.captures.recordedShots(lane.deviceId) });
    await keepUnreadGun({ game: ended, lane: known, ownershipKey, found });
  }
}
