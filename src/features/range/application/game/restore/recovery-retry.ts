import type { Work } from '@/core/async';
import { unawaited } from '@/core/log';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { stopRule } from '../recovery';
import { goOn } from './go-on';
import { loadRestoredSourceShotState } from './restored-captures';
import { settle, showSettlingFailure } from './restored-end';
import { boardsAreReadyForRecovery } from './restored-hardware';

/** Tries a pending recovery whenever all boards of the game are ready, until it succeeds. */
export function maybeRetryRecovery(game: GameRuntime): void {
  const { recovery, boards, captures } = game;
  const { detail } = game.played;
  const { reason } = recovery;
  if (game.disposed || !reason || !detail) return;
  // Also during an attempt: it may fail because of that.
  recovery.miss(boards.absent);
  const areReady = boardsAreReadyForRecovery(game, detail);
  if (!areReady && !captures.hasUnread(detail)) return;
  if (recovery.isStopping || recovery.retries.busy || !recovery.takeRetry()) return;
  const retries = {
    stop: () => game.background.emergencyStop(reason),
    settleRestored: () => retryUnawaited(game, () => settleAgain(game, detail.game.id)),
    goOn: () => goOnAgain(game),
  };
  if (areReady) retries[stopRule(reason).retry]();
  else retryUnawaited(game, () => readReturnedBoards(game, detail));
}

/** Also when something else than a board was missing. */
export function goOnAgain(game: GameRuntime): void {
  const { recovery, played } = game;
  if (game.disposed || recovery.retries.busy) return;
  retryUnawaited(game, async () => {
    const isWaiting = recovery.reason !== undefined && stopRule(recovery.reason).retry === 'goOn';
    if (isWaiting && played.detail?.game.status === 'running') await goOn(game, played.detail);
  });
}

function retryUnawaited(game: GameRuntime, retry: Work<void>): void {
  const retrying = game.recovery.retries.run(() => game.commands.schedule(retry, { waits: true }));
  unawaited(retrying, 'take a restored game back');
}

async function settleAgain(game: GameRuntime, gameId: string): Promise<void> {
  const { restoredEnd } = game.recovery;
  const { detail } = game.played;
  if (!restoredEnd || detail?.game.id !== gameId) return;
  try {
    await settle(game, detail, restoredEnd);
  } catch (error) {
    if (game.disposed || game.played.detail?.game.id !== gameId) return;
    showSettlingFailure(game, error, restoredEnd);
  }
}

/** Each as soon as it is back: while the others are awaited it may lose its power, and its shots with it. */
async function readReturnedBoards(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  if (game.played.detail?.game.id !== detail.game.id || !game.captures.hasUnread(detail)) return;
  await loadRestoredSourceShotState(game, detail, { exact: false });
  await game.captures.reopen(detail);
  await game.intake.idle();
}
