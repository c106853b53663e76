import { StateError } from '@/core/errors';
import { logFailure, logLine } from '@/core/log';
import { addMs, type Instant } from '@/core/time/instant';
import type { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { RangeGameDetail, RangeServerGameLane } from '@/features/range/domain';
import { correctionWindowMs } from '../correction-window';
import { ensureBoardsLocked } from '../game-boards';
import type { GameContext } from '../game-runtime';
import { limitCompletion } from '../play/lane-completion';
import { requireExactRestoredHardware } from '../restore/restored-hardware';
import { abandonCaptures, currentBoardRuntimeStates, type DeviceStates, runtimeStateFor } from '../stored-game';
import { requireRecorder, requireSourceShotEventsDurable } from './captures';

/*
 * A board that was switched off after its last shot has forgotten those that the console had not read yet. When it is
 * beyond doubt that the lane had used up its shots, their number is known, and they are recorded without their times.
 */

/** To be asked before the console itself writes 0/0: afterwards the boards' counters prove nothing. */
export function sourceShotExhaustionProven(game: GameContext, detail: RangeGameDetail): boolean {
  const lanes = memoryLanes(game, detail).filter((lane) => (lane.effectiveShotLimit ?? lane.shotLimit) !== undefined);
  const stored = runtimeStateFor(game, detail);
  if (detail.game.finishRule === 'manual' || lanes.length === 0 || stored?.shotExhaustionProofInvalidated) return false;

  const proves = (left: DeviceStates | undefined, { mayBeStopped }: { readonly mayBeStopped: boolean }): boolean => {
    if (!left) return false;
    const { everyLaneComplete, anyOutOfShots } = limitCompletion(game, detail, left);
    const isUsedUp = ({ deviceId }: RangeServerGameLane) => {
      const board = left.get(deviceId);
      // Both counters at 0 may also be a stop, or a board that was switched off and on.
      return board?.remainingShots === 0 && (mayBeStopped || board.remainingTimeSeconds !== 0);
    };
    return everyLaneComplete && anyOutOfShots && lanes.every(isUsedUp);
  };
  // What was left when the time for a correction began is stored with it.
  const ranOut = stored?.shotLimitCorrectionDeadlineUtc !== undefined;
  return (
    proves(stored?.devices, { mayBeStopped: ranOut }) ||
    proves(currentBoardRuntimeStates(game), { mayBeStopped: false })
  );
}

/** True: the missing shots are recorded and the boards' sessions forgotten. */
export async function tryRecoverExhaustedSourceTail(
  game: GameContext,
  {
    lost,
    detail,
    proven,
  }: {
    readonly lost: KeloSourceShotSessionLostException;
    readonly detail: RangeGameDetail;
    /** What `sourceShotExhaustionProven` said before the boards were stopped. */
    readonly proven: boolean;
  },
): Promise<boolean> {
  if (lost.kind !== 'noSession' || !proven || !game.recorder?.isRecording) return false;
  const stored = runtimeStateFor(game, detail)?.devices;
  const lanes = memoryLanes(game, detail);
  if (lanes.length === 0 || !lanes.every(({ deviceId }) => stored?.get(deviceId)?.remainingShots === 0)) return false;
  try {
    const recovered = await recoverTail(game, detail, lanes);
    logLine(`Recovered ${recovered} exhausted Palvex shot(s) after volatile RAM loss: ${lost}`);
    return true;
  } catch (error) {
    logFailure(`recover exhausted Palvex tail after ${lost}`, error);
    return false;
  }
}

function memoryLanes({ sourceShots }: GameContext, { lanes }: RangeGameDetail): readonly RangeServerGameLane[] {
  return lanes.filter(({ deviceId }) => sourceShots.telemetryModes.get(deviceId) === 'sourceRamV2');
}

async function recoverTail(
  game: GameContext,
  detail: RangeGameDetail,
  lanes: readonly RangeServerGameLane[],
): Promise<number> {
  const recorder = requireRecorder(game);
  const restored = requireExactRestoredHardware(game, detail);
  await ensureBoardsLocked(game);
  await requireSourceShotEventsDurable(game);

  const boards = new Set<string>();
  for (const { deviceId } of lanes) {
    const bleId = await requireStoredSession(game, detail, deviceId);
    if (boards.has(bleId) || restored.get(deviceId)?.id !== bleId) throw sessionMismatch(deviceId);
    boards.add(bleId);
  }
  let recovered = 0;
  const observedAt = exhaustionSeenAt(game);
  for (const { deviceId: serverDeviceId } of lanes) {
    recovered += await recorder.recoverExhaustedSourceTail({ detail, observedAt, serverDeviceId });
  }
  await requireSourceShotEventsDurable(game);
  abandonCaptures(game);
  return recovered;
}

/** The lost session is the very one up to which shots are stored. Gives its board. */
async function requireStoredSession(game: GameContext, detail: RangeGameDetail, deviceId: string): Promise<string> {
  const { boundCaptures, expectedCaptures, captureBoards } = game.sourceShots;
  const bleId = game.bleIdsByDevice.get(deviceId);
  const bound = boundCaptures.get(deviceId);
  const expected = expectedCaptures.get(deviceId);
  const stored = await requireRecorder(game).loadSourceCapture({ gameId: detail.game.id, serverDeviceId: deviceId });
  const isSame = bound?.equals(stored) && (!expected || expected.sessionKey === bound.sessionKey);
  if (bleId === undefined || !captureBoards.has(bleId) || !isSame) throw sessionMismatch(deviceId);
  return bleId;
}

function sessionMismatch(deviceId: string): StateError {
  return new StateError(`Точная RAM-сессия рубежа ${deviceId} не совпала с долговечным checkpoint.`);
}

/** The correction window opened when the last shot was fired. */
function exhaustionSeenAt(game: GameContext): Instant {
  const { deadline } = game.correction;
  return deadline === undefined ? game.now() : addMs(deadline, -correctionWindowMs);
}
