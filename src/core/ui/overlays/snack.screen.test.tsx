/*
 * Checks how long notices stay and what replaces them, with fake timers in place of waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { SnackHost, showSnack } from './snack';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // The notices live in shared state, so their remaining timers run out before real time returns.
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
});

const refusal = 'Не все привода остановлены.';

it('an error outlasts what is said of other lanes, and goes when it is tapped or its lane has news', async () => {
  const { container } = await render(<SnackHost />);
  const shown = () => [...container.querySelectorAll('.MuiAlert-message')].map(({ textContent }) => textContent);
  const after = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return shown();
  };
  showSnack(refusal, { tone: 'error', about: 'all' });
  showSnack('Игра запущена', { about: 'lane 3' });
  // Adds up to 3900, 4100, 11900 and 12100 ms: just before and after the usual 4000 and the 12000
  // of an error.
  expect(await after(3900)).toEqual([refusal, 'Игра запущена']);
  expect(await after(200)).toEqual([refusal]);
  expect(await after(7800)).toEqual([refusal]);
  expect(await after(200)).toEqual([]);

  showSnack(refusal, { tone: 'error', about: 'all' });
  // The same `about` as the error, so it replaces it at once.
  showSnack('Все игры остановлены.', { about: 'all' });
  expect(await after(0)).toEqual(['Все игры остановлены.']);

  showSnack(refusal, { tone: 'error' });
  await after(0);
  container.querySelector<HTMLElement>('[role=alert]')?.click();
  expect(await after(0)).toEqual([]);
});
