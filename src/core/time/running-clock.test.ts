/*
 * Checks how a clock treats time that the tablet may have slept through, with all time simulated.
 * Counters hold the awake time, the assumed sleep and the device's own count; the clock reads the
 * first two, a question to the device the third. A test moves the counters, reads the clock so
 * that it notices the gap, then asks the device and compares what has passed.
 */
import { expect, it } from 'vitest';
import { RunningClock } from './running-clock';

const second = 1_000_000;
const startUs = 1000 * second;

/** A tablet whose clock may have been set while it was awake, and a device that has gone on counting. */
class Evening {
  private awakeUs = 0;
  private assumedUs = 0;
  private deviceUs = 0;
  /**
   * Has to stand below the counters: the constructor calls these functions at once and would
   * compute NaN from fields not yet set.
   */
  readonly clock = new RunningClock({
    wallUs: () => startUs + this.awakeUs + this.assumedUs,
    monotonicUs: () => this.awakeUs + this.assumedUs,
    assumedSleepUs: () => this.assumedUs,
  });

  pass(seconds: number): void {
    this.awakeUs += seconds * second;
    this.deviceUs += seconds * second;
  }

  /** Awake: its clock is set forward. */
  leap(seconds: number, state: 'asleep' | 'awake'): void {
    this.assumedUs += seconds * second;
    if (state === 'asleep') this.deviceUs += seconds * second;
  }

  ask(during = () => {}, isKnown = true) {
    const { clock } = this;
    const askedUs = clock.nowUs;
    const expectedUs = startUs + this.deviceUs;
    during();
    const expected = isKnown ? { earliestUs: expectedUs, latestUs: expectedUs } : undefined;
    return clock.check({ askedUs, answeredUs: clock.nowUs }, expected);
  }

  get passed(): number {
    return (this.clock.nowUs - startUs) / second;
  }
}

// The device's lead is held against half the assumed sleep. After a sleep of 3600 s it leads by
// 3600 s, more than 1800 s, so all of it passes; after a clock set by 2 s it leads by 0 s, not
// more than 1 s, so nothing does. Without an expected time the lead counts as infinite.
it.each([
  ['has slept', 'asleep', 3600, true, 3610],
  ['was set forward', 'awake', 3600, true, 10],
  ['was set forward by a little', 'awake', 2, true, 10],
  ['has slept as far as anybody knows: the device is new', 'asleep', 60, false, 70],
] as const)('a device says whether the tablet %s', (_, state, seconds, isKnown, passed) => {
  const evening = new Evening();
  evening.pass(10);
  evening.leap(seconds, state);
  expect([evening.passed, evening.clock.isInDoubt]).toEqual([10, true]);
  const nowUs = startUs + passed * second;
  expect(evening.ask(undefined, isKnown)).toEqual({ askedUs: nowUs, answeredUs: nowUs });
  expect([evening.passed, evening.clock.isInDoubt]).toEqual([passed, false]);
});

// Asked at 0 s, but the doubt begins at 1 s, so the first answer is dropped and the doubt stays.
// The second question is asked at 1 s, finds the device 60 s ahead and adds them: 61 s.
it('an answer that was on its way when the tablet fell asleep tells nothing; the next one does', () => {
  const evening = new Evening();
  const fallAsleep = () => {
    evening.pass(1);
    evening.leap(60, 'asleep');
  };
  expect(evening.ask(fallAsleep)).toBeUndefined();
  evening.ask();
  expect(evening.passed).toBe(61);
});

it('where no device is there the tablet has slept', () => {
  const evening = new Evening();
  evening.leap(60, 'asleep');
  // This reading matters: the doubt starts when the clock is first read after the gap. At 61 s it
  // has lasted longer than 60 s, and the assumed sleep is added: 61 + 60 = 121.
  expect(evening.passed).toBe(0);
  evening.pass(61);
  expect(evening.passed).toBe(121);
  expect(evening.clock.awakeUs).toBe(61 * second);
});
