import { expect, it, vi } from 'vitest';
import { RangeApiException } from '@/core/api';
import { sleep } from '@/core/async';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { timerClock } from '@/features/devices/testing/simulated-fleet';
import { LocationClosed, rangeOfflineRetryDelay } from '@/features/offline/application/location-closed';
import { CurrentLocation, type Place } from './current-location';

withFakeTime();

const place = (key: string): Place => ({ key, accountId: 'usr', organizationId: 'org', locationId: key });

/** Opening and leaving take time; what runs is counted. */
function range() {
  const log: string[] = [];
  // An opening counts from its start until it fails or its runtime has been left, so `most` above
  // 1 would mean that two locations overlapped.
  const running = { now: 0, most: 0 };
  let failure: Error | undefined;
  const location = new CurrentLocation<string>(
    {
      async open({ key }, signal) {
        running.now += 1;
        running.most = Math.max(running.most, running.now);
        try {
          // The signal is checked every 25 ms, so an aborted opening ends at the next step instead
          // of after 100 ms.
          for (let step = 0; step < 4; step += 1) {
            await sleep(25);
            signal.throwIfAborted();
          }
          // Read at the end of the opening, so `failWith` also reaches an opening that is under
          // way.
          if (failure) throw failure;
          return key;
        } catch (error) {
          running.now -= 1;
          throw error;
        }
      },
      begin: (key) => log.push(`begin ${key}`),
      async leave(key, reason) {
        // Without a runtime there is nothing to count down: a failed opening has already done so
        // itself.
        if (!key) return;
        await sleep(50);
        running.now -= 1;
        log.push(`leave ${key}: ${reason}`);
      },
    },
    timerClock,
  );
  return { location, log, running, failWith: (error?: Error) => (failure = error) };
}

it('runs one location at a time, however quickly others are chosen', async () => {
  const { location, log, running } = range();
  void location.goTo(place('A'), 'scope_access_lost');
  await vi.advanceTimersByTimeAsync(200);
  // Counted from the choice of B: the old A is left at 50 ms and B is skipped. C opens at 50, is
  // aborted at 60 and ends at 75; the new A opens at 75, is aborted at 90 and ends at 100. D then
  // opens undisturbed and begins at 200.
  for (const key of ['B', 'C', 'A', 'D']) {
    void location.goTo(place(key), 'scope_access_lost');
    expect(location.runtime).toBeUndefined();
    await vi.advanceTimersByTimeAsync(30);
  }
  await vi.advanceTimersByTimeAsync(1000);
  expect(location.runtime).toBe('D');
  expect(log).toEqual(['begin A', 'leave A: scope_access_lost', 'begin D']);
  void location.goTo(undefined, 'session_ended');
  await vi.advanceTimersByTimeAsync(1000);
  expect(log.at(-1)).toBe('leave D: session_ended');
  expect(running).toEqual({ now: 0, most: 1 });
});

it('tells why a location is closed, and opens it on demand', async () => {
  const { location, log, failWith } = range();
  failWith(new LocationClosed('Нет связи.'));
  void location.goTo(place('A'), 'scope_access_lost');
  await vi.advanceTimersByTimeAsync(200);
  expect(location.gate).toEqual({ message: 'Нет связи.', isRetrying: false });
  // The key is already wanted, so this opens nothing; a closed location needs `retry`.
  void location.goTo(place('A'), 'scope_access_lost');
  await vi.advanceTimersByTimeAsync(200);
  expect(log).toEqual([]);

  failWith(new Error('disk I/O error'));
  void location.retry();
  // The gate changes before the first await in `retry`, so no time has to pass.
  expect(location.gate?.isRetrying).toBe(true);
  await vi.advanceTimersByTimeAsync(200);
  expect(location.gate?.message).toMatch(/^Не удалось проверить локальное хранилище/);

  failWith(undefined);
  void location.retry();
  // The second call finds `isRetrying` set and returns, hence a single `begin A`.
  void location.retry();
  await vi.advanceTimersByTimeAsync(400);
  expect([location.gate, location.runtime, log]).toEqual([undefined, 'A', ['begin A']]);
});

const refused = (details?: object) =>
  new RangeApiException({ code: 'rate_limit_exceeded', message: 'Позже.', statusCode: 429, details });

it('holds the retry back for as long as the server asks', async () => {
  const { location, failWith } = range();
  failWith(new LocationClosed('Позже.', refused({ retry_after: 15 })));
  void location.goTo(place('A'), 'scope_access_lost');
  await vi.advanceTimersByTimeAsync(100);
  failWith(undefined);
  // The opening failed at the present instant, so the pause ends 15e6 µs, or 15 s, from now.
  expect(location.gate?.retryAvailableAt).toBe(timerClock.wallUs() + 15e6);
  void location.retry();
  await vi.advanceTimersByTimeAsync(14_000);
  expect(location.runtime).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1000);
  expect(location.gate?.retryAvailableAt).toBeUndefined();
  void location.retry();
  await vi.advanceTimersByTimeAsync(200);
  expect(location.runtime).toBe('A');
});

it('counts the time that the tablet slept, while its timers stood still', async () => {
  const { location, failWith } = range();
  failWith(new LocationClosed('Позже.', refused({ retry_after: 3600 })));
  void location.goTo(place('A'), 'scope_access_lost');
  await vi.advanceTimersByTimeAsync(100);
  failWith(undefined);
  // Moves the wall clock without firing timers. The clock lands exactly on the permitted instant,
  // which `mustWait` no longer holds back.
  vi.setSystemTime(Date.now() + 3_600_000);
  void location.retry();
  await vi.advanceTimersByTimeAsync(200);
  expect(location.runtime).toBe('A');
});

// A usable `retry_after` is rounded up and kept within 1 to 3600: 2.2 gives 3, 7200 gives 3600. A
// refusal without one gives 60.
it.each([
  [refused(), 60],
  [refused({ retry_after: 0 }), 1],
  [refused({ retry_after: 7200 }), 3600],
  [refused({ retry_after: 2.2 }), 3],
  [refused({ retry_after: '15' }), 15],
  [refused({ retry_after: 'soon' }), 60],
  [new RangeApiException({ code: 'internal_error', message: '', statusCode: 500 }), undefined],
  [new Error('no server'), undefined],
])('%s asks for a pause of %s seconds', (error, seconds) => {
  expect(rangeOfflineRetryDelay(error)).toBe(seconds);
});
