import Box from '@mui/material/Box';
import { type ReactNode, useCallback, useRef } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { colours } from '@/core/theme/app-theme';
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
import { chooseBoard } from './lane-actions/choose-board';
import { stopAllGames } from './stop-all/stop-all-games';
import { StopAllGamesPanel } from './stop-all/stop-all-panel';
import { stopAllState } from './stop-all/stop-all-state';

interface DeviceListScreenProps extends DeviceListInputs {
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
    <Box
      ref={boardList}
      data-testid="device-list"
      role="region"
      aria-label="Привода"
      tabIndex={-1}
      sx={{
        height: '100%',
        overflowY: 'auto',
        overscrollBehaviorY: 'contain',
        outline: 'none',
        // What the keyboard comes to is not left under the panels.
        scrollPaddingBottom: 130,
      }}
    >
      <Box sx={{ ...width, pt: 1, minHeight: '100%', display: 'flex', flexDirection: 'column', gap: 0.75 }}>
        <Notices list={list} />
        {boards.length > 0 && <BoardCards list={list} actions={actions} boards={boards} />}
        {boards.length === 0 && <EmptyDeviceList />}
        {list.fleet.needsChoice && (
          <ChooseBoardButton onChoose={() => unawaited(chooseBoard(list), 'choose a board')} />
        )}
        <Box sx={alwaysInReach}>
          {duelLaunchPanel}
          <StopAllGamesPanel state={stopAllState(list, boards)} onPress={stopAll} focusAfter={boardList} />
        </Box>
      </Box>
    </Box>
  );
}

const width = { width: '100%', maxWidth: 1400, mx: 'auto', px: 1 } as const;

/**
 * Over the end of the list, which fades away below: what goes on there is seen, and no finger reaches it, also while
 * nothing is played. The two panels stand side by side where there is room.
 */
const alwaysInReach = {
  position: 'sticky',
  bottom: 0,
  zIndex: 1,
  mt: 'auto',
  pb: '1px',
  display: 'grid',
  gap: 0.5,
  gridTemplateColumns: 'repeat(auto-fit, minmax(min(100%, 380px), 1fr))',
  background: `linear-gradient(transparent, ${colours.page} 55%)`,
} as const;

/** A large tablet stands on the counter and is read from some metres: eight boards fill what the panels leave. */
const boardColumns = {
  ...columns,
  ...Object.fromEntries([1.06, 1.12, 1.18, 1.3, 1.4, 1.5, 1.6, 1.7, 1.8, 1.9].map(enlarged)),
};

/** Where there is room for it, in width and in height. */
function enlarged(zoom: number) {
  const look = {
    gridTemplateColumns: 'repeat(2, minmax(0, 1fr))',
    zoom,
    '--stands-away': '0px',
    // Also below a notice.
    '&:not(:first-of-type)': { zoom: Math.max(1, zoom - 0.12) },
  };
  const [width, height] = [424 + 650 * zoom, 205 + 501 * zoom].map(Math.ceil);
  return [`@media (min-width: ${width}px) and (min-height: ${height}px)`, look];
}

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
