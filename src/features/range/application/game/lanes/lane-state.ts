import type { BoardsInPlay } from '@/features/devices/application/fleet/context';
import {
  hasLiveLimits,
  hasRecoverableLimits,
  isConnected,
  type KeloDeviceSnapshot,
  serialKey,
} from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { GameAction, RangeGameOrchestrator } from '../game-orchestrator';
import type { LanesContext } from './lanes-context';

/*
 * What the screens and the safety checks ask about lanes. Some questions look alike and differ on purpose.
 */

type Game = RangeGameOrchestrator | undefined;
type ActiveGame = RangeGameOrchestrator & { readonly activeGame: RangeGameDetail };

export function hasActiveGame(game: Game): game is ActiveGame {
  return game?.hasActiveGame === true;
}

function isLaunchedOrRecoverable(game: Game): boolean {
  return hasActiveGame(game) && !game.isLaunching;
}

export function isBusy(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  return lanes.commands.has(board.id) || (lanes.gameOf(board)?.isBusy === true && !isLookingForGame(lanes, board));
}

/** A free lane stays free while it looks whether it had a game: a start waits for the answer. */
function isLookingForGame(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  return game !== undefined && lanes.before.isLookedFor(game) && !hasActiveGame(game);
}

/** The game waits for its board, or for the shots that the board still keeps. */
export function isAwaitingHardwareRecovery(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  if (!hasActiveGame(game)) return false;
  return !isConnected(board) || game.isEmergencyStopRunning || game.isHardwareRecoveryPending;
}

/** Also a board that holds limits without a known game. */
export function isRunning(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  if (!hasActiveGame(game)) return hasRecoverableLimits(board);
  return !isAwaitingHardwareRecovery(lanes, board) && game.phase !== 'paused';
}

export function isPaused(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  return hasActiveGame(game) && game.phase === 'paused' && !isAwaitingHardwareRecovery(lanes, board);
}

/** What is just being done with its game, whoever wants it. */
export function actionOf(lanes: LanesContext, board: KeloDeviceSnapshot): GameAction | undefined {
  const game = lanes.gameOf(board);
  if (game?.phase !== 'finished') return game?.action;
  return game.isBusy && !isLookingForGame(lanes, board) ? 'stopping' : undefined;
}

/** The gun may go live any moment: it has its Stop already. */
export function isArming(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  return lanes.gameOf(board)?.isArming === true || isCountingDown(lanes, board);
}

/** A game is about to begin, and can still be called off. */
export function isCountingDown(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  return game?.phase === 'countdown' && !game.isLaunchGivenUp;
}

/** It cannot be reached, and whoever stopped everything, or ended its game, counts on its being blocked. */
export function awaitsStop(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  if (isConnected(board) || board.takenElsewhere) return false;
  const game = lanes.gameOf(board);
  return hasActiveGame(game) ? game.isStopOutstanding : board.requiresSafetyStop;
}

export function canResume(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  return !lanes.halted && !lanes.commands.has(board.id) && hasActiveGame(game) && game.canResume;
}

export function hasLaunchedOrRecoverableGameForDevice(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  const game = lanes.gameOf(board);
  return !game?.isLaunching && (isLaunchedOrRecoverable(game) || hasRecoverableLimits(board));
}

export function isActivelyRunningGameDevice(lanes: LanesContext, boardId: BleId): boolean {
  const board = lanes.board(boardId);
  const game = board && lanes.gameOf(board);
  return game?.activeGame !== undefined && game.phase === 'running';
}

// --- The whole location

export function hasActiveGames(lanes: LanesContext): boolean {
  const isPlayed = (game: RangeGameOrchestrator) => game.hasActiveGame || game.isLaunching;
  return lanes.commands.size > 0 || lanes.games.all.some(isPlayed) || lanes.boards.some(hasLiveLimits);
}

/** A game of before may still turn up. */
export function areGamesLookedFor(lanes: LanesContext): boolean {
  return lanes.games.all.some((game) => game.isBusy && !game.isLaunching && !hasActiveGame(game));
}

/** For the fleet, which keeps them from other consoles. */
export function boardsInPlay({ games, collaborators }: LanesContext): BoardsInPlay {
  const of = (played: readonly RangeGameOrchestrator[]) =>
    played.flatMap(({ activeGame }) => activeGame?.lanes ?? []).map(({ serialNumber }) => serialKey(serialNumber));
  const active = games.all.filter(hasActiveGame);
  // A game that just begins has no lanes before the server has answered.
  const sold = games.all.flatMap(({ isLaunching, activeDraft }) => (isLaunching && activeDraft?.lanes) || []);
  const beginning = collaborators.operations.devices.filter(({ id }) => sold.some(({ deviceId }) => deviceId === id));
  return {
    all: new Set([...of(active), ...beginning.map(({ serialNumber }) => serialKey(serialNumber))]),
    paused: new Set(of(active.filter(({ phase, isBusy }) => phase === 'paused' && !isBusy))),
    unread: games.unreadGuns.missed,
  };
}

export function hasLaunchedOrRecoverableGames(lanes: LanesContext): boolean {
  return (
    lanes.games.all.some(isLaunchedOrRecoverable) ||
    lanes.boards.some((board) => hasRecoverableLimits(board) && !lanes.gameOf(board)?.isLaunching)
  );
}

export function acceptsLiveAcousticInput(lanes: LanesContext): boolean {
  return !lanes.halted && lanes.games.all.some((game) => game.acceptsLiveAcousticInput);
}
