/*
 * Checks on a simulated console how a location is first opened: what the gate says when the server
 * fails or is out of reach, how often the offline access is downloaded, and what a restart shows
 * before the session is confirmed. Timers and clocks are faked before a case, so waiting costs no
 * real time.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './testing/whole-console';

let tablet: WholeConsole;

beforeEach(() => {
  // Just these are replaced; promises still settle by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
});
afterEach(async () => {
  // The console ends while the fake timers are still in place, so that what it clears are the
  // timers it has set.
  await tablet.end();
  vi.useRealTimers();
});

const downloads = () => tablet.wire.sent.filter((action) => action === 'offline.bootstrap').length;

it('keeps a location closed that could not go on without the server, until the server helps', async () => {
  tablet = new WholeConsole();
  // A status of 500 leads to the gate that blames the server; the outage below leads to the one
  // that asks for the internet.
  tablet.play({ fail: { 'offline.bootstrap': { status: 500, code: 'internal_error' } } });
  await tablet.signIn('owner');
  await until(() => tablet.screen === 'closedLocation', 'the gate');
  expect(tablet.user.location.gate?.message).toBe(
    'Сервер не завершил подготовку этой точки. Проверьте интернет и повторите.',
  );

  tablet.play({ fail: {}, outage: true });
  await done(tablet.user.location.retry());
  expect(tablet.user.location.gate?.message).toBe(
    'Для первой подготовки этой точки один раз подключитесь к интернету.',
  );
  expect(tablet.application.session.state).toBe('signedInOffline');

  tablet.play({ outage: false });
  await done(tablet.user.location.retry());
  expect(tablet.screen).toBe('shell');
  expect(tablet.application.session.state).toBe('signedIn');
});

it('opens a location once without a second download of its offline access', async () => {
  tablet = await WholeConsole.signedIn('operator');
  await passTime(10_000);
  expect(tablet.wire.sent).toContain('health');
  expect(downloads()).toBe(1);
});

it('waits after a restart until the server has confirmed the session, before it calls the tablet offline', async () => {
  tablet = await WholeConsole.signedIn();
  const { entries } = tablet.platform.secure;
  for (const key of [...entries.keys()]) if (key.includes('offline_grant')) entries.delete(key);
  // Holds the confirmation back, so that the state between restart and answer can be looked at.
  const answer = tablet.wire.hold('me');
  await tablet.restart();
  await until(() => tablet.screen === 'Подготавливаем оборудование…', 'the opening');
  expect(tablet.application.session.state).toBe('signedInOffline');
  answer();
  await until(() => tablet.screen !== 'Подготавливаем оборудование…', 'the end of the opening');
  expect(tablet.screen).toBe('shell');
});
