/*
 * Chooses the page for somebody who is past the sign-in, and the page for guns that are looked for
 * while the storage is silent. The name of the screen selects the case, and the screen itself
 * carries the runtimes which that case hands on. Promises started from a tap go through unawaited
 * with a text that names the work.
 */
import { unawaited } from '@/core/log';
import { GunsWithoutStorage } from '@/features/devices/presentation/guns-in-reach';
import { RangeOfflineReadinessGate } from '@/features/offline/presentation/offline-gates';
import { OwnWaitingGames } from '@/features/offline/presentation/waiting-games';
import { RangeAppShell } from '@/features/shell/presentation/range-app-shell';
import { WorkspaceSetupScreen } from '@/features/workspace/presentation/workspace-setup-screen';
import type { ApplicationRuntime } from '../application-runtime';
import type { PresentScreen } from './present-screen';
import { shellTabs } from './shell-tabs';

interface WorkScreenProps {
  /**
   * Extract keeps the kinds of screen that carry a user or guns, so in the switch below each case
   * can read its own fields without further checks.
   */
  readonly screen: Extract<PresentScreen, { readonly user: unknown } | { readonly guns: unknown }>;
  readonly application: ApplicationRuntime;
}

/** What fills the window behind the sign-in. */
export default function WorkScreen({ screen, application: { session, platform } }: WorkScreenProps) {
  switch (screen.name) {
    case 'silentStorage':
      return <GunsWithoutStorage fleet={screen.guns} />;
    case 'workspace':
      return (
        <WorkspaceSetupScreen
          workspace={screen.user.workspace}
          session={session}
          notice={<OwnWaitingGames waiting={screen.user.waitingGames} />}
        />
      );
    // The gate counts as busy during a retry as well as during a logout. The way back is optional:
    // its name is passed on as undefined where there is none.
    case 'closedLocation':
      return (
        <RangeOfflineReadinessGate
          message={screen.gate.message}
          retry={() => unawaited(screen.user.location.retry(), 'retry the offline readiness')}
          logout={() => screen.user.logout()}
          busy={screen.gate.isRetrying || screen.user.isLoggingOut}
          wayBack={screen.user.wayBack?.name}
          goBack={async () => screen.user.workspace.selectLocation(screen.user.wayBack?.id ?? '')}
          retryAvailableAt={screen.gate.retryAvailableAt}
          clock={platform.clock}
        />
      );
    // Somebody who left this location in the middle of play lands on the equipment tab, others on
    // the account tab.
    case 'shell':
      return (
        <RangeAppShell
          session={session}
          workspace={screen.user.workspace}
          firstTab={screen.location.wasLeftInPlay ? 'equipment' : 'account'}
          tabs={shellTabs({ session, user: screen.user, location: screen.location })}
          onTap={(tab) => {
            // The statistics are activated by the tap on their tab. As firstTab is never
            // 'statistics', opening the shell does not load them.
            if (tab === 'statistics') unawaited(screen.location.statistics.activate(), 'load the statistics');
          }}
        />
      );
  }
}
