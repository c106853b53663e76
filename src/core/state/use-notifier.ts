import { useCallback, useSyncExternalStore } from 'react';
import type { Watchable } from './change-notifier';
import { Pace } from './pace';

/** Draws the component again at each change of the controller. */
export function useNotifier<T extends Watchable | undefined>(controller: T): T {
  const subscribe = useCallback((listener: () => void) => controller?.listen(listener) ?? (() => {}), [controller]);
  useSyncExternalStore(subscribe, () => controller?.version ?? 0);
  return controller;
}

/** The same for what may change many times a second: the screen shows it at a pace that leaves room for taps. */
export function usePacedNotifier<T extends Watchable>(controller: T): T {
  const subscribe = useCallback(
    (listener: () => void) => {
      const pace = new Pace(listener);
      const end = controller.listen(pace.tell);
      return () => {
        end();
        pace.end();
      };
    },
    [controller],
  );
  useSyncExternalStore(subscribe, () => controller.version);
  return controller;
}
