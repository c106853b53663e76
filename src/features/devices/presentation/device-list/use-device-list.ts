/*
 * Joins the inputs with a state of its own into one list object and draws the calling component
 * again when something in it changes. Changes of the state arrive directly, those of the fleet,
 * the lane games and the operations through a pace that limits the redraws. The list keeps its
 * identity while the inputs keep their values, and the actions and effects rely on that.
 */
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { unawaited } from '@/core/log';
import { type ChangeNotifier, Pace, useNotifier } from '@/core/state';
import { usePlatform, useShown } from '@/core/ui';
import { isAlike } from '../card/same-card';
import { ListActions } from './board-actions';
import type { DeviceList, DeviceListInputs } from './device-list';
import { DeviceListState } from './device-list-state';
import { tellRefusedEdits, tellRefusedEnd } from './messages';

/** The list with its own state. It follows everything that it shows. */
export function useDeviceList(inputs: DeviceListInputs): { readonly list: DeviceList; readonly actions: ListActions } {
  const [state] = useState(() => new DeviceListState());
  // React calls show without its object, so it must not depend on `this`. If it returns a
  // function, that runs on unmount.
  useEffect(state.show, []);
  useNotifier(state);
  // Callers may pass a fresh object on each render. Without this step each one would bring a new
  // list and new actions.
  const sameInputs = useSame(inputs);
  const list = useMemo<DeviceList>(() => ({ ...sameInputs, state }), [sameInputs, state]);
  const { fleet, gameProfiles, laneGames, operations } = list;
  // The array is a dependency of the subscription below: a new one on each render would mean
  // leaving and listening again each time.
  const sources = useMemo(() => [fleet, laneGames, operations], [fleet, laneGames, operations]);
  usePacedChanges(sources, useShown());
  useEffect(() => unawaited(laneGames.initialize(), 'take back the games of the lanes'), [laneGames]);
  useEffect(() => gameProfiles.refusedEdits.listen(tellRefusedEdits), [gameProfiles]);
  useEffect(() => laneGames.refusedEnds.listen(tellRefusedEnd), [laneGames]);
  useReturnToForeground(() => unawaited(fleet.resume(), 'resume the boards'));
  return { list, actions: useMemo(() => new ListActions(list), [list]) };
}

/** The first of several objects with the same values. */
function useSame<T extends object>(value: T): T {
  // Setting state while rendering makes React run the component again at once. The values are
  // alike by then, which ends the loop.
  const [first, setFirst] = useState(value);
  if (isAlike(first, value)) return first;
  setFirst(value);
  return value;
}

/** Eight boards and their games tell of changes some hundred times a second. People read ten of them. */
function usePacedChanges(sources: readonly ChangeNotifier[], isShown: boolean): void {
  const subscribe = useCallback(
    (draw: () => void) => {
      // Under another tab there is nobody to read them.
      if (!isShown) return () => undefined;
      const pace = new Pace(draw);
      const leave = sources.map((source) => source.listen(pace.tell));
      return () => {
        pace.end();
        for (const end of leave) end();
      };
    },
    [sources, isShown],
  );
  // The snapshot is a number, so React compares it by value: versions 4, 7 and 2 give 13, and one
  // more change gives 14. It is read on each render and again after subscribing, so changes missed
  // while hidden still show.
  useSyncExternalStore(subscribe, () => sources.reduce((sum, { version }) => sum + version, 0));
}

function useReturnToForeground(onReturn: () => void): void {
  const { lifecycle } = usePlatform();
  // Without a dependency list the effect listens anew after each render, so the handler never
  // holds an old fleet. What onResumed returns serves as the cleanup.
  useEffect(() => lifecycle.onResumed((resumed) => resumed && onReturn()));
}
