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
import type { BoardSession } from '../board-session';
import { anyUpdating, becomes, type FleetContext, knownBoard, nextLinkMs, nextSession } from '../context';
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

const startFailures = {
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
  const link = knownBoard(fleet, request.deviceId);
  const session = sessionForStart(fleet, link);
  const { semiAutomaticOnly, mayBeginLater } = request;
  const write = async (over: BoardSession) => {
    const before = link.snapshot.limits;
    const limits = await writeLimits(link, over, { limits: wanted, semiAutomaticOnly });
    link.update({ limits });
    if (!confirmsStart(wanted, limits, before)) throw new UnconfirmedLimitsError('other limits', true);
  };
  await link.arm(async (isWanted) => {
    const { knownSession } = link;
    const sentUs = fleet.options.clock.monotonicUs();
    try {
      await write(session).catch(async (error) => {
        // The command was lost with its link, or only its answer: the board tells over the next one.
        const next = endsLink(error) && (await nextSession(fleet, link, { after: session, isWanted }));
        if (!next || link.knownSession !== knownSession) throw error;
        const seconds = Math.ceil((fleet.options.clock.monotonicUs() - sentUs) / 1e6);
        if (mayBeginLater && showsZero(link.snapshot)) await write(next);
        else if (!link.snapshot.limits || !confirms(wanted, link.snapshot.limits, seconds)) throw error;
      });
    } catch (error) {
      if (error instanceof UnconfirmedLimitsError && error.mayHaveArrived) requireSafetyStop(link);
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

function sessionForStart(fleet: FleetContext, link: BoardLink): BoardSession {
  const { requiresSafetyStop, limitsSafetyCapability } = link.snapshot;
  if (anyUpdating(fleet)) throw new StateError('Запуск недоступен во время обновления прошивки');
  if (requiresSafetyStop) throw new StateError('Сначала дождитесь подтверждения безопасной блокировки платы');
  if (!link.readySession) throw new StateError('Для запуска дождитесь подключения платы');
  if (limitsSafetyCapability !== 'verifiedReadback') {
    throw new StateError('Для игр обновите прошивку платы: она не умеет подтверждать остановку 0/0');
  }
  return link.readySession;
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
  const link = knownBoard(fleet, deviceId);
  await link.stop(async () => {
    if (!isConnected(link.snapshot)) {
      if (hasConfirmedStop(link)) return;
      if (link.isLinked) {
        requireSafetyStop(link);
        if (await becomesBlocked(fleet, link)) return;
      }
      link.isStopOwed = true;
      throw new StateError('Для остановки дождитесь подключения платы');
    }
    const session = sessionForStop(link);
    try {
      await blockBoard(link, session);
    } catch (error) {
      requireSafetyStop(link);
      if (!endsLink(error) || !(await becomesBlocked(fleet, link))) throw limitsFailure(error, stopFailures);
    }
  });
}

/**
 * The command was lost with its link, and the fleet blocks the board over the next one. As long as that stands, however
 * slowly the board answers, nobody can say that its stop has failed.
 */
async function becomesBlocked(fleet: FleetContext, link: BoardLink): Promise<boolean> {
  for (let waitedMs = 0; waitedMs < longestStopMs; waitedMs += nextLinkMs) {
    if (await becomes(fleet, () => hasConfirmedStop(link), nextLinkMs)) return true;
    if (!link.isLinked) return false;
  }
  return false;
}

/** Over the link that it has now, and nobody has armed it since. */
function hasConfirmedStop({ snapshot, isStoppedFirst }: BoardLink): boolean {
  return (isStoppedFirst || isConnected(snapshot)) && isConfirmedZero(snapshot);
}

/** Also of a board that is still being read: nobody else plays with it, and a live gun does not wait for the rest. */
function sessionForStop({ session }: BoardLink): BoardSession {
  if (!session) throw new StateError(stopFailures.linkLost);
  if (session.connection.limitsAccess !== 'readWrite') {
    throw new StateError('Плата не поддерживает подтверждаемую команду остановки');
  }
  return session;
}
