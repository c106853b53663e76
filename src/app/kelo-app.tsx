import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { useLayoutEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays, PlatformContext, TextScale, UnderOverlays, useBackGesture } from '@/core/ui';
import { AuthFlowScreen } from '@/features/auth/presentation/auth-flow-screen';
import {
  RangeOfflineConfigurationGate,
  RangeOfflineReadinessGate,
} from '@/features/offline/presentation/offline-gates';
import { RangeAppShell } from '@/features/shell/presentation/range-app-shell';
import { WorkspaceSetupScreen } from '@/features/workspace/presentation/workspace-setup-screen';
import type { ApplicationRuntime } from './application-runtime';
import { type PresentScreen, presentScreen } from './present-screen';
import { RangeSplash } from './range-splash';
import { shellTabs } from './shell-tabs';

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
  return <Screen key={screen.key} screen={screen} application={application} />;
}

function Screen({ screen, application }: { screen: PresentScreen; application: ApplicationRuntime }) {
  const { session, platform } = application;
  switch (screen.name) {
    case 'notConfigured':
      return <RangeOfflineConfigurationGate message={screen.message} />;
    case 'splash':
      return <RangeSplash status={screen.status} />;
    case 'signIn':
      return <AuthFlowScreen session={session} />;
    case 'workspace':
      return <WorkspaceSetupScreen workspace={screen.user.workspace} session={session} />;
    case 'closedLocation':
      return (
        <RangeOfflineReadinessGate
          message={screen.gate.message}
          retry={() => unawaited(screen.user.location.retry(), 'retry the offline readiness')}
          logout={() => screen.user.logout()}
          busy={screen.gate.isRetrying || screen.user.isLoggingOut}
          retryAvailableAt={screen.gate.retryAvailableAt}
          clock={platform.clock}
        />
      );
    case 'shell':
      return (
        <RangeAppShell
          session={session}
          workspace={screen.user.workspace}
          tabs={shellTabs({ session, user: screen.user, location: screen.location })}
        />
      );
  }
}
