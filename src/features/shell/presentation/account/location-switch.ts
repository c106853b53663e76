import { useEffect, useRef, useState } from 'react';
import { nextFrame, operatorText, showSnack, useAlive } from '@/core/ui';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';

/** True: the location is the current one now. */
type ChangeLocation = (location: RangeLocation) => Promise<boolean>;

/** One change at a time. `pendingId` is the location that the console is on its way to. */
export function useLocationSwitch(workspace: RangeWorkspaceController) {
  const alive = useAlive();
  const [pendingId, setPendingId] = useState<string>();
  const changeLocation: ChangeLocation = async ({ id }) => {
    if (pendingId !== undefined) return false;
    if (workspace.location?.id === id) return true;
    setPendingId(id);
    try {
      await workspace.selectLocation(id);
      return true;
    } catch (error) {
      const text = operatorText(error, 'Не удалось сменить точку. Попробуйте ещё раз.');
      if (alive()) showSnack(text, { tone: 'error' });
      return false;
    } finally {
      if (alive()) setPendingId(undefined);
    }
  };
  return { pendingId, changeLocation };
}

interface LocationDevices {
  readonly workspace: RangeWorkspaceController;
  readonly operations: RangeOperationsController;
  readonly changeLocation: ChangeLocation;
  readonly openDevices?: (operations: RangeOperationsController) => void;
}

/** The location whose boards somebody wants to see. The way there may replace the screen that was asked. */
const wanted = new WeakMap<RangeWorkspaceController, string>();

/** Shows the boards of any location, which becomes the current one first. */
export function useLocationDevices({ workspace, operations, changeLocation, openDevices }: LocationDevices) {
  const alive = useAlive();
  const latest = useRef(operations);
  useEffect(() => {
    latest.current = operations;
  }, [operations]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a screen that took the place of another one goes on
  useEffect(() => {
    const isWanted = wanted.get(workspace) === operations.scope.locationId;
    wanted.delete(workspace);
    if (isWanted) openDevices?.(operations);
  }, []);
  return async (location: RangeLocation): Promise<void> => {
    const isServed = () => latest.current.scope.locationId === location.id;
    wanted.set(workspace, location.id);
    if (!(await changeLocation(location))) return void wanted.delete(workspace);
    // The new location's controller reaches this screen when it is drawn again.
    for (let frame = 0; frame < 2 && alive() && !isServed(); frame += 1) await nextFrame();
    if (!alive()) return;
    wanted.delete(workspace);
    if (isServed()) openDevices?.(latest.current);
    else showSnack('Точка выбрана. Откройте привода ещё раз.');
  };
}
