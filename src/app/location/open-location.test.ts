/*
 * Drives a whole simulated console through opening, retrying, leaving and switching locations, and
 * checks the screen and the message the operator ends up with. A case bends the server's behaviour
 * with `play`, `wire.hold` or `wire.change`, waits with `until` for a screen, then reads the
 * outcome. The cases share `tablet`, which a case has to assign before anything else, because the
 * hook after it ends whatever console the variable holds.
 */
import { afterEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { WholeConsole } from '../testing/whole-console';

let tablet: WholeConsole;

withFakeTime();
afterEach(() => tablet.end());

/**
 * Counts from everything sent so far, so one repeated download at any point of a test raises the
 * result above 1.
 */
const downloads = () => tablet.wire.sent.filter((action) => action === 'offline.bootstrap').length;

it('keeps a location closed that could not go on without the server, until the server helps', async () => {
  tablet = new WholeConsole();
  tablet.play({ fail: { 'offline.bootstrap': { status: 500, code: 'internal_error' } } });
  await tablet.signIn('owner');
  await until(() => tablet.screen === 'closedLocation', 'the gate');
  expect(tablet.user.location.gate?.message).toBe(
    'Сервер не завершил подготовку этой точки. Проверьте интернет и повторите.',
  );

  // The server stops failing but can no longer be reached, and nothing has been downloaded yet.
  // The gate stays, its message turns from the server's failure to the missing internet, and the
  // session counts as offline.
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
  // Ten seconds leave room for a late second download. The `health` request shows that the console
  // has talked to the server beyond the download itself.
  await passTime(10_000);
  expect(tablet.wire.sent).toContain('health');
  expect(downloads()).toBe(1);
});

it('waits after a restart until the server has confirmed the session, before it calls the tablet offline', async () => {
  tablet = await WholeConsole.signedIn();
  const { entries } = tablet.platform.secure;
  // Without a stored grant the restarted console cannot open the location from its own storage and
  // depends on the server.
  for (const key of [...entries.keys()]) if (key.includes('offline_grant')) entries.delete(key);
  // While this answer is held back the session stays `signedInOffline`, yet the splash must remain
  // instead of a closed location. Calling `answer` lets the opening go on to the shell.
  const answer = tablet.wire.hold('me');
  await tablet.restart();
  await until(() => tablet.screen === 'Подготавливаем оборудование…', 'the opening');
  expect(tablet.application.session.state).toBe('signedInOffline');
  answer();
  await until(() => tablet.screen !== 'Подготавливаем оборудование…', 'the end of the opening');
  expect(tablet.screen).toBe('shell');
});

it.each([
  ['without the internet', { outage: true }, 'Для первой подготовки этой точки один раз подключитесь к интернету.'],
  [
    'while the server cannot prepare it',
    { fail: { 'offline.bootstrap': { status: 500, code: 'internal_error' } } },
    'Сервер не завершил подготовку этой точки. Проверьте интернет и повторите.',
  ],
])('does not leave the location for one that cannot be opened (%s)', async (_, fault, message) => {
  tablet = await WholeConsole.signedIn();
  tablet.play(fault);
  await passTime(60_000);
  // The choice rejects with the text a gate would show, while the shell of the present location
  // stays on screen.
  expect(await failureOf(tablet.user.workspace.selectLocation('loc_north'))).toMatchObject({ message });
  expect(tablet.screen).toBe('shell');

  tablet.play({ outage: false, fail: {} });
  await tablet.user.workspace.selectLocation('loc_north');
  await tablet.atLocation('loc_north');
});

it('offers the way back from a closed location to the last one that can be opened', async () => {
  tablet = await WholeConsole.signedIn();
  const { entries } = tablet.platform.secure;
  const grants = () => [...entries.keys()].filter((key) => key.includes('offline_grant'));
  // Read before the second location is chosen, so that the grant added by `loc_north` can be told
  // apart from this one.
  const [first] = grants();
  await tablet.user.workspace.selectLocation('loc_north');
  await tablet.atLocation('loc_north');
  tablet.play({ outage: true });
  // After this an offline restart finds `loc_north` closed, while `loc_arena` can still be opened
  // and is offered as the way back.
  for (const key of grants()) if (key !== first) entries.delete(key);
  await tablet.restart();
  await until(() => tablet.screen === 'closedLocation', 'the gate');
  expect(tablet.user.wayBack?.name).toBe('Арена');
  await done(tablet.user.workspace.selectLocation('loc_arena'));
  await until(() => tablet.screen === 'shell', 'the shell');
});

it('knows whether the console was left in the middle of a game: then its lanes come first', async () => {
  tablet = await WholeConsole.signedIn('operator');
  expect(tablet.location.wasLeftInPlay).toBe(false);
  await tablet.playOn(1);
  // The game has to be still running when the console stops, since `openLocation` takes a game it
  // finds again as a sign of having been left in play.
  await tablet.crash();
  await tablet.atLocation('loc_arena');
  expect(tablet.location.wasLeftInPlay).toBe(true);
});

it('opens a location when the server has taken back that nobody has access to it', async () => {
  tablet = await WholeConsole.signedIn('operator');
  const { location } = tablet.user;
  const { place } = location;
  // The session learns of the emptied memberships through `revalidate`, which therefore comes
  // before the location is left and sought again.
  tablet.wire.change('me', ({ data }) => {
    data.memberships = [];
  });
  await done(tablet.application.session.revalidate());
  await done(location.goTo(undefined, 'scope_access_lost'));
  await done(location.goTo(place, 'scope_access_lost'));
  expect(location.gate?.message).toBe('Нет доступа к выбранной точке.');

  // A change that alters nothing takes the place of the one above, so `me` lists the memberships
  // again and the retry succeeds.
  tablet.wire.change('me', () => {});
  await done(location.retry());
  expect(tablet.screen).toBe('shell');
});
