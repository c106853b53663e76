/*
 * Runs the shared clock contract on WebClock, with sleep played as a jump of the wall clock alone.
 */
import { vi } from 'vitest';
import { clockContract } from '@/platform/contracts/clock';
import { WebClock } from './clock';

clockContract(() => {
  // Has to precede the WebClock, which reads both clocks and starts its interval when it is made.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date', 'performance'] });
  return {
    clock: new WebClock(),
    pass: (ms) => vi.advanceTimersByTime(ms),
    sleep: (ms) => vi.setSystemTime(Date.now() + ms),
    setWallBack: (ms) => vi.setSystemTime(Date.now() - ms),
    end: () => vi.useRealTimers(),
  };
});
