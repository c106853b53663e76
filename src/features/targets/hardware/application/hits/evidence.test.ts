/*
 * Checks `HitEvidence` from the first told shot to the last forgotten fall, with two games that
 * share one target. The builders place shots and falls on one clock in microseconds, and the local
 * `settle` ends a game: it pairs the open shots, keeps the certain hits and hands both back to the
 * evidence. What one game leaves behind then decides what the next `settle` or `forgetUseless`
 * sees, so the order of calls within a test matters.
 */
import { expect, it } from 'vitest';
import { sourceShot } from '@/features/range/testing/shot-bench';
import { KeptShot, TimedTargetTransition } from '../../domain';
import { HitEvidence } from './evidence';
import { isCertain, tallyOf } from './hit-tally';

const second = 1_000_000;

/**
 * `ms` counts from 10 s on the clock, so 5000 becomes 15,000,000 µs. Both ends of the span are
 * equal, which leaves the moment of firing without any doubt.
 */
function shot(sequence: number, ms: number, gameId: string): KeptShot {
  const firedBetween = { earliestUs: 10 * second + ms * 1000, latestUs: 10 * second + ms * 1000 };
  return new KeptShot({ event: sourceShot(sequence, { firedBetween }), gameId, gameLaneId: 'lane' });
}

/**
 * `sequence` has to differ within a test: the other parts of the origin are fixed, and `addFall`
 * refuses a key that it already holds.
 */
function fall(sequence: number, ms: number, uncertaintyUs = 0): TimedTargetTransition {
  const movement = { address: 1, sequence, raised: false, actuatorDriven: false, syncId: 7, targetLocalUs: 1 };
  const origin = { hubSerial: 'KTH-0001', hubBootId: 7, targetUid: 'AA', journalEpoch: 9 };
  return new TimedTargetTransition({ ...movement, ...origin, timeUs: 10 * second + ms * 1000, uncertaintyUs });
}

function settle(evidence: HitEvidence, gameId: string): readonly number[] {
  const shots = evidence.openShotsOf(gameId);
  const own = new Set(shots.map(({ key }) => key));
  // `pair` also brings in rival shots of other games, and their matches must not be counted for
  // this one.
  const hits = evidence.pair(shots).matches.filter((match) => own.has(match.shot.captureKey) && isCertain(match));
  evidence.settle({ settled: shots, hits, misses: [] });
  return hits.map((match) => match.shot.sequence);
}

it('what two players may both have hit belongs to neither, whose game ever ends first', () => {
  const evidence = new HitEvidence();
  for (const [sequence, ms, gameId] of [
    [1, 0, 'a'],
    [2, 10, 'b'],
    [3, 5000, 'a'],
    [4, 9000, 'b'],
  ] as const) {
    evidence.addShot(shot(sequence, ms, gameId));
  }
  for (const [sequence, ms] of [
    [1, 30],
    [2, 5030],
    [3, 9030],
  ] as const)
    evidence.addFall(fall(sequence, ms));
  // The fall at 30 ms may come from shot 1 at 0 ms or shot 2 at 10 ms, so only shot 3 with its
  // fall at 5030 ms is certain.
  expect(settle(evidence, 'a')).toEqual([3]);
  // Shot 1 is settled by now, but shot 2 is still open beside it. Both shot 1 and the contested
  // fall must outlast this call, or shot 2 would look like the only candidate.
  evidence.forgetUseless(60 * second);
  expect(settle(evidence, 'b')).toEqual([4]);
  evidence.forgetUseless(60 * second);
  expect([evidence.fallCount, evidence.correlation.unmatchedShots]).toEqual([0, []]);
});

it('two that have hit at the same moment both have their hit, whose target ever it was', () => {
  const evidence = new HitEvidence();
  for (const [sequence, gameId] of [
    [1, 'a'],
    [2, 'b'],
  ] as const) {
    evidence.addShot(shot(sequence, 5 * sequence, gameId));
    evidence.addFall(fall(sequence, 30 + 5 * sequence));
  }
  // The array is evaluated from left to right, so game a takes its shot and a fall away before b
  // is paired.
  expect([settle(evidence, 'a'), settle(evidence, 'b')]).toEqual([[1], [2]]);
});

it('a target that fell while the hub was away for too long to know when may have been hit', () => {
  const evidence = new HitEvidence();
  evidence.addShot(shot(1, 0, 'a'));
  evidence.addFall(fall(1, 90, 180_000));
  const shots = evidence.openShotsOf('a');
  const tally = tallyOf(new Map(shots.map((one) => [one.key, one])), evidence.pair(shots));
  // The fall is known only to within 180 ms. It makes one claim, and the lane has one shot, so at
  // most one hit is missing.
  expect(tally).toMatchObject({ inDoubt: 1, uncounted: { lane: 1 } });
});

it('a fall stays while a shot may still come that has made it', () => {
  const evidence = new HitEvidence();
  evidence.addFall(fall(1, 0));
  evidence.addFall(fall(2, 5000));
  // The first fall is at 10 s and too old for any shot after 12 s; the second, at 15 s, is still
  // ahead of that limit.
  expect(evidence.forgetUseless(12 * second)).toEqual(['AA:9:1']);
  expect(evidence.fallCount).toBe(1);
});
