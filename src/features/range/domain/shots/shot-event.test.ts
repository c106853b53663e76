/*
 * Pins how a shot is read from JSON, checked and written back. The base record holds just the
 * required keys, and the cases lay optional or bad values over it. Refusals are matched on a part
 * of the message, whether reading or a range check raised it.
 */
import { describe, expect, it } from 'vitest';
import { ShotEvent } from './shot-event';

const json = { client_event_id: 'evt_1', game_lane_id: '5', shot_index: 1, shot_at: '2025-01-02T03:04:05.678Z' };

describe('a shot', () => {
  it('is written back as it was read', () => {
    // Values at the edge: the lane id has 19 letters and a blank, exactly 20 chars, and must not
    // be trimmed; the score is its lower bound.
    const full = {
      ...json,
      game_lane_id: `${'x'.repeat(19)} `,
      elapsed_ms: 12,
      hit: true,
      score: -1_000_000,
      target_zone: '',
      trigger_ms: 0.5,
      payload: { source: { ticks: '9007199254740993' } },
    };
    expect(JSON.parse(JSON.stringify(ShotEvent.fromJson(full).toJson()))).toEqual(full);
    // Compared as text, so an empty payload must vanish and the key order must hold.
    expect(JSON.stringify(ShotEvent.fromJson({ ...json, payload: {} }).toJson())).toBe(JSON.stringify(json));
  });

  it('takes 1 for a hit, and drops what is finer than a millisecond', () => {
    // Cut, not rounded: .6789 becomes .678.
    const shot = ShotEvent.fromJson({ ...json, hit: 1, shot_at: '2025-01-02T03:04:05.6789Z', target_zone: ' ' });
    expect(shot.toJson()).toMatchObject({ hit: true, shot_at: json.shot_at, target_zone: '' });
  });

  it.each([
    [{ hit: 'true' }, 'hit must be a boolean.'],
    [{ elapsed_ms: '12' }, 'elapsed_ms must be an integer.'],
    [{ elapsed_ms: '' }, 'elapsed_ms must be an integer.'],
    [{ shot_index: undefined }, 'shot_index must be an integer.'],
    [{ shot_index: 0 }, 'must be between 1 and 10000000'],
    [{ game_lane_id: 'x'.repeat(21) }, 'must contain 1 to 20 chars'],
    [{ device_id: ' ' }, 'must contain 1 to 20 chars'],
    [{ device_id: 5 }, 'Expected a string.'],
    [{ target_zone: 'x'.repeat(81) }, 'must not exceed 80 chars'],
    [{ score: -1_000_000.5 }, 'must be finite and between -1000000.0 and 1000000.0'],
    [{ trigger_ms: -1 }, 'must be finite and between 0.0 and 100000.0'],
    [{ payload: [] }, 'payload must be an object.'],
  ])('with %j is refused', (more, message) => {
    expect(() => ShotEvent.fromJson({ ...json, ...more })).toThrow(message);
  });
});
