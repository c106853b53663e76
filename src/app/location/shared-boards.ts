import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { serialKey } from '@/features/devices/domain';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';

interface Location {
  readonly fleet: MultiKeloFleetController;
  readonly operations: RangeOperationsController;
  readonly laneGames: RangeLaneGamesController;
}

/** Tells the fleet which boards this console has to keep, and which belong to others. */
export function shareBoards({ fleet, operations, laneGames }: Location): void {
  const follow = () => {
    if (operations.state === 'ready') fleet.welcomeOnly(welcomeBoards(operations));
  };
  follow();
  operations.listen(follow);
  laneGames.listen(() => {
    if (!laneGames.areGamesLookedFor) fleet.keepForGames(laneGames.boardsInPlay);
  });
}

/** Whoever may not add a new board would only keep it from those who may. */
function welcomeBoards(operations: RangeOperationsController): ReadonlySet<string | null> | undefined {
  if (operations.canConfigureEquipment || operations.isUsingCachedDevices) return undefined;
  return new Set(operations.devices.map(({ serialNumber }) => serialKey(serialNumber)));
}
