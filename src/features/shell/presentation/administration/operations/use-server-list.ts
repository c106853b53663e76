import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';

/** Loads a list when its screen opens, and again when the server comes back for which it waits. */
export function useServerList(
  { mayBeOnline }: RangeOperationsController,
  load: () => Promise<void>,
  isWaiting: boolean,
): void {
  useEffect(() => unawaited(load(), 'load a list of the location'), [load]);
  useEffect(() => {
    if (isWaiting && mayBeOnline) unawaited(load(), 'load a list once more');
  }, [isWaiting, mayBeOnline, load]);
}
