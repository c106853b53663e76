import { createContext, useContext, useEffect, useRef } from 'react';
import type { Platform } from '@/platform/ports';
import { overlays } from './overlays/overlays';

/** The machine as screens may use it: links, files, the camera. The radio belongs to controllers. */
export type ScreenPlatform = Omit<Platform, 'ble' | 'boards'>;

/** The root provides it once for all screens. */
export const PlatformContext = createContext<ScreenPlatform | undefined>(undefined);

export function usePlatform(): ScreenPlatform {
  const platform = useContext(PlatformContext);
  if (!platform) throw new Error('No PlatformContext around this component.');
  return platform;
}

/** Offers the back gesture to the component while it is shown; sheets above it come first. True: handled. */
export function useBackGesture(handle: () => boolean): void {
  const { lifecycle } = usePlatform();
  const latest = useRef(handle);
  useEffect(() => {
    latest.current = handle;
  });
  useEffect(() => lifecycle.onBack(() => overlays.back() || latest.current()), [lifecycle]);
}
