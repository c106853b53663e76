/*
 * Lays out the main screen: a bar with the offline sign, the tab panels and the bottom navigation.
 * The selected tab is an index into `destinations`, and that one list feeds both panels and
 * navigation. Panels stay mounted once drawn and are merely hidden, which keeps their state. The
 * last index is remembered per workspace controller outside the component, so it outlives a
 * remount.
 */
import AccountCircleIcon from '@mui/icons-material/AccountCircle';
import AccountCircleOutlinedIcon from '@mui/icons-material/AccountCircleOutlined';
import CloudOffIcon from '@mui/icons-material/CloudOffOutlined';
import PrecisionManufacturingIcon from '@mui/icons-material/PrecisionManufacturing';
import PrecisionManufacturingOutlinedIcon from '@mui/icons-material/PrecisionManufacturingOutlined';
import QueryStatsIcon from '@mui/icons-material/QueryStats';
import QueryStatsOutlinedIcon from '@mui/icons-material/QueryStatsOutlined';
import SettingsIcon from '@mui/icons-material/Settings';
import SettingsOutlinedIcon from '@mui/icons-material/SettingsOutlined';
import Box from '@mui/material/Box';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, useEffect, useState } from 'react';
import { useNotifier } from '@/core/state';
import { colours } from '@/core/theme/app-theme';
import { nextFrame, ShownContext, useAlive } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { RangeBottomNavigation, type RangeNavigationDestination } from './bottom-navigation';

/** What each tab shows. */
export interface ShellTabs {
  readonly account: ReactNode;
  readonly equipment: ReactNode;
  readonly statistics: ReactNode;
  readonly settings: ReactNode;
}

interface RangeAppShellProps {
  readonly session: RangeSessionController;
  readonly workspace: RangeWorkspaceController;
  readonly tabs: ShellTabs;
  /** Until somebody chooses another one. */
  readonly firstTab: keyof ShellTabs;
  /** A tab was tapped, also the one that is shown already. */
  readonly onTap: (tab: keyof ShellTabs) => void;
}

/**
 * Order matters beyond looks: the selected index, the remembered index and `drawnFirst` all count
 * positions in this list.
 */
const destinations: readonly (RangeNavigationDestination & { readonly tab: keyof ShellTabs })[] = [
  { tab: 'account', label: 'Аккаунт', icon: AccountCircleOutlinedIcon, selectedIcon: AccountCircleIcon },
  {
    tab: 'equipment',
    label: 'Управление',
    icon: PrecisionManufacturingOutlinedIcon,
    selectedIcon: PrecisionManufacturingIcon,
  },
  { tab: 'statistics', label: 'Статистика', icon: QueryStatsOutlinedIcon, selectedIcon: QueryStatsIcon },
  { tab: 'settings', label: 'Настройки', icon: SettingsOutlinedIcon, selectedIcon: SettingsIcon },
];

/**
 * Covers the indexes 0 and 1, the account and the equipment. Reordering `destinations` changes
 * which tabs are drawn at once.
 */
const drawnFirst = 2;

/** Whoever changes the location goes on in the same tab. */
const lastShown = new WeakMap<RangeWorkspaceController, number>();

/** The main screen of a person at their location: four tabs that keep their place while another one is shown. */
export function RangeAppShell({ session, workspace, tabs, firstTab, onTap }: RangeAppShellProps) {
  // A remembered index wins over `firstTab`. The `??` matters because 0, the account tab, is a
  // valid memory that `||` would throw away. Without a memory, 'equipment' gives 1.
  const [selected, setSelected] = useState(
    () => lastShown.get(workspace) ?? destinations.findIndex(({ tab }) => tab === firstTab),
  );
  const alive = useAlive();
  // False for the first draw only. Starting on the settings, index 3, that draw contains 0, 1 and
  // 3; the statistics follow after the next frame.
  const [isWhole, setWhole] = useState(false);
  // The account and the boards can be used while the others are still being drawn.
  useEffect(() => void nextFrame().then(() => alive() && setWhole(true)), [alive]);
  // Stores the index before calling `onTap`, so a shell that is mounted anew because of the tap
  // already starts on this tab.
  const select = (index: number) => {
    setSelected(index);
    lastShown.set(workspace, index);
    const tab = destinations[index]?.tab;
    if (tab) onTap(tab);
  };
  return (
    <Box sx={{ height: '100dvh', display: 'flex', flexDirection: 'column' }}>
      <ShellBar session={session} workspace={workspace} />
      {destinations.map(({ tab, label }, index) => (
        <TabPanel key={tab} label={label} isShown={index === selected}>
          {(isWhole || index < drawnFirst || index === selected) && tabs[tab]}
        </TabPanel>
      ))}
      <RangeBottomNavigation destinations={destinations} selected={selected} onSelect={select} />
    </Box>
  );
}

/**
 * Subscribes here and not in the shell, so a change in the session or workspace redraws the bar
 * without going through all the panels. The return values are not needed; the state is read from
 * the controllers below.
 */
function ShellBar({ session, workspace }: Pick<RangeAppShellProps, 'session' | 'workspace'>) {
  useNotifier(session);
  useNotifier(workspace);
  // Either one suffices: a session signed in offline, or a workspace that is offline under an
  // online session.
  const isOffline = session.state === 'signedInOffline' || workspace.state === 'offline';
  // The outer columns have equal widths, so the logo stays centred whether or not the offline sign
  // fills the third one.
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
          <CloudOffIcon data-testid="shell-offline" sx={{ color: colours.amber }} />
        </Tooltip>
      )}
    </Box>
  );
}

/**
 * Hides with `display: none` instead of unmounting, so inputs and loaded data survive a change of
 * tab. As hidden children keep running, `ShownContext` tells them whether they are on screen. The
 * zero `minHeight` lets the panel shrink below its content, so the navigation is not pushed out.
 */
function TabPanel({ label, isShown, children }: { label: string; isShown: boolean; children: ReactNode }) {
  return (
    <Box
      role="tabpanel"
      aria-label={label}
      sx={{ flex: 1, minHeight: 0, overflow: 'hidden', display: isShown ? 'block' : 'none' }}
    >
      <ShownContext value={isShown}>{children}</ShownContext>
    </Box>
  );
}
