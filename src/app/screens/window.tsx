/*
 * Mounts the console into the page and keeps the window in step with the application. showConsole
 * renders the root once; from then on Window follows the application as a notifier, has
 * presentScreen turn its state into one screen, and Screen picks the component for that. The key
 * and the person of the screen decide when components are mounted anew and when overlays are
 * cleared. Code for the work screens and for the live guns is loaded when it is first needed.
 */
import '@fontsource/martian-mono/700.css';
import '@fontsource/martian-mono/800.css';
import '@fontsource/pt-mono/400.css';
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { lazy, StrictMode, Suspense, useLayoutEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { registerBundledFontLicenses } from '@/core/licenses';
import { useNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays, PlatformContext, TextScale, UnderOverlays, useBackGesture } from '@/core/ui';
import { AuthFlowScreen } from '@/features/auth/presentation/auth-flow-screen';
import { RangeOfflineConfigurationGate } from '@/features/offline/presentation/offline-gates';
import type { ApplicationRuntime } from '../application-runtime';
import { type PresentScreen, presentScreen } from './present-screen';
import { RangeSplash } from './range-splash';

const WorkScreen = lazy(() => import('./work-screen'));
/**
 * lazy wants a module with a default export, and LiveGuns is a named one, so it is handed over
 * under that name.
 */
const LiveGuns = lazy(async () => ({
  default: (await import('@/features/devices/presentation/guns-in-reach')).LiveGuns,
}));

export function showConsole(application: ApplicationRuntime): void {
  registerBundledFontLicenses(async (path) => (await fetch(path)).text());
  createRoot(document.getElementById('root') as HTMLElement).render(
    <StrictMode>
      <KeloApp application={application} />
    </StrictMode>,
  );
}

/**
 * OverlayHost stands beside UnderOverlays but inside the theme and the platform context, so
 * overlays get both without being part of the screen below them.
 */
function KeloApp({ application }: { application: ApplicationRuntime }) {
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

/**
 * On these screens Window leaves LiveGuns out: the page itself deals with the guns there. On
 * 'workspace' or 'closedLocation', for example, LiveGuns is drawn above the page as long as there
 * is a user.
 */
const showsGuns: ReadonlySet<PresentScreen['name']> = new Set(['shell', 'silentStorage']);

/**
 * Both layout effects do their work in the cleanup, which React runs when the dependency changes
 * or the window goes. If the key changes and the person stays, overlays of the 'screen' kind go
 * and those of the 'person' kind remain.
 */
function Window({ application }: { application: ApplicationRuntime }) {
  const screen = presentScreen(useNotifier(application));
  const { user } = application;
  // Whatever lies over a screen works with its controllers.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes when the screen is another one
  useLayoutEffect(() => () => overlays.clear('screen'), [screen.key]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same
  useLayoutEffect(() => () => overlays.clear('person'), [screen.personId]);
  useBackGesture(() => false);
  return (
    <>
      {user && !showsGuns.has(screen.name) && (
        <Suspense fallback={null}>
          <LiveGuns fleet={user.fleet} />
        </Suspense>
      )}
      <Screen key={screen.key} screen={screen} application={application} />
    </>
  );
}

/**
 * The cases named here need no work screen; whatever is left falls to the default, where a splash
 * fills the window until the code of WorkScreen has arrived.
 */
function Screen({ screen, application }: { screen: PresentScreen; application: ApplicationRuntime }) {
  switch (screen.name) {
    case 'notConfigured':
      return <RangeOfflineConfigurationGate message={screen.message} />;
    case 'splash':
      return <RangeSplash status={screen.status} />;
    case 'signIn':
      return <AuthFlowScreen session={application.session} />;
    default:
      return (
        <Suspense fallback={<RangeSplash status="Загружаем рабочее пространство…" />}>
          <WorkScreen screen={screen} application={application} />
        </Suspense>
      );
  }
}
