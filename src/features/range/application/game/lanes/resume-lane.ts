/*
 * Resumes the game on one board. Finding the game and checking it happen inside the board command,
 * so they judge the state at the time the command runs.
 */
import { conflict } from '@/core/api';
import type { BleId } from '@/platform/ports';
import { commandBoard } from './board-command';
import { hasActiveGame } from './lane-state';
import type { LanesContext } from './lanes-context';

export function resumeLane(lanes: LanesContext, boardId: BleId): Promise<void> {
  return commandBoard(lanes, boardId, async () => {
    const board = lanes.board(boardId);
    const game = board && lanes.gameOf(board);
    if (!hasActiveGame(game)) throw conflict('active_game_not_found', 'Активная игра на этом рубеже не найдена.');
    const reason = game.resumeBlockedReason;
    // Refused before resume is called, with the game's own words.
    if (reason !== undefined) throw conflict('game_resume_unavailable', reason);
    await game.resume();
  });
}
