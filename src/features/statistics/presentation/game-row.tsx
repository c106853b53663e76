/*
 * Draws one game in the list as a single button, with live figures that arrive after the row does.
 * Two hooks subscribe to the shared GameShots store: one tells whether hits are still being
 * counted, the other gives the shooting time. The time is requested only after the row has stayed
 * in sight for a moment, and the answer comes back through the store, not through the request.
 * Styling sits in one styled button that reaches its children by class name, which keeps each row
 * cheap to draw.
 */
import CloudUploadIcon from '@mui/icons-material/CloudUploadOutlined';
import EditIcon from '@mui/icons-material/Edit';
import SyncProblemIcon from '@mui/icons-material/SyncProblem';
import { styled } from '@mui/material/styles';
import { memo, type RefObject, useCallback, useEffect, useRef, useSyncExternalStore } from 'react';
import { unawaited } from '@/core/log';
import { shooting, shortDayText, timeText } from '@/core/text';
import { colours, fonts, smallPrint, surfaces, twoLines } from '@/core/theme/app-theme';
import type { GameShots } from '../application/game-shots';
import { gameTime, isAdjusted, type RangeStatisticsCalendarInterval, type RangeStatisticsGame } from '../domain';
import { Chip } from './pieces';
import { rowIcon } from './row-icons';
import { addedLimitsLabel, spokenGame, statusMarks } from './texts';

interface GameRowProps {
  readonly gameShots: GameShots;
  readonly row: RangeStatisticsGame;
  /** Of the games on screen: its time zone tells when the game was. */
  readonly interval: RangeStatisticsCalendarInterval;
  readonly showsLocation: boolean;
  readonly open: (row: RangeStatisticsGame) => void;
}

/**
 * The memo compares props by identity, so open, interval and row should keep theirs between
 * renders of the list, or each row is drawn again. Changes in the store still get through, because
 * the hooks subscribe on their own.
 */
export const GameRow = memo(({ gameShots, row, interval, showsLocation, open }: GameRowProps) => {
  const frame = useRef<HTMLButtonElement>(null);
  const duration = useShootingTime(gameShots, row, frame);
  const isCounting = useIsCounting(gameShots, row);
  const { game } = row;
  const { word, colour } = statusMarks[game.status];
  // May be undefined, in which case the date and time are left out and only the icon remains.
  const at = gameTime(game);
  const isModified = isAdjusted(game);
  // The style matches on the mere presence of data-modified, and React would write false out as
  // "false", which would match too. Hence false becomes undefined, which removes the attribute.
  // The spoken label gets a duration only if it is a number, not a placeholder sign.
  return (
    <RowFrame
      ref={frame}
      type="button"
      data-testid={`statistics-game-row-${game.id}`}
      aria-label={spokenGame(row, typeof duration === 'number' ? duration : undefined, isCounting)}
      data-modified={isModified || undefined}
      onClick={() => open(row)}
    >
      <span className="when">
        <i data-testid={`statistics-game-icon-${game.id}`} />
        {at !== undefined && (
          <>
            <span data-testid={`statistics-game-date-${game.id}`}>{shortDayText(at, interval.zone)}</span>
            <b data-testid={`statistics-game-time-${game.id}`}>{timeText(at, interval.zone)}</b>
          </>
        )}
      </span>
      <span className="what">
        <span className="heading">
          <strong>{game.title ?? 'Игра'}</strong>
          <em style={{ color: colour }}>{word}</em>
        </span>
        {showsLocation && (
          <span className="place" data-testid={`statistics-game-location-${game.id}`}>
            {row.locationName}
          </span>
        )}
        <SyncBadge row={row} />
        {isModified && (
          <Chip testId={`statistics-game-modified-${game.id}`} colour={colours.accent} icon={<EditIcon />}>
            <span data-testid={`statistics-game-added-shots-${game.id}`}>{addedLimitsLabel(game)}</span>
          </Chip>
        )}
        <span className="facts">
          <span className="lanes">{`${game.laneCount ?? 0} рубеж.`}</span>
          <span className="shots">{`${game.shotsCount} выстр.`}</span>
          <span className="hits">{isCounting ? 'попадания считаются' : `${game.hitsCount} попад.`}</span>
          <span className="duration" data-testid={`statistics-game-duration-${game.id}`}>
            {typeof duration === 'number' ? shooting(duration) : duration}
          </span>
        </span>
      </span>
    </RowFrame>
  );
});

export function useIsCounting(gameShots: Pick<GameShots, 'listen' | 'isCounting'>, row: RangeStatisticsGame): boolean {
  // Keeps the same function between renders; with a new one each time React would unsubscribe and
  // subscribe again on every render.
  const subscribe = useCallback((listener: () => void) => gameShots.listen(listener), [gameShots]);
  return useSyncExternalStore(subscribe, () => gameShots.isCounting(row));
}

/** Rows that only pass by ask the server for nothing. */
const settledAfterMs = 250;

/** In milliseconds, or what stands in its place. It is looked for once the row is in sight. */
function useShootingTime(
  gameShots: GameShots,
  row: RangeStatisticsGame,
  frame: RefObject<Element | null>,
): number | '…' | '—' {
  const subscribe = useCallback((listener: () => void) => gameShots.listen(listener), [gameShots]);
  // A duration of 0 is a real answer and passes through ??. Without a duration, a dash means the
  // search is over and found nothing, while an ellipsis means it is still open. Numbers and
  // strings compare by value, so a notice from the store that changes nothing for this row does
  // not draw it again.
  const duration = useSyncExternalStore(
    subscribe,
    () => gameShots.gameShotDuration(row) ?? (gameShots.isGameShotDurationResolved(row) ? '—' : '…'),
  );
  // Once an answer or a dash arrives this turns false, the effect is cleaned up and the row is no
  // longer observed.
  const isWanted = duration === '…';
  useEffect(() => {
    if (!frame.current || !isWanted) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Shared by the observer and the pending request: the request gets a function that reads it,
    // so it learns the present state and not the one at the time it began.
    let isInSight = false;
    const find = () => {
      const finding = gameShots.loadGameShotDuration(row, () => isInSight);
      unawaited(finding, 'find out how long a game was shot');
    };
    // The observer also reports once right after it starts, so a row that is in sight from the
    // beginning needs no scroll. Each report cancels the earlier timer: a row that leaves after
    // 100 ms asks for nothing, and one that comes back waits the full 250 ms again.
    const observer = new IntersectionObserver(([entry]) => {
      clearTimeout(timer);
      isInSight = entry?.isIntersecting === true;
      if (isInSight) timer = setTimeout(find, settledAfterMs);
    });
    observer.observe(frame.current);
    // The flag is lowered first, so that a request still under way sees that this row no longer
    // waits for it.
    return () => {
      isInSight = false;
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [gameShots, row, frame, isWanted]);
  return duration;
}

/**
 * At most one badge is shown: a game that needs attention hides the fact that it is also waiting
 * to be sent.
 */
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

/**
 * Sets the image alone, because the background shorthand would reset the position, size and repeat
 * that the facts share. It has to stand above RowFrame, whose styles call it as soon as the module
 * loads.
 */
const iconOf = (name: Parameters<typeof rowIcon>[0]) => ({ backgroundImage: rowIcon(name, colours.muted) });

/** One style for the whole row: it is made hundreds of times a second when somebody scrolls through a busy month. */
const RowFrame = styled('button')({
  width: '100%',
  padding: '12px 36px 12px 12px',
  display: 'flex',
  alignItems: 'center',
  gap: 12,
  textAlign: 'left',
  fontFamily: fonts.text,
  color: 'inherit',
  cursor: 'pointer',
  borderRadius: 16,
  border: `1px solid ${colours.line}`,
  background: `${rowIcon('open', colours.muted)} right 8px center / 24px no-repeat ${colours.card}`,
  '&:active': { filter: 'brightness(1.3)' },
  '&:focus-visible': { outline: '3px solid #FFFFFF', outlineOffset: -1 },
  '&[data-modified]': { border: `1.25px solid ${colours.accent}`, backgroundColor: surfaces.chosen },
  '& .when': { flex: 'none', display: 'grid', justifyItems: 'center', fontSize: smallPrint(12), color: colours.muted },
  '& .when i': {
    width: 36,
    height: 36,
    marginBottom: 4,
    borderRadius: 10,
    background: `${rowIcon('game', colours.accent)} center / 21px no-repeat ${surfaces.chosen}`,
  },
  '& .when b': { fontSize: smallPrint(14), color: '#FFFFFF' },
  '& .what': { flex: 1, minWidth: 0, display: 'grid', justifyItems: 'start', gap: 6 },
  '& .heading': { width: '100%', display: 'flex', alignItems: 'flex-start', gap: 8 },
  '& .heading strong': { ...twoLines, flex: 1, minWidth: 0, fontSize: 15 },
  '& .heading em': {
    flex: 'none',
    padding: '3px 8px',
    borderRadius: 8,
    fontSize: smallPrint(12),
    fontStyle: 'normal',
    fontWeight: 700,
    background: 'color-mix(in srgb, currentColor 10%, transparent)',
  },
  '& .place': {
    maxWidth: '100%',
    paddingLeft: 20,
    overflow: 'hidden',
    textOverflow: 'ellipsis',
    whiteSpace: 'nowrap',
    fontSize: smallPrint(13),
    color: colours.accent,
    background: `${rowIcon('place', colours.accent)} left center / 16px no-repeat`,
  },
  '& .facts': {
    display: 'flex',
    flexWrap: 'wrap',
    gap: '4px 12px',
    fontSize: smallPrint(13),
    color: 'rgba(255, 255, 255, 0.8)',
  },
  '& .facts span': {
    paddingLeft: 20,
    whiteSpace: 'nowrap',
    background: 'left center / 16px no-repeat',
  },
  '& .facts .lanes': iconOf('lanes'),
  '& .facts .shots': iconOf('shots'),
  '& .facts .hits': iconOf('hits'),
  '& .facts .duration': iconOf('duration'),
});
