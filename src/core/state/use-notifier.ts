import { useCallback, useSyncExternalStore } from 'react';
import type { Watchable } from './change-notifier';

/** Draws the component again at each change of the controller. */
export function useNotifier<T extends Watchable | undefined>(controller: T): T {
  const subscribe = useCallback((listener: () => void) => controller?.listen(listener) ?? (() => {}), [controller]);
  useSyncExternalStore(subscribe, () => controller?.version ?? 0);
  return controller;
}
