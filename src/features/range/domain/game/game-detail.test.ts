/*
 * Pins down the arithmetic of allowances and how a game's detail takes them in. The fixtures are
 * wire JSON, so each case passes through the same parsing as a server's answer. The first group
 * breaks one rule at a time; the second checks that the two adjustment lists are derived from each
 * other and that one more allowance reaches the game, its lane and both lists.
 */
import { describe, expect, it } from 'vitest';
import { RangeServerGame } from './game';
import { RangeGameDetail } from './game-detail';
import { RangeServerGameLane } from './game-lane';
import { RangeLimitAllowanceAdjustment, RangeShotAllowanceAdjustment } from './limit-adjustment';

const base = { id: 'evt_1', game_lane_id: '1', reason: 'operator', event_at: '2025-01-02T03:04:05Z' };
/**
 * Consistent on purpose, 10 + 3 = 13, so that a case can break a single rule by overriding one
 * value.
 */
const shots = { ...base, shots_amount: 3, remaining_shots_before: 10, remaining_shots_after: 13 };
const time = { ...base, time_amount_ms: 500, remaining_time_before_ms: 1000, remaining_time_after_ms: 1500 };
const limit = (json: object) => RangeLimitAllowanceAdjustment.fromJson(json);
const shotAdjustment = (more: object = {}) =>
  RangeShotAllowanceAdjustment.fromJson({ ...base, amount: 3, remaining_before: 10, remaining_after: 13, ...more });

const game = RangeServerGame.fromJson({ id: '7', status: 'running', finish_rule: 'manual' });
const lane = RangeServerGameLane.fromJson({
  id: '1',
  lane_number: 1,
  status: 'running',
  device_id: 'd1',
  serial_number: 'AB1',
  display_name: 'Рубеж 1',
  shot_limit: 20,
});

describe('an allowance', () => {
  // The sum 252 + 3 = 255 is right, so only the upper bound of 254 can refuse it. `amount_time_ms`
  // is a second spelling of the time amount; in the case with both, neither 1000 + 1 nor 1000 +
  // 400 makes 1500.
  it.each([
    [{ ...shots, remaining_shots_after: 12 }, 'must equal remainingShotsBefore + shotsAmount'],
    [{ ...shots, remaining_shots_before: 252, remaining_shots_after: 255 }, 'must be between 0 and 254'],
    [{ ...base, shots_amount: 3 }, 'Shot remaining values are required when shotsAmount is positive.'],
    [{ ...base, amount_time_ms: 5 }, 'Time remaining values are required when timeAmountMs is positive.'],
    [{ ...time, amount_time_ms: 1, time_amount_ms: 400 }, 'must equal remainingTimeBeforeMs + timeAmountMs'],
    [base, 'At least one allowance amount must be positive.'],
    [{ ...shots, event_at: undefined }, 'event_at must be a non-empty ISO-8601 string.'],
  ])('%j is refused', (json, message) => {
    expect(() => limit(json)).toThrow(message);
  });

  it('of shots alone keeps its own rules', () => {
    expect(() => shotAdjustment({ amount: 0 })).toThrow('must be between 1 and 99');
    expect(() => shotAdjustment({ remaining_after: 14 })).toThrow('must equal remainingBefore + amount');
  });
});

describe('a game with its allowances', () => {
  it('completes each of its two lists from the other', () => {
    const fromShots = new RangeGameDetail({ game, lanes: [lane], shotAllowanceAdjustments: [shotAdjustment()] });
    expect(fromShots.limitAllowanceAdjustments).toEqual([limit(shots)]);
    // The time allowance has no shots to tell of, so only one of the two limits appears in the
    // shot list.
    const fromLimits = new RangeGameDetail({
      game,
      lanes: [lane],
      limitAllowanceAdjustments: [limit(time), limit(shots)],
    });
    expect(fromLimits.shotAllowanceAdjustments).toEqual([shotAdjustment()]);
  });

  it('folds one more into the game and its lane', () => {
    // The lane came without an effective limit, so the 3 shots are added to its plain limit: 20 +
    // 3 = 23.
    const detail = new RangeGameDetail({ game, lanes: [lane] }).withLimitAllowanceAdjustment(limit(shots));
    expect(detail.game).toMatchObject({ extraShotsGranted: 3, isModified: true });
    expect(detail.lanes[0]?.effectiveShotLimit).toBe(23);
    // No lane here has the id 99: the game's totals still grow while the lanes stay as they were.
    // The shot list keeps its length because this allowance is of time alone.
    const elsewhere = detail.withLimitAllowanceAdjustment(limit({ ...time, game_lane_id: '99' }));
    expect(elsewhere.game).toMatchObject({ extraShotsGranted: 3, extraTimeGrantedMs: 500 });
    expect(elsewhere.lanes).toEqual(detail.lanes);
    expect(elsewhere.limitAllowanceAdjustments).toHaveLength(2);
    expect(elsewhere.shotAllowanceAdjustments).toHaveLength(1);
  });
});
