import { type Family, Fields } from '@/core/json';
import { isPaid, type RangeServerGame } from '@/features/range/domain';

export interface RangeStatisticsFinanceCurrency {
  readonly currency: string;
  readonly games: number;
  readonly revenueAmountMinor: number;
}

/** What was sold, shot and hit in one period, at one location or at all of them. */
export interface RangeStatisticsSummary {
  readonly games: number;
  readonly shots: number;
  readonly hits: number;
  readonly score: number;
  readonly locations: number;
  readonly devices: number;
  readonly players: number;
  readonly targetHits: number;
  readonly targetsHit: number;
  /** Hits on targets that belong to a shot. */
  readonly correlatedHits: number;
  readonly accuracyPercent: number;
  /** Games whose limits an operator has raised. */
  readonly adjustedGames: number;
  readonly extraShotsGranted: number;
  readonly extraTimeGrantedMs: number;
  readonly finance: readonly RangeStatisticsFinanceCurrency[];
}

/** What the servers of the statistics send: numbers also as texts, and an unreadable one counts as not sent. */
export const statisticsFamily: Family = {
  numberText: true,
  emptyIsAbsent: true,
  trim: true,
  badIsAbsent: true,
  noZone: 'utc',
  say: { missing: () => 'String field is required.', object: () => 'Expected an object.' },
};

const summaryFamily: Family = {
  ...statisticsFamily,
  say: {
    object: () => 'Statistics summary is incomplete.',
    time: () => 'Statistics period is incomplete.',
  },
};

const financeFamily: Family = {
  ...statisticsFamily,
  say: { ...statisticsFamily.say, object: () => 'Finance currency is invalid.' },
};

/** Reads the data of an answer to "stats.summary". */
export function readSummary(data: Fields): RangeStatisticsSummary {
  const answer = new Fields(data.json, summaryFamily, 'data');
  const period = answer.object('period');
  const summary = answer.object('summary');
  for (const bound of ['from', 'to']) period.time(bound);
  const count = (key: string) => summary.intOr(key, 0);
  return {
    games: count('games'),
    shots: count('shots'),
    hits: count('hits'),
    score: summary.realOpt('score') ?? 0,
    locations: count('locations'),
    devices: count('devices'),
    players: count('players'),
    targetHits: count('target_hits'),
    targetsHit: count('targets_hit'),
    correlatedHits: count('correlated_hits'),
    accuracyPercent: summary.realOpt('accuracy_percent') ?? 0,
    adjustedGames: count('adjusted_games'),
    extraShotsGranted: count('extra_shots_granted'),
    extraTimeGrantedMs: count('extra_time_granted_ms'),
    finance: readFinance(answer.raw('finance')),
  };
}

function readFinance(finance: unknown): readonly RangeStatisticsFinanceCurrency[] {
  const currencies = (finance as { currencies?: unknown } | undefined | null)?.currencies;
  if (!Array.isArray(currencies)) return [];
  return currencies.map((row) => {
    const f = new Fields(row, financeFamily, 'currency');
    return {
      currency: f.text('currency').toUpperCase(),
      games: f.intOr('games', 0),
      // A sum that is there but cannot be read must not be replaced by another one.
      revenueAmountMinor: f.intOr(f.has('revenue_amount_minor') ? 'revenue_amount_minor' : 'billed_amount_minor', 0),
    };
  });
}

export const emptySummary: RangeStatisticsSummary = {
  games: 0,
  shots: 0,
  hits: 0,
  score: 0,
  locations: 0,
  devices: 0,
  players: 0,
  targetHits: 0,
  targetsHit: 0,
  correlatedHits: 0,
  accuracyPercent: 0,
  adjustedGames: 0,
  extraShotsGranted: 0,
  extraTimeGrantedMs: 0,
  finance: [],
};

/** Hits as a percentage of the shots. */
export function accuracyOf({ hits, shots }: { readonly hits: number; readonly shots: number }): number {
  return shots === 0 ? 0 : (hits * 100) / shots;
}

/** What people have paid for the games, by currency. */
export function revenueOf(games: readonly RangeServerGame[]): readonly RangeStatisticsFinanceCurrency[] {
  const rows = new Map<string, RangeStatisticsFinanceCurrency>();
  for (const game of games) {
    if (!game.finance || !isPaid(game)) continue;
    const { currency, priceAmountMinor } = game.finance;
    const before = rows.get(currency);
    rows.set(currency, {
      currency,
      games: (before?.games ?? 0) + 1,
      revenueAmountMinor: (before?.revenueAmountMinor ?? 0) + priceAmountMinor,
    });
  }
  return [...rows.values()].sort((a, b) => (a.currency < b.currency ? -1 : 1));
}

/** Somebody has changed the game's limits by hand. */
export function isAdjusted(game: RangeServerGame): boolean {
  return (
    game.isModified ||
    game.extraShotsGranted > 0 ||
    game.extraTimeGrantedMs > 0 ||
    game.limitAllowanceAdjustmentCount > 0
  );
}
