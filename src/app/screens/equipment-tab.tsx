/*
 * Joins the parts of one location into the equipment tab: it passes them to the board list and the
 * target screen and hands both to `EquipmentSections`. It draws again when the operations change,
 * which renews the permissions given to the list. It also reports to `equipmentUse` whether
 * somebody is looking at the tab.
 */
import { useCallback, useEffect, useMemo } from 'react';
import { useNotifier } from '@/core/state';
import { useShown } from '@/core/ui';
import type { EquipmentUse } from '@/features/devices/application/equipment-use';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { DeviceListScreen } from '@/features/devices/presentation/device-list-screen';
import type { GameProfile } from '@/features/games/domain';
import { hasGames } from '@/features/range/application/safe-stop';
import { DuelLaunchPanel } from '@/features/range/presentation/duel-entry/duel-launch-panel';
import { openDuelSetup } from '@/features/range/presentation/duel-entry/open-duel';
import { TargetEquipmentScreen } from '@/features/targets/presentation/equipment/target-equipment-screen';
import type { LocationRuntime } from '../location/location-runtime';
import { EquipmentSections } from './equipment-sections';

interface EquipmentTabProps {
  readonly fleet: MultiKeloFleetController;
  readonly equipmentUse: EquipmentUse;
  readonly location: LocationRuntime;
}

/** The tab "Управление": the location's boards with their games, the way into duels, and its targets. */
export function EquipmentTab({ fleet, equipmentUse, location }: EquipmentTabProps) {
  const isShown = useShown();
  useEffect(() => {
    // Follows the tab as a whole, so it stays true while the targets are chosen on a small tablet.
    // The cleanup takes the mark back when the tab is removed, which would otherwise leave the
    // equipment looked at.
    equipmentUse.set('look', isShown);
    return () => equipmentUse.set('look', false);
  }, [equipmentUse, isShown]);
  const { gameProfiles, laneGames, orchestrator, hits } = location;
  // Subscribes to the operations, so `canOperateGames` and `canConfigureEquipment` below are read
  // afresh after a change.
  const operations = useNotifier(location.operations);
  // Bundled once, so that the callback below and the launch panel keep getting the same object
  // until a part is replaced. `location` is among the dependencies because `targets.toHit` is read
  // from it.
  const duels = useMemo(
    () => ({ operations, orchestrator, gameProfiles, fleet, laneGames, hits, targets: location.targets.toHit }),
    [operations, orchestrator, gameProfiles, fleet, laneGames, hits, location],
  );
  // Changes with the bundle, so a duel is not set up with the parts of a location that has been
  // left.
  const setUpDuel = useCallback(
    (board: KeloDeviceSnapshot, profile: GameProfile) => openDuelSetup(duels, board, profile),
    [duels],
  );
  const boards = (
    <DeviceListScreen
      fleet={fleet}
      gameProfiles={gameProfiles}
      laneGames={laneGames}
      operations={operations}
      canOperateGames={operations.canOperateGames}
      canConfigureEquipment={operations.canConfigureEquipment}
      operateGamesDeniedReason="Недостаточно прав для запуска игр на этом рубеже."
      onOpenDuelSetup={setUpDuel}
      duelLaunchPanel={<DuelLaunchPanel duels={duels} />}
    />
  );
  // `hasGamesNow` is a function, so the answer is worked out when it is asked for; a value taken
  // here could be out of date, as a game may begin without this tab being drawn again.
  const targets = (
    <TargetEquipmentScreen
      fleet={fleet}
      targetManagement={location.targets.management}
      targetHub={location.targets.hub}
      targetPlaces={location.targets.places}
      demoSettingsStore={location.targets.demoSettings}
      files={location.targets.files}
      hasGamesNow={() => hasGames(location)}
    />
  );
  return <EquipmentSections drives={boards} targets={targets} />;
}
