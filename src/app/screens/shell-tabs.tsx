/*
 * Puts together the contents of the main screen's four tabs from the session, the signed-in
 * person's runtime and the runtime of one location. What belongs to the person, such as the
 * workspace, the updates and the logout, comes from the user runtime; operations, statistics and
 * members come from the location. The account tab is a component of its own, since it follows the
 * session, and from it the person can open the devices of the location.
 */
import { useNotifier } from '@/core/state';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { Registry } from '@/features/devices/presentation/registry/registry';
import { LeftGamesCards, SignOutNote } from '@/features/offline/presentation/waiting-games';
import { ShotSoundSettingsCard } from '@/features/settings/presentation/shot-sound-settings-card';
import { RangeAccountScreen } from '@/features/shell/presentation/account/account-screen';
import { openRangeLocationDevices } from '@/features/shell/presentation/location-devices';
import type { ShellTabs } from '@/features/shell/presentation/range-app-shell';
import { RangeSettingsScreen } from '@/features/shell/presentation/settings/range-settings-screen';
import { StatisticsScreen } from '@/features/statistics/presentation/statistics-screen';
import type { LocationRuntime } from '../location/location-runtime';
import type { UserRuntime } from '../user/user-runtime';
import { EquipmentTab } from './equipment-tab';

interface AtLocation {
  readonly session: RangeSessionController;
  readonly user: UserRuntime;
  readonly location: LocationRuntime;
}

/** What a person finds in the main screen's tabs at their location. */
export function shellTabs({ session, user, location }: AtLocation): ShellTabs {
  return {
    account: <AccountTab session={session} user={user} location={location} />,
    equipment: <EquipmentTab fleet={user.fleet} equipmentUse={user.equipmentUse} location={location} />,
    statistics: <StatisticsScreen statistics={location.statistics} />,
    settings: (
      <RangeSettingsScreen
        session={session}
        workspace={user.workspace}
        operations={location.operations}
        games={location.gameProfiles}
        members={location.members}
        updates={user.updates}
        shotSound={<ShotSoundSettingsCard sound={user.shotSound} />}
        onDeleteAccount={(password) => user.deleteAccount(password)}
      />
    ),
  };
}

/**
 * A component rather than markup inside shellTabs, so that useNotifier has a fixed place to be
 * called from and a change of the session redraws this tab alone.
 */
function AccountTab({ session, user, location }: AtLocation) {
  const { user: person, mayLogOut } = useNotifier(session);
  // With nobody in the session there is nothing to draw, and RangeAccountScreen can count on a
  // person.
  if (!person) return null;
  return (
    <RangeAccountScreen
      user={person}
      operations={location.operations}
      workspace={user.workspace}
      onLogout={() => user.logout()}
      logoutInProgress={user.isLoggingOut}
      logoutAllowed={mayLogOut}
      logoutNote={<SignOutNote waiting={user.waitingGames} />}
      notices={<LeftGamesCards waiting={user.waitingGames} />}
      openDevices={(operations) => void arrangeBoards(user, operations)}
    />
  );
}

/** Boards that are in reach can be brought here. */
async function arrangeBoards({ fleet, equipmentUse }: UserRuntime, operations: Registry['operations']): Promise<void> {
  // The order matters: the use is announced before the devices open, and is withdrawn once the
  // awaited opening has resolved.
  equipmentUse.set('arrange', true);
  await openRangeLocationDevices({ operations, fleet });
  equipmentUse.set('arrange', false);
}
