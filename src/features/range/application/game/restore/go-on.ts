import { sleep } from '@/core/async';
import { messageOf } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { showsZero } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { limitCompletion } from '../play/lane-completion';
import { settleCorrection } from '../play/open-correction';
import { sessionLost } from '../recovery';
import { isForgotten } from '../shots/shot-captures';
import { flushShotTelemetry, observeShotTelemetry } from '../shots/shot-telemetry';
import { cardText } from '../start/start-refusals';
import { loadRestoredSourceShotState, prepareRestoredSourceShotCaptures } from './restored-captures';
import { boardIsAway, RestoredHardwareUnavailable, requireExactRestoredHardware } from './restored-hardware';

const togetherWithinMs = 10_000;

/**
 * The running game of an earlier run counts on, unless its boards or their shots are in doubt. Then the same is tried
 * again when the boards are ready.
 */
export async function goOn(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  const { boards, counters, recovery, played, clock, remainders, stored } = game;
  let failure: unknown;
  if (!boards.areLocked) failure = await takeBack(game, detail);
  if (game.disposed) return;
  // Only the server may be missing that confirms whose boards they are: nobody has to wait for it to stay stopped.
  const hasReadBoards = failure === undefined || counters.areTrusted;
  if (wasNeverLaunched(game)) giveStartUp(game);
  else if (boards.areLocked || (hasReadBoards && counters.wereStopped)) stopAgain(game);
  else if (failure !== undefined) waitForBoards(game, failure);
  else {
    recovery.done();
    if (stored.isLaunchOpen) await remainders.keepStarted();
    decideOnCorrectionWindow(game, detail);
    clock.followBoards(remainders.secondsLeft);
    played.run();
  }
  clock.start();
  observeShotTelemetry(game);
  game.background.retryRecovery();
}

/** Gives why it could not be done. */
async function takeBack(game: GameRuntime, detail: RangeGameDetail): Promise<unknown> {
  try {
    game.boards.follow();
    await loadRestoredSourceShotState(game, detail, { exact: true });
    if (game.captures.readMemory) await prepareRestoredSourceShotCaptures(game);
    requireExactRestoredHardware(game, detail);
    await flushShotTelemetry(game);
    await settleCorrection(game);
    return undefined;
  } catch (error) {
    if (game.boards.absent.length === 0) logFailure('take a restored game back', error);
    return error;
  }
}

/** The page was killed in the middle of a start. Where all boards are live by now the players have got their game. */
function wasNeverLaunched({ stored, boards, played }: GameRuntime): boolean {
  const lanes = played.detail?.lanes ?? [];
  return stored.isLaunchOpen && lanes.some(({ deviceId }) => showsZero(boards.of(deviceId)));
}

function giveStartUp({ recovery, played }: GameRuntime): void {
  recovery.wait('start_rollback_pending');
  played.fail(cardText('startNotTakenBack'));
}

/** The game was being stopped, or somebody has blocked a board of it. Others may be armed, so nobody can play on. */
function stopAgain(game: GameRuntime): void {
  game.boards.countAsLocked();
  waitToStop(game, boardIsAway);
}

/** Its players' time stands still. */
function waitToStop({ recovery, clock, played }: GameRuntime, text: string): void {
  recovery.wait('device_disconnected');
  clock.changeStatus('paused');
  played.fail(text);
}

function waitForBoards(game: GameRuntime, error: unknown): void {
  if (isForgotten(error)) {
    // Without power since: it cannot count on, but it can be paused with what the players had left.
    game.captures.leaveUnread();
    waitToStop(game, sessionLost);
  } else if (error instanceof RestoredHardwareUnavailable) {
    waitToStop(game, boardIsAway);
  } else {
    game.recovery.wait('volatile_shot_buffer_recovery_pending');
    game.played.fail(`Не удалось восстановить RAM-буфер Palvex: ${messageOf(error)}`);
    unawaited(letNobodyPlayAlone(game), 'wait for all boards of a restored game');
  }
}

/** The boards come back one after the other; without one of them its players wait for each other. */
async function letNobodyPlayAlone(game: GameRuntime): Promise<void> {
  const { recovery, boards, played } = game;
  const gameId = played.detail?.game.id;
  await sleep(togetherWithinMs);
  const isStillWaiting =
    played.detail?.game.id === gameId && recovery.reason === 'volatile_shot_buffer_recovery_pending';
  if (game.disposed || !isStillWaiting || boards.absent.length === 0) return;
  game.background.emergencyStop('device_disconnected');
}

/**
 * A lane that ran out of shots while nobody could correct it gets no time for that now. Nor does one whose board stands
 * blocked: that has ended its shot session, and would keep nothing of what it was given.
 */
function decideOnCorrectionWindow(game: GameRuntime, detail: RangeGameDetail): void {
  const { boards, correction, remainders } = game;
  const isBlocked = detail.lanes.some(({ deviceId }) => showsZero(boards.of(deviceId)));
  const left = remainders.allShown;
  const ranOut = left && !correction.wasOpened ? limitCompletion(game, detail, left) : undefined;
  correction.refuse(isBlocked || (ranOut?.everyLaneComplete === true && ranOut.anyOutOfShots && !ranOut.anyOutOfTime));
}
