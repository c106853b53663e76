/*
 * Keeps the repairs of boards: lists them for one location, and opens or closes them. Both changes
 * run inside once and end in setStatus, which moves the board's own status along with the repair
 * and writes the audit entry. A repair starts at version 1 and its version rises on closing, so a
 * client has to name the version it saw.
 */
import { type Actions, audit, type Call, once, page, person, refuse, requireRight, type Scope, stamp } from '../kernel';
import type { SimDevice, SimMaintenance } from '../records';
import { ownDevice } from './device-records';

export const maintenanceActions: Actions = {
  'device.maintenance.list': (call) => {
    const { locationId } = requireRight(call, 'maintenance');
    const status = call.fields.optionalOneOf('status', ['all', 'open', 'closed']) ?? 'all';
    const rows = [...call.world.maintenance.values()]
      .filter((row) => row.locationId === locationId && (status === 'all' || row.status === status))
      .sort((a, b) => b.openedAt - a.openedAt);
    const { rows: shown, pagination } = page(call, rows);
    return { pagination, maintenance: shown.map((row) => maintenanceJson(call, row)) };
  },
  'device.maintenance.update': (call) => {
    const scope = requireRight(call, 'maintenance');
    // Both functions take the same call and scope and give back the changed row, so one wrapper
    // serves either. Other operations are refused before once is reached.
    const change = call.fields.oneOf('operation', ['open', 'close']) === 'open' ? open : close;
    return once(call, scope.organizationId, call.fields.clientId('client_request_id'), () => ({
      maintenance: maintenanceJson(call, change(call, scope)),
    }));
  },
};

/**
 * The board must stand at the location of the scope. The row is put together first but stored only
 * after the check for another open repair, so a refusal leaves no row behind.
 */
function open(call: Call, { organizationId, locationId }: Scope): SimMaintenance {
  const { fields, world } = call;
  const device = ownDevice(call, organizationId);
  if (device.locationId !== locationId) refuse(404, 'device_not_found', 'Привод не найден.');
  const row: SimMaintenance = {
    id: world.newId('mnt'),
    deviceId: device.id,
    organizationId,
    locationId,
    status: 'open',
    reason: fields.text('reason', { max: 255 }),
    note: fields.optionalText('note'),
    dueAt: fields.optionalInstant('due_at'),
    openedAt: call.now,
    openedBy: call.user?.id,
    version: 1,
  };
  // Compares the board and not the location, so a repair opened before the board was moved still
  // blocks a second one.
  if ([...world.maintenance.values()].some((other) => other.deviceId === device.id && other.status === 'open'))
    refuse(409, 'maintenance_already_open', 'Привод уже на обслуживании.');
  world.maintenance.set(row.id, row);
  setStatus(call, device, 'maintenance', row);
  return row;
}

function close(call: Call, { organizationId, locationId }: Scope): SimMaintenance {
  const { fields, world } = call;
  const device = ownDevice(call, organizationId);
  const row = world.maintenance.get(fields.id('maintenance_id'));
  // An unknown id, a repair of another board and a repair at another location get the same 404.
  if (row?.deviceId !== device.id || row.locationId !== locationId)
    return refuse(404, 'maintenance_not_found', 'Обслуживание не найдено.');
  const closeReason = fields.text('reason', { max: 255 });
  const closeNote = fields.optionalText('note');
  // Compared before the status: if a repair was closed meanwhile, a client that still names
  // version 1 gets version_conflict, and only one that names the current 2 learns that it is
  // already closed.
  if (fields.int('expected_version') !== row.version)
    refuse(409, 'version_conflict', 'Данные уже изменились. Обновите список.');
  if (row.status === 'closed') refuse(409, 'maintenance_already_closed', 'Обслуживание уже завершено.');
  // The row must be closed before setStatus runs, because that reads the row's status to choose
  // the action name and the reason.
  Object.assign(row, { status: 'closed', closedAt: call.now, closedBy: call.user?.id, closeReason, closeNote });
  row.version += 1;
  setStatus(call, device, 'active', row);
  return row;
}

/**
 * Serves both directions and tells them apart by the row, not by the status passed in. The audit
 * entry says only whether a note exists, without its text, and carries a due time only on opening.
 */
function setStatus(call: Call, device: SimDevice, status: SimDevice['status'], row: SimMaintenance): void {
  const before = device.status;
  device.status = status;
  const isOpen = row.status === 'open';
  audit(call, {
    action: `device.maintenance.${isOpen ? 'open' : 'close'}`,
    organizationId: row.organizationId,
    locationId: row.locationId,
    deviceId: device.id,
    entity: { type: 'device', id: device.id },
    payload: {
      reason: isOpen ? row.reason : row.closeReason,
      has_note: Boolean(isOpen ? row.note : row.closeNote),
      ...(isOpen && row.dueAt !== undefined && { due_at: stamp(row.dueAt) }),
      status_before: before,
      status_after: status,
    },
  });
}

/**
 * Overdue is worked out at each reading: an open repair due at 100 is overdue when now is 101 but
 * not yet at 100, and a closed one or one without a due time never is. The board's name, status
 * and lane are its present ones, not those from when the repair began.
 */
function maintenanceJson(call: Call, row: SimMaintenance): object {
  const device = call.world.devices.get(row.deviceId);
  const location = call.world.locations.get(row.locationId);
  return {
    id: row.id,
    status: row.status,
    reason: row.reason,
    note: row.note,
    due_at: stamp(row.dueAt),
    opened_at: stamp(row.openedAt),
    opened_by: person(call.world, row.openedBy),
    closed_at: stamp(row.closedAt),
    close_reason: row.closeReason,
    close_note: row.closeNote,
    closed_by: person(call.world, row.closedBy),
    version: row.version,
    overdue: row.status === 'open' && row.dueAt !== undefined && row.dueAt < call.now,
    device: device && {
      id: device.id,
      display_name: device.displayName,
      serial_number: device.serialNumber,
      status: device.status,
      lane_number: device.laneNumber,
    },
    location: location && { id: location.id, name: location.name },
  };
}
