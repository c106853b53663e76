import { vi } from 'vitest';

/** Until the call of its result the range's time runs as fast as the machine allows. */
export function hurryTime(): () => void {
  const nextTurn = setImmediate;
  vi.useFakeTimers();
  let running = true;
  const run = async () => {
    while (running) {
      await vi.advanceTimersByTimeAsync(5);
      await new Promise((resolve) => nextTurn(resolve));
    }
  };
  void run();
  return () => {
    running = false;
    vi.useRealTimers();
  };
}
