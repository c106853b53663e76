/*
 * Draws the totals of one period: revenue by currency, a grid of counters and a bar for accuracy.
 * Everything is read from a single summary object, and nothing is loaded or remembered here. The
 * top component picks one of two grid layouts depending on whether there is revenue, and each part
 * places itself by the name of a grid area. Those names must match the ones in the layout
 * templates.
 */
import GpsFixedIcon from '@mui/icons-material/GpsFixed';
import PaymentsIcon from '@mui/icons-material/Payments';
import RouteIcon from '@mui/icons-material/Route';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import StarsIcon from '@mui/icons-material/Stars';
import TrackChangesIcon from '@mui/icons-material/TrackChanges';
import TrendingUpIcon from '@mui/icons-material/TrendingUp';
import TuneIcon from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import { memo, type ReactElement, type ReactNode } from 'react';
import { count, oneDecimal, shotsWord } from '@/core/text';
import { colours, smallPrint, surfaces } from '@/core/theme/app-theme';
import type { RangeStatisticsSummary } from '../domain';
import { Caption, Card, Figure, IconTile } from './pieces';
import { metricAllowance, moneyText, ratioText } from './texts';

/** How the day, the week or the month went: the money first. */
export const SummaryCards = memo(({ summary }: { readonly summary: RangeStatisticsSummary }) => {
  // The test is the length of the list, not the amounts, so a currency with a total of zero still
  // gets its card. Card and layout change together: a 'money' area without its card would leave an
  // empty row in the grid.
  const hasRevenue = summary.finance.length > 0;
  return (
    <Box sx={{ ...cards, ...(hasRevenue ? withRevenue : withoutRevenue) }}>
      {hasRevenue && <Revenue finance={summary.finance} />}
      <Counters summary={summary} />
      <Accuracy summary={summary} />
    </Box>
  );
});

/**
 * One column on narrow screens. From md up the left column and the counters share the width 4 to
 * 7, but the left one does not go below 300 px.
 */
const cards = {
  display: 'grid',
  gap: '10px',
  gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'minmax(300px, 4fr) 7fr' },
} as const;
/**
 * Each quoted string is one row. From md up the counters span both rows, the accuracy card takes
 * the height it needs and the money card gets the rest.
 */
const withRevenue = {
  gridTemplateAreas: { xs: '"money" "counters" "accuracy"', md: '"money counters" "accuracy counters"' },
  gridTemplateRows: { md: '1fr auto' },
} as const;
const withoutRevenue = { gridTemplateAreas: { xs: '"counters" "accuracy"', md: '"accuracy counters"' } } as const;

/**
 * The order of the list sets the emphasis: the first currency is written at 28 px, each later one
 * at 20 px under a dividing line. The currency is also the React key, so it must occur only once.
 */
function Revenue({ finance }: Pick<RangeStatisticsSummary, 'finance'>) {
  return (
    <Card data-testid="statistics-finance-summary" style={{ gridArea: 'money', display: 'flex', gap: 12 }}>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Caption sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
          <PaymentsIcon sx={{ fontSize: 17 }} />
          ВЫРУЧКА
        </Caption>
        {finance.map(({ currency, revenueAmountMinor }, index) => (
          <Figure
            key={currency}
            data-testid={`statistics-revenue-${currency}`}
            sx={{
              mt: 0.75,
              pt: index > 0 ? 0.75 : 0,
              borderTop: index > 0 ? `1px solid ${colours.line}` : undefined,
              fontSize: index > 0 ? 20 : 28,
              color: 'primary.main',
            }}
          >
            {moneyText(revenueAmountMinor, currency)}
          </Figure>
        ))}
      </Box>
      <IconTile data-testid="statistics-finance-trend-icon">
        <TrendingUpIcon />
      </IconTile>
    </Card>
  );
}

/**
 * The six cards make three rows of two on narrow screens and two rows of three from md up.
 */
function Counters({ summary }: { readonly summary: RangeStatisticsSummary }) {
  const { games, shots, devices, adjustedGames, hits, score } = summary;
  return (
    <Box
      sx={{
        gridArea: 'counters',
        display: 'grid',
        gap: '10px',
        gridTemplateColumns: { xs: 'repeat(2, minmax(0, 1fr))', md: 'repeat(3, minmax(0, 1fr))' },
      }}
    >
      <Metric name="games" icon={<SportsEsportsIcon />} value={games} caption="игр" />
      <Metric name="shots" icon={<TrackChangesIcon />} value={shots} caption="выстрелов" />
      <Metric name="devices" icon={<RouteIcon />} value={devices} caption="использовано приводов" />
      <Metric name="adjusted-games" icon={<TuneIcon />} value={adjustedGames} caption="игр с поправкой">
        <AddedLimits summary={summary} />
      </Metric>
      <Metric name="hits" icon={<GpsFixedIcon />} value={hits} caption="попаданий" />
      <Metric name="score" icon={<StarsIcon />} value={oneDecimal(score)} caption="очков" />
    </Box>
  );
}

interface MetricProps {
  /**
   * Goes only into the card's test id. The icon tile builds its id from the caption instead, so a
   * new wording there changes that id.
   */
  readonly name: string;
  readonly icon: ReactElement;
  /**
   * A node and not a number, because the score arrives as formatted text while the others are
   * plain counts.
   */
  readonly value: ReactNode;
  readonly caption: string;
  readonly children?: ReactNode;
}

/**
 * minWidth 0 lets the text column become narrower than its content. Without it a long value would
 * push the card wider, and the ellipsis would never appear. The caption wraps instead, inside a
 * word if need be.
 */
function Metric({ name, icon, value, caption, children }: MetricProps) {
  return (
    <Card data-testid={`statistics-${name}-metric-card`} style={{ display: 'flex', gap: 10, padding: 12 }}>
      <IconTile data-testid={`statistics-metric-icon-${caption}`}>{icon}</IconTile>
      <Box sx={{ minWidth: 0 }}>
        <Figure sx={{ fontSize: 22, overflow: 'hidden', textOverflow: 'ellipsis' }}>{value}</Figure>
        <Caption sx={{ fontWeight: 400, overflowWrap: 'anywhere' }}>{caption}</Caption>
        {children}
      </Box>
    </Card>
  );
}

function AddedLimits({ summary: { extraShotsGranted, extraTimeGrantedMs } }: { summary: RangeStatisticsSummary }) {
  // Games can be adjusted without extra shots or time; the counter above then stands alone, with
  // no empty heading below it. Otherwise each amount above zero gets its own line: 21 shots and 90
  // 000 ms give "21 выстрел" and "1 мин 30 сек".
  if (extraShotsGranted <= 0 && extraTimeGrantedMs <= 0) return null;
  return (
    <Caption data-testid="statistics-adjusted-games-extra-shots" sx={{ mt: 0.5 }}>
      Добавлено
      <Box sx={{ color: 'primary.main' }}>
        {extraShotsGranted > 0 && (
          <div data-testid="statistics-adjusted-games-added-shots">{count(extraShotsGranted, ...shotsWord)}</div>
        )}
        {extraTimeGrantedMs > 0 && (
          <div data-testid="statistics-adjusted-games-added-time">{metricAllowance(extraTimeGrantedMs)}</div>
        )}
      </Box>
    </Caption>
  );
}

/**
 * The percentage is taken from the summary as it is and not worked out from the hits and shots
 * beside it. The printed value is not limited, but the bar is held between 0 and 100: at 104 the
 * text keeps 104 while the bar is just full. In sx a height of 1 means 100%, so the bar fills its
 * 6 px track.
 */
function Accuracy({ summary }: { readonly summary: RangeStatisticsSummary }) {
  const { accuracyPercent } = summary;
  return (
    <Card data-testid="statistics-accuracy-card" style={{ gridArea: 'accuracy', alignContent: 'center' }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <IconTile>
          <GpsFixedIcon />
        </IconTile>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Caption>ТОЧНОСТЬ</Caption>
          <Box data-testid="statistics-accuracy-ratio" sx={{ fontSize: smallPrint(14) }}>
            {ratioText(summary)}
          </Box>
        </Box>
        <Figure data-testid="statistics-accuracy-value" sx={{ fontSize: 24, color: 'primary.main' }}>
          {`${oneDecimal(accuracyPercent)}%`}
        </Figure>
      </Box>
      <Box sx={{ mt: 1.25, height: 6, borderRadius: 3, overflow: 'hidden', bgcolor: surfaces.chosen }}>
        <Box
          data-testid="statistics-accuracy-progress"
          sx={{ height: 1, bgcolor: 'primary.main' }}
          style={{ width: `${Math.min(100, Math.max(0, accuracyPercent))}%` }}
        />
      </Box>
    </Card>
  );
}
