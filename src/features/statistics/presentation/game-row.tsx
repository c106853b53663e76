import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import CloudUploadIcon from '@mui/icons-material/CloudUploadOutlined';
import EditIcon from '@mui/icons-material/Edit';
import GpsFixedIcon from '@mui/icons-material/GpsFixed';
import PlaceIcon from '@mui/icons-material/PlaceOutlined';
import RouteIcon from '@mui/icons-material/Route';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import SyncProblemIcon from '@mui/icons-material/SyncProblem';
import TimerIcon from '@mui/icons-material/TimerOutlined';
import TrackChangesIcon from '@mui/icons-material/TrackChanges';
import ButtonBase from '@mui/material/ButtonBase';
import { styled } from '@mui/material/styles';
import { memo, type RefObject, useCallback, useEffect, useRef, useSyncExternalStore } from 'react';
import { unawaited } from '@/core/log';
import { shooting, shortDayText, timeText } from '@/core/text';
import { colours, fonts, surfaces, twoLines } from '@/core/theme/app-theme';
import type { GameShots } from '../application/game-shots';
import { gameTime, isAdjusted, type RangeStatisticsCalendarInterval, type RangeStatisticsGame } from '../domain';
import { Chip, IconTile } from './pieces';
import { addedLimitsLabel, spokenGame, statusMarks } from './texts';

interface GameRowProps {
  readonly gameShots: GameShots;
  readonly row: RangeStatisticsGame;
  /** Of the games on screen: its time zone tells when the game was. */
  readonly interval: RangeStatisticsCalendarInterval;
  readonly showsLocation: boolean;
  readonly open: (row: RangeStatisticsGame) => void;
}

export const GameRow = memo(({ gameShots, row, interval, showsLocation, open }: GameRowProps) => {
  const frame = useRef<HTMLButtonElement>(null);
  const duration = useShootingTime(gameShots, row, frame);
  const { game } = row;
  const { word, colour } = statusMarks[game.status];
  const at = gameTime(game);
  const isModified = isAdjusted(game);
  return (
    <RowFrame
      ref={frame}
      data-testid={`statistics-game-row-${game.id}`}
      aria-label={spokenGame(row, typeof duration === 'number' ? duration : undefined)}
      data-modified={isModified || undefined}
      onClick={() => open(row)}
    >
      <When>
        <IconTile data-testid={`statistics-game-icon-${game.id}`}>
          <SportsEsportsIcon />
        </IconTile>
        {at !== undefined && (
          <>
            <span data-testid={`statistics-game-date-${game.id}`}>{shortDayText(at, interval.zone)}</span>
            <b data-testid={`statistics-game-time-${game.id}`}>{timeText(at, interval.zone)}</b>
          </>
        )}
      </When>
      <What>
        <Heading>
          <strong>{game.title ?? 'Игра'}</strong>
          <Chip colour={colour}>{word}</Chip>
        </Heading>
        {showsLocation && (
          <Place data-testid={`statistics-game-location-${game.id}`}>
            <PlaceIcon />
            <span>{row.locationName}</span>
          </Place>
        )}
        <SyncBadge row={row} />
        {isModified && (
          <Chip testId={`statistics-game-modified-${game.id}`} colour={colours.accent} icon={<EditIcon />}>
            <span data-testid={`statistics-game-added-shots-${game.id}`}>{addedLimitsLabel(game)}</span>
          </Chip>
        )}
        <Facts>
          <span>
            <RouteIcon />
            {`${game.laneCount ?? 0} рубеж.`}
          </span>
          <span>
            <TrackChangesIcon />
            {`${game.shotsCount} выстр.`}
          </span>
          <span>
            <GpsFixedIcon />
            {`${game.hitsCount} попад.`}
          </span>
          <span data-testid={`statistics-game-duration-${game.id}`}>
            <TimerIcon />
            {typeof duration === 'number' ? shooting(duration) : duration}
          </span>
        </Facts>
      </What>
      <ChevronRightIcon sx={{ color: 'text.secondary' }} />
    </RowFrame>
  );
});

/** Rows that only pass by ask the server for nothing. */
const settledAfterMs = 250;

/** In milliseconds, or what stands in its place. It is looked for once the row is in sight. */
function useShootingTime(
  gameShots: GameShots,
  row: RangeStatisticsGame,
  frame: RefObject<Element | null>,
): number | '…' | '—' {
  useEffect(() => {
    if (!frame.current || gameShots.isGameShotDurationResolved(row)) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const find = () => unawaited(gameShots.loadGameShotDuration(row), 'find out how long a game was shot');
    const observer = new IntersectionObserver(([entry]) => {
      clearTimeout(timer);
      if (entry?.isIntersecting) timer = setTimeout(find, settledAfterMs);
    });
    observer.observe(frame.current);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [gameShots, row, frame]);
  const subscribe = useCallback((listener: () => void) => gameShots.listen(listener), [gameShots]);
  return useSyncExternalStore(
    subscribe,
    () => gameShots.gameShotDuration(row) ?? (gameShots.isGameShotDurationResolved(row) ? '—' : '…'),
  );
}

function SyncBadge({ row: { game, needsAttention, pendingUpload } }: { readonly row: RangeStatisticsGame }) {
  if (needsAttention) {
    return (
      <Chip
        hasBorder
        testId={`statistics-game-sync-attention-${game.id}`}
        colour={colours.red}
        icon={<SyncProblemIcon />}
      >
        Нужна проверка
      </Chip>
    );
  }
  if (!pendingUpload) return null;
  return (
    <Chip
      hasBorder
      testId={`statistics-game-sync-pending-${game.id}`}
      colour={colours.amber}
      icon={<CloudUploadIcon />}
    >
      Ожидает отправки
    </Chip>
  );
}

const RowFrame = styled(ButtonBase)({
  width: '100%',
  padding: 12,
  gap: 12,
  justifyContent: 'flex-start',
  textAlign: 'left',
  fontFamily: fonts.text,
  borderRadius: 16,
  border: `1px solid ${colours.line}`,
  background: colours.card,
  '&:active': { filter: 'brightness(1.3)' },
  '&[data-modified]': { border: `1.25px solid ${colours.accent}`, background: surfaces.chosen },
});

const When = styled('span')({
  flex: 'none',
  display: 'grid',
  justifyItems: 'center',
  fontSize: 12,
  color: colours.muted,
  '& b': { fontSize: 14, color: '#FFFFFF' },
  '& > :first-of-type': { marginBottom: 4 },
});

const What = styled('span')({
  flex: 1,
  minWidth: 0,
  display: 'flex',
  flexDirection: 'column',
  alignItems: 'flex-start',
  gap: 6,
});

const Heading = styled('span')({
  width: '100%',
  display: 'flex',
  alignItems: 'flex-start',
  gap: 8,
  '& strong': { ...twoLines, flex: 1, minWidth: 0, fontSize: 15 },
});

const Place = styled('span')({
  maxWidth: '100%',
  display: 'flex',
  alignItems: 'center',
  gap: 4,
  fontSize: 13,
  color: colours.accent,
  '& svg': { fontSize: 16 },
  '& span': { overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' },
});

const Facts = styled('span')({
  display: 'flex',
  flexWrap: 'wrap',
  gap: '4px 12px',
  fontSize: 13,
  color: 'rgba(255, 255, 255, 0.8)',
  '& span': { display: 'inline-flex', alignItems: 'center', gap: 4, whiteSpace: 'nowrap' },
  '& svg': { fontSize: 16, color: colours.muted },
});
