/*
 * Checks that boards are blocked before a person signs out, changes the location or deletes the
 * account, and that the step is refused when that is impossible or would cost a game. Each test
 * gets a signed-in WholeConsole, brings a board into some state by firing, losing writes or
 * dropping its link, and then looks at the failure code, the screen and the board itself.
 * Simulated time moves on only through helpers such as until, done and passTime, so a promise that
 * is not awaited stays in flight while the test changes something else.
 */
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { needsSafetyStop, stopForLogout } from '@/features/range/application/safe-stop';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';
import type { ServerContact } from '../user/server-contact';
import { WholeConsole } from './whole-console';

let tablet: WholeConsole;

withFakeTime();

beforeEach(async () => {
  tablet = await WholeConsole.signedIn();
});
afterEach(() => tablet.end());

it('signs out when every board is blocked, also one that is armed without a game', async () => {
  await tablet.playOn(1);
  const { id } = await tablet.seen(2);
  // Armed through the fleet directly, so laneGames has no game for this board, and stopping the
  // games alone would leave it armed.
  await done(tablet.user.fleet.startGame({ deviceId: id, shots: 20, timeSeconds: 255, semiAutomaticOnly: false }));
  await done(tablet.user.logout());
  expect([tablet.isBlocked(1), tablet.isBlocked(2)]).toEqual([true, true]);
  expect(tablet.screen).toBe('signIn');
});

it('refuses to sign out while a board does not answer, and works on once it does', async () => {
  await tablet.playOn(1);
  // More lost writes than the test can use up: the board stays connected but hears nothing until
  // this is set back to 0.
  tablet.board(1).faults.loseWrites = 1000;
  // Not awaited yet, since isLoggingOut can be seen only while the attempt is under way.
  const leaving = failureOf(tablet.user.logout());
  expect(tablet.user.isLoggingOut).toBe(true);
  expect(await leaving).toMatchObject({
    code: 'hardware_stop_failed',
    message: expect.stringContaining('Не удалось отправить нулевые лимиты всем платам. Не отвечает: рубеж 1.'),
  });
  // A refusal has to take the flag back as well, or the person would remain in the shell with a
  // sign-out that never ends.
  expect([tablet.screen, tablet.user.isLoggingOut]).toEqual(['shell', false]);

  tablet.board(1).faults.loseWrites = 0;
  // The board gets blocked without another request from the person; only then is the sign-out
  // tried again.
  await until(() => tablet.isBlocked(1), 'a blocked board');
  await done(tablet.user.logout());
  expect(tablet.screen).toBe('signIn');
});

it('ends a paused game whose board is just coming back: the next person needs it', async () => {
  await tablet.playOn(1);
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  // Without a game the optional call gives undefined, and expect.fail ends the test instead of
  // letting it go on with nothing paused.
  await done(tablet.location.laneGames.gameForDevice(await tablet.seen(1))?.pause() ?? expect.fail());
  // The sign-out starts while the link is down, so it has to wait for the board rather than give
  // up on it at once.
  tablet.board(1).dropLink();
  await done(tablet.user.logout());
  // A Map keeps the order of insertion, so the last entry is the game that this test has sold.
  const [game] = [...tablet.wire.server.world.games.values()].slice(-1);
  expect(game).toMatchObject({ status: 'finished', price: { amountMinor: 50_000 } });
});

it('ends a game that is just being stopped for a lost board: the next person needs its lane', async () => {
  await tablet.playOn(1);
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  const game = tablet.location.laneGames.gameForDevice(await tablet.seen(1)) ?? expect.fail();
  // Each write now takes 300 ms, which keeps the emergency stop below unfinished while
  // stopForLogout begins.
  tablet.weather = { ...weathers.fair, writeMs: [300, 300] };
  tablet.board(1).dropLink();
  await until(() => game.phase === 'error', 'a stop that waits for the board');
  await tablet.seen(1);
  // Left running on purpose: the stop for the sign-out has to get along with one that is already
  // on its way.
  void game.emergencyStop('device_disconnected');
  const { fleet } = tablet.user;
  await done(stopForLogout({ fleet, location: tablet.location }));
  expect(tablet.location.laneGames.hasActiveGames).toBe(false);
});

it('names the lane whose board is out of reach, before it ends the games of others', async () => {
  await tablet.playOn(1);
  await tablet.playOn(2);
  // Only board 1 is away. The refusal must come before board 2 is touched, since the sign-out
  // fails anyway and the second game would be lost for nothing.
  tablet.board(1).moveInRange(false);
  expect(await failureOf(tablet.user.logout())).toMatchObject({
    code: 'hardware_stop_failed',
    message: expect.stringContaining(
      'Не отвечает: рубеж 1. Подключите плату или завершите игру на рубеже 1 в «Управлении».',
    ),
  });
  expect(tablet.location.laneGames.isRunning(await tablet.seen(2))).toBe(true);
  tablet.board(1).moveInRange(true);
});

it('deletes no account together with games that the server does not have', async () => {
  const { games } = tablet.wire.server.world;
  const before = games.size;
  await tablet.playOn(1);
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  const { user } = tablet;
  // The first of two refusals: the game still runs, and being refused must not block its board.
  expect(await failureOf(user.deleteAccount(SEED_PASSWORD))).toMatchObject({ code: 'active_game_exists' });
  expect(tablet.isBlocked(1)).toBe(false);

  tablet.play({ outage: true });
  // Stopped during the outage, the game is over for the tablet but unknown to the server. Deleting
  // the account now would lose it, hence the other code.
  await done(tablet.location.laneGames.stop(await tablet.seen(1)));
  await until(() => tablet.application.session.state === 'signedInOffline', 'a lost server');
  expect(await failureOf(user.deleteAccount(SEED_PASSWORD))).toMatchObject({ code: 'games_not_delivered' });
  tablet.play({ outage: false });
  await done(user.deleteAccount(SEED_PASSWORD));
  expect(tablet.screen).toBe('signIn');
  // Only games added since the start of the test are compared, as the world may have some of its
  // own.
  expect([...games.values()].slice(before)).toMatchObject([{ status: 'finished', price: { amountMinor: 50_000 } }]);
});

it('stays at a location where somebody plays, and touches no board there', async () => {
  await tablet.playOn(1);
  const change = failureOf(tablet.user.workspace.selectLocation('loc_north'));
  expect(await change).toMatchObject({ code: 'active_lane_games_exist', statusCode: 409 });
  // A block that was sent in spite of the refusal would need time to reach the board, so a second
  // passes before the look.
  await passTime(1000);
  expect(tablet.isBlocked(1)).toBe(false);
  expect(tablet.location.operations.scope.locationId).toBe('loc_arena');
});

it('stays at a location where a game is sold while its boards are being blocked', async () => {
  const [first, second] = [await tablet.seen(1), await tablet.seen(2)];
  const { autoBinder, laneGames, gameProfiles } = tablet.location;
  const { fleet } = tablet.user;
  // A board armed without a game. Once its single second has run out it still has to be blocked,
  // but it does not count as a game that forbids the change.
  await done(fleet.startGame({ deviceId: second.id, shots: 20, timeSeconds: 1, semiAutomaticOnly: false }));
  tablet.board(2).fire(1, 0);
  await until(() => tablet.board(2).limits.timeSeconds === 0, 'the end of the time');
  let sale = Promise.resolve();
  // Bound before the spy replaces the method; otherwise the mock would call itself without end.
  const drain = autoBinder.pauseAndDrain.bind(autoBinder);
  vi.spyOn(autoBinder, 'pauseAndDrain').mockImplementation(async () => {
    await drain();
    // The sale begins after the real drain but before its caller goes on, which is the gap that a
    // check made only at the beginning would miss.
    sale = laneGames.start(first, gameProfiles.defaultProfile ?? expect.fail());
  });
  expect(await failureOf(tablet.user.workspace.selectLocation('loc_north'))).toMatchObject({
    code: 'active_lane_games_exist',
  });
  await done(sale);
  // The board just sold goes on playing, while the one without a game has been blocked already and
  // stays so.
  expect([tablet.isBlocked(1), tablet.isBlocked(2)]).toEqual([false, true]);
});

it('stays at a location whose targets get new firmware', async () => {
  const { traffic } = tablet.location.targets.hub;
  // Stands for a running update until release is called. The same change of location that is
  // refused now must succeed afterwards.
  const release = traffic.begin('update');
  const refused = await failureOf(tablet.user.workspace.selectLocation('loc_north'));
  expect(refused).toMatchObject({ message: expect.stringMatching(/^Обновляются прошивки\..*смените точку\.$/) });
  release();
  await done(tablet.user.workspace.selectLocation('loc_north'));
});

it.each(['right after the opening', 'when a reconnect looks for games while the boards are being stopped'])(
  'lets a person go on %s',
  async (moment) => {
    await tablet.restart();
    await until(() => tablet.application.user?.location.runtime !== undefined, 'an open location');
    const { orchestrator, autoBinder } = tablet.location;
    // The search for a running game is not awaited, so that it overlaps with the change of
    // location. Finding nothing, it must not count as a game that keeps the person here.
    if (moment.startsWith('right')) void orchestrator.restoreActiveGame();
    else {
      const drain = autoBinder.pauseAndDrain.bind(autoBinder);
      vi.spyOn(autoBinder, 'pauseAndDrain').mockImplementation(async () => {
        await drain();
        void orchestrator.restoreActiveGame();
      });
    }
    await done(tablet.user.workspace.selectLocation('loc_north'));
    await tablet.atLocation('loc_north');
  },
);

it('stays at a location with a board that cannot be blocked', async () => {
  const board = await tablet.seen(2);
  // Only shots count: a board without seconds left belongs to no running game.
  const { fleet } = tablet.user;
  await done(fleet.startGame({ deviceId: board.id, shots: 20, timeSeconds: 1, semiAutomaticOnly: false }));
  tablet.board(2).fire(1, 0);
  await until(() => tablet.board(2).limits.timeSeconds === 0, 'the end of the time');
  // Set only after the board has been armed and its time is up, since arming it needs writes too.
  tablet.board(2).faults.loseWrites = 1000;
  expect(await failureOf(tablet.user.workspace.selectLocation('loc_north'))).toMatchObject({
    code: 'hardware_stop_failed',
    message: 'Не удалось остановить все платы. Точка не переключена из соображений безопасности.',
  });
  // Writes get through again before afterEach ends the tablet.
  tablet.board(2).faults.loseWrites = 0;
});

// Shots decide, not seconds: 1 shot with 0 seconds needs a stop, 0 shots with 9 seconds does not.
// An unconfirmed arming needs one even at 0 and 0, as the board may have heard more than it has
// answered. A board out of reach needs none, whatever its last known limits say.
it.each([
  ['that allows shots', { limits: { shots: 1, timeSeconds: 0 } }, true],
  ['whose arming was never confirmed', { limits: { shots: 0, timeSeconds: 0 }, requiresSafetyStop: true }, true],
  ['that has only seconds left', { limits: { shots: 0, timeSeconds: 9 } }, false],
  ['out of reach', { phase: 'reconnectWaiting', limits: { shots: 9, timeSeconds: 9 } }, false],
] as const)('knows whether a board %s has to be stopped', async (_, state, expected) => {
  // A real device with only the listed fields replaced. Without a location no game can influence
  // the answer.
  const device = (await tablet.seen(1)).copyWith(state);
  expect(needsSafetyStop({ fleet: { devices: [device], stopGame: async () => {} }, location: undefined })).toBe(
    expected,
  );
});

it('does not delete an account whose records still wait for the server', async () => {
  const { outbox } = (tablet.user as unknown as { server: ServerContact }).server;
  // The server is in reach and refuses just this action, so the record stays in the outbox
  // although the session is online.
  tablet.play({ fail: { 'target.state.batch': { status: 503, code: 'temporary_failure' } } });
  const body = { ...tablet.location.operations.scope.toParameters(), events: [{ client_event_id: 'state-1' }] };
  const eventAt = tablet.application.session.serverClock.nowUtc();
  await outbox.current?.enqueueRequest({ action: 'target.state.batch', clientId: 'state-1', eventAt, body });
  expect(await failureOf(tablet.user.deleteAccount(SEED_PASSWORD))).toMatchObject({ code: 'games_not_delivered' });
  expect(tablet.screen).toBe('shell');
});

it('blocks a gun that has not heard "Остановить все" before the page was killed', async () => {
  await tablet.playOn(1);
  tablet.board(1).faults.loseWrites = 1000;
  // The page dies before this can settle. The catch keeps a late rejection from failing the run.
  void tablet.location.laneGames.emergencyStopAll('operator_stop_all').catch(() => undefined);
  await passTime(100);
  await tablet.crash();
  // Writes get through only after the crash, so the block must come from the new run, which has to
  // know that a stop was still owed.
  tablet.board(1).faults.loseWrites = 0;
  await tablet.atLocation('loc_arena');
  await until(() => tablet.isBlocked(1), 'a blocked gun');
});
