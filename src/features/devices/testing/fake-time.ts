import { afterEach, beforeEach, vi } from 'vitest';

/** Time passes only when the test says so. Microtasks and the databases' engine go on by themselves. */
export function fakeTime(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
}

/** The tests of this file run in faked time. Diagnostics stay silent. */
export function withFakeTime(): void {
  beforeEach(() => {
    fakeTime();
    vi.spyOn(console, 'debug').mockImplementation(() => {});
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
}
