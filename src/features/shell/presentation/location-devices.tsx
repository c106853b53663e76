import { openPage, Page } from '@/core/ui';
import { RangeServerDevicesScreen } from '@/features/devices/presentation/registry/range-server-devices-screen';
import type { Registry } from '@/features/devices/presentation/registry/registry';

/** Shows the boards that the server keeps for the location, until the page is left. */
export async function openRangeLocationDevices(registry: Registry): Promise<void> {
  await openPage(() => rangeLocationDevicesRoute(registry));
}

export function rangeLocationDevicesRoute(registry: Registry) {
  return (
    <Page testId="/range/location/devices" title="Привода точки">
      <RangeServerDevicesScreen {...registry} />
    </Page>
  );
}
