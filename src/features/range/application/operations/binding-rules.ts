import { RangeApiException, refusal } from '@/core/api';
import type { RangeDeviceBindingResolution } from '@/features/range/domain';

/** Whether the console leaves the board to a person instead of binding it by itself. */
export function needsPerson({ state, autoBindAllowed }: RangeDeviceBindingResolution): boolean {
  if (state === 'unbound') return !autoBindAllowed;
  return state !== 'boundHere';
}

const changedBinding = [
  'device_bound_other_location',
  'device_owned_by_other_organization',
  'device_handover_pending',
  'binding_version_conflict',
  'device_binding_changed',
  'device_not_bound_here',
  'device_already_unassigned',
];

/** The refusal says that somebody else changed the binding meanwhile. */
export function bindingMayHaveChanged(error: unknown): boolean {
  return error instanceof RangeApiException && changedBinding.includes(error.code);
}

export function bindForbidden(): RangeApiException {
  return refusal('device_bind_forbidden', 'Сервер не разрешил закрепить устройство.', 403);
}
