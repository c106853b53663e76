/*
 * Checks the pairing by a table of small cases and by 400 rounds of random moments held against an
 * exhaustive search, then the key of a transition. `correlate` turns plain milliseconds into
 * events and gives back places in the input. `cheapest` does not use the correlator, so it repeats
 * the default settings in ms: 30 as the ideal delay, 350 at most, 120 for a shot apart.
 */
import { describe, expect, it } from 'vitest';
import { ShotTargetCorrelator } from './shot-target-correlator';
import { TimedShot, TimedTargetTransition } from './timed-events';

const correlator = new ShotTargetCorrelator();

type Moment = number | readonly [ms: number, uncertaintyMs: number];
const timeOf = (moment: Moment) => {
  const [ms, uncertaintyMs] = typeof moment === 'number' ? [moment, 0] : moment;
  return { timeUs: ms * 1000, uncertaintyUs: uncertaintyMs * 1000 };
};
const shot = (moment: Moment, sequence: number) =>
  new TimedShot({ deviceIdentity: 'KELO-1', bootId: '00000000000000ab', sessionId: 7, sequence, ...timeOf(moment) });
const fall = (moment: Moment, sequence: number, more: Partial<TimedTargetTransition> = {}) =>
  new TimedTargetTransition({
    address: 1,
    sequence,
    raised: false,
    actuatorDriven: false,
    syncId: 1,
    targetLocalUs: 0,
    ...timeOf(moment),
    ...more,
  });

const places = (events: readonly { readonly sequence: number }[]) => events.map(({ sequence }) => sequence);

/** Pairs as "shot>fall", by their place in the input; an ambiguous one has a question mark. */
function correlate(shots: readonly Moment[], falls: readonly Moment[]) {
  // `shot` can go to map as it is, since it takes no third argument. `fall` cannot: map would hand
  // it the whole array as `more`.
  const result = correlator.correlate(
    shots.map(shot),
    falls.map((moment, index) => fall(moment, index)),
  );
  return {
    pairs: result.matches.map((m) => `${m.shot.sequence}>${m.transition.sequence}${m.ambiguous ? '?' : ''}`),
    rivals: result.matches.map((m) => places(m.rivals)),
    areSurelyHit: result.matches.map((m) => m.isSurelyHit),
    confidence: result.matches.map((m) => m.correlationConfidence),
    unmatched: [places(result.unmatchedShots), places(result.unmatchedTransitions)],
    uncertain: [places(result.uncertainShots), places(result.uncertainTransitions)],
  };
}

describe('shots and falling targets', () => {
  // Shots at 0 and 5 with falls at 30 and 35 cost nothing, and 5 + 5 = 10 when swapped. That is
  // within the margin of 15, so both pairs are ambiguous. A fall at 1151 after a shot at 1000
  // costs 151 - 30 = 121, more than the 120 for staying apart, so both stay unmatched.
  it.each<[string, Moment[], Moment[], object]>([
    ['a hit', [0], [30], { pairs: ['0>0'], confidence: [1] }],
    ['a rival that would cost 10 ms more', [0, 10], [30], { pairs: ['0>0?'], confidence: [0.5], unmatched: [[1], []] }],
    ['a rival whose clock is known less well', [[0, 25], 5], [[30, 50]], { pairs: ['0>0?'], rivals: [[1]] }],
    ['a shot after the fall', [0, 50], [30], { pairs: ['0>0'], confidence: [1] }],
    ['two hits that may be swapped', [0, 5], [30, 35], { pairs: ['0>0?', '1>1?'], confidence: [0.5, 0.5] }],
    ['a target that fell by a shot of nobody here', [0, 300], [330, 360], { pairs: ['1>0'], unmatched: [[0], [1]] }],
    ['a fall so late that it is no hit', [0, 1000], [120, 1151], { pairs: ['0>0'], unmatched: [[1], [1]] }],
    ['a late hit with poor clocks', [[0, 20]], [[80, 30]], { pairs: ['0>0'], confidence: [0.75] }],
    ['a shot timed too badly', [[0, 75.001]], [30], { pairs: [], uncertain: [[0], []] }],
    ['clocks that are poor together', [[0, 50]], [[80, 50.001]], { pairs: ['0>0'], uncertain: [[0], [0]] }],
    ['a fall that is too late even for such clocks', [[0, 50]], [[132, 51]], { pairs: [] }],
    ['another shot beside them', [[0, 50], 20], [[30, 51]], { pairs: ['1>0?'], rivals: [[0]] }],
    ['a usable fall beside an uncertain one', [[0, 50]], [[30, 60], 40], { pairs: ['0>1'], uncertain: [[0], [0]] }],
    ['no usable shot', [[0, Infinity]], [[30, 80]], { pairs: [], uncertain: [[0], []] }],
  ])('%s', (_, shots, falls, expected) => {
    expect(correlate(shots, falls)).toMatchObject(expected);
  });

  it('do not meet when the target rose, or was lowered by its motor', () => {
    // Both come at the ideal 30 ms, so only the way the target moved can rule them out. They are
    // dropped before the pairing, hence not even unmatched.
    const moved = [fall(30, 1, { raised: true }), fall(30, 2, { actuatorDriven: true })];
    const result = correlator.correlate([shot(0, 1)], moved);
    expect(result).toMatchObject({ matches: [], unmatchedTransitions: [], uncertainTransitions: [] });
  });

  it('are as clear in a row without a gap as alone, however long it is', () => {
    // Several falls lie within 350 ms of a shot, so the row has no gap at which to cut it. The
    // shot before is still no rival: its delay of 130 ms costs 100, far over the margin.
    const row = Array.from({ length: 400 }, (_, index) => index * 100);
    const late = row.map((ms) => ms + 30);
    expect(correlate(row, late).pairs).toEqual(row.map((_, index) => `${index}>${index}`));
  });

  it('are paired as by trying every way', () => {
    const random = seeded(42);
    for (let round = 0; round < 400; round++) {
      const moments = (size: number) => Array.from({ length: size }, () => Math.floor(random() * 500));
      const shots = moments(1 + Math.floor(random() * 5));
      const falls = moments(1 + Math.floor(random() * 5));
      const { pairs, rivals, areSurelyHit } = correlate(shots, falls);
      const chosen = pairs.map((pair) => pair.replace('?', ''));
      const best = cheapest(shots, falls);
      expect(costOf(chosen, shots, falls), `${shots} ${falls}`).toEqual(best);
      const isAlmostBest = (cost: number) => cost <= best + 15;
      chosen.forEach((pair, index) => {
        const [row = 0, column = 0] = pair.split('>').map(Number);
        const others = shots.flatMap((_, other) => {
          // The other shot and this fall are kept out of the search, then paired by force: the 120
          // that `cheapest` charged for the idle shot come off and the cost of the pair goes on. A
          // pair that cannot be made costs Infinity and is no rival.
          const rest = cheapest(shots, falls, (shot, fall) => shot !== other && fall !== column);
          const whole = rest - apartMs + costMs(shots[other], falls[column]);
          return other !== row && isAlmostBest(whole) ? other : [];
        });
        const isContested = isAlmostBest(cheapest(shots, falls, (shot, fall) => shot !== row || fall !== column));
        // Barring the whole row leaves this shot without a hit; barring one pair, as above, still
        // lets it take another fall.
        const mayHaveMissed = isAlmostBest(cheapest(shots, falls, (shot) => shot !== row));
        expect(
          [pairs[index]?.endsWith('?'), rivals[index], areSurelyHit[index]],
          `${pair} of ${shots} ${falls}`,
        ).toEqual([isContested, others, !mayHaveMissed]);
      });
    }
  });
});

/** What it costs that a shot has hit nothing. */
const apartMs = 120;

const costMs = (shotMs = 0, fallMs = 0) => {
  const delay = fallMs - shotMs;
  return delay >= 0 && delay <= 350 ? Math.abs(delay - 30) : Infinity;
};

function costOf(pairs: readonly string[], shots: readonly number[], falls: readonly number[]): number {
  // Starts with all shots apart, and each pair swaps 120 for its own cost: two shots with one pair
  // 40 ms apart cost 240 - 120 + 10 = 130.
  return pairs.reduce((sum, pair) => {
    const [row = 0, column = 0] = pair.split('>').map(Number);
    return sum - apartMs + costMs(shots[row], falls[column]);
  }, apartMs * shots.length);
}

/** Of the pairs that may be made. */
function cheapest(
  shots: readonly number[],
  falls: readonly number[],
  mayPair = (_row: number, _column: number) => true,
  row = 0,
  taken = 0,
): number {
  if (row === shots.length) return 0;
  let best = apartMs + cheapest(shots, falls, mayPair, row + 1, taken);
  falls.forEach((fallMs, column) => {
    const cost = costMs(shots[row], fallMs);
    // `taken` has one bit for each fall: with falls 0 and 2 gone it is 5, and 5 & (1 << 2) keeps
    // later shots from fall 2.
    if (cost === Infinity || taken & (1 << column) || !mayPair(row, column)) return;
    best = Math.min(best, cost + cheapest(shots, falls, mayPair, row + 1, taken | (1 << column)));
  });
  return best;
}

function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

describe('the key of a transition', () => {
  const origin = { hubSerial: 'KTH-1', hubBootId: 5, targetUid: '0A', syncId: 5, targetLocalUs: 99 };

  // With an epoch the key does without the hub and its boot; without one it spells out both and
  // the whole reading.
  it.each([
    [{ ...origin, journalEpoch: 3 }, '0A:3:8'],
    [origin, 'KTH-1:5:0A:legacy:5:8:99:false'],
    [{ ...origin, targetUid: undefined }, undefined],
  ])('%j is %s', (from, key) => {
    expect(fall(0, 8, from).provenanceKey).toBe(key);
  });
});
