import { ArgumentRangeError, StateError } from '@/core/errors';
import {
  isBlocked,
  isConfirmedZero,
  isConnected,
  type KeloLimitsSnapshot,
  sameLimits,
  showsZero,
  unlimited,
} from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from '../board-link';
import { anyUpdating, becomes, type FleetContext, knownBoard, nextLink, nextLinkMs } from '../context';
import type { FleetBoard } from '../fleet-board';
import { confirms } from './limit-allowance';
import { endsLink, limitsFailure, UnconfirmedLimitsError, writeLimits } from './limits-write';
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

export const startFailures = {
  linkLost: 'Плата отключилась во время запуска игры',
  noAnswer: 'Плата не ответила на команду запуска',
  otherwise: 'Плата не подтвердила лимиты игры',
};
const stopFailures = {
  linkLost: 'Плата отключилась во время остановки',
  noAnswer: 'Плата не ответила на команду остановки',
  otherwise: 'Не удалось отправить команду остановки',
};

export async function startGame(fleet: FleetContext, request: StartGameRequest): Promise<void> {
  const wanted = startLimits(request);
  const board = knownBoard(fleet, request.deviceId);
  const link = sessionForStart(fleet, board);
  const { semiAutomaticOnly, mayBeginLater } = request;
  const write = async (over: BoardLink) => {
    const before = board.snapshot.limits;
    const limits = await writeLimits(board, over, { limits: wanted, semiAutomaticOnly });
    board.update({ limits });
    if (!confirmsStart(wanted, limits, before)) throw new UnconfirmedLimitsError('other limits', true);
  };
  await board.arm(async (isWanted) => {
    const { knownSession } = board;
    const sentUs = fleet.options.clock.monotonicUs();
    try {
      await write(link).catch(async (error) => {
        // The command was lost with its link, or only its answer: the board tells over the next one.
        const next = endsLink(error) && (await nextLink(fleet, board, { after: link, isWanted }));
        if (!next || board.knownSession !== knownSession) throw error;
        const seconds = Math.ceil((fleet.options.clock.monotonicUs() - sentUs) / 1e6);
        if (mayBeginLater && showsZero(board.snapshot)) await write(next);
        else if (!board.snapshot.limits || !confirms(wanted, board.snapshot.limits, seconds)) throw error;
      });
    } catch (error) {
      if (error instanceof UnconfirmedLimitsError && error.mayHaveArrived) requireSafetyStop(board);
      throw limitsFailure(error, startFailures);
    }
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

function sessionForStart(fleet: FleetContext, board: FleetBoard): BoardLink {
  const { requiresSafetyStop, limitsSafetyCapability } = board.snapshot;
  if (anyUpdating(fleet)) throw new StateError('Запуск недоступен во время обновления прошивки');
  if (requiresSafetyStop) throw new StateError('Сначала дождитесь подтверждения безопасной блокировки платы');
  if (!board.readyLink) throw new StateError('Для запуска дождитесь подключения платы');
  if (limitsSafetyCapability !== 'verifiedReadback') {
    throw new StateError('Для игр обновите прошивку платы: она не умеет подтверждать остановку 0/0');
  }
  return board.readyLink;
}

/** The first shot may fall, and the first second pass, before the board is read. */
function confirmsStart(
  wanted: KeloLimitsSnapshot,
  read: KeloLimitsSnapshot,
  before: KeloLimitsSnapshot | undefined,
): boolean {
  if (sameLimits(wanted, read)) return true;
  const stoodBlocked = before !== undefined && isBlocked(before);
  return stoodBlocked && !isBlocked(read) && read.shots <= wanted.shots && read.timeSeconds <= wanted.timeSeconds;
}

export async function stopGame(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const board = knownBoard(fleet, deviceId);
  await board.stop(async () => {
    if (!isConnected(board.snapshot)) {
      if (hasConfirmedStop(board)) return;
      if (board.isLinked || board.mayBeArmed) requireSafetyStop(board);
      if (board.isLinked && (await becomesBlocked(fleet, board))) return;
      throw new StateError('Для остановки дождитесь подключения платы');
    }
    const link = sessionForStop(board);
    try {
      await blockBoard(board, link);
    } catch (error) {
      requireSafetyStop(board);
      if (!endsLink(error) || !(await becomesBlocked(fleet, board))) throw limitsFailure(error, stopFailures);
    }
  });
}

/**
 * The command was lost with its link, and the fleet blocks the board over the next one. As long as that stands, however
 * slowly the board answers, nobody can say that its stop has failed.
 */
async function becomesBlocked(fleet: FleetContext, board: FleetBoard): Promise<boolean> {
  for (let waitedMs = 0; waitedMs < longestStopMs; waitedMs += nextLinkMs) {
    if (await becomes(fleet, () => hasConfirmedStop(board), nextLinkMs)) return true;
    if (!board.isLinked) return false;
  }
  return false;
}

/** Over the link that it has now, and nobody has armed it since. */
function hasConfirmedStop({ snapshot, isStoppedFirst }: FleetBoard): boolean {
  return (isStoppedFirst || isConnected(snapshot)) && isConfirmedZero(snapshot);
}

/** Also of a board that is still being read: nobody else plays with it, and a live gun does not wait for the rest. */
function sessionForStop({ link }: FleetBoard): BoardLink {
  if (!link) throw new StateError(stopFailures.linkLost);
  if (link.connection.limitsAccess !== 'readWrite') {
    throw new StateError('Плата не поддерживает подтверждаемую команду остановки');
  }
  return link;
}
