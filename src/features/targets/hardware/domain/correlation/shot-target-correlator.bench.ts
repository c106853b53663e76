/*
 * Times the pairing of 4096 shots with as many falls at three rates of fire, beside a bare double
 * loop over the slowest evening as a yardstick. The evenings are built once, while the module
 * loads, so their making is not measured, and the fixed seed gives the same events in every run.
 */
import { bench, describe } from 'vitest';
import { ShotTargetCorrelator } from './shot-target-correlator';
import { TimedShot, TimedTargetTransition } from './timed-events';

const held = 4096;
const correlator = new ShotTargetCorrelator();

/** Shots at this distance on average, each followed by the fall of a target. */
function firing(everyMs: number) {
  let seed = 7;
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647;
  };
  let nowUs = 0;
  // random() averages a half, so a step averages everyMs milliseconds: for 200 it lies between 0
  // and 400 ms.
  const times = Array.from({ length: held }, () => (nowUs += random() * 2000 * everyMs));
  const shots = times.map(
    (timeUs, sequence) =>
      new TimedShot({ deviceIdentity: 'KELO', bootId: 'AB', sessionId: 1, sequence, timeUs, uncertaintyUs: 2000 }),
  );
  const falls = times.map(
    (timeUs, sequence) =>
      new TimedTargetTransition({
        address: 1 + (sequence % 40),
        sequence,
        raised: false,
        actuatorDriven: false,
        timeUs: timeUs + random() * 90_000,
        uncertaintyUs: 52_000,
        syncId: 1,
        targetLocalUs: timeUs,
      }),
  );
  return { shots, falls };
}

const evenings = {
  'a shot a second': firing(1000),
  'five shots a second': firing(200),
  'twenty shots a second': firing(50),
};

describe('4096 shots and as many falls', () => {
  const { shots, falls } = evenings['a shot a second'];
  bench('each shot merely compared with each fall', () => {
    let near = 0;
    for (const shot of shots) for (const fall of falls) if (Math.abs(fall.timeUs - shot.timeUs) < 350_000) near += 1;
    // A fall comes less than 90 ms after its own shot, so at least 4096 pairs are near.
    if (near < held) throw new Error('Every fall follows a shot.');
  });

  for (const [name, evening] of Object.entries(evenings)) {
    bench(name, () => void correlator.correlate(evening.shots, evening.falls));
  }
});
