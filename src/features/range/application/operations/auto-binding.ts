/*
 * Decides what happens to a board that has just connected, asking the server only if the
 * location's list doesn't hold it. The server's resolution leads one of three ways: take over a
 * binding that exists, bind now, or remember the board for a person. All of this runs as a silent
 * operation of the context, so it shares the one-at-a-time rule with the user's own operations.
 * API refusals come back as outcomes, whereas other errors reach the caller.
 */
import { mayRetryBinding, RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import {
  type RangeDeviceBinding,
  type RangeDeviceBindingState,
  type RangeDeviceRecord,
  RangeDeviceReference,
  type RangeDeviceResolution,
} from '@/features/range/domain';
import { bindForbidden, bindingMayHaveChanged } from './binding-rules';
import { invalidResponse, type OperationsContext } from './context';
import { deviceRequestId } from './device-requests';

/** What became of a connected board. */
export type RangeDeviceAutoBindResult =
  | { readonly outcome: 'bound' | 'alreadyBound'; readonly device: RangeDeviceRecord }
  | { readonly outcome: AttentionOutcome; readonly resolution: RangeDeviceResolution }
  | { readonly outcome: 'terminalFailure' | 'retryableFailure' | 'busy'; readonly error: RangeApiException };

/** Outcomes that leave the board to a person. */
type AttentionOutcome = 'requiresManualBind' | 'requiresMove' | 'ownedByOtherOrganization' | 'handoverPending';

export type RangeDeviceAutoBindOutcome = RangeDeviceAutoBindResult['outcome'];

/** Binds a connected board to the location where the server allows it without a person. */
export async function ensureDeviceBound(
  context: OperationsContext,
  binding: RangeDeviceBinding,
): Promise<RangeDeviceAutoBindResult> {
  const listed = context.devices.withSerial(binding.serialNumber);
  if (listed) return { outcome: 'alreadyBound', device: listed };
  try {
    return await context.mutate('device.resolve', () => resolveAndBind(context, binding), { silent: true });
  } catch (error) {
    if (error instanceof RangeApiException) return { outcome: failureOutcome(error), error };
    throw error;
  }
}

function failureOutcome(error: RangeApiException) {
  // `mutate` refuses with this code while a person waits for their turn. It says nothing about the
  // board, so it is kept apart from the real failures.
  if (error.code === 'operation_in_progress') return 'busy';
  return mayRetryBinding(error) ? 'retryableFailure' : 'terminalFailure';
}

async function resolveAndBind(
  context: OperationsContext,
  binding: RangeDeviceBinding,
): Promise<RangeDeviceAutoBindResult> {
  context.access.requireEquipmentEditor();
  const resolution = await resolve(context, binding);
  const { state, autoBindAllowed, canBind } = resolution.binding;
  // The board was not in the list a moment ago, yet the server counts it as bound here: the list
  // is behind and has to be read again.
  if (state === 'boundHere') return takeBoundDevice(context, resolution);
  if (state !== 'unbound') return leaveToPerson(context, resolution);
  // Must be asked before `canBind`: a board that only a person may bind is an expected outcome and
  // is remembered, not reported as an error.
  if (!autoBindAllowed) {
    context.devices.remember(resolution);
    return { outcome: 'requiresManualBind', resolution };
  }
  if (!canBind) throw bindForbidden();
  return bind(context, binding, resolution.serialNumber);
}

function resolve({ server, scope }: OperationsContext, binding: RangeDeviceBinding): Promise<RangeDeviceResolution> {
  const reference = new RangeDeviceReference(binding.serialNumber);
  return server.resolveDevice(scope, { reference, suggestedDisplayName: binding.displayName });
}

async function takeBoundDevice(
  context: OperationsContext,
  { serialNumber }: RangeDeviceResolution,
): Promise<RangeDeviceAutoBindResult> {
  // Reload first, then search: the record returned has to come from the fresh list. A board still
  // absent from it makes the answer invalid.
  await context.reloadDevices();
  context.devices.forgetResolution(serialNumber);
  const device = context.devices.withSerial(serialNumber);
  if (!device) throw invalidResponse('Сервер не вернул привод выбранной точки.');
  return { outcome: 'alreadyBound', device };
}

async function bind(
  context: OperationsContext,
  binding: RangeDeviceBinding,
  serialNumber: string,
): Promise<RangeDeviceAutoBindResult> {
  const { server, scope, devices } = context;
  // The request id is derived from these values and their order, so a repetition must build the
  // same array. Empty places count too, since `deviceRequestId` turns undefined into null instead
  // of dropping it. Lower case lets "AB12" and "ab12" give one id.
  const parts = [binding.serialNumber.toLowerCase(), undefined, binding.displayName, undefined, undefined, undefined];
  try {
    const clientRequestId = deviceRequestId(context, 'bind', parts);
    const bound = await server.bindDevice(scope, { binding, clientRequestId });
    await context.reloadDevices();
    devices.forgetResolution(serialNumber);
    // The reloaded list can lack the board, for instance when `load` dropped its answer in favour
    // of a newer one; the record from the bind answer then stands in.
    return { outcome: 'bound', device: devices.withSerial(serialNumber) ?? bound };
  } catch (error) {
    // Somebody else was faster, so the first resolution no longer holds. The server is asked again
    // and the new state decides the outcome; other errors pass through.
    if (!bindingMayHaveChanged(error)) throw error;
    return leaveToPerson(context, await resolve(context, binding));
  }
}

/**
 * A state without an entry, such as 'unbound', makes `leaveToPerson` throw a StateError, which
 * `ensureDeviceBound` does not turn into an outcome.
 */
const attention: Partial<Record<RangeDeviceBindingState, AttentionOutcome>> = {
  unassignedSameOrganization: 'requiresManualBind',
  boundSameOrganizationOtherLocation: 'requiresMove',
  boundOtherOrganization: 'ownedByOtherOrganization',
  handoverPending: 'handoverPending',
};

function leaveToPerson(context: OperationsContext, resolution: RangeDeviceResolution): RangeDeviceAutoBindResult {
  context.devices.remember(resolution);
  const outcome = attention[resolution.binding.state];
  if (!outcome) throw new StateError('The resolved state does not require attention.');
  return { outcome, resolution };
}
