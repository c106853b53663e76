import { StorageError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { storedLimitsCompleteGame } from '../play/lane-completion';
import { settleCorrection } from '../play/open-correction';
import { isStopOfAll, type StopReason, sessionLost, stopRule } from '../recovery';
import { closeSourceShots } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { flushShotTelemetry } from '../shots/shot-telemetry';
import { startRollback } from '../start/cut-off-start';
import { resumeLimitsUnavailable } from '../state/remainders';
import { blockAtOnce } from './block-boards';
import { endGame } from './finish';
import { leaveGame } from './leave-game';
import { EndRefused } from './record-end';
import { recordTransition } from './record-transition';

/** Blocks the boards before anything else. The game is kept: paused, or ended when its limits had run out. */
export async function emergencyStop(game: GameRuntime, reason: StopReason): Promise<void> {
  const { recovery } = game;
  const { stops } = recovery;
  game.played.giveUpArming();
  // One for a lost board only pauses the game, and has blocked what it can.
  while (isStopOfAll(reason) && stops.busy && !recovery.isStoppingAll) await stops.idle();
  const isJoining = stops.busy;
  try {
    await stops.run(() => stop(game, reason));
  } finally {
    if (!isJoining) game.background.retryRecovery();
  }
}

export function runEmergencyUnawaited(game: GameRuntime, reason: StopReason): void {
  const stopping = emergencyStop(game, reason).catch((error) => {
    if (!game.recovery.isPending) game.sayFailure(error);
    throw error;
  });
  unawaited(stopping, `stop a game for ${reason}`);
}

async function stop(game: GameRuntime, reason: StopReason): Promise<void> {
  // Whatever runs without a game yet may still end in one: a start, or the return of an earlier game.
  if (!isStoppable(game) && game.commands.idle) return;
  // What runs now may take its time with the storage. Where all is shut down the boards were blocked before.
  if (!game.commands.idle && !isStopOfAll(reason)) blockAtOnce(game);
  await game.recovery.stoppingNow(reason, () => game.commands.schedule(() => stopNow(game, reason), { waits: true }));
}

function isStoppable({ played }: GameRuntime): boolean {
  return played.detail !== undefined && played.phase !== 'finished';
}

async function stopNow(game: GameRuntime, reason: StopReason): Promise<void> {
  const { detail } = game.played;
  if (!detail || !isStoppable(game)) return;
  const { leaves } = stopRule(reason);
  const isUnbegun = leaves === 'cancelled' || game.stored.isLaunchOpen;
  // Whether its gun was in reach when everybody's games were ended makes no difference.
  const isWantedOver = leaves === 'over' && detail.game.finishRule !== 'manual';
  try {
    await closeBoards(game, detail);
    await flushShotTelemetry(game);
    await settleCorrection(game);
  } catch (error) {
    game.recovery.wait(reason);
    game.clock.changeStatus('paused');
    game.played.fail(pendingText(error, reason));
    throw error;
  }
  try {
    await leaveStopped(game, { detail, reason, isUnbegun, isWantedOver });
    game.recovery.done();
  } catch (error) {
    // A full tablet has room again, and nobody may be there to press anything.
    if (!(error instanceof EndRefused)) game.recovery.wait(reason);
    throw error;
  }
}

interface Stopped {
  readonly detail: RangeGameDetail;
  readonly reason: StopReason;
  readonly isUnbegun: boolean;
  readonly isWantedOver: boolean;
}

/** Its guns rest and its shots are stored. */
async function leaveStopped(game: GameRuntime, { detail, reason, isUnbegun, isWantedOver }: Stopped): Promise<void> {
  // To be asked now: a correction that was cut off may have given a lane that had run out some more.
  const isComplete = storedLimitsCompleteGame(game, detail);
  if (GameStatus.isTerminal(detail.game.status)) await leaveGame(game, detail);
  else if (isUnbegun && !(await hasFiredAlone(game, detail))) {
    await endGame(game, { status: 'cancelled', reason: startRollback });
  } else if (game.begunEnd) await endGame(game, game.begunEnd);
  else if (isComplete || isWantedOver || game.stored.isLaunchOpen || GameStatus.isBeforeStart(detail.game.status)) {
    const { endedAs = 'recovered_limit' } = stopRule(reason);
    await endGame(game, { status: 'finished', reason: isComplete ? 'recovered_limit' : endedAs });
  } else await pauseStoppedGame(game, reason);
}

/** Then it was a game, though nobody has confirmed that it began. */
async function hasFiredAlone({ records }: GameRuntime, { game, lanes }: RangeGameDetail): Promise<boolean> {
  return lanes.length === 1 && (await records.recorder?.hasShots(game.id)) === true;
}

/** Every board that can be reached is written at once, whatever else fails; the failures are told afterwards. */
async function closeBoards(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  const proven = sourceShotExhaustionProven(game, detail);
  const allKnown = remaindersAreKnown(game, detail);
  await game.boards.ensureLocked();
  if (!allKnown) throw resumeLimitsUnavailable();
  // A board that was without power has lost what was not read yet; the game goes on with what is known of it.
  await closeSourceShots(game, { proven, mayLoseShots: true });
  if (game.stored.isLaunchOpen && (await hasFiredAlone(game, detail))) await game.remainders.keepGiven();
  await game.remainders.keepFired();
}

/** What was stored when the trouble began is good enough for its later attempts. */
function remaindersAreKnown({ recovery, remainders }: GameRuntime, { lanes }: RangeGameDetail): boolean {
  const { shown } = remainders;
  const stored = recovery.isPending ? remainders.stored : undefined;
  return lanes.every(({ deviceId }) => shown.has(deviceId) || stored?.has(deviceId));
}

async function pauseStoppedGame(game: GameRuntime, reason: StopReason): Promise<void> {
  const detail = game.played.require();
  if (detail.game.status !== 'paused') await recordPause(game, detail, reason);
  const { leaves, stoppedText } = stopRule(reason);
  if (leaves === 'over') game.played.fail(stoppedText);
  else game.played.pause(undefined, stoppedText);
}

async function recordPause(game: GameRuntime, detail: RangeGameDetail, reason: StopReason): Promise<void> {
  const pausedAt = game.nowInGame();
  const { elapsedMs } = game.clock;
  await recordTransition(game, {
    action: 'game.pause',
    gameId: detail.game.id,
    clientEventId: game.ids.nextEventId(),
    payload: { emergency_reason: reason },
    at: pausedAt,
  });
  const paused = detailWithStatus(detail, 'paused', pausedAt);
  game.played.update(paused);
  game.clock.changeStatus('paused', elapsedMs);
  // A restart would find the boards blocked and pause the game again: no reason to take it from its player now.
  await game.stored.trySaveSnapshot(paused);
}

function pendingText(error: unknown, reason: StopReason): string {
  if (error instanceof StorageError) return error.message;
  if (!(error instanceof KeloSourceShotSessionLostException)) return stopRule(reason).pendingText;
  return error.kind === 'captureReplaced'
    ? 'Плата сменила журнал выстрелов во время игры. Игра сохранена; продолжение заблокировано до проверки данных платы.'
    : sessionLost;
}
