/*
 * Draws up to three kinds of notices from the state of the list: a problem with the scan, the
 * offline banner, and a card for each pending binding that needs attention and has not been
 * hidden. The component itself subscribes to the hidden notices only. News of the fleet, the
 * operations and the lane games reaches it when its parent renders again.
 */
import Box from '@mui/material/Box';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { handleBindingResolution } from '../lane-actions/binding-resolution';
import { DeviceBindingAttentionCard, OfflineDeviceCacheBanner, ScanProblemBanner } from './banners';
import { resolutionsForAttention } from './bindings';
import type { DeviceList } from './device-list';
import { hiddenNotices } from './hidden-notices';

/** What stands above the boards: how old the list is, and boards of others that need a person. */
export function Notices({ list }: { list: DeviceList }) {
  const { fleet, laneGames, operations } = list;
  const hidden = useNotifier(hiddenNotices);
  // What is hidden is left out on each render and stays pending in the operations.
  const resolutions = resolutionsForAttention(operations.pendingDeviceResolutions, fleet.devices).filter(
    (resolution) => !hidden.has(resolution),
  );
  // The scan banner gets a retry handler only while the fleet allows one. Hiding hands over the
  // whole resolution, not just its serial number, so that a later state of the same board can be
  // told apart.
  return (
    <>
      {fleet.scanProblem && (
        <ScanProblemBanner
          problem={fleet.scanProblem}
          onRetry={fleet.mayRetryScan ? () => unawaited(fleet.retryScan(), 'look for boards again') : undefined}
        />
      )}
      {operations.isOffline && (
        <OfflineDeviceCacheBanner cachedAt={operations.devicesCachedAt} startsEndAt={laneGames.startsEndSoonAt} />
      )}
      {resolutions.length > 0 && (
        <Box sx={columns}>
          {resolutions.map((resolution) => (
            <DeviceBindingAttentionCard
              key={resolution.serialNumber}
              resolution={resolution}
              canManageHandovers={operations.canManageDeviceHandovers}
              isBusy={operations.isMutating}
              onAction={() => unawaited(handleBindingResolution(list, resolution), 'resolve the binding of a board')}
              onHide={() => hidden.add(resolution)}
            />
          ))}
        </Box>
      )}
    </>
  );
}

/**
 * Columns are at least 320 px wide and share what is left: 1000 px hold three, with 40 px over for
 * two gaps. The inner min() lets a column shrink in a container narrower than 320 px instead of
 * overflowing it.
 */
export const columns = {
  display: 'grid',
  gap: 0.75,
  gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 320px), 1fr))',
} as const;
