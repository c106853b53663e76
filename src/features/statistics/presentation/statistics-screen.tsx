/*
 * Draws the statistics tab from the controller and chooses between a full-page message, the
 * figures and the states in between. StatisticsScreen subscribes to the controller and hands it
 * down. Until there is a summary and an interval, the body shows a spinner, an error or a hint;
 * after that the content stays, with failures reported in a notice above it. Retrying, pulling
 * down and choosing a period all go to the controller, whose next change redraws the screen.
 */
import CloudOffIcon from '@mui/icons-material/CloudOffOutlined';
import InfoIcon from '@mui/icons-material/InfoOutlined';
import QueryStatsIcon from '@mui/icons-material/QueryStats';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import SyncIcon from '@mui/icons-material/Sync';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import { styled } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { memo, type ReactNode, useCallback, useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { colours, twoLines } from '@/core/theme/app-theme';
import { EmptyCard, PullToRefresh, useShown } from '@/core/ui';
import type { GameShots } from '../application/game-shots';
import type { RefusedGames } from '../application/refused-games';
import type { RangeStatisticsController } from '../application/statistics-controller';
import type { RangeStatisticsCalendarInterval, RangeStatisticsGame, RangeStatisticsSummary } from '../domain';
import { showStatisticsGameDetails } from './game-details/game-detail-sheet';
import { GameRow } from './game-row';
import { LazyList } from './lazy-list';
import { LocationFilter } from './location-filter';
import { CalendarNavigator, PeriodSelector } from './period-bar';
import { SectionHeader } from './pieces';
import { SummaryCards } from './summary-cards';

interface StatisticsProps {
  readonly statistics: RangeStatisticsController;
}

/** The tab "Статистика": what was sold, shot and hit. It loads when somebody looks at it. */
export function StatisticsScreen({ statistics }: StatisticsProps) {
  const isShown = useShown();
  // Whatever look returns becomes the effect's cleanup: React runs it when the tab is hidden, the
  // controller is replaced or the screen unmounts. While the tab is hidden, look is not called.
  useEffect(() => (isShown ? statistics.look() : undefined), [isShown, statistics]);
  return (
    <Box data-testid="statistics-screen" sx={{ height: '100%' }}>
      <StatisticsBody statistics={useNotifier(statistics)} />
    </Box>
  );
}

function StatisticsBody({ statistics }: StatisticsProps) {
  const { state, summary, calendarInterval: interval, errorMessage } = statistics;
  // The data is tested before the state, so an error after a successful load does not end up here:
  // it goes on to the content, which keeps what was loaded. Inside, the three conditions exclude
  // one another, and the last one catches every state other than 'loading' and 'error'.
  if (!summary || !interval) {
    return (
      <Box sx={{ height: '100%', display: 'grid', placeItems: 'center', alignContent: 'center', p: 3 }}>
        {state === 'loading' && <CircularProgress aria-label="Загрузка статистики" />}
        {state === 'error' && (
          <FullMessage isError text={errorMessage ?? 'Не удалось загрузить статистику.'}>
            <RetryButton statistics={statistics} variant="contained" />
          </FullMessage>
        )}
        {state !== 'loading' && state !== 'error' && (
          <FullMessage text="Статистика станет доступна после входа и выбора точки." />
        )}
      </Box>
    );
  }
  return <StatisticsContent statistics={statistics} summary={summary} interval={interval} />;
}

/**
 * Both values are required, so the content has no empty case to handle. The body passes them only
 * once they exist.
 */
interface ContentProps extends StatisticsProps {
  readonly summary: RangeStatisticsSummary;
  readonly interval: RangeStatisticsCalendarInterval;
}

function StatisticsContent({ statistics, summary, interval }: ContentProps) {
  // pending is an interval already chosen whose figures are not on screen yet; interval is the one
  // the summary belongs to.
  const { state, pendingCalendarInterval: pending, games, selectedLocationId } = statistics;
  // The navigator names the pending interval at once, while the summary and games are hidden until
  // nothing is pending. Figures thus never stand under a date they do not belong to. If the
  // pending load fails, the notice with its retry button replaces the loading card, and the
  // figures stay hidden.
  return (
    <PullToRefresh onRefresh={() => statistics.refresh()}>
      <Box sx={{ maxWidth: 1280, mx: 'auto', px: 2, pt: '18px', pb: 4, display: 'grid', gap: '10px' }}>
        <Typography variant="h2" component="h1">
          СТАТИСТИКА
        </Typography>
        <Box
          sx={{
            display: 'grid',
            gap: '10px',
            alignItems: 'stretch',
            gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'minmax(0, 4fr) minmax(0, 3fr) minmax(0, 4fr)' },
          }}
        >
          <LocationFilter statistics={statistics} />
          <PeriodSelector statistics={statistics} />
          <CalendarNavigator statistics={statistics} interval={pending ?? interval} />
        </Box>
        {state === 'error' && <InlineError statistics={statistics} />}
        {statistics.hasConfirmedOfflineData && (
          <Notice data-testid="statistics-offline-notice" role="status">
            <CloudOffIcon />
            Без интернета · показаны сохранённые игры
          </Notice>
        )}
        {pending && state !== 'error' && <PendingInterval />}
        {!pending && (
          <>
            <SummaryCards summary={summary} />
            <Games
              gameShots={statistics.gameShots}
              refusedGames={statistics.refusedGames}
              games={games}
              interval={interval}
              showsLocation={selectedLocationId === undefined}
            />
          </>
        )}
      </Box>
    </PullToRefresh>
  );
}

interface GamesProps {
  readonly gameShots: GameShots;
  readonly refusedGames: RefusedGames;
  readonly games: readonly RangeStatisticsGame[];
  readonly interval: RangeStatisticsCalendarInterval;
  /**
   * True when no single location is selected, as the games may then come from different places.
   */
  readonly showsLocation: boolean;
}

/**
 * memo compares the props one by one, so a controller change that leaves these values alone, such
 * as the start of a refresh, does not redraw the list. That is why it takes separate values and
 * not the whole controller.
 */
const Games = memo(({ gameShots, refusedGames, games, interval, showsLocation }: GamesProps) => {
  // Keeps its identity until one of the listed values changes. The interval has to be among them,
  // or a row could open its details with the interval of an earlier render.
  const open = useCallback(
    (row: RangeStatisticsGame) =>
      unawaited(showStatisticsGameDetails({ gameShots, refusedGames, row, interval }), 'show a game of the statistics'),
    [gameShots, refusedGames, interval],
  );
  // With no games the heading still shows 0 and the empty card explains it. Rows are identified by
  // game id and not by position, so new games at the top do not turn one row into another.
  return (
    <>
      <SectionHeader
        testId="statistics-games-section"
        countTestId="statistics-games-count"
        text="ИГРЫ ЗА ПЕРИОД"
        count={games.length}
      />
      {games.length === 0 && (
        <EmptyCard testId="statistics-empty-games" icon={<SportsEsportsIcon />} title="За выбранный период игр нет." />
      )}
      <LazyList
        items={games}
        lineHeight={150}
        leastWidth={380}
        keyOf={({ game }) => game.id}
        draw={(row) => <GameRow {...{ gameShots, row, interval, showsLocation, open }} />}
      />
    </>
  );
});

function PendingInterval() {
  // The navigator stays drawn above this card, so the user can step on while the data is on its
  // way.
  return (
    <EmptyCard
      testId="statistics-calendar-data-loading"
      icon={<SyncIcon />}
      title="Загружаем выбранную дату"
      text="Можно продолжать листать — откроется последняя выбранная дата."
    />
  );
}

/**
 * role 'alert' has a screen reader announce the failure at once; the offline notice uses 'status',
 * which waits for a pause.
 */
function InlineError({ statistics }: StatisticsProps) {
  return (
    <Notice data-testid="statistics-inline-error" role="alert" data-error>
      <InfoIcon />
      <Box component="span" sx={{ ...twoLines, flex: 1 }}>
        {statistics.errorMessage ?? 'Не удалось обновить статистику.'}
      </Box>
      <RetryButton statistics={statistics} variant="text" />
    </Notice>
  );
}

/**
 * Amber is the default look. The selector asks only whether data-error is present, whatever its
 * value, and then both colours change together.
 */
const Notice = styled('div')({
  display: 'flex',
  alignItems: 'center',
  gap: 10,
  minHeight: 48,
  padding: '4px 14px',
  borderRadius: 14,
  color: colours.amber,
  background: `color-mix(in srgb, ${colours.amber} 10%, transparent)`,
  '&[data-error]': { color: colours.error, background: `color-mix(in srgb, ${colours.error} 10%, transparent)` },
});

/**
 * Serves both the full-page and the inline error, so either way the same retry call is made; the
 * variant changes only the look.
 */
function RetryButton({ statistics, variant }: StatisticsProps & { readonly variant: 'contained' | 'text' }) {
  return (
    <Button variant={variant} onClick={() => unawaited(statistics.retry(), 'load the statistics again')}>
      Повторить
    </Button>
  );
}

interface FullMessageProps {
  readonly text: string;
  readonly isError?: boolean;
  readonly children?: ReactNode;
}

/**
 * isError affects the icon's colour alone. The retry button comes in as children, which is why the
 * hint about signing in has none.
 */
function FullMessage({ text, isError, children }: FullMessageProps) {
  return (
    <Box sx={{ display: 'grid', justifyItems: 'center', gap: 2, maxWidth: 420, textAlign: 'center' }}>
      <QueryStatsIcon sx={{ fontSize: 48, color: isError ? 'error.main' : 'primary.main' }} />
      <Typography>{text}</Typography>
      {children}
    </Box>
  );
}
