/*
 * Shows the equipment of a location in two tabs, the hub's own view and the server's structure,
 * under a shared notice of places not yet told to the server. It keeps no more than the chosen tab
 * itself; everything else comes from the controllers in the props, whose changes redraw it. Rights
 * are handed down as functions, so that the screens and sheets below ask for them at the moment of
 * acting. From the structure tab it also starts demonstrations, refreshes the hardware and opens
 * the sheet of a single target.
 */
import Box from '@mui/material/Box';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import { useCallback, useState, useSyncExternalStore } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier, usePacedNotifier } from '@/core/state';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { hubCapabilities } from '@/platform/hub-wire';
import type { FilePicker } from '@/platform/ports';
import type { TargetManagementController } from '../../application/target-management-controller';
import type { UntoldPlaces } from '../../application/untold-places';
import { freePlace } from '../../domain/structure-binding';
import type { TargetHub } from '../../hardware/application/target-hub';
import { hubSerial, type TargetNode } from '../../hardware/domain';
import type { TargetAccess } from '../details/opened-target';
import { showTargetDetailsSheet } from '../details/target-details-sheet';
import { showTargetFirmwareSheet } from '../firmware/install-firmware';
import { TargetHubHardwareScreen } from '../hub/hub-screen';
import { isHubIdle } from '../hub/hub-state';
import { type DemoSettingsStore, type HubDemo, TargetManagementScreen } from '../structure/structure-screen';
import { targetDemoAddressesForStructure } from './target-demo';
import { canConfigureHardwareTarget, canControlBoundTarget } from './target-rights';
import { UntoldPlacesNotice } from './untold-notice';

interface TargetEquipmentScreenProps {
  readonly fleet: MultiKeloFleetController;
  readonly targetManagement: TargetManagementController;
  readonly targetHub: TargetHub;
  readonly targetPlaces: UntoldPlaces;
  readonly demoSettingsStore: DemoSettingsStore;
  readonly files: FilePicker;
  readonly hasGamesNow: () => boolean;
}

const views = [
  ['hub', 'TARGET HUB'],
  ['structure', 'СТРУКТУРА'],
] as const;

/** The location's targets: as the hub reaches them, and as the server keeps them. */
export function TargetEquipmentScreen(props: TargetEquipmentScreenProps) {
  const { targetHub, targetManagement, targetPlaces, fleet } = props;
  const [view, setView] = useState<(typeof views)[number][0]>('hub');
  // The paced hook is for the hub, whose notifications may come in quick succession; the
  // management controller below is followed directly.
  const hub = usePacedNotifier(targetHub);
  useNotifier(targetManagement);
  // Boards tell of every shot; here only their updates count.
  const followBoards = useCallback((listener: () => void) => fleet.listen(listener), [fleet]);
  // The snapshot is a boolean, so a notification of the fleet redraws the screen just when an
  // update begins or ends. The listener above is memoised because a new function at each render
  // would make React subscribe anew each time.
  useSyncExternalStore(followBoards, () => fleet.firmwareUpdateInProgress);
  return (
    <Box sx={{ height: '100%', display: 'flex', flexDirection: 'column' }}>
      <Tabs
        variant="fullWidth"
        value={view}
        onChange={(_, next) => setView(next)}
        sx={{ flex: 'none', borderBottom: 1, borderColor: 'divider' }}
      >
        {views.map(([value, label]) => (
          <Tab key={value} data-testid={`targets-${value}`} value={value} label={label} />
        ))}
      </Tabs>
      <UntoldPlacesNotice places={targetPlaces} canConfigure={targetManagement.canConfigure} />
      <Box sx={{ flex: 1, minHeight: 0 }}>
        {view === 'hub' ? (
          <TargetHubHardwareScreen
            controller={targetHub}
            access={{
              // In this tab the general right of the location is enough. A target opened from the
              // structure tab is held to stricter checks, in `openTarget`.
              canControlNow: () => targetManagement.canSendCommands,
              canConfigureNow: () => targetManagement.canConfigure,
              boardFirmwareBusyNow: () => fleet.firmwareUpdateInProgress,
              rebuildSources: [targetManagement, targetPlaces, fleet],
            }}
            files={props.files}
            hasGamesNow={props.hasGamesNow}
            places={targetPlaces}
            needsStructure={() => targetManagement.layout !== undefined && targetManagement.targetCount === 0}
            onOpenStructure={() => setView('structure')}
            freePlace={() =>
              freePlace(targetManagement.layout, hub.link.fleetInfo?.serialNumber, targetHub.targets.ordered)
            }
          />
        ) : (
          <TargetManagementScreen
            controller={targetManagement}
            hubSerial={hub.link.fleetInfo?.serialNumber}
            hardwareTargets={hub.targets.ordered}
            demo={demoOf(props)}
            demoSettingsStore={props.demoSettingsStore}
            onOpenHardwareTarget={(node) => unawaited(openTarget(props, node), 'show a target')}
            onRefreshHardware={() => refreshHardware(props)}
          />
        )}
      </Box>
    </Box>
  );
}

/**
 * The flags are a snapshot taken at each render, while the two callbacks read the hub and the
 * layout when they are called.
 */
function demoOf({ targetHub: hub, targetManagement }: TargetEquipmentScreenProps): HubDemo {
  const { demonstration } = hub;
  return {
    isConnected: hub.link.session !== undefined,
    isReady: hub.link.phase === 'ready',
    sequentialDemoSupported: hub.link.session?.offers(hubCapabilities.sequentialDemo) ?? false,
    timingSupported: hub.link.session?.offers(hubCapabilities.demoTiming) ?? false,
    randomRangeSupported: demonstration.supportsRandomRange,
    exhibitionSupported: demonstration.supportsExhibition,
    demoRunning: demonstration.isRunning,
    demoBusy: demonstration.isBusy,
    demoStopping: demonstration.isStopping,
    demoOutOfSight: demonstration.isOutOfSight,
    demoStatusText: demonstration.statusText,
    demoError: demonstration.error,
    // The addresses are worked out at the press, from the boards and the layout of that moment. As
    // the function is async, an error about a conflict or an empty list reaches the caller as a
    // rejected promise, and the demonstration is not started.
    onStartDemo: async (settings) => {
      const serial = hub.link.fleetInfo?.serialNumber;
      const addresses = targetDemoAddressesForStructure(serial, hub.targets.ordered, targetManagement.layout);
      await demonstration.startSequentialTargetDemo(addresses, settings);
    },
    onStopDemo: () => demonstration.stopSequentialTargetDemo(),
  };
}

/** Looks for the hub, or has it look for its targets, unless something else needs it now. */
async function refreshHardware({ fleet, targetHub: hub }: TargetEquipmentScreenProps): Promise<void> {
  // Both kinds of firmware work are respected: that of the fleet's boards and that of the hub. The
  // request is then dropped, not put off.
  if (fleet.firmwareUpdateInProgress || hub.firmware.isAtWork) return;
  // Without a session there is nobody to ask for an inventory, so the link is tried instead. With
  // a session whose hub is not idle, nothing happens.
  if (!hub.link.session) await hub.link.retryNow();
  else if (isHubIdle(hub)) await hub.targets.refreshInventory();
}

const unplaced = 'Структура на сервере не подтверждает место этой мишени. Управлять ею можно на вкладке «TARGET HUB».';

/**
 * Opens the sheet of one board from the structure tab. The board is identified by its UID and the
 * hub by its serial number, both fixed here, and each later question about rights is answered by
 * comparing them with the present state.
 */
function openTarget(
  { fleet, targetManagement, targetPlaces: places, targetHub: hub, files }: TargetEquipmentScreenProps,
  node: TargetNode,
): Promise<void> {
  const { address, uidHex: uid } = node.identity;
  // The serial number of the moment of opening. Should another hub be connected while the sheet is
  // open, the comparison fails and configuring is refused.
  const opened = { uid, hubSerial: hubSerial(hub.link.fleetInfo?.serialNumber) };
  const canControlNow = () => canControlBoundTarget(targetManagement, hub, uid);
  const access: TargetAccess = {
    canControlNow,
    // The text is given when commands are allowed in general but this board is not confirmed at an
    // active place. If commands are not allowed at all, it stays undefined, because the structure
    // is not the reason then.
    controlRefusal: () => (targetManagement.canSendCommands && !canControlNow() ? unplaced : undefined),
    canConfigureNow: () => canConfigureHardwareTarget(targetManagement, hub, opened),
    boardFirmwareBusyNow: () => fleet.firmwareUpdateInProgress,
    rebuildSources: [targetManagement, places, fleet],
  };
  return showTargetDetailsSheet({
    ...access,
    controller: hub,
    address,
    // Takes the address from the node that the sheet shows at that time, not the one from opening,
    // as it may have been changed in the sheet meanwhile.
    onOpenFirmware: (shown) => showTargetFirmwareSheet({ hub, access, files, address: shown.identity.address }),
    places,
  });
}
