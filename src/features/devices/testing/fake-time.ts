import { afterEach, beforeEach, vi } from 'vitest';

/** Time passes only when the test says so. Microtasks and the databases' engine go on by themselves. */
export function fakeTime(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
}

/** The tests of this file run in faked time. */
export function withFakeTime(): void {
  beforeEach(() => {
    fakeTime();
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
}
