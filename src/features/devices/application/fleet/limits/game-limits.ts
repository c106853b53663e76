import { ArgumentRangeError, StateError } from '@/core/errors';
import {
  aboveMaxLimit,
  isBlocked,
  isConfirmedZero,
  isConnected,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  type KeloLimitsSnapshot,
  maxLimit,
  unlimited,
} from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';
import { type BoardLink, endsLink } from '../board-link';
import {
  anyUpdating,
  becomes,
  type FailureTexts,
  type FleetContext,
  inWords,
  nextLinkMs,
  overNextLink,
} from '../context';
import type { FleetBoard } from '../fleet-board';
import { readLimits, requireConfirmed, writeLimits } from './limits-write';
import { blockBoard, requireSafetyStop } from './safety-stop';

export interface StartGameRequest {
  readonly deviceId: BleId;
  readonly semiAutomaticOnly: boolean;
  /** 1 to 255 each, not both 255. */
  readonly shots: number;
  readonly timeSeconds: number;
  /** Nobody else begins with him: a player whose gun has not heard the command gets it a moment later. */
  readonly mayBeginLater?: boolean;
}

const longestStopMs = 30_000;

export const startFailures: FailureTexts = {
  disconnected: 'Плата отключилась во время запуска игры',
  timeout: 'Плата не ответила на команду запуска',
  otherwise: 'Плата не подтвердила лимиты игры',
};
const allowanceFailures: FailureTexts = {
  disconnected: 'Плата отключилась во время изменения лимитов',
  timeout: 'Плата не ответила при изменении лимитов',
  otherwise: 'Не удалось изменить лимиты на плате',
};
const stopFailures: FailureTexts = {
  disconnected: 'Плата отключилась во время остановки',
  timeout: 'Плата не ответила на команду остановки',
  otherwise: 'Не удалось отправить команду остановки',
};

export async function startGame(fleet: FleetContext, board: FleetBoard, request: StartGameRequest): Promise<void> {
  const { semiAutomaticOnly, mayBeginLater } = request;
  const limits = startLimits(request);
  if (anyUpdating(fleet)) throw new StateError('Запуск недоступен во время обновления прошивки');
  const link = linkForLimits(board, {
    noLink: 'Для запуска дождитесь подключения платы',
    noReadback: 'Для игр обновите прошивку платы: она не умеет подтверждать остановку 0/0',
  });
  await arm(board, startFailures, async (isWanted) => {
    const { knownSession } = board;
    const sentMs = performance.now();
    const write = async (over: BoardLink, lost?: unknown) => {
      const { limits: read } = board.snapshot;
      if (lost) {
        // It has restarted since, with shots of its own.
        if (board.knownSession !== knownSession) throw lost;
        // Only its answer was lost.
        if (read && !isBlocked(read)) return requireConfirmed(limits, read, sentMs);
        if (!mayBeginLater) throw lost;
      }
      await over.run((connection) => writeLimits(board, connection, limits, semiAutomaticOnly));
    };
    await overNextLink(fleet, board, link, write, isWanted);
  });
}

function startLimits({ shots, timeSeconds }: StartGameRequest): KeloLimitsSnapshot {
  for (const [name, value] of Object.entries({ shots, timeSeconds })) {
    if (!Number.isInteger(value) || value < 1 || value > unlimited) {
      throw new ArgumentRangeError('must be between 1 and 255', name, value);
    }
  }
  if (shots === unlimited && timeSeconds === unlimited) {
    throw new ArgumentRangeError('A game needs a limit of shots or of time.', 'shots', shots);
  }
  return { shots, timeSeconds };
}

function linkForLimits(
  { readyLink, snapshot }: FleetBoard,
  texts: { readonly noLink: string; readonly noReadback: string },
): BoardLink {
  if (snapshot.requiresSafetyStop) throw new StateError('Сначала дождитесь подтверждения безопасной блокировки платы');
  if (!readyLink) throw new StateError(texts.noLink);
  if (snapshot.limitsSafetyCapability !== 'verifiedReadback') throw new StateError(texts.noReadback);
  return readyLink;
}

/** A gun that may shoot without a confirmation is blocked. */
async function arm<T>(
  board: FleetBoard,
  texts: FailureTexts,
  work: (isWanted: () => boolean) => Promise<T>,
): Promise<T> {
  return board.arm(async (isWanted) => {
    try {
      return await work(isWanted);
    } catch (error) {
      if (!(error instanceof StateError)) requireSafetyStop(board);
      throw inWords(error, texts);
    }
  });
}

/** Raises the counters of a running board. What ran down during the exchange belongs to the game, not to the correction. */
export async function addLimitAllowance(
  board: FleetBoard,
  change: KeloLimitAllowanceChange,
): Promise<KeloLimitAllowanceAdjustmentResult> {
  const link = linkForLimits(board, {
    noLink: 'Для изменения лимитов подключите плату.',
    noReadback: 'Плата не подтверждает изменение лимитов',
  });
  let isSent = false;
  const raise = async (connection: BoardConnection) => {
    const { limits: before } = await readLimits(board, connection);
    const after = raised(before, change);
    isSent = true;
    await writeLimits(board, connection, after);
    return { before, change, after };
  };
  return arm(board, allowanceFailures, () =>
    link.run(raise).catch((error) => {
      // Before that the gun knows of nothing, and its game goes on.
      throw isSent ? error : inWords(error, allowanceFailures);
    }),
  );
}

function raised(before: KeloLimitsSnapshot, change: KeloLimitAllowanceChange): KeloLimitsSnapshot {
  return {
    shots: sum(before.shots, change.shots, aboveMaxLimit.shots),
    timeSeconds: sum(before.timeSeconds, change.timeSeconds, aboveMaxLimit.timeSeconds),
  };
}

function sum(counter: number, added: number, tooMuch: string): number {
  if (counter === unlimited) return counter;
  if (counter + added > maxLimit) throw new StateError(tooMuch);
  return counter + added;
}

export async function stopGame(fleet: FleetContext, board: FleetBoard): Promise<void> {
  await board.stop(async () => {
    const { link, snapshot } = board;
    if (!board.isLinked) {
      if (board.mayBeArmed) requireSafetyStop(board);
      throw new StateError('Для остановки дождитесь подключения платы');
    }
    if (link && link.connection.limitsAccess !== 'readWrite') {
      throw new StateError('Плата не поддерживает подтверждаемую команду остановки');
    }
    try {
      // Also of a board that is still being read: nobody else plays with it, and a live gun does not wait for the rest.
      if (!link || !isConnected(snapshot))
        throw new BoardLinkError('disconnected', 'The board is still being secured.');
      await blockBoard(board, link);
    } catch (error) {
      requireSafetyStop(board);
      // One that answers and does not obey: people have to know at once.
      if (!endsLink(error) || !(await becomesBlocked(fleet, board))) throw inWords(error, stopFailures);
    }
  });
}

/**
 * The fleet goes on with it, also over the next link. As long as there is one, however slowly the board answers, nobody
 * can say that its stop has failed.
 */
async function becomesBlocked(fleet: FleetContext, board: FleetBoard): Promise<boolean> {
  for (let waitedMs = 0; waitedMs < longestStopMs; waitedMs += nextLinkMs) {
    if (await becomes(fleet, () => hasConfirmedStop(board), nextLinkMs)) return true;
    if (!board.isLinked) return false;
  }
  return false;
}

/** Over the link that it has now. */
function hasConfirmedStop({ contact, snapshot }: FleetBoard): boolean {
  return (contact === 'blocked' || isConnected(snapshot)) && isConfirmedZero(snapshot);
}
