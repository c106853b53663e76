/*
 * Detaches a board in two stages. Up to the server's answer any failure is thrown and the board
 * stays listed; after it the detachment stands, and the follow-up requests only log their
 * failures. The shown list is changed at once from what is known here, then refreshed from the
 * server while the board is resolved anew for a later manual binding.
 */
import { conflict } from '@/core/api';
import type { Work } from '@/core/async';
import { logFailure } from '@/core/log';
import {
  type RangeDeviceDetachResult,
  type RangeDeviceRecord,
  RangeDeviceReference,
  type RangeLocationScope,
} from '@/features/range/domain';
import { detachReason } from '../../data/operations-repository';
import { bindingMayHaveChanged } from './binding-rules';
import type { OperationsContext } from './context';
import { deviceRequestId } from './device-requests';

/** Takes a board off the location. It stays with the organisation and does not bind itself again. */
export async function detachDevice(
  context: OperationsContext,
  device: RangeDeviceRecord,
): Promise<RangeDeviceDetachResult> {
  const { access, server, scope, devices } = context;
  access.requireEquipmentEditor();
  // Asked before waiting for the connection, and from local knowledge, since the server may not
  // have heard of the game.
  if (context.isInPlay(device)) throw conflict('device_busy', 'Сначала завершите активную игру на этом приводе.');
  await context.requireOnline('Для отвязки устройства от точки подключитесь к интернету.');
  const expectedBindingVersion = detachableVersion(device, scope);
  const parts = [device.id, expectedBindingVersion, detachReason];
  const clientRequestId = deviceRequestId(context, 'detach', parts);
  let result: RangeDeviceDetachResult;
  try {
    result = await server.detachDevice(scope, { clientRequestId, deviceId: device.id, expectedBindingVersion });
  } catch (error) {
    // The list shown is out of date in this case, so it is refreshed before the refusal goes on. A
    // failed refresh is only logged and cannot hide the original error.
    if (bindingMayHaveChanged(error)) {
      await attempt('refresh devices of a changed binding', () => context.reloadDevices());
    }
    throw error;
  }
  // Marked before the list changes. `replace` clears the mark of each board it lists, so the mark
  // lasts only because this board is filtered out below.
  devices.detachedSerials.add(device.serialNumber);
  devices.forgetResolution(device.serialNumber);
  const isAnother = ({ id }: RangeDeviceRecord) => id !== device.id;
  await devices.replace(devices.list.filter(isAnother));
  context.notify();
  await Promise.all([
    attempt(`refresh devices after detaching ${device.id}`, async () => {
      // An answer that still contains the board would show it again and clear its detached mark,
      // hence the same filter here.
      await devices.load(async () => (await server.listDevices(scope)).filter(isAnother));
      context.notify();
    }),
    attempt(`look up the detached board ${device.id}`, () => offerAgain(context, device)),
  ]);
  return result;
}

function detachableVersion(device: RangeDeviceRecord, scope: RangeLocationScope): number {
  const { bindingVersion, organizationId, locationId } = device;
  if (bindingVersion === undefined) {
    throw conflict('binding_version_required', 'Обновите список устройств перед отвязкой.');
  }
  // A record without an organisation or location counts as belonging here; only a differing id is
  // refused.
  const isHere =
    (organizationId ?? scope.organizationId) === scope.organizationId &&
    (locationId ?? scope.locationId) === scope.locationId;
  if (!isHere) throw conflict('device_binding_changed', 'Устройство больше не привязано к выбранной точке.');
  return bindingVersion;
}

/** Nothing else asks about a board that must not bind itself: without this, nobody could bring it back. */
async function offerAgain(context: OperationsContext, device: RangeDeviceRecord): Promise<void> {
  const reference = new RangeDeviceReference(device.serialNumber);
  const asked = { reference, suggestedDisplayName: device.displayName };
  context.devices.remember(await context.server.resolveDevice(context.scope, asked));
  context.notify();
}

async function attempt(action: string, work: Work<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    logFailure(action, error);
  }
}
