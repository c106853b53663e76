/*
 * Shows the boards registered for a location together with those in reach that can be added to it.
 * The records come from operations and the reach from fleet, and the screen follows both. Opening
 * a menu and adding a board go through useRegistryActions, which remembers the serial number being
 * worked on, so that the matching card shows as busy.
 */
import LinkOffIcon from '@mui/icons-material/LinkOff';
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import { useEffect, useMemo, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { EmptyCard, ErrorCard, PullToRefresh, useAlive } from '@/core/ui';
import type { RangeDeviceRecord, RangeDeviceResolution } from '@/features/range/domain';
import { modelLabel } from '../firmware/board-labels';
import { BoardToAddCard } from './board-to-add-card';
import { chooseDeviceAction } from './device-menu';
import { boardInReach, boardsToAdd, type Registry } from './registry';
import { addToLocation, detachDevice, type ShownRegistry, showOwnershipHistory } from './registry-actions';
import { ServerDeviceCard } from './server-device-card';

/** The boards that the server keeps for the location: who may play, who had them, and which ones leave or come back. */
export function RangeServerDevicesScreen(registry: Registry) {
  const { operations, fleet } = registry;
  useNotifier(operations);
  useNotifier(fleet);
  // Asks the server when the screen opens, and again if it is given another operations object.
  useEffect(() => unawaited(operations.refresh(), 'refresh the boards of the location'), [operations]);
  const { busySerial, openMenu, add } = useRegistryActions(registry);
  const { devices, state, errorMessage, canConfigureEquipment } = operations;
  // The spinner is only for a load with nothing to show yet; a refresh keeps the present boards on
  // screen. 'idle' counts as loading because the effect that asks the server runs after the first
  // draw.
  if (devices.length === 0 && (state === 'idle' || state === 'loading')) return <Loading />;
  return (
    <PullToRefresh testId="range-server-devices" onRefresh={() => operations.refresh()}>
      <Box sx={{ maxWidth: 1080, mx: 'auto', p: 1.5, display: 'flex', flexDirection: 'column', gap: 1 }}>
        {errorMessage && <ErrorCard text={errorMessage} />}
        {devices.length === 0 && (
          <EmptyCard icon={<LinkOffIcon />} title="К этой точке ещё не привязан ни один привод." />
        )}
        <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 400px), 1fr))' }}>
          {devices.map((device) => (
            <ServerDeviceCard
              key={device.id}
              device={device}
              isConnected={boardInReach(fleet, device.serialNumber) !== undefined}
              isBusy={device.serialNumber === busySerial}
              onOpenMenu={canConfigureEquipment ? openMenu : undefined}
            />
          ))}
          {boardsToAdd(registry).map(({ board, resolution }) => (
            <BoardToAddCard
              key={resolution.serialNumber}
              model={modelLabel(board)}
              resolution={resolution}
              isBusy={resolution.serialNumber === busySerial}
              onAdd={add}
            />
          ))}
        </Box>
      </Box>
    </PullToRefresh>
  );
}

function Loading() {
  return (
    <Box sx={{ height: '100%', display: 'grid', placeContent: 'center' }}>
      <CircularProgress aria-label="Загрузка" />
    </Box>
  );
}

/**
 * Keyed by the values that chooseDeviceAction can resolve to, so a choice leads straight to its
 * function.
 */
const menuActions = { history: showOwnershipHistory, detach: detachDevice } as const;

/** The functions stay the same, so that a card is drawn again only when its own data changed. */
function useRegistryActions({ operations, fleet }: Registry) {
  const isShown = useAlive();
  const [busySerial, setBusySerial] = useState<string>();
  // A change of busySerial leaves these functions alone; setBusySerial is not among the
  // dependencies because React keeps a state setter the same.
  const actions = useMemo(() => {
    // The work arrives already under way, so this marks the board only for the time of the wait.
    // Its result or its error passes through to the caller.
    const during: ShownRegistry['during'] = async (serialNumber, work) => {
      setBusySerial(serialNumber);
      try {
        return await work;
      } finally {
        // Cleared after a failure too, or the card would stay busy.
        setBusySerial(undefined);
      }
    };
    const registry = { operations, fleet, isShown, during };
    const openMenu = async (device: RangeDeviceRecord, button: HTMLElement) => {
      const action = await chooseDeviceAction(button, device);
      // A menu closed without a choice gives undefined, and nothing is done.
      if (action) await menuActions[action](registry, device);
    };
    return {
      openMenu: (device: RangeDeviceRecord, button: HTMLElement) =>
        unawaited(openMenu(device, button), `act on ${device.id}`),
      add: (resolution: RangeDeviceResolution) =>
        unawaited(addToLocation(registry, resolution), 'add a board to the location'),
    };
  }, [operations, fleet, isShown]);
  return { busySerial, ...actions };
}
