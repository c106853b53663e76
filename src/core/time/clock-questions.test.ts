/*
 * Plays a radio on a simulated clock and checks that `askBetweenTicks` soon sends a question at
 * most 6 ms before a tick. `ask` moves `nowMs` on without real waiting and notes in `waits` how
 * long a question stood before its tick.
 */
import { expect, it } from 'vitest';
import { askBetweenTicks } from './clock-questions';

it.each([
  [50, 1, 0],
  [47, 20, 0],
  [30, 13, 0],
  [15, 7, 0],
  [45, 20, 2],
])(
  'an answer tells a device its time within some milliseconds, though the radio has a tick each %i ms',
  async (tickMs, firstMs, ticksForOthers) => {
    let nowMs = firstMs;
    const waits: number[] = [];
    const ask = async (pauseMs: number) => {
      // A real pause ends 1 ms late, as timers do; a pause of 0 adds nothing.
      nowMs += pauseMs && pauseMs + 1;
      const askedMs = nowMs;
      const receivedMs = (Math.floor(askedMs / tickMs) + 1) * tickMs;
      waits.push(receivedMs - askedMs);
      // With ticks of 45 ms the held-up answer takes 180 ms; half of that is 90, above the limit
      // of 60, so the ticks are measured again.
      const isHeldUp = waits.length === 2;
      nowMs = receivedMs + tickMs * (isHeldUp ? 1 + ticksForOthers : 1);
      return nowMs - askedMs;
    };
    await askBetweenTicks(ask);
    expect(Math.min(...waits)).toBeLessThanOrEqual(6);
    expect(waits.length).toBeLessThanOrEqual(6);
  },
);
