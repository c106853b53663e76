/*
 * Shows by how much the limits of a game were raised by hand: a total in the heading, then one row
 * for each adjustment in the order received. The total comes from the game and the rows come from
 * the adjustments, with no sum or check between the two. Lane numbers are looked up here, so that
 * a row gets finished text and needs no access to the lanes.
 */
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import { allowance, exactTimeText } from '@/core/text';
import { colours, smallPrint, surfaces } from '@/core/theme/app-theme';
import type { Zone } from '@/core/time/zones';
import type { RangeLimitAllowanceAdjustment, RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import { Caption, Card, Chip } from '../pieces';
import { allowanceAmount } from '../texts';

type Lanes = ReadonlyMap<string, RangeServerGameLane>;

interface AdjustmentsProps {
  readonly game: RangeServerGame;
  readonly adjustments: readonly RangeLimitAllowanceAdjustment[];
  readonly laneOf: Lanes;
  readonly zone: Zone;
}

/** What operators gave to the players on top of what was sold. */
export function LimitAllowanceAdjustments({ game, adjustments, laneOf, zone }: AdjustmentsProps) {
  // Read from the game's own counters, so it does not depend on the list of adjustments being
  // complete or even filled.
  const total = allowanceAmount(game.extraShotsGranted, game.extraTimeGrantedMs, { compact: true });
  return (
    <Card
      data-testid="statistics-game-detail-adjustments"
      style={{ display: 'grid', gap: 10, borderColor: colours.accent, background: surfaces.chosen }}
    >
      <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 1, color: 'primary.main', fontWeight: 700 }}>
        <span>ИГРА ИЗМЕНЕНА</span>
        <span>{total}</span>
      </Box>
      <Box sx={{ fontSize: smallPrint(14) }}>
        Оператор вручную увеличил лимиты игры. Результаты выстрелов и точность не изменялись.
      </Box>
      {adjustments.map((adjustment) => (
        <AdjustmentRow
          key={adjustment.id}
          adjustment={adjustment}
          lane={`Рубеж ${laneOf.get(adjustment.gameLaneId)?.laneNumber ?? '—'}`}
          zone={zone}
        />
      ))}
    </Card>
  );
}

interface RowProps {
  readonly adjustment: RangeLimitAllowanceAdjustment;
  /**
   * Ready to print, with a dash in place of the number when the lane of the adjustment is not in
   * the map.
   */
  readonly lane: string;
  readonly zone: Zone;
}

function AdjustmentRow({ adjustment, lane, zone }: RowProps) {
  const { shotsAmount, timeAmountMs, actor, occurredAt } = adjustment;
  // A kind that was not raised leaves false here, which the filter below drops before joining, so
  // no stray separator appears. With 5 shots added to 3 and no time added, the text is just
  // "Выстрелы: 3 → 8". A missing remaining time is formatted as 0 milliseconds.
  const changes = [
    shotsAmount > 0 && `Выстрелы: ${adjustment.remainingShotsBefore} → ${adjustment.remainingShotsAfter}`,
    timeAmountMs > 0 &&
      `Время: ${allowance(adjustment.remainingTimeBeforeMs ?? 0)} → ${allowance(adjustment.remainingTimeAfterMs ?? 0)}`,
  ];
  return (
    <>
      <Divider />
      <Box
        data-testid={`statistics-game-detail-adjustment-${adjustment.id}`}
        sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1.25, fontSize: smallPrint(14) }}
      >
        <Chip colour={colours.accent}>{allowanceAmount(shotsAmount, timeAmountMs, { compact: true })}</Chip>
        <Box sx={{ flex: '1 1 200px', minWidth: 0 }}>
          <b>{`${lane} · ${actor?.displayName ?? 'Оператор'}`}</b>
          <Caption sx={{ fontWeight: 400 }}>{exactTimeText(occurredAt, zone)}</Caption>
          <div>{changes.filter(Boolean).join(' · ')}</div>
        </Box>
      </Box>
    </>
  );
}
