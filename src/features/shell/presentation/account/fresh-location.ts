import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';

/** The location that a form changes, read anew when the form opens: somebody else may have changed it since. */
export function useFreshLocation(controller: RangeWorkspaceController, opened: RangeLocation): RangeLocation {
  const { locations } = useNotifier(controller);
  useEffect(() => {
    unawaited(controller.reloadLocation(opened.id), 'read a location anew');
  }, [controller, opened.id]);
  return locations.find(({ id }) => id === opened.id) ?? opened;
}
