/*
 * Brings a board into the current location by binding it, moving it from another location or
 * accepting a handover. Each way checks the right, derives a request id from the parts that make
 * up the request, calls the server and reloads the devices. The caller gets the board as the
 * reloaded list has it, and an error if it is not there. When a bind or a move fails because the
 * binding has changed, the board is resolved again before the error is passed on; a handover has
 * no such step.
 */
import { refusal } from '@/core/api';
import type { Work } from '@/core/async';
import { logFailure } from '@/core/log';
import {
  RangeDeviceBinding,
  type RangeDeviceHandoverClaim,
  type RangeDeviceRecord,
  type RangeDeviceResolution,
} from '@/features/range/domain';
import { bindForbidden, bindingMayHaveChanged } from './binding-rules';
import { invalidResponse, type OperationsContext } from './context';
import { deviceRequestId } from './device-requests';

/** Binds a board that waits for a person's word, for example one that was detached before. */
export async function bindDeviceHere(
  context: OperationsContext,
  resolution: RangeDeviceResolution,
): Promise<RangeDeviceRecord> {
  context.access.requireEquipmentEditor();
  if (!resolution.binding.canBind) throw bindForbidden();
  const { serialNumber, suggestedDisplayName: displayName, device } = resolution;
  const binding = new RangeDeviceBinding({ serialNumber, displayName });
  // With the version, because a board may be detached and bound again: that is no repetition.
  const parts = [serialNumber.toLowerCase(), displayName, device?.bindingVersion];
  const clientRequestId = deviceRequestId(context, 'bind.manual', parts);
  await orLookAgain(context, resolution, () => context.server.bindDevice(context.scope, { binding, clientRequestId }));
  return listedAfter(context, resolution, 'Привод привязан, но не появился в текущей точке.');
}

/** Moves a board here from another location of the organisation. */
export async function moveDeviceHere(
  context: OperationsContext,
  resolution: RangeDeviceResolution,
): Promise<RangeDeviceRecord> {
  context.access.requireEquipmentEditor();
  const { deviceId, expectedBindingVersion, fromLocationId } = movable(resolution);
  const parts = [deviceId, fromLocationId, context.scope.locationId, expectedBindingVersion];
  const clientRequestId = deviceRequestId(context, 'move', parts);
  await orLookAgain(context, resolution, () =>
    context.server.moveDevice(context.scope, { clientRequestId, deviceId, expectedBindingVersion, fromLocationId }),
  );
  return listedAfter(context, resolution, 'Перенос выполнен, но привод не появился в текущей точке.');
}

/**
 * Turns the optional parts of a resolution into required ones, or refuses before any request is
 * sent. The version is compared with `undefined`, so a version of 0 passes, while an empty id is
 * refused like a missing one.
 */
function movable({ binding, device }: RangeDeviceResolution) {
  const deviceId = device?.id;
  const expectedBindingVersion = device?.bindingVersion;
  const fromLocationId = binding.currentLocation?.id;
  const isAllowed = binding.state === 'boundSameOrganizationOtherLocation' && binding.canMove;
  if (!isAllowed || !deviceId || expectedBindingVersion === undefined || !fromLocationId) {
    throw refusal('device_move_forbidden', 'Сервер не разрешил перенос этого привода.', 403);
  }
  return { deviceId, expectedBindingVersion, fromLocationId };
}

/** After a refusal that names a changed binding, the operator decides about the new one. */
async function orLookAgain(context: OperationsContext, seen: RangeDeviceResolution, request: Work<unknown>) {
  try {
    await request();
  } catch (error) {
    // Waited for before the error is thrown on, so the caller finds the new resolution already
    // remembered.
    if (bindingMayHaveChanged(error)) await lookAgain(context, seen);
    throw error;
  }
}

async function lookAgain({ server, scope, devices }: OperationsContext, seen: RangeDeviceResolution): Promise<void> {
  try {
    devices.remember(await server.resolveDevice(scope, seen));
  } catch (error) {
    // Only logged: the refusal that led here must stay the error that the caller sees.
    logFailure('look up a board whose binding changed', error);
  }
}

async function listedAfter(
  context: OperationsContext,
  { serialNumber }: RangeDeviceResolution,
  missing: string,
): Promise<RangeDeviceRecord> {
  await context.reloadDevices();
  // The resolution is forgotten only once the reload has succeeded, but before the search, so it
  // is gone even when the board turns out to be missing.
  context.devices.forgetResolution(serialNumber);
  const device = context.devices.withSerial(serialNumber);
  if (!device) throw invalidResponse(missing);
  return device;
}

/** Takes over a board that another organisation hands on. */
export async function acceptDeviceHandover(
  context: OperationsContext,
  claim: RangeDeviceHandoverClaim,
): Promise<RangeDeviceRecord> {
  if (!context.access.may('handOverDevices')) {
    throw refusal('device_handover_forbidden', 'Передача устройств доступна только владельцу организации.', 403);
  }
  const clientRequestId = deviceRequestId(context, 'handover.accept', claimParts(claim));
  const accepted = await context.server.acceptDeviceHandover(context.scope, { claim, clientRequestId });
  await context.reloadDevices();
  // Found by the id from the answer, as a claim by token is identified without a serial number.
  const device = context.devices.withId(accepted.id);
  if (!device) throw invalidResponse('Устройство принято, но не появилось в текущей точке.');
  return device;
}

function claimParts({ handoverId, claimCode, claimToken, serialNumber, displayName }: RangeDeviceHandoverClaim) {
  // A token wins over a code when both are present, and the leading word keeps the two kinds of
  // parts distinct. The display name belongs to both, so accepting under another name gives other
  // parts.
  return claimToken ? ['qr', claimToken, displayName] : ['code', handoverId, claimCode, serialNumber, displayName];
}
