import { ArgumentError, TimeoutError } from '@/core/errors';
import { verdictOf } from '@/core/sync/refusals';
import { operatorText } from '@/core/ui';
import { TargetFleetException, type TargetGatewayStatus } from '@/platform/hub-wire';
import type { TargetHub } from '../hardware/application/target-hub';
import {
  hubOccupations,
  TargetCommandException,
  TargetHubBusyException,
  TargetHubException,
  TargetHubSessionEndedException,
} from '../hardware/domain';

/** The target's own answer while its motor runs. */
const targetIsBusy = 4;
const lineIsBusy = 'Линия RS-485 занята. Команда не выполнена — попробуйте позже.';
const notConfirmed = 'Команда не подтверждена. Проверьте состояние мишени.';
const linkIsLost: ReadonlySet<TargetGatewayStatus> = new Set([
  'timeout',
  'cancelled',
  'notReady',
  'expired',
  'ioError',
]);

/** The hub could not reach the target. */
export function isTargetUnreachable(error: unknown): boolean {
  return (
    error instanceof TargetCommandException &&
    error.targetStatus !== targetIsBusy &&
    linkIsLost.has(error.gatewayStatus)
  );
}

/** What the operator reads of a failed operation on a target. */
export function targetErrorText(error: unknown): string {
  if (error instanceof TargetHubBusyException) return error.by ? hubOccupations[error.by].meanwhile : lineIsBusy;
  if (error instanceof TargetFleetException) return error.status === 'busy' ? lineIsBusy : notConfirmed;
  if (error instanceof TimeoutError) return 'Target Hub не отвечает.';
  if (error instanceof TargetHubException && error.cause !== undefined) {
    return `${error.message} (${targetErrorText(error.cause).replace(/\.$/, '')})`;
  }
  if (!(error instanceof TargetCommandException)) {
    const isLost = error instanceof TargetHubSessionEndedException;
    return operatorText(error, isLost ? 'Связь с Target Hub прервалась.' : 'Target Hub не выполнил команду.', {
      any: true,
    });
  }
  const { gatewayStatus, targetStatus } = error;
  if (targetStatus === targetIsBusy) return 'Мишень занята. Дождитесь завершения движения.';
  if (isTargetUnreachable(error)) return 'Связь с мишенью восстанавливается. Команда не повторена.';
  if (gatewayStatus === 'queueFull' || gatewayStatus === 'inProgress') return lineIsBusy;
  return notConfirmed;
}

const outOfReach = 'Target Hub не отвечает: он выключен, далеко или связан с другим планшетом.';
const searchGoesOn =
  'Поиск продолжается. Другой планшет отдаст его, когда здесь начнут игру или там закроют «Управление».';

function linkReason(error: unknown): string {
  const isSilent = error instanceof TimeoutError || error instanceof TargetHubSessionEndedException;
  return isSilent ? outOfReach : operatorText(error, outOfReach, { any: true });
}

/** It was looked for in vain. That is no fault: another console of the hall may have it all evening. */
export function isHubAway({ link, lastError }: Pick<TargetHub, 'link' | 'lastError'>): boolean {
  return !link.session && lastError !== undefined && linkReason(lastError) === outOfReach;
}

/** Why there is no link to the hub, and who goes on: the console by itself, or the operator. */
export function linkErrorText({ link, lastError }: Pick<TargetHub, 'link' | 'lastError'>): string {
  const reason = linkReason(lastError);
  if (reason !== outOfReach) return reason;
  return `${reason} ${link.isForOperator ? 'Если его заменили, нажмите «Повторить» и выберите новый.' : searchGoesOn}`;
}

/** What keeps the server from learning where a target hangs, and what helps. */
export function untoldReason(error: unknown): string {
  if (error instanceof ArgumentError) return 'В структуре этой точки такого места не может быть.';
  if (verdictOf(error) === 'refused') return operatorText(error, '');
  return 'Проверьте сеть и нажмите «Повторить».';
}
