import AccountCircleIcon from '@mui/icons-material/AccountCircle';
import AccountCircleOutlinedIcon from '@mui/icons-material/AccountCircleOutlined';
import CloudOffIcon from '@mui/icons-material/CloudOffOutlined';
import ConstructionIcon from '@mui/icons-material/Construction';
import PrecisionManufacturingIcon from '@mui/icons-material/PrecisionManufacturing';
import PrecisionManufacturingOutlinedIcon from '@mui/icons-material/PrecisionManufacturingOutlined';
import QueryStatsIcon from '@mui/icons-material/QueryStats';
import QueryStatsOutlinedIcon from '@mui/icons-material/QueryStatsOutlined';
import SettingsIcon from '@mui/icons-material/Settings';
import SettingsOutlinedIcon from '@mui/icons-material/SettingsOutlined';
import Box from '@mui/material/Box';
import Tooltip from '@mui/material/Tooltip';
import { Fragment, type ReactNode, useState } from 'react';
import { useNotifier } from '@/core/state';
import { EmptyCard } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { DeleteAccount } from './account/account-privacy-screen';
import { RangeAccountScreen } from './account/account-screen';
import { RangeBottomNavigation, type RangeNavigationDestination } from './bottom-navigation';
import { openRangeLocationDevices } from './location-devices';
import { RangeSettingsScreen } from './settings/range-settings-screen';

export interface RangeAppShellProps {
  readonly session: RangeSessionController;
  readonly workspace: RangeWorkspaceController;
  readonly fleet: MultiKeloFleetController;
  readonly operations: RangeOperationsController;
  readonly games: GameProfilesController;
  /** Stops the games and the boards first. It may refuse. */
  readonly onLogout: () => Promise<void>;
  readonly logoutInProgress: boolean;
  readonly onDeleteAccount: DeleteAccount;
  readonly equipment: ReactNode;
}

const destinations: readonly RangeNavigationDestination[] = [
  { label: 'Аккаунт', icon: AccountCircleOutlinedIcon, selectedIcon: AccountCircleIcon },
  { label: 'Управление', icon: PrecisionManufacturingOutlinedIcon, selectedIcon: PrecisionManufacturingIcon },
  { label: 'Статистика', icon: QueryStatsOutlinedIcon, selectedIcon: QueryStatsIcon },
  { label: 'Настройки', icon: SettingsOutlinedIcon, selectedIcon: SettingsIcon },
];

/** The main screen of a person at their location: four tabs that keep their place while another one is shown. */
export function RangeAppShell(props: RangeAppShellProps) {
  const [selected, setSelected] = useState(0);
  const { locationId } = props.operations.scope;
  const contents = [
    <AccountTab key="range-locations-screen" {...props} />,
    <Fragment key={`range-equipment-${locationId}`}>{props.equipment}</Fragment>,
    <NothingYet key={`range-statistics-${locationId}`} />,
    <RangeSettingsScreen key={`range-settings-${locationId}`} {...props} />,
  ];
  return (
    <Box sx={{ height: '100dvh', display: 'flex', flexDirection: 'column' }}>
      <ShellBar session={props.session} workspace={props.workspace} />
      {destinations.map(({ label }, index) => (
        <TabPanel key={label} label={label} isShown={index === selected}>
          {contents[index]}
        </TabPanel>
      ))}
      <RangeBottomNavigation destinations={destinations} selected={selected} onSelect={setSelected} />
    </Box>
  );
}

function ShellBar({ session, workspace }: Pick<RangeAppShellProps, 'session' | 'workspace'>) {
  useNotifier(session);
  useNotifier(workspace);
  const isOffline = session.state === 'signedInOffline' || workspace.state === 'offline';
  return (
    <Box
      component="header"
      sx={{
        flex: 'none',
        display: 'grid',
        gridTemplateColumns: '48px 1fr 48px',
        alignItems: 'center',
        justifyItems: 'center',
        minHeight: 60,
        pt: 'env(safe-area-inset-top)',
        borderBottom: 1,
        borderColor: 'divider',
      }}
    >
      <Box component="img" src="/images/kelo_text_icon.svg" alt="Kelo" width={84} height={25} sx={{ gridColumn: 2 }} />
      {isOffline && (
        <Tooltip title="Офлайн. События будут синхронизированы позже">
          <CloudOffIcon data-testid="shell-offline" sx={{ color: 'text.secondary' }} />
        </Tooltip>
      )}
    </Box>
  );
}

function TabPanel({ label, isShown, children }: { label: string; isShown: boolean; children: ReactNode }) {
  return (
    <Box
      role="tabpanel"
      aria-label={label}
      sx={{ flex: 1, minHeight: 0, overflow: 'hidden', display: isShown ? 'block' : 'none' }}
    >
      {children}
    </Box>
  );
}

function AccountTab({ session, workspace, fleet, operations, onLogout, logoutInProgress }: RangeAppShellProps) {
  const { user, isBusy } = useNotifier(session);
  if (!user) return null;
  return (
    <RangeAccountScreen
      user={user}
      operations={operations}
      workspace={workspace}
      onLogout={onLogout}
      logoutInProgress={logoutInProgress}
      logoutAllowed={!isBusy}
      openDevices={(here) => void openRangeLocationDevices({ operations: here, fleet })}
    />
  );
}

function NothingYet() {
  return (
    <Box sx={{ maxWidth: 480, mx: 'auto', p: 2 }}>
      <EmptyCard icon={<ConstructionIcon />} title="Здесь пока ничего нет" text="Этот раздел ещё не готов." />
    </Box>
  );
}
