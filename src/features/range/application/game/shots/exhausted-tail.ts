import { StateError } from '@/core/errors';
import { logFailure, logLine } from '@/core/log';
import type { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { RangeGameDetail, RangeServerGameLane } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { limitCompletion } from '../play/lane-completion';
import { requireExactRestoredHardware } from '../restore/restored-hardware';
import type { DeviceStates } from '../state/remainders';

/*
 * A board that was switched off after its last shot has forgotten those that the console had not read yet. When it is
 * beyond doubt that the lane had used up its shots, their number is known, and they are recorded without their times.
 */

/** To be asked before the console itself writes 0/0: afterwards the boards' counters prove nothing. */
export function sourceShotExhaustionProven(game: GameRuntime, detail: RangeGameDetail): boolean {
  const lanes = game.captures
    .lanesInMemory(detail)
    .filter((lane) => (lane.effectiveShotLimit ?? lane.shotLimit) !== undefined);
  const stored = game.stored.state;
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
  return proves(stored?.devices, { mayBeStopped: ranOut }) || proves(game.remainders.allShown, { mayBeStopped: false });
}

/** True: the missing shots are recorded and the boards' sessions forgotten. */
export async function tryRecoverExhaustedSourceTail(
  game: GameRuntime,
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
  if (lost.kind !== 'noSession' || !proven || !game.records.isRecording) return false;
  // The page may have been killed before the boards were ever armed.
  if (!(await game.records.requireRecorder().hasShots(detail.game.id))) return false;
  const lanes = game.captures.lanesInMemory(detail);
  const left = game.counters.left(game.remainders.stored ?? new Map());
  if (lanes.length === 0 || !lanes.every(({ deviceId }) => left.get(deviceId)?.remainingShots === 0)) return false;
  try {
    const recovered = await recoverTail(game, detail, lanes);
    logLine(`Recovered ${recovered} exhausted Palvex shot(s) after volatile RAM loss: ${lost}`);
    return true;
  } catch (error) {
    logFailure(`recover exhausted Palvex tail after ${lost}`, error);
    return false;
  }
}

async function recoverTail(
  game: GameRuntime,
  detail: RangeGameDetail,
  lanes: readonly RangeServerGameLane[],
): Promise<number> {
  const recorder = game.records.requireRecorder();
  const restored = requireExactRestoredHardware(game, detail);
  await game.boards.ensureLocked();
  await game.intake.requireStored();

  const boards = new Set<string>();
  for (const { deviceId } of lanes) {
    const bleId = await requireStoredSession(game, detail, deviceId);
    if (boards.has(bleId) || restored.get(deviceId)?.id !== bleId) throw sessionMismatch(deviceId);
    boards.add(bleId);
  }
  let recovered = 0;
  const observedAt = game.correction.openedAt ?? game.now();
  for (const { deviceId: serverDeviceId } of lanes) {
    recovered += await recorder.recoverExhaustedSourceTail({ detail, observedAt, serverDeviceId });
  }
  await game.intake.requireStored();
  game.captures.abandon();
  return recovered;
}

/** The lost session is the very one up to which shots are stored. Gives its board. */
async function requireStoredSession(game: GameRuntime, detail: RangeGameDetail, deviceId: string): Promise<string> {
  const { captures, boards } = game;
  const bleId = boards.byDevice.get(deviceId);
  const isSame = await captures.isStoredUpTo(deviceId, detail.game.id);
  if (bleId === undefined || !captures.boards.has(bleId) || !isSame) throw sessionMismatch(deviceId);
  return bleId;
}

function sessionMismatch(deviceId: string): StateError {
  return new StateError(`Точная RAM-сессия рубежа ${deviceId} не совпала с долговечным checkpoint.`);
}
