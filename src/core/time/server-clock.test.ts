/*
 * Checks the estimate of the server's time against a phone clock that moves only when a test moves
 * it. Samples are fed in as if an answer had just arrived, then the time and its error bound are
 * read. Reading the time is not neutral: the clock remembers what it gave out and will not fall
 * behind it without cause, so the order of samples and readings decides many of the results.
 * Restarts are played by handing a snapshot to a new clock on a new phone.
 */
import { describe, expect, it } from 'vitest';
import { RangeApiTiming } from '@/core/api/envelope';
import { ManualClock } from '@/platform/sim/memory';
import { formatUtc, type Instant, parseIso } from './instant';
import { RangeServerClock, RangeServerClockSnapshot } from './server-clock';

const second = 1_000_000;
const at = (time: string) => parseIso(`2025-01-15T${time}Z`, 'utc') as Instant;

function setUp(wall = '12:00:00') {
  const phone = new ManualClock(at(wall));
  const clock = new RangeServerClock(phone);
  /** An answer stamped `serverTime` whose round trip ended just now. */
  const sample = (serverTime: string, { roundTripUs = 0, resolutionUs = 1000 } = {}) =>
    clock.observe(at(serverTime), resolutionUs, timing(phone, roundTripUs));
  // Cuts off the date and its "T", 11 characters. Each call also records the time as given out.
  return { phone, clock, sample, now: () => formatUtc(clock.nowUtc()).slice(11) };
}

function timing(phone: ManualClock, roundTripUs: number): RangeApiTiming {
  return new RangeApiTiming({
    requestedAtUtc: (phone.wallUs() - roundTripUs) as Instant,
    roundTripUs,
    receivedAtMonotonicUs: phone.monotonicUs(),
    // Read anew at each call, so time that passes after the answer came can be counted.
    monotonicNow: () => phone.monotonicUs(),
  });
}

/** The clock of the next start: monotonic time begins anew, the wall clock may have been changed. */
function restart(snapshot: RangeServerClockSnapshot | undefined, wall: string) {
  const next = setUp(wall);
  return { ...next, accepted: next.clock.restore(snapshot) };
}

describe('an estimate of the server time', () => {
  // Half of 200 ms plus the 50 ms since the answer make .150; the error is 1000 for the resolution
  // plus 100,000 for the half trip. An hour at 50 ppm adds 180,000, hence 281,000.
  it('counts half the round trip and the time since the answer', () => {
    const { phone, clock, now } = setUp('09:00:00');
    const answer = timing(phone, 200_000);
    phone.advance(50_000);
    clock.observe(at('12:00:00'), 1000, answer);
    expect(now()).toBe('12:00:00.150Z');
    expect(clock.estimatedUncertaintyUs).toBe(101_000);
    phone.advance(3600 * second);
    expect(now()).toBe('13:00:00.150Z');
    expect(clock.estimatedUncertaintyUs).toBe(281_000);
  });

  // The second sample is 30 ms behind, outside its own error of 1 ms and no better than the
  // estimate. So the time stays, and the error becomes 1000 + 30,000.
  it('never goes back: an earlier sample widens the error instead', () => {
    const { clock, sample, now } = setUp();
    sample('12:00:00.030');
    sample('12:00:00');
    expect(now()).toBe('12:00:00.030Z');
    expect(clock.estimatedUncertaintyUs).toBe(31_000);
  });

  // An answer without a time stamp changes nothing, not even the quality. The first real sample
  // forgets the 15:00 already given out, or the time would creep on from there at half speed.
  it('follows the phone until the first sample, which may set it back', () => {
    const { clock, sample, now } = setUp('15:00:00');
    expect(clock.estimatedUncertaintyUs).toBeUndefined();
    expect(now()).toBe('15:00:00.000Z');
    clock.observe(undefined, undefined, timing(new ManualClock(), 0));
    expect(clock.quality).toBe('unavailable');
    sample('12:00:00');
    expect(now()).toBe('12:00:00.000Z');
    expect(clock.clockOffsetMilliseconds()).toBe(-3 * 3_600_000);
  });
});

describe('an answer that took eight seconds', () => {
  const slow = { roundTripUs: 8 * second };

  // The slow sample says 12:00:04, give or take 4.001 s. The estimate lies within that and has the
  // smaller error, so it is kept.
  it('does not move an estimate that agrees with it', () => {
    const { clock, sample, now } = setUp();
    sample('12:00:00', { roundTripUs: 20_000 });
    sample('12:00:00', slow);
    expect(now()).toBe('12:00:00.010Z');
    expect(clock.estimatedUncertaintyUs).toBe(11_000);
  });

  // The good sample replaces the estimate at once, but 12:00:04 was already given out. Until the
  // truth catches up, time runs at half speed: 2 s later it shows 12:00:05. After 22 s the slow
  // path would show 12:00:15, the sample 12:00:22, and the later one wins. The lead counts as
  // error meanwhile.
  it('was the first one: the next good one corrects it, and time runs slowly until then', () => {
    const { phone, clock, sample, now } = setUp();
    sample('12:00:00', slow);
    expect(now()).toBe('12:00:04.000Z');
    sample('12:00:00');
    expect(now()).toBe('12:00:04.000Z');
    expect(clock.estimatedUncertaintyUs).toBe(1000 + 4 * second);
    phone.advance(2 * second);
    expect(now()).toBe('12:00:05.000Z');
    phone.advance(20 * second);
    expect(now()).toBe('12:00:22.000Z');
    expect(clock.estimatedUncertaintyUs).toBeLessThan(3000);
  });
});

// Six hours of drift have raised the error to 1,081,000, so a sample with 1000 is clearly better
// and is taken although it is behind. The lead over it exceeds 15 s, so the 18:00:00 given out is
// forgotten instead of being slowed down for hours.
it('is set right by two answers when the clock of the machine had jumped ahead by hours', () => {
  const { phone, sample, now } = setUp();
  sample('12:00:00');
  phone.advance(6 * 3600 * second);
  expect(now()).toBe('18:00:00.000Z');
  sample('12:00:30');
  sample('12:00:31');
  expect(now()).toBe('12:00:31.000Z');
});

describe('a restart', () => {
  function snapshot() {
    const { clock, sample } = setUp('12:00:00');
    sample('12:00:00');
    return clock.snapshot();
  }

  // Both rows carry the snapshot's 1000 and a fixed 2 s for the restart. Ten seconds forward add
  // 500 of drift; 200 s backward add those 200 s in full, and the server's time stays where the
  // snapshot left it.
  it.each([
    ['10 s later', '12:00:10', '12:00:10.000Z', 1000 + 500 + 2 * second],
    ['with the phone clock set back 200 s', '11:56:40', '12:00:00.000Z', 1000 + 202 * second],
  ])('%s goes on from the snapshot', (_, wall, expected, uncertaintyUs) => {
    const { accepted, clock, now } = restart(snapshot(), wall);
    expect(accepted).toBe(true);
    expect(clock.quality).toBe('restored');
    expect(now()).toBe(expected);
    expect(clock.estimatedUncertaintyUs).toBe(uncertaintyUs);
  });

  // 301 s back is just over the limit of 300 s. The refused snapshot is kept, so a later attempt
  // works once the wall clock is right.
  it('does not trust a phone clock that was set back further, until somebody sets it right', () => {
    const { accepted, clock, phone, now } = restart(snapshot(), '11:54:59');
    expect([accepted, clock.restoreAgain(), clock.quality]).toEqual([false, false, 'unavailable']);
    phone.setWall(at('12:00:10'));
    expect([clock.restoreAgain(), clock.quality, now()]).toEqual([true, 'restored', '12:00:10.000Z']);
  });

  // The restored estimate is almost six hours ahead, far outside both errors together. After the
  // sample it no longer counts as restored, so the next one, five minutes behind and no better,
  // cannot pull it back.
  it('takes the first sample when a changed phone clock had put the estimate hours ahead', () => {
    const { clock, sample, now } = restart(snapshot(), '18:00:00');
    expect(now()).toBe('18:00:00.000Z');
    sample('12:05:00');
    expect(now()).toBe('12:05:00.000Z');
    expect(clock.estimatedUncertaintyUs).toBe(1000);
    // Only the first one: from now on the estimate rests on the server alone.
    sample('12:00:00');
    expect(now()).toBe('12:05:00.000Z');
  });

  // The lead of 1.5 s is below 15 s, so what was given out still holds and the lead is added to
  // the error.
  it('takes the better first sample, without going behind what it has told since', () => {
    const { clock, sample, now } = restart(snapshot(), '12:00:10');
    expect(now()).toBe('12:00:10.000Z');
    sample('12:00:08.500');
    expect(now()).toBe('12:00:10.000Z');
    expect(clock.estimatedUncertaintyUs).toBe(1000 + 1.5 * second);
  });

  // Digits in a string pass as a number. One microsecond more than a year is already too much for
  // the error.
  it('reads its own snapshot and refuses a damaged one', () => {
    const json = snapshot()?.toJson();
    expect(RangeServerClockSnapshot.tryFromJson(json)?.toJson()).toEqual(json);
    expect(RangeServerClockSnapshot.tryFromJson({ ...json, uncertainty_us: '1500' })?.uncertaintyUs).toBe(1500);
    for (const damage of [
      { version: 2 },
      { uncertainty_us: -1 },
      { uncertainty_us: 31_536_000_000_001 },
      { last_network_sample_at_utc: undefined },
    ]) {
      expect(RangeServerClockSnapshot.tryFromJson({ ...json, ...damage })).toBeUndefined();
    }
  });
});
