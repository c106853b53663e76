import { RangeApiException } from '@/core/api';
import { logFailure, unawaited } from '@/core/log';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import {
  RangeActiveGameDeviceRuntimeState,
  RangeActiveGameRuntimeState,
  type RangeGameDetail,
  type RangeGameDraft,
} from '@/features/range/domain';
import type { GameContext } from './game-runtime';

export type DeviceStates = ReadonlyMap<string, RangeActiveGameDeviceRuntimeState>;
type Change = (state: RangeActiveGameRuntimeState) => RangeActiveGameRuntimeState;

/** The kept record when it is about this game: one of an earlier game is never carried on. */
export function runtimeStateFor(game: GameContext, detail: RangeGameDetail): RangeActiveGameRuntimeState | undefined {
  return game.runtimeState?.gameId === detail.game.id ? game.runtimeState : undefined;
}

/** Changes the record in memory at once; completes when it is stored. Nothing happens without an active game. */
export async function changeRuntimeState(game: GameContext, change: Change): Promise<void> {
  const detail = game.activeGame;
  if (!detail) return;
  const state = runtimeStateFor(game, detail) ?? new RangeActiveGameRuntimeState({ gameId: detail.game.id });
  await keepRuntimeState(game, change(state));
}

export function changeRuntimeStateUnawaited(game: GameContext, change: Change): void {
  unawaited(changeRuntimeState(game, change), 'persist active game runtime state');
}

async function keepRuntimeState(game: GameContext, state: RangeActiveGameRuntimeState): Promise<void> {
  game.runtimeState = state;
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey === undefined) return;
  // With what changed since: a page that is killed between two writes must not know half of a stop.
  await game.runtimeWrites.run(() => activeGameStore.saveRuntimeState(ownershipKey, game.runtimeState ?? state));
}

// --- What the boards have left

export function deviceStateOf({ shots, timeSeconds }: KeloLimitsSnapshot): RangeActiveGameDeviceRuntimeState {
  return new RangeActiveGameDeviceRuntimeState({ remainingShots: shots, remainingTimeSeconds: timeSeconds });
}

/** Nothing unless every lane's board has told its limits. */
export function currentBoardRuntimeStates(game: GameContext): DeviceStates | undefined {
  const known = knownBoardStates(game);
  const lanes = game.activeGame?.lanes ?? [];
  return lanes.length > 0 && known.size === lanes.length ? known : undefined;
}

/** Before a pause: the game goes on later with exactly these shots and seconds. */
export async function persistCurrentBoardLimitsForResume(game: GameContext): Promise<void> {
  if (!currentBoardRuntimeStates(game)) throw resumeLimitsUnavailable();
  await persistKnownBoardLimits(game);
}

export function resumeLimitsUnavailable(): RangeApiException {
  return new RangeApiException({
    code: 'resume_limits_unavailable',
    message: 'Плата не передала остаток лимитов. Безопасная пауза пока невозможна.',
    statusCode: 409,
  });
}

/**
 * What is known now; what was stored of the other boards. A board at 0/0 that the console has blocked did not run out,
 * and one of a paused game that counts again has unlocked itself: their stored remainders stay. Memory changes at once,
 * before the first wait.
 */
export function persistKnownBoardLimits(
  game: GameContext,
  { blockedByConsole = game.boardsLocked } = {},
): Promise<void> {
  return changeRuntimeState(game, (state) => withKnownBoardLimits(game, state, { blockedByConsole }));
}

export function withKnownBoardLimits(
  game: GameContext,
  state: RangeActiveGameRuntimeState,
  { blockedByConsole }: { readonly blockedByConsole: boolean },
): RangeActiveGameRuntimeState {
  const isPaused = game.activeGame?.game.status === 'paused';
  const devices = new Map(state.devices);
  let { shotExhaustionProofInvalidated } = state;
  for (const [deviceId, shown] of knownBoardStates(game)) {
    const stored = devices.get(deviceId);
    const isBlocked = shown.remainingShots === 0 && shown.remainingTimeSeconds === 0;
    if (stored && (isBlocked ? blockedByConsole : isPaused || hasRestarted(stored, shown))) continue;
    devices.set(deviceId, shown);
    // Stopped with shots left, for all that is known: nobody may conclude later that they were fired.
    if (isBlocked && stored && stored.remainingShots > 0) shotExhaustionProofInvalidated = true;
  }
  return state.copyWith({ devices, shotExhaustionProofInvalidated });
}

/** A game's counters only go down: a board that shows more was switched off and on, and has unlocked itself. */
function hasRestarted(stored: RangeActiveGameDeviceRuntimeState, shown: RangeActiveGameDeviceRuntimeState): boolean {
  return shown.remainingShots > stored.remainingShots || shown.remainingTimeSeconds > stored.remainingTimeSeconds;
}

export function rememberDeviceLimitsUnawaited(
  game: GameContext,
  serverDeviceId: string,
  limits: KeloLimitsSnapshot,
): void {
  changeRuntimeStateUnawaited(game, (state) =>
    state.copyWith({ devices: new Map(state.devices).set(serverDeviceId, deviceStateOf(limits)) }),
  );
}

/** Shots were added: the stored remainders no longer prove that a lane ran out. */
export async function setShotExhaustionProofInvalidated(game: GameContext): Promise<void> {
  if (game.activeGame && runtimeStateFor(game, game.activeGame)?.shotExhaustionProofInvalidated) return;
  await changeRuntimeState(game, (state) => state.copyWith({ shotExhaustionProofInvalidated: true }));
}

/** By server device; lanes whose board has not told its limits are left out. */
export function knownBoardStates(game: GameContext): DeviceStates {
  return new Map(
    (game.activeGame?.lanes ?? []).flatMap(({ deviceId }) => {
      const limits = game.boardOf(deviceId)?.limits;
      return limits ? [[deviceId, deviceStateOf(limits)] as const] : [];
    }),
  );
}

// --- From the start of a game to its end

/** From now on a restart finds the game. */
export async function rememberActiveGame(game: GameContext, gameId: string): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey === undefined) return;
  await activeGameStore.save(ownershipKey, gameId);
  await keepRuntimeState(game, new RangeActiveGameRuntimeState({ gameId }));
}

export async function restoreActiveRuntimeState(game: GameContext, gameId: string): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey === undefined) {
    game.runtimeState = undefined;
    return;
  }
  game.runtimeState = new RangeActiveGameRuntimeState({ gameId });
  try {
    const stored = await game.runtimeWrites.run(() => activeGameStore.loadRuntimeState(ownershipKey));
    if (!stored) return;
    if (stored.gameId !== gameId) {
      await game.runtimeWrites.run(() => activeGameStore.clearRuntimeState(ownershipKey));
      return;
    }
    game.runtimeState = stored;
    game.correction.deadline = stored.shotLimitCorrectionDeadlineUtc;
  } catch (error) {
    logFailure('restore active game runtime state', error);
    game.correction.deadline = undefined;
  }
}

export async function saveActiveGameDraft(game: GameContext, draft: RangeGameDraft): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey !== undefined) await activeGameStore.saveDraft(ownershipKey, draft);
}

export async function loadActiveGameDraft(game: GameContext): Promise<RangeGameDraft | undefined> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  return ownershipKey === undefined ? undefined : activeGameStore.loadDraft(ownershipKey);
}

export async function saveActiveGameSnapshot(game: GameContext, detail: RangeGameDetail): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey !== undefined) await activeGameStore.saveSnapshot(ownershipKey, detail);
}

export async function trySaveActiveGameSnapshot(game: GameContext, detail: RangeGameDetail): Promise<void> {
  try {
    await saveActiveGameSnapshot(game, detail);
  } catch (error) {
    logFailure('save the snapshot of the active game', error);
  }
}

export async function loadActiveGameSnapshot(game: GameContext, gameId: string): Promise<RangeGameDetail | undefined> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  const stored = ownershipKey === undefined ? undefined : await activeGameStore.loadSnapshot(ownershipKey);
  return stored?.game.id === gameId ? stored : undefined;
}

/** A restart no longer finds the game. Never fails. */
export async function forgetActiveGame(game: GameContext): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  const gameId = game.activeGame?.game.id ?? game.runtimeState?.gameId;
  abandonCaptures(game);
  if (ownershipKey === undefined) return;
  try {
    await game.runtimeWrites.idle();
    await activeGameStore.clear(ownershipKey);
    game.runtimeState = undefined;
  } catch (error) {
    logFailure('forget the active game', error);
  }
  try {
    if (gameId !== undefined) await game.recorder?.forgetGame(gameId);
  } catch (error) {
    logFailure('delete the shot checkpoints of an ended game', error);
  }
}

/** Of a game that this run has dropped already; the present one is left alone. */
export async function forgetStoredGame(game: GameContext, gameId: string): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey === undefined || (await activeGameStore.load(ownershipKey)) !== gameId) return;
  await activeGameStore.clear(ownershipKey);
}

export function abandonCaptures(game: GameContext): void {
  const { sourceShots } = game;
  const boards = [...sourceShots.captureBoards];
  sourceShots.forget();
  for (const bleId of boards) game.collaborators.fleet.abandonSourceShotCapture(bleId);
}
