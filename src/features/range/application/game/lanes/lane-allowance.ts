/*
 * Adds shots or seconds to an active game, in two steps: the game first grants an edit, and the
 * change follows when the operator has chosen. The change runs as a command of the board and
 * checks again what was checked at the opening, since the game may have ended or the commands been
 * halted in between. Releasing the reservation ends the edit at the game.
 */
import { conflict } from '@/core/api';
import { StateError } from '@/core/errors';
import type { KeloDeviceSnapshot, KeloLimitAllowanceChange } from '@/features/devices/domain';
import { maxShotsAtOnce } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { commandInProgress, operationInProgress } from '../operation-gate';
import { StartCalledOff } from '../start/start-refusals';
import { holdBoard, requireFreeBoard } from './board-command';
import { hasActiveGame } from './lane-state';
import type { LanesContext } from './lanes-context';

/** Why the board's game can get no more shots or seconds now. */
export function limitAllowanceBlockedReason(lanes: LanesContext, board: KeloDeviceSnapshot): string | undefined {
  if (lanes.halted) return 'Управление играми временно остановлено.';
  if (lanes.commands.has(board.id)) return commandInProgress;
  const game = lanes.gameOf(board);
  if (hasActiveGame(game)) return game.limitAllowanceBlockedReason;
  return 'Изменить лимиты можно только в активной игре.';
}

/**
 * Stays between 0 and `maxShotsAtOnce`: no game gives 0, and so does an addition of -2.
 */
export function maxShotAllowance(game: RangeGameOrchestrator | undefined): number {
  return Math.min(Math.max(game?.maxLimitShotAllowanceAddition ?? 0, 0), maxShotsAtOnce);
}

export function maxTimeAllowanceSeconds(game: RangeGameOrchestrator | undefined): number {
  return Math.max(game?.maxLimitTimeAllowanceAdditionSeconds ?? 0, 0);
}

export function beginLimitAllowanceEdit(
  lanes: LanesContext,
  board: KeloDeviceSnapshot,
): RangeShotAllowanceEditReservation | undefined {
  const game = lanes.gameOf(board);
  // The game is asked last because a yes begins the edit there; asked earlier, a blocked board
  // would leave an edit that nobody releases.
  if (!game || limitAllowanceBlockedReason(lanes, board) !== undefined || !game.beginLimitAllowanceEdit()) return;
  // The game is bound here, so a later change can't reach another game that has come to the same
  // board.
  return new RangeShotAllowanceEditReservation(game, (change) => addLimits(lanes, { boardId: board.id, change, game }));
}

/** The operator is choosing what to add. To be released in every case. */
export class RangeShotAllowanceEditReservation {
  private readonly game: RangeGameOrchestrator;
  private readonly add: (change: KeloLimitAllowanceChange) => Promise<void>;
  private released = false;
  private adding = false;

  constructor(game: RangeGameOrchestrator, add: (change: KeloLimitAllowanceChange) => Promise<void>) {
    this.game = game;
    this.add = add;
  }

  async addLimits(change: KeloLimitAllowanceChange): Promise<void> {
    if (this.released) throw new StateError('Окно корректировки уже закрыто.');
    // A second change during the first fails here, before it gets to the board.
    if (this.adding) throw operationInProgress();
    this.adding = true;
    try {
      await this.add(change);
    } finally {
      // Cleared after a failure too, so that the operator can try again with the same reservation.
      this.adding = false;
    }
  }

  /**
   * May be called repeatedly; the game hears of it once. A change already under way is not
   * cancelled.
   */
  release(): void {
    if (this.released) return;
    this.released = true;
    this.game.endShotAllowanceEdit();
  }
}

async function addLimits(
  lanes: LanesContext,
  {
    boardId,
    change,
    game,
  }: { readonly boardId: BleId; readonly change: KeloLimitAllowanceChange; readonly game: RangeGameOrchestrator },
): Promise<void> {
  // Outside `holdBoard`, so a refusal reaches only the caller and leaves the board's error as it
  // was.
  requireFreeBoard(lanes, boardId);
  await holdBoard(lanes, boardId, async () => {
    if (lanes.disposed || !hasActiveGame(game)) {
      throw conflict('active_game_not_found', 'Активная игра на этом рубеже уже завершена.');
    }
    // A `StartCalledOff` is not shown on the board, though the caller still receives it.
    try {
      await game.addLimitAllowance(change);
    } catch (error) {
      // It gave way to somebody who stops the game, and who knows.
      throw game.isPauseRequested ? new StartCalledOff() : error;
    }
  });
}
