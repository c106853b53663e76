import Box from '@mui/material/Box';
import { type ReactNode, useCallback, useRef } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { useShown, useTick } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { CompactDeviceCard } from './card/compact-device-card';
import { ChooseBoardButton, EmptyDeviceList } from './device-list/banners';
import { resolutionsBySerial } from './device-list/bindings';
import type { ListActions } from './device-list/board-actions';
import { cardState } from './device-list/card-state';
import type { DeviceList, DeviceListInputs } from './device-list/device-list';
import { hiddenNotices } from './device-list/hidden-notices';
import { listedDevices } from './device-list/merge-devices';
import { columns, Notices } from './device-list/notices';
import { useDeviceList } from './device-list/use-device-list';
import { useStillCards } from './device-list/use-still-cards';
import { stopAllGames } from './stop-all/stop-all-games';
import { StopAllGamesPanel } from './stop-all/stop-all-panel';
import { stopAllState } from './stop-all/stop-all-state';

export interface DeviceListScreenProps extends DeviceListInputs {
  /** Leads back to a running duel. */
  readonly duelLaunchPanel?: ReactNode;
}

/** Every shot-counting board of the location, with the games on them. */
export function DeviceListScreen({ duelLaunchPanel, ...inputs }: DeviceListScreenProps) {
  const { list, actions } = useDeviceList(inputs);
  const boards = listedDevices(list);
  const boardList = useRef<HTMLDivElement>(null);
  const stopAll = useCallback(() => {
    const state = stopAllState(list, listedDevices(list));
    if (state) unawaited(stopAllGames(list, state), 'stop all games');
  }, [list]);
  return (
    <Box sx={{ height: '100%', display: 'flex', flexDirection: 'column' }}>
      <Box
        ref={boardList}
        data-testid="device-list"
        role="region"
        aria-label="Привода"
        tabIndex={-1}
        sx={{ flex: 1, minHeight: 0, overflowY: 'auto', overscrollBehaviorY: 'contain', outline: 'none' }}
      >
        <Box sx={{ ...width, pt: 1, minHeight: '100%', display: 'flex', flexDirection: 'column', gap: 0.75 }}>
          <Notices list={list} />
          {boards.length > 0 && <BoardCards list={list} actions={actions} boards={boards} />}
          {duelLaunchPanel}
          {boards.length === 0 && <EmptyDeviceList />}
          {list.fleet.needsChoice && (
            <ChooseBoardButton onChoose={() => unawaited(list.fleet.chooseBoard(), 'choose a board')} />
          )}
        </Box>
      </Box>
      <Box sx={{ ...width, flex: 'none', pb: '1px' }}>
        <StopAllGamesPanel state={stopAllState(list, boards)} onPress={stopAll} focusAfter={boardList} />
      </Box>
    </Box>
  );
}

const width = { width: '100%', maxWidth: 1400, mx: 'auto', px: 1 } as const;

/** A large tablet stands on the counter and is read from an arm's length: eight boards fill it. */
const boardColumns = {
  ...columns,
  '@media (min-width: 1200px) and (min-height: 740px)': {
    gridTemplateColumns: 'repeat(2, minmax(0, 1fr))',
    zoom: 1.2,
    // Also below a notice.
    '&:not(:first-of-type)': { zoom: 1.06 },
  },
} as const;

/** No second is missed or shown for two. */
const countdownMs = 250;

interface BoardCardsProps {
  readonly list: DeviceList;
  readonly actions: ListActions;
  readonly boards: readonly KeloDeviceSnapshot[];
}

function BoardCards({ list, actions, boards }: BoardCardsProps) {
  // One that goes moves the cards, which has to be noticed before the next finger comes.
  useNotifier(hiddenNotices);
  const resolutions = resolutionsBySerial(list.operations.pendingDeviceResolutions);
  const cards = boards.map((board) => cardState(list, board, resolutions));
  // In a quiet hall nothing else tells that the time of a duel, or that to change a game, runs out.
  const isCountingDown = cards.some(
    ({ shown }) => shown.correctionSecondsLeft !== undefined || (shown.inDuel && shown.gameRunning),
  );
  useTick(countdownMs, useShown() && isCountingDown);
  return (
    <Box {...useStillCards()} sx={boardColumns}>
      {cards.map(({ shown, may }) => (
        <CompactDeviceCard key={shown.device.id} {...shown} {...actions.allowed(shown.device.id, may)} />
      ))}
    </Box>
  );
}
