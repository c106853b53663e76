/*
 * Decides whether the lane of a running game can be given more shots or seconds, and how many.
 * Nothing is changed here: an answer is either a lane with its board's counters or a text for the
 * operator that says why not. Each question goes through findLane first, which checks the rights,
 * the game and the board in that order, and then adds its own checks on the counters and on the
 * time for corrections. The answers hold only for the moment of the call, so a caller that has
 * awaited something must ask again.
 */
import {
  aboveMaxLimit,
  type KeloLimitAllowanceChange,
  type KeloLimitsSnapshot,
  maxLimit,
  unlimited,
} from '@/features/devices/domain';
import type { RangeServerGameLane } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { GameRuntime } from '../game-runtime';
import { commandInProgress } from '../operation-gate';

/** The lane that is corrected, with what its board shows now. */
export interface AllowanceLane {
  readonly lane: RangeServerGameLane;
  readonly bleId: BleId;
  readonly left: KeloLimitsSnapshot;
}

/** Why nothing can be added to the running game now, for the operator. */
export function limitAllowanceBlockedReason(game: GameRuntime, { ignoresBusy = false } = {}): string | undefined {
  // Unless told otherwise, a command that runs or waits counts as a reason too.
  const found = findLane(game, { ignoresBusy });
  if (typeof found === 'string') return found;
  const { lane, left } = found;
  // One counter with room is enough. A counter at `unlimited` stands above maxLimit, so it never
  // counts as room.
  const canGrow =
    (lane.shotLimit !== undefined && left.shots < maxLimit) ||
    (lane.timeLimitMs !== undefined && left.timeSeconds < maxLimit);
  return canGrow ? expiredReason(game, found) : 'Конечные лимиты этой игры уже достигли максимального остатка.';
}

/** The lane, or why just this change cannot be made. */
export function laneForChange(game: GameRuntime, change: KeloLimitAllowanceChange): AllowanceLane | string {
  // The correction itself runs as a scheduled command, so the game is never idle here. Without
  // ignoresBusy every change would be refused.
  const found = findLane(game, { ignoresBusy: true });
  if (typeof found === 'string') return found;
  return changeBlockedReason(found, change) ?? expiredReason(game, found) ?? found;
}

export function maxLimitShotAllowanceAddition(game: GameRuntime): number | undefined {
  return maxAddition(game, ({ lane, left }) => (lane.shotLimit === undefined ? unlimited : left.shots));
}

export function maxLimitTimeAllowanceAdditionSeconds(game: GameRuntime): number | undefined {
  return maxAddition(game, ({ lane, left }) => (lane.timeLimitMs === undefined ? unlimited : left.timeSeconds));
}

/**
 * With 200 shots left and a maximum of 254 the answer is 54. Undefined means that nothing can be
 * added: the game is blocked, or this counter has no limit.
 */
function maxAddition(game: GameRuntime, counterOf: (found: AllowanceLane) => number): number | undefined {
  const found = findLane(game, { ignoresBusy: true });
  // The second check also covers a window that has closed and counters that are all full, which
  // findLane does not look at.
  if (typeof found === 'string' || limitAllowanceBlockedReason(game, { ignoresBusy: true })) return undefined;
  const counter = counterOf(found);
  return counter === unlimited ? undefined : maxLimit - counter;
}

function findLane(game: GameRuntime, { ignoresBusy }: { readonly ignoresBusy: boolean }): AllowanceLane | string {
  if (!game.collaborators.operations.canOperateGames) return 'Недостаточно прав для изменения игры.';
  if (!ignoresBusy && !game.commands.idle) return commandInProgress;
  const { detail } = game.played;
  // The game may still run while its boards stand blocked, after a pause or an end that failed.
  const isStopped = game.boards.areLocked || game.recovery.isStopping || game.isEnding;
  if (game.played.phase !== 'running' || detail?.game.status !== 'running' || isStopped) {
    return 'Изменить лимиты можно только в активной игре.';
  }
  // A change names no lane, so the game must have exactly one.
  const [lane, ...others] = detail.lanes;
  if (!lane || others.length > 0) return 'Не удалось однозначно определить рубеж игры.';
  if (lane.shotLimit === undefined && lane.timeLimitMs === undefined) return 'В этой игре нет конечных лимитов.';
  if (!game.records.isLocal(detail.game.id) && !game.records.outbox)
    return 'Локальная очередь статистики ещё не готова.';
  const board = game.boards.of(lane.deviceId);
  if (board?.phase !== 'ready') return 'Для изменения лимитов подключите плату.';
  if (board.requiresSafetyStop) return 'Сначала дождитесь подтверждения безопасной блокировки платы.';
  if (!board.limits) return 'Плата ещё не передала текущие лимиты.';
  // These are the counters as the board shows them now, not what the game was set up with.
  return { lane, bleId: board.id, left: board.limits };
}

function changeBlockedReason(
  { lane, left }: AllowanceLane,
  { shots, timeSeconds }: KeloLimitAllowanceChange,
): string | undefined {
  const hasShots = lane.shotLimit !== undefined;
  const hasTime = lane.timeLimitMs !== undefined;
  // An amount of zero leaves its counter unchecked, so shots can be added where the game counts no
  // seconds.
  if (shots > 0) {
    if (!hasShots || left.shots === unlimited) return 'В этой игре нет конечного лимита выстрелов.';
    // The sum is what must fit: 200 left and 60 more make 260, which is above 254.
    if (left.shots + shots > maxLimit) return aboveMaxLimit.shots;
  }
  if (timeSeconds > 0) {
    if (!hasTime || left.timeSeconds === unlimited) return 'В этой игре нет конечного лимита времени.';
    if (left.timeSeconds + timeSeconds > maxLimit) return aboveMaxLimit.timeSeconds;
  }
  // Seconds alone would not let a lane without shots go on, so a counter at zero must be raised by
  // the same change. The next line holds the same for time.
  if (hasShots && left.shots === 0 && shots === 0) return 'Добавьте выстрелы: их остаток уже равен нулю.';
  if (hasTime && left.timeSeconds === 0 && timeSeconds === 0) return 'Добавьте время: его остаток уже равен нулю.';
  return undefined;
}

/** A lane that ran out can be corrected only while its window is open, or has not opened yet. */
function expiredReason(game: GameRuntime, { lane, left }: AllowanceLane): string | undefined {
  const ranOut =
    (lane.shotLimit !== undefined && left.shots === 0) || (lane.timeLimitMs !== undefined && left.timeSeconds === 0);
  return ranOut && game.correction.isOver ? '30 секунд для корректировки лимитов закончились.' : undefined;
}
