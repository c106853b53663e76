import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { unawaited } from '@/core/log';
import { type ChangeNotifier, useNotifier } from '@/core/state';
import { usePlatform } from '@/core/ui';
import { ListActions } from './board-actions';
import type { DeviceList, DeviceListInputs } from './device-list';
import { DeviceListState } from './device-list-state';

/** The list with its own state. It follows everything that it shows. */
export function useDeviceList(inputs: DeviceListInputs): { readonly list: DeviceList; readonly actions: ListActions } {
  const [state] = useState(() => new DeviceListState());
  useEffect(state.show, []);
  useNotifier(state);
  const { fleet, gameProfiles, laneGames, groupOrchestrator, operations } = inputs;
  const { canOperateGames, canConfigureEquipment, operateGamesDeniedReason, onOpenDuelSetup } = inputs;
  const list = useMemo<DeviceList>(
    () => ({
      state,
      fleet,
      gameProfiles,
      laneGames,
      groupOrchestrator,
      operations,
      canOperateGames,
      canConfigureEquipment,
      operateGamesDeniedReason,
      onOpenDuelSetup,
    }),
    [
      state,
      fleet,
      gameProfiles,
      laneGames,
      groupOrchestrator,
      operations,
      canOperateGames,
      canConfigureEquipment,
      operateGamesDeniedReason,
      onOpenDuelSetup,
    ],
  );
  const sources = useMemo(
    () => [fleet, laneGames, groupOrchestrator, operations],
    [fleet, laneGames, groupOrchestrator, operations],
  );
  useChangesOfFrame(sources);
  useEffect(() => unawaited(laneGames.initialize(), 'take back the games of the lanes'), [laneGames]);
  useReturnToForeground(() => unawaited(fleet.resume(), 'resume the boards'));
  return { list, actions: useMemo(() => new ListActions(list), [list]) };
}

/** Eight boards and their games tell of changes many times a second: one drawing for each frame is enough. */
function useChangesOfFrame(sources: readonly ChangeNotifier[]): void {
  const subscribe = useCallback(
    (draw: () => void) => {
      let frame = 0;
      const drawSoon = () => {
        frame ||= requestAnimationFrame(() => {
          frame = 0;
          draw();
        });
      };
      const leave = sources.map((source) => source.listen(drawSoon));
      return () => {
        cancelAnimationFrame(frame);
        for (const end of leave) end();
      };
    },
    [sources],
  );
  useSyncExternalStore(subscribe, () => sources.reduce((sum, { version }) => sum + version, 0));
}

function useReturnToForeground(onReturn: () => void): void {
  const { lifecycle } = usePlatform();
  useEffect(() => lifecycle.onResumed((resumed) => resumed && onReturn()));
}
