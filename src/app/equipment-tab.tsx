/*
 * Shows the boards of one location in the device list, together with its game controllers and what
 * the signed-in person may do there. A request for a duel ends in a notice that tells why none
 * opens.
 */
import { useCallback } from 'react';
import { useNotifier } from '@/core/state';
import { showSnack } from '@/core/ui';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { DeviceListScreen } from '@/features/devices/presentation/device-list-screen';
import type { LocationRuntime } from './location-runtime';

interface EquipmentTabProps {
  readonly fleet: MultiKeloFleetController;
  readonly location: LocationRuntime;
}

/** The tab "Управление": the location's boards with their games. */
export function EquipmentTab({ fleet, location }: EquipmentTabProps) {
  const { gameProfiles, laneGames, orchestrator } = location;
  // Subscribes to the operations, so a change of rights draws the list again with new flags.
  const operations = useNotifier(location.operations);
  // Stays the same function until the location changes; async because the refusal itself returns
  // no promise.
  const openDuelSetup = useCallback(async (board: KeloDeviceSnapshot) => showRefusal(location, board), [location]);
  return (
    <DeviceListScreen
      fleet={fleet}
      gameProfiles={gameProfiles}
      laneGames={laneGames}
      groupOrchestrator={orchestrator}
      operations={operations}
      canOperateGames={operations.canOperateGames}
      canConfigureEquipment={operations.canConfigureEquipment}
      operateGamesDeniedReason="Недостаточно прав для запуска игр на этом рубеже."
      onOpenDuelSetup={openDuelSetup}
    />
  );
}

/** Duels have no screen on this console yet. */
function showRefusal({ laneGames }: LocationRuntime, board: KeloDeviceSnapshot): void {
  // A board without a server record here gets the notice about binding first, since that applies
  // before the question of duels.
  const isBoundHere = laneGames.serverDeviceFor(board) !== undefined;
  const reason = isBoundHere ? 'Дуэли пока недоступны.' : 'Привод ещё не закреплён за текущей точкой.';
  showSnack(reason, { tone: 'error' });
}
