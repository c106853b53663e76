/*
 * Adds shots and seconds to what a board still has left, and accepts the result only once the
 * board has read it back. Preconditions are checked on the board's snapshot and link first; the
 * exchange itself then runs inside the board's arm. The new limits are worked out from the
 * counters handed over during the write, and the answer is compared with them, less what may have
 * run down meanwhile. An answer outside that range makes a safety stop due.
 */
import { StateError } from '@/core/errors';
import {
  aboveMaxLimit,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  type KeloLimitsSnapshot,
  maxLimit,
  unlimited,
} from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { type FleetContext, knownBoard } from '../context';
import { limitsFailure, UnconfirmedLimitsError, writeLimits } from './limits-write';
import { requireSafetyStop } from './safety-stop';

const failures = {
  linkLost: 'Плата отключилась во время изменения лимитов',
  noAnswer: 'Плата не ответила при изменении лимитов',
  otherwise: 'Не удалось изменить лимиты на плате',
};

/** The fastest board fires far fewer. */
const shotsPerSecond = 50;

/** Raises the counters of a running board. */
export async function addLimitAllowance(
  fleet: FleetContext,
  deviceId: BleId,
  change: KeloLimitAllowanceChange,
): Promise<KeloLimitAllowanceAdjustmentResult> {
  const board = knownBoard(fleet, deviceId);
  const link = board.readyLink;
  const { requiresSafetyStop, limitsSafetyCapability } = board.snapshot;
  if (!link) throw new StateError('Для изменения лимитов подключите плату.');
  if (requiresSafetyStop) throw new StateError('Сначала дождитесь подтверждения безопасной блокировки платы');
  if (limitsSafetyCapability !== 'verifiedReadback') throw new StateError('Плата не подтверждает изменение лимитов');
  return board.arm(async () => {
    const { clock } = fleet.options;
    // Taken before the write, so that the allowance for running down covers the whole exchange.
    const startedUs = clock.monotonicUs();
    let result: KeloLimitAllowanceAdjustmentResult | undefined;
    try {
      const read = await writeLimits(board, link, (before) => {
        result = { before, change, after: raised(before, change) };
        return { limits: result.after };
      });
      // Comes before the check, so the snapshot shows what was read even when that is refused.
      board.update({ limits: read });
      // An exchange of 1.2 s gives 2 + 1 = 3 seconds, which lets 150 shots and 3 seconds be
      // missing.
      const seconds = Math.ceil((clock.monotonicUs() - startedUs) / 1e6) + 1;
      if (!result || !confirms(result.after, read, seconds)) throw new UnconfirmedLimitsError('other limits', true);
      // What ran down during the exchange belongs to the game, not to the correction.
      return result;
    } catch (error) {
      // Other errors, such as a sum above the maximum, make no stop due here.
      if (error instanceof UnconfirmedLimitsError && error.mayHaveArrived) requireSafetyStop(board);
      throw limitsFailure(error, failures);
    }
  });
}

function raised(before: KeloLimitsSnapshot, change: KeloLimitAllowanceChange): KeloLimitsSnapshot {
  return {
    shots: sum(before.shots, change.shots, aboveMaxLimit.shots),
    timeSeconds: sum(before.timeSeconds, change.timeSeconds, aboveMaxLimit.timeSeconds),
  };
}

function sum(counter: number, added: number, tooMuch: string): number {
  // Stays unlimited whatever is added, and is not measured against maxLimit.
  if (counter === unlimited) return counter;
  if (counter + added > maxLimit) throw new StateError(tooMuch);
  return counter + added;
}

/** So much may have run down since they were written. */
export function confirms(wanted: KeloLimitsSnapshot, read: KeloLimitsSnapshot, seconds: number): boolean {
  return (
    isRunDown(wanted.shots, read.shots, seconds * shotsPerSecond) &&
    isRunDown(wanted.timeSeconds, read.timeSeconds, seconds)
  );
}

function isRunDown(wanted: number, read: number, atMost: number): boolean {
  if (wanted === unlimited) return read === unlimited;
  // With 60 wanted and 3 allowed, 57 to 60 pass; 56 and 61 do not.
  return read <= wanted && read >= wanted - atMost;
}
