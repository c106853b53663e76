/*
 * Checks how games and lanes are read from the server's JSON and how their copies change
 * afterwards. Two small JSON objects serve as the base, and a test overrides just the keys it is
 * about, so what it expects follows from those keys and the base together. The copies come from
 * answers to transitions, added allowances, game states and rebuilt counters.
 */
import { describe, expect, it } from 'vitest';
import { RangeGameMutationResult, RangeServerGame } from './game';
import { RangeGameFinance } from './game-finance';
import { RangeServerGameLane } from './game-lane';

/**
 * The id is padded on purpose: it has to come out as '7', or the transition test below would get
 * its game back unchanged. The pause time is there so that the same test can see it cleared.
 */
const gameJson = { id: ' 7 ', status: 'paused', finish_rule: 'first_limit', paused_at: '2025-01-02T03:04:05.6789Z' };
const laneJson = {
  id: '1',
  lane_number: '3',
  status: 'paused',
  device_id: 'd1',
  serial_number: 'AB1',
  display_name: 'Рубеж 3',
};
const game = (more: object = {}) => RangeServerGame.fromJson({ ...gameJson, ...more });
const lane = (more: object = {}) => RangeServerGameLane.fromJson({ ...laneJson, ...more });

describe('a game of the server', () => {
  // The expected texts are parts of the message, as toThrow looks for a substring. The status with
  // a leading space shows that a status is matched exactly, while the id of one space counts as
  // empty.
  it.each([
    [{ title: 'x'.repeat(191) }, 'must not exceed 190 chars'],
    [{ id: 'x'.repeat(21) }, 'must contain 1 to 20 chars'],
    [{ id: ' ' }, 'id must be a non-empty string.'],
    [{ status: ' running' }, 'Unknown game status:  running'],
    [{ shot_limit: 4.5 }, 'shot_limit must be an integer.'],
    [{ shot_limit: 0 }, 'must be between 1 and 1000000'],
    [{ pause_accumulated_ms: -1 }, 'must be between 0 and 9223372036854775807'],
    [{ is_modified: 'true' }, 'Expected a boolean.'],
    [{ created_at: 5 }, 'created_at must be a non-empty ISO-8601 string.'],
    [{ created_by: [] }, 'created_by must be an object.'],
    [{ finance: { payment_status: 'PAID' } }, 'Unknown payment status: PAID'],
    [{ finance: { paid_amount_minor: 100, refunded_amount_minor: 101 } }, 'A refund cannot exceed the paid amount.'],
    [{ finance: { currency: 'RU' } }, 'must contain exactly three Latin letters'],
  ])('with %j is refused', (more, message) => {
    expect(() => game(more)).toThrow(message);
  });

  // Without a total, the shot and time counters are added: 2 and '1' give 3. A total sent as null
  // still counts as sent, so the result is 0 and not 2. An explicit is_modified of false wins over
  // 5 granted shots, whereas 5 ms of granted time alone mark the game as modified.
  it.each([
    [{}, 0, false],
    [{ shot_allowance_adjustment_count: 2, time_allowance_adjustment_count: '1' }, 3, true],
    [{ shot_allowance_adjustment_count: 2, limit_allowance_adjustment_count: null }, 0, false],
    [{ extra_shots_granted: 5, is_modified: false }, 0, false],
    [{ extra_time_granted_ms: 5 }, 0, true],
    [{ shot_allowance_adjusted: '1' }, 0, true],
  ])('with the allowance counters %j', (more, adjustments, isModified) => {
    expect(game(more)).toMatchObject({ limitAllowanceAdjustmentCount: adjustments, isModified });
  });

  it('ignores a finance that is no object, and defaults an empty one', () => {
    expect(game({ finance: 'none' }).finance).toBeUndefined();
    expect(game({ finance: {} }).finance).toEqual(
      new RangeGameFinance({ currency: 'rub', priceAmountMinor: 0, paidAmountMinor: 0, refundedAmountMinor: 0 }),
    );
  });

  it('names its starter, then its creator, then the operator of older games', () => {
    const created_by = { id: '1', display_name: 'Анна' };
    expect(game({ created_by, started_by: { id: '2', display_name: 'Борис' } }).operatorName).toBe('Борис');
    expect(game({ created_by, operator_last_name: 'Ким' }).operatorName).toBe('Анна');
    expect(game({ operator_last_name: 'Ким' }).operatorName).toBe('Ким');
    expect(game().operatorName).toBeUndefined();
  });

  // The answer brings no result, so the earlier one must survive the copy. For another game's id
  // the very same object comes back, which toBe checks by identity.
  it('follows the transitions of its own id only', () => {
    const resumed = new RangeGameMutationResult({ gameId: '7', status: 'running' });
    const before = game({ result: { winner: 1 } });
    expect(before.withMutation(resumed)).toMatchObject({
      status: 'running',
      pausedAt: undefined,
      result: { winner: 1 },
    });
    expect(before.withMutation(new RangeGameMutationResult({ gameId: '8', status: 'running' }))).toBe(before);
  });
});

describe('a lane', () => {
  // The limit rises from 10 by 5 and 1 to 16. The second call gives shots and time at once, so
  // both kinds count it but the total rises by one only, to 2. Without a time limit, the extra
  // 2000 ms are recorded yet create no limit.
  it('takes more shots and time on top of its limits', () => {
    const raised = lane({ shot_limit: 10 }).withLimitAllowanceAdded(5, 0).withLimitAllowanceAdded(1, 2000);
    expect(raised).toMatchObject({
      effectiveShotLimit: 16,
      effectiveTimeLimitMs: undefined,
      extraShotsGranted: 6,
      extraTimeGrantedMs: 2000,
      shotAllowanceAdjustmentCount: 2,
      timeAllowanceAdjustmentCount: 1,
      limitAllowanceAdjustmentCount: 2,
    });
    expect(() => lane({ time_limit_ms: 86_400_000 }).withLimitAllowanceAdded(0, 1)).toThrow('86400000');
  });

  // A finished lane does not run again, but a cancelled game still turns it into a cancelled one.
  // A ready lane stays ready while its game is paused, and a countdown changes nothing.
  it.each([
    ['ready', 'running', 'running'],
    ['finished', 'running', 'finished'],
    ['ready', 'paused', 'ready'],
    ['paused', 'finished', 'finished'],
    ['cancelled', 'finished', 'cancelled'],
    ['finished', 'cancelled', 'cancelled'],
    ['paused', 'countdown', 'paused'],
  ] as const)('that is %s becomes, in a game that is %s, %s', (status, gameStatus, expected) => {
    expect(lane({ status }).withGameStatus(gameStatus).status).toBe(expected);
  });

  it('shows the counters rebuilt from recorded shots', () => {
    const overlay = {
      shotsCount: 12,
      extraShotsGranted: 2,
      shotAllowanceAdjustmentCount: 1,
      extraTimeGrantedMs: 0,
      timeAllowanceAdjustmentCount: 0,
      limitAllowanceAdjustmentCount: 1,
    };
    // The server's effective limit of 99 has to give way to 10 + 2 = 12, while its 500 ms stay
    // because the overlay grants no time.
    const shown = lane({ shot_limit: 10, effective_shot_limit: 99, effective_time_limit_ms: 500 });
    expect(shown.withStatisticsOverlay(overlay)).toMatchObject({
      shotsCount: 12,
      effectiveShotLimit: 12,
      effectiveTimeLimitMs: 500,
    });
  });
});
