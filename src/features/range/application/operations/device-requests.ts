import { ClientIdGenerator } from '@/features/range/domain';
import type { OperationsContext } from './context';

type DeviceRequest = 'bind' | 'bind.manual' | 'detach' | 'move' | 'handover.accept';

/** The same request gets the same id, so that a repetition after a lost answer has no second effect. */
export function deviceRequestId(
  { session, scope }: OperationsContext,
  request: DeviceRequest,
  parts: readonly (string | number | undefined)[],
): string {
  const namespace = `range-device:${request}:${session.user?.id ?? 'signed-out'}`;
  const values = parts.map((part) => part ?? null);
  return ClientIdGenerator.stableRequestId(namespace, [scope.organizationId, scope.locationId, ...values]);
}
