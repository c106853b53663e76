/*
 * Tests how weather shapes a link, from the radio a page would use down to a trial peripheral,
 * without boards. Time is faked, so a promise that waits for the radio settles only while the test
 * advances the clock. Each test therefore starts an operation, moves time on and only then awaits
 * the result.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { trialDevice } from '@/platform/contracts/ble-device';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { trialId, trialPeripheral } from '@/platform/sim/testing/trial-peripheral';
import { type Weather, weathers } from '@/platform/sim/weather';
import { BoardYard } from '../boards/board-yard';
import { RangeAir } from './range-air';

beforeEach(() => {
  // `performance` is faked with the timers, so the measured moments follow the advanced clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

async function connected(weather: Weather) {
  const peripheral = trialPeripheral();
  const central = await listeningRadio(
    new RangeAir(
      new BoardYard([]),
      () => [peripheral],
      () => weather,
    ),
  );
  const device = central.device(trialId);
  const ready = device.connect(9000).then(() => device.discover(9000));
  // Awaiting `ready` before this line would hang, as nothing else moves the clock.
  await vi.advanceTimersByTimeAsync(200);
  const found = await ready;
  const echo = found.find(({ uuid }) => uuid === trialDevice.echo);
  if (!echo) throw new Error('The device has no echo.');
  return { device, peripheral, echo };
}

it('carries packets only at the ticks of the link, and only so many at each', async () => {
  const { peripheral, echo } = await connected(weathers.ordinary);
  const arrivals: number[] = [];
  await Promise.all([
    echo.notify(() => arrivals.push(performance.now()), vi.fn(), 9000),
    vi.advanceTimersByTimeAsync(90),
  ]);
  const begin = performance.now();
  for (let at = 0; at < 8; at += 1) peripheral.report(echo, Uint8Array.of(at));
  await vi.advanceTimersByTimeAsync(100);
  const ticks = [...new Set(arrivals)];
  // Eight reports with just two arrival times: they shared two ticks, 30 ms apart.
  expect(ticks).toHaveLength(2);
  expect((ticks[1] ?? 0) - (ticks[0] ?? 0)).toBeCloseTo(30);
  expect((ticks[0] ?? 0) - begin).toBeLessThanOrEqual(31);

  const asked = performance.now();
  const answer = echo.read(9000).then(() => performance.now() - asked);
  await vi.advanceTimersByTimeAsync(100);
  // A read travels both ways and waits for a tick on each, so it takes longer than one interval.
  expect(await answer).toBeGreaterThan(30);
});

it('breaks links in a storm', async () => {
  const { device } = await connected(weathers.storm);
  // The link may last its longest, and the tablet then notices nothing for the longest silence.
  await vi.advanceTimersByTimeAsync(weathers.storm.linkLastsMs[1] + weathers.storm.silentMs[1]);
  expect(device.connected).toBe(false);
});

it('does not take the late end of a lost link for that of the next one', async () => {
  const peripheral = trialPeripheral();
  // Equal ends fix the silence at 1000 ms, so the old link's end would fall due at about 1001 ms.
  const weather: Weather = { ...weathers.ordinary, silentMs: [1000, 1000] };
  const air = new RangeAir(
    new BoardYard([]),
    () => [peripheral],
    () => weather,
  );
  const device = (await listeningRadio(air)).device(trialId);
  const first = device.connect(9000).catch(() => 'lost');
  await vi.advanceTimersByTimeAsync(1);
  peripheral.dropLink();
  await vi.advanceTimersByTimeAsync(200);
  expect(await first).toBe('lost');
  // Begun at about 201 ms, while the first link is lost but not yet ended.
  const second = device.connect(9000);
  // Runs well past 1001 ms, where a leftover timer would close the second link.
  await vi.advanceTimersByTimeAsync(2000);
  await second;
  expect(device.connected).toBe(true);
});
