/*
 * Sets up theme and platform context and shows one screen chosen from the state of the
 * application. `Window` subscribes to the runtime through `useNotifier`, `presentScreen` turns the
 * result into a description with a name and a key, and `Screen` picks the component for that name.
 * Overlays are hosted beside the window, outside the part that is keyed by screen, so a change of
 * screen has to clear them explicitly.
 */
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { lazy, Suspense, useLayoutEffect } from 'react';
import { useNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays, PlatformContext, TextScale, UnderOverlays, useBackGesture } from '@/core/ui';
import { AuthFlowScreen } from '@/features/auth/presentation/auth-flow-screen';
import { RangeOfflineConfigurationGate } from '@/features/offline/presentation/offline-gates';
import type { ApplicationRuntime } from './application-runtime';
import { type PresentScreen, presentScreen } from './present-screen';
import { RangeSplash } from './range-splash';

/**
 * The module loader caches the import, so a call ahead of time shortens or removes the wait when
 * WorkScreen is first rendered.
 */
export const loadWorkScreens = () => import('./work-screen');
const WorkScreen = lazy(loadWorkScreens);

export function KeloApp({ application }: { application: ApplicationRuntime }) {
  return (
    <ThemeProvider theme={AppTheme.dark}>
      <CssBaseline />
      <TextScale />
      <PlatformContext value={application.platform}>
        <UnderOverlays>
          <Window application={application} />
        </UnderOverlays>
        <OverlayHost />
      </PlatformContext>
    </ThemeProvider>
  );
}

function Window({ application }: { application: ApplicationRuntime }) {
  const screen = presentScreen(useNotifier(application));
  // Whatever lies over a screen works with its controllers.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes when the screen is another one
  useLayoutEffect(() => () => overlays.clear(), [screen.key]);
  useBackGesture(() => false);
  // A new key makes React drop the old screen with its local state; under the same key only the
  // props change.
  return <Screen key={screen.key} screen={screen} application={application} />;
}

function Screen({ screen, application }: { screen: PresentScreen; application: ApplicationRuntime }) {
  switch (screen.name) {
    case 'notConfigured':
      return <RangeOfflineConfigurationGate message={screen.message} />;
    case 'splash':
      return <RangeSplash status={screen.status} />;
    case 'signIn':
      return <AuthFlowScreen session={application.session} />;
    // Names other than the three above come here, so they share the lazily loaded work screen and
    // its splash.
    default:
      return (
        <Suspense fallback={<RangeSplash status="Загружаем рабочее пространство…" />}>
          <WorkScreen screen={screen} application={application} />
        </Suspense>
      );
  }
}
