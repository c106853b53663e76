import { expect, it } from 'vitest';
import { askBetweenTicks } from './clock-questions';

it.each([
  [50, 1],
  [47, 20],
  [30, 13],
  [15, 7],
])(
  'an answer tells a device its time within some milliseconds, though the radio has a tick each %i ms',
  async (tickMs, firstMs) => {
    let nowMs = firstMs;
    const waits: number[] = [];
    const ask = async () => {
      const askedMs = nowMs;
      const receivedMs = (Math.floor(askedMs / tickMs) + 1) * tickMs;
      waits.push(receivedMs - askedMs);
      nowMs = receivedMs + tickMs;
      return nowMs - askedMs;
    };
    await askBetweenTicks(ask, async (ms) => {
      nowMs += ms + 1;
    });
    expect(Math.min(...waits)).toBeLessThanOrEqual(6);
    expect(waits.length).toBeLessThanOrEqual(5);
  },
);
