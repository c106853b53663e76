/*
 * Registers the tests for a clock with a wall time that can be set and a monotonic time that
 * cannot. The stage moves time by hand, so exact differences can be expected.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { Clock } from '@/platform/ports';

interface ClockStage {
  readonly clock: Clock;
  pass(ms: number): void;
  /** The device sleeps: only its wall clock goes on. */
  sleep(ms: number): void;
  setWallBack(ms: number): void;
  end?(): void;
}

export function clockContract(prepare: () => ClockStage): void {
  let stage: ClockStage;
  beforeEach(() => {
    stage = prepare();
  });
  afterEach(() => stage.end?.());

  // Nothing is awaited between the two readings, so a clock that caught up only later would fail.
  // Milliseconds go in and microseconds come out: 2500 gives 2_500_000.
  const elapsed = (change: () => void) => {
    const before = stage.clock.monotonicUs();
    change();
    return stage.clock.monotonicUs() - before;
  };

  it('counts integer microseconds', () => {
    stage.pass(0.3);
    expect(Number.isInteger(stage.clock.wallUs())).toBe(true);
    expect(Number.isInteger(stage.clock.monotonicUs())).toBe(true);
  });

  it('counts the time the device sleeps, at once', () => {
    expect(elapsed(() => stage.pass(2500))).toBe(2_500_000);
    expect(elapsed(() => stage.sleep(3_600_000))).toBe(3_600_000_000);
    expect(elapsed(() => stage.pass(10))).toBe(10_000);
  });

  it('goes on steadily when the wall clock is set back', () => {
    const wallUs = stage.clock.wallUs();
    expect(elapsed(() => stage.setWallBack(60_000))).toBe(0);
    expect(stage.clock.wallUs()).toBe(wallUs - 60_000_000);
    // After a step back of 60 s the next 10 ms must count in full, not only once the wall clock
    // has caught up.
    expect(elapsed(() => stage.pass(10))).toBe(10_000);
  });
}
