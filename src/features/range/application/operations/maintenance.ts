/*
 * Reads and changes the maintenance of devices, and reads the audit log, through the server. Each
 * exported call checks the right first and the connection second, so a person without the right is
 * told so even when offline. The two lists look only at the session state, while opening and
 * closing wait for `requireOnline`. Both changes then go through `update`, which adds the request
 * id, sends the change and reloads the devices.
 */
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import type { RangeAuditPage, RangeMaintenancePage, RangeMaintenanceRecord } from '@/features/range/domain';
import { requireRight } from './access';
import { networkRequired, type OperationsContext } from './context';

export async function listDeviceMaintenance(context: OperationsContext): Promise<RangeMaintenancePage> {
  requireRight(context.access.may('manageMaintenance'), 'Недостаточно прав для просмотра обслуживания.');
  requireServer(context, 'История обслуживания обновится после подключения к интернету.');
  return context.server.listDeviceMaintenance(context.scope);
}

export async function listAudit(context: OperationsContext, offset: number): Promise<RangeAuditPage> {
  requireRight(context.access.may('viewAudit'), 'Журнал действий доступен владельцу и администратору.');
  requireServer(context, 'Журнал действий обновится после подключения к интернету.');
  return context.server.listAudit(context.scope, offset);
}

/** Lists need only the server, not the loaded location. */
function requireServer({ session }: OperationsContext, message: string): void {
  // No other state is refused here: the call goes out, and a failure of the server reaches the
  // caller as it is.
  if (session.state === 'signedInOffline') throw networkRequired(message);
}

export interface MaintenanceOpening {
  readonly deviceId: string;
  readonly reason: string;
  readonly note?: string;
  readonly dueAt?: Instant;
}

export async function openDeviceMaintenance(
  context: OperationsContext,
  { deviceId, reason, note, dueAt }: MaintenanceOpening,
): Promise<RangeMaintenanceRecord> {
  await requireMaintenance(context, 'Для открытия обслуживания подключитесь к интернету.');
  return update(context, { operation: 'open', deviceId, reason, note, dueAt });
}

export interface MaintenanceClosing {
  readonly record: RangeMaintenanceRecord;
  readonly reason: string;
  readonly note?: string;
}

export async function closeDeviceMaintenance(
  context: OperationsContext,
  { record, reason, note }: MaintenanceClosing,
): Promise<RangeMaintenanceRecord> {
  await requireMaintenance(context, 'Для завершения обслуживания подключитесь к интернету.');
  // The version is that of the record the caller holds; it is not read again before the request.
  const { deviceId, id: maintenanceId, version: expectedVersion } = record;
  return update(context, { operation: 'close', deviceId, reason, note, maintenanceId, expectedVersion });
}

async function requireMaintenance(context: OperationsContext, offlineMessage: string): Promise<void> {
  requireRight(context.access.may('manageMaintenance'), 'Недостаточно прав для обслуживания оборудования.');
  await context.requireOnline(offlineMessage);
}

/**
 * Taken from the parameter of the server call itself, without the request id, which `update` alone
 * supplies.
 */
type Change = Omit<Parameters<OperationsContext['server']['updateDeviceMaintenance']>[1], 'clientRequestId'>;

async function update(context: OperationsContext, change: Change): Promise<RangeMaintenanceRecord> {
  const clientRequestId = context.ids.nextRequestId();
  // A failure of this call is thrown and skips the reload. A failure of the reload below is only
  // logged, and the record is still returned.
  const record = await context.server.updateDeviceMaintenance(context.scope, { ...change, clientRequestId });
  // The case is open or closed: a list that is late must not make the operator do it again.
  await context.reloadDevices().catch((error) => logFailure('refresh devices after maintenance', error));
  return record;
}
