/*
 * Shows one game of the statistics in a sheet. The heading is drawn from the row at once, while
 * useGameDetails loads the rest; the result and the body follow when the details arrive. A change
 * in whether hits are still being counted starts another load. A game that the server refused also
 * gets a card from which it can be sent again.
 */
import AccessTimeIcon from '@mui/icons-material/AccessTime';
import PlaceIcon from '@mui/icons-material/PlaceOutlined';
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import { useCallback, useEffect, useRef, useState } from 'react';
import { RangeApiException } from '@/core/api';
import { FormatError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { exactTimeText } from '@/core/text';
import { twoLines } from '@/core/theme/app-theme';
import { ErrorCard, openSheet, operatorText, Sheet, showSnack } from '@/core/ui';
import { GameStatus } from '@/features/range/domain';
import { importError } from '@/features/range/presentation/audit/codes';
import { Outcome, resultOf } from '@/features/range/presentation/games/game-result';
import type { GameShots } from '../../application/game-shots';
import type { RefusedGames } from '../../application/refused-games';
import {
  gameTime,
  type RangeStatisticsCalendarInterval,
  type RangeStatisticsGame,
  type RangeStatisticsGameDetails,
} from '../../domain';
import { useIsCounting } from '../game-row';
import { Chip } from '../pieces';
import { statusMarks } from '../texts';
import { GameDetailsBody } from './game-details-body';

interface SheetProps {
  readonly gameShots: Pick<GameShots, 'loadGameDetails' | 'listen' | 'isCounting' | 'hits'>;
  readonly row: RangeStatisticsGame;
  readonly refusedGames: Pick<RefusedGames, 'mayTryAgain' | 'tryAgain'>;
  /**
   * Here only its time zone is used, for the times shown.
   */
  readonly interval: RangeStatisticsCalendarInterval;
  readonly close: () => void;
}

/** Completes when the sheet is closed. */
export async function showStatisticsGameDetails(props: Omit<SheetProps, 'close'>): Promise<void> {
  await openSheet((close) => <StatisticsGameDetailSheet {...props} close={close} />);
}

/**
 * Empty while the first load runs; afterwards it holds either details or a failure, since each
 * answer replaces the whole state.
 */
interface Loading {
  readonly details?: RangeStatisticsGameDetails;
  /** Not all hits were known when it was read. */
  readonly isUnread?: boolean;
  readonly failure?: string;
}

function useGameDetails(
  { gameShots, row }: Pick<SheetProps, 'gameShots' | 'row'>,
  isCounting: boolean,
): Loading & { readonly load: () => void } {
  const [loading, setLoading] = useState<Loading>({});
  // Number of the newest request. It is a ref, so raising it draws nothing and all versions of
  // load share it.
  const latest = useRef(0);
  const load = useCallback(() => {
    latest.current += 1;
    const mine = latest.current;
    const show = (result: Loading) => {
      // An answer counts only if no newer request has started. If request 1 began during counting
      // and request 2 after it, a late answer to 1 is dropped.
      if (latest.current === mine) setLoading(result);
    };
    unawaited(
      gameShots.loadGameDetails(row).then(
        (details) => show({ details, isUnread: isCounting }),
        (error) => {
          logFailure('load a game of the statistics', error);
          show({ failure: explain(error) });
        },
      ),
      'show the details of a game',
    );
    // Once more when all hits are known.
  }, [gameShots, row, isCounting]);
  // Runs again whenever load changes, that is for another row or when counting starts or ends. The
  // earlier details stay on screen until the new answer comes.
  useEffect(() => {
    load();
    return () => {
      // Raising the number makes a pending answer stale, so it cannot set state after the sheet
      // has closed.
      latest.current += 1;
    };
  }, [load]);
  // Clears the state first, so the error gives way to the progress circle.
  const retry = () => {
    setLoading({});
    load();
  };
  return { ...loading, load: retry };
}

/**
 * The message of a RangeApiException is shown as it is; other failures get a fixed text, and the
 * error itself goes to the log.
 */
function explain(error: unknown): string {
  if (error instanceof RangeApiException) return error.message;
  if (error instanceof FormatError) return 'Сервер вернул неполные данные игры.';
  return 'Не удалось загрузить подробности игры.';
}

/** One game with its lanes, every shot and the money. */
export function StatisticsGameDetailSheet(props: SheetProps) {
  const { row, interval } = props;
  const { hits } = props.gameShots;
  const isCounting = useIsCounting(props.gameShots, row);
  // Until details arrive, isUnread follows isCounting. Afterwards it tells how things stood when
  // they were requested, so it can still be true once counting has ended, until the second load
  // answers.
  const { details, isUnread = isCounting, failure, load } = useGameDetails(props, isCounting);
  // The loaded game takes over from the row, so title, status and time may change when it arrives.
  const game = details?.detail.game ?? row.game;
  const { word, colour } = statusMarks[game.status];
  const at = gameTime(game);
  return (
    <Sheet
      testId="statistics-game-detail-sheet"
      name={game.title ?? 'Игра'}
      height={0.92}
      scrollTestId={details && 'statistics-game-detail-content'}
      title={
        <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Box component="span" sx={{ ...twoLines, minWidth: 0 }}>
            {game.title ?? 'Игра'}
          </Box>
          <Chip colour={colour}>{word}</Chip>
        </Box>
      }
      subtitle={
        <Box component="span" sx={{ display: 'flex', flexWrap: 'wrap', gap: '2px 14px', mt: 0.5, ...metadata }}>
          <span>
            <PlaceIcon />
            {row.locationName}
          </span>
          {at !== undefined && (
            <span>
              <AccessTimeIcon />
              {exactTimeText(at, interval.zone)}
            </span>
          )}
        </Box>
      }
    >
      {row.refusal !== undefined && <Refusal {...props} refusal={row.refusal} />}
      {details && hits && GameStatus.isTerminal(game.status) && (
        <Outcome {...resultOf(details.detail, hits, isUnread)} />
      )}
      {details && <GameDetailsBody details={details} isCounting={isCounting || isUnread} zone={interval.zone} />}
      {failure !== undefined && <ErrorCard testId="statistics-game-detail-error" text={failure} retry={load} />}
      {!details && failure === undefined && (
        <Box data-testid="statistics-game-detail-loading" sx={{ display: 'grid', placeItems: 'center', py: 8 }}>
          <CircularProgress aria-label="Загрузка игры" />
        </Box>
      )}
    </Sheet>
  );
}

/** An owner or administrator has the game handed over once more; the list shows what becomes of it. */
function Refusal({ refusal, row, refusedGames, close }: SheetProps & { readonly refusal: string }) {
  const tryAgain = () => {
    // Closes before sending. A failure is therefore shown as a snack, which does not need the
    // sheet.
    close();
    refusedGames
      .tryAgain(row)
      .catch((error) => showSnack(operatorText(error, 'Не удалось отправить игру ещё раз.'), { tone: 'error' }));
  };
  // Without permission to try again, retry is undefined and the card just explains the refusal.
  return (
    <Box sx={{ mb: 1.25 }}>
      <ErrorCard
        testId="statistics-game-refusal"
        title="Сервер не принял игру"
        text={`${importError(refusal)}.`}
        retry={refusedGames.mayTryAgain(row) ? tryAgain : undefined}
      />
    </Box>
  );
}

/**
 * Stands below the component that uses it, which works because it is read only on rendering, after
 * the module has been evaluated.
 */
const metadata = {
  '& span': { display: 'inline-flex', alignItems: 'center', gap: 0.5 },
  '& svg': { fontSize: 15 },
} as const;
