/*
 * Feeds `DeviceClock` with exchanges over a simulated slow radio and checks how narrow its spans
 * become. `ask` makes the four timestamps of an exchange, and `errorAt` gives half the span in
 * milliseconds after checking that the true moment lies inside it.
 */
import { expect, it } from 'vitest';
import { DeviceClock, halfWidthOf, middleOf } from './device-clock';

/** The device's clock shows this much less. */
const aheadUs = 1_700_000_000_000_000;
const intervalUs = 50_000;
/** Packets travel at the radio's ticks only. */
const atTick = (us: number) => Math.ceil(us / intervalUs) * intervalUs;

/**
 * A question sent at 1000 arrives at 50000, is answered at 50500 and heard at 100000: the bounds
 * lie 49000 below and 49500 above the true difference, hence the 49 ms below.
 */
function ask(clock: DeviceClock, sentUs: number, deviceAheadUs = aheadUs): void {
  const receivedUs = atTick(sentUs);
  const toldUs = receivedUs + 500;
  const heardUs = atTick(toldUs);
  clock.exchanged({
    sentUs: sentUs + deviceAheadUs,
    receivedUs,
    toldUs,
    heardUs: heardUs + deviceAheadUs,
  });
}

const errorAt = (clock: DeviceClock, deviceUs: number, deviceAheadUs = aheadUs) => {
  const span = clock.at(deviceUs);
  if (!span) return undefined;
  expect(Math.abs(middleOf(span) - deviceUs - deviceAheadUs)).toBeLessThanOrEqual(halfWidthOf(span) + 100);
  return Math.round(halfWidthOf(span) / 1000);
};

it('knows a moment of the device the better the more was said, however slow the radio is', () => {
  const clock = new DeviceClock();
  expect(errorAt(clock, 0)).toBeUndefined();
  ask(clock, 1000);
  expect(errorAt(clock, 60_000)).toBe(49);
  for (const us of [112_000, 225_000, 347_000]) ask(clock, us);
  expect(errorAt(clock, 400_000)).toBe(26);
  // It tells of something by itself shortly before a tick.
  clock.heard(500_000 + aheadUs, 495_000);
  // The last question waited 3000 and this message 5000, so the span is about 8000 wide. A minute
  // of drift adds some 6000 on either side, which makes 10 ms.
  expect(errorAt(clock, 500_000)).toBe(4);
  // A minute without a word.
  expect(errorAt(clock, 60_500_000)).toBe(10);
});

it('begins anew when one of the clocks was set', () => {
  for (const stepUs of [-300_000, 300_000]) {
    const clock = new DeviceClock();
    for (const us of [1000, 112_000, 249_000]) ask(clock, us);
    // A step back already contradicts the lower bound in `heard`; a step forward shows only when
    // `exchanged` compares the question's own difference with the upper bound.
    ask(clock, 310_000, aheadUs + stepUs);
    expect(errorAt(clock, 400_000, aheadUs + stepUs)).toBeLessThanOrEqual(50);
  }
});
