import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeDeviceBindingState, RangeDeviceResolution } from '@/features/range/domain';

/** By serial number. Of two answers about one board the later one counts. */
export type ResolutionsBySerial = ReadonlyMap<string, RangeDeviceResolution>;

export function resolutionsBySerial(resolutions: readonly RangeDeviceResolution[]): ResolutionsBySerial {
  const found = new Map<string, RangeDeviceResolution>();
  for (const resolution of resolutions) {
    const serial = serialKey(resolution.serialNumber);
    if (serial !== null) found.set(serial, resolution);
  }
  return found;
}

const blockedReasons: Partial<Record<RangeDeviceBindingState, string>> = {
  boundSameOrganizationOtherLocation: 'Устройство привязано к другой точке этого аккаунта',
  boundOtherOrganization: 'Устройство привязано к другому аккаунту',
  handoverPending: 'Устройство ожидает передачи между аккаунтами',
};

/** Why a board that somebody else holds cannot be used here. */
export function bindingBlockedReason(resolution: RangeDeviceResolution | undefined): string | undefined {
  return resolution && blockedReasons[resolution.binding.state];
}

export function blockedSerials(resolutions: ResolutionsBySerial): ReadonlySet<string> {
  const blocked = [...resolutions].filter(([, resolution]) => bindingBlockedReason(resolution) !== undefined);
  return new Set(blocked.map(([serial]) => serial));
}

/** What a person is asked to decide. Another organisation's board that is in reach explains itself in its card. */
export function resolutionsForAttention(
  resolutions: readonly RangeDeviceResolution[],
  liveBoards: readonly KeloDeviceSnapshot[],
): readonly RangeDeviceResolution[] {
  const live = new Set(liveBoards.map(({ serialNumber }) => serialKey(serialNumber)));
  return resolutions.filter(({ binding: { state }, serialNumber }) => {
    if (state === 'unassignedSameOrganization') return false;
    return state !== 'boundOtherOrganization' || !live.has(serialKey(serialNumber));
  });
}
