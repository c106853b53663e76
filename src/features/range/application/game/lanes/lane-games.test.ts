/*
 * Plays lane games through the controller against simulated boards and a simulated server, in fake
 * time. Each test gets a fresh console and controller from `beforeEach`; the helpers find boards
 * by number, and tests that need other collaborators or a reload put a new controller in `lanes`.
 * Typically a test starts a game, fires or breaks something on the board, stops, and then compares
 * the limits on the board with what the controller and the server say. The later groups cover
 * boards with limits but no game, and the stop of all lanes, which refuses starts until the halt
 * is lifted.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { addMs } from '@/core/time/instant';
import { isConnected, KeloLimitAllowanceChange } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { RangeDeviceRecord } from '@/features/range/domain';
import { done, failureOf, GameTablet } from '@/features/range/testing/game-tablet';
import type { BoardLimits } from '@/platform/board-connection';
import { GunsInDoubt } from '../state/game-boards';
import type { RangeLaneGamesController } from './lane-games-controller';

/**
 * The price is in minor units, so 70_000 is 700 roubles. Shots and seconds come back unchanged as
 * the limits of a started board.
 */
const profile = new GameProfile({ id: 'p1', name: 'Двадцать', shots: 20, timeSeconds: 90, priceAmountMinor: 70_000 });
/**
 * A board counts as stopped only at zero shots and zero seconds together; 3 shots with 0 seconds
 * is still refused further down.
 */
const blocked: BoardLimits = { shots: 0, timeSeconds: 0 };
/**
 * The explicit undefined takes the offline gateway away, so a start has to go to the server.
 */
const serverOnly = { offlineGameGateway: undefined };

let console_: GameTablet;
let lanes: RangeLaneGamesController;

withFakeTime();

beforeEach(async () => {
  console_ = await GameTablet.open();
  lanes = console_.laneGames();
});
afterEach(() => {
  console_.dispose();
});

/**
 * Asked anew at each use, so that a condition polled by `until` sees the board as it is by then.
 */
const device = (number: number) => console_.boards.device(number);
const board = (number: number) => console_.boards.board(number);
/**
 * Reads `lanes` when called, so it also works after a test has replaced the controller.
 */
const start = (number: number) => done(lanes.start(device(number), profile));
/**
 * The newest game on the server, or undefined while there is none. A game sold on the console
 * shows up here only after synchronizing.
 */
const played = () => console_.gamesOnServer.at(-1);

async function shoot(number: number, shots: number): Promise<void> {
  // Waits 200 ms for each shot and 500 ms on top: 3 shots take 1,100 ms of fake time.
  board(number).fire(shots, 200);
  await passTime(shots * 200 + 500);
}

describe('a game on one board', () => {
  it.each([
    ['on the server', serverOnly, 'server'],
    ['on the console when the grant allows it, though the server is there', {}, 'console'],
  ])('is sold and played %s', async (_, own, place) => {
    lanes = console_.laneGames(own);
    // Counted before the start, so the check below measures only what this start added.
    const known = console_.gamesOnServer.length;
    expect(lanes.gameStartBlockedReason(device(1))).toBeUndefined();
    await start(1);
    // A server sale is there at once. A console sale adds nothing until the synchronization
    // further down.
    expect(console_.gamesOnServer.length - known).toBe(place === 'server' ? 1 : 0);
    expect(board(1).limits).toEqual({ shots: 20, timeSeconds: 90 });
    expect(lanes.isRunning(device(1))).toBe(true);
    await shoot(1, 3);
    await done(lanes.stop(device(1)));
    // Both run in either case, so the same expectations on the server's game hold for both places.
    await done(Promise.all([console_.coordinator.synchronize(), console_.outbox.synchronize()]));
    expect(board(1).limits).toEqual(blocked);
    expect(played()).toMatchObject({ status: 'finished', title: 'Двадцать · Рубеж 1' });
    expect(played()?.price).toEqual({ amountMinor: 70_000, currency: 'RUB' });
    expect(console_.shotsOnServer(played()?.id)).toEqual([1, 2, 3]);
  });

  it('says a day before that its start will need the server', () => {
    // The limit is a day: 23 hours ahead lies within it, 25 hours does not. Counted from the
    // server's clock, not the tablet's.
    const inHours = (hours: number) => addMs(console_.tablet.session.serverClock.nowUtc(), hours * 3_600_000);
    const end = vi.spyOn(console_.coordinator, 'startsEndAt').mockReturnValue(inHours(23));
    // The end is near already, but there is no warning as long as the state is not offlineReady.
    expect(lanes.startsEndSoonAt).toBeUndefined();
    vi.spyOn(console_.operations, 'state', 'get').mockReturnValue('offlineReady');
    expect(lanes.startsEndSoonAt).toBe(end.mock.results[0]?.value);
    end.mockReturnValue(inHours(25));
    expect(lanes.startsEndSoonAt).toBeUndefined();
  });

  it('takes one command at a time', async () => {
    // Not awaited on purpose: the second start has to arrive while this one is still under way.
    const first = lanes.start(device(1), profile);
    await expect(lanes.start(device(1), profile)).rejects.toMatchObject({ code: 'operation_in_progress' });
    expect(lanes.errorForDevice(device(1))).toBe('Дождитесь завершения текущей команды.');
    await done(first);
    expect(lanes.isRunning(device(1))).toBe(true);
    // With the first command done, the refusal has another reason: the board now holds 20 shots
    // and 90 seconds instead of 0/0.
    expect(await failureOf(lanes.start(device(1), profile))).toMatchObject({ code: 'device_not_canonically_stopped' });
  });

  // Both kinds of lane are needed because `actionOf` treats a finished game separately: when busy
  // it reads as stopping, unless it is only being looked for.
  it.each(['a new', 'a played'])('starts on %s lane though that just looks for a game of before', async (lane) => {
    if (lane === 'a played') {
      await start(1);
      await done(lanes.stop(device(1)));
    }
    const game = lanes.gameForDevice(device(1));
    const refresh = lanes.refreshAndRestore();
    // Turns microtasks over without moving the fake clock, to catch the game while its lookup is
    // still open. The bound of 1000 keeps a lookup that never begins from hanging the test.
    for (let turn = 0; turn < 1000 && !game?.isBusy; turn += 1) await Promise.resolve();
    // The game is busy, yet the lane is not: a lookup must not keep anybody from pressing start.
    expect([game?.isBusy, lanes.isBusy(device(1)), lanes.actionOf(device(1))]).toEqual([true, false, undefined]);
    await start(1);
    await done(refresh);
    expect(lanes.isRunning(device(1))).toBe(true);
  });

  it('comes back after the page was killed', async () => {
    await start(1);
    await shoot(1, 4);
    await console_.crash(1, 2);
    // The new controller has no memory of the game, so `initialize` has to bring it back. Lane 2
    // was not played and must stay free.
    lanes = console_.laneGames();
    await done(lanes.initialize());
    expect([1, 2].map((number) => lanes.isRunning(device(number)))).toEqual([true, false]);
    await done(lanes.stop(device(1)));
    await done(console_.coordinator.synchronize());
    expect(console_.shotsOnServer(played()?.id)).toEqual([1, 2, 3, 4]);
  });

  // Both ends are refused by the server; what differs is whether its game still goes on. A running
  // one is sent again and reported, a cancelled one is dropped in silence.
  it.each([
    ['tells somebody once when a right is missing for its end, which arrives later', 'running', ['Двадцать · Рубеж 1']],
    ['says nothing of an end that came from elsewhere, too', 'cancelled', []],
  ] as const)('%s', async (_, status, expected) => {
    lanes = console_.laneGames(serverOnly);
    const told: (string | undefined)[] = [];
    lanes.refusedEnds.listen(({ title }) => told.push(title));
    await start(1);
    await shoot(1, 2);
    // The stop succeeds without the server, so its end is left waiting in the outbox.
    console_.tablet.play({ outage: true });
    await done(lanes.stop(device(1)));
    // Sets the server's own record, as if the game had stayed open or been ended by somebody else.
    Object.assign(played() ?? {}, { status });
    // Two refusals, then the finish is let through.
    console_.tablet.play({ outage: false, fail: { 'game.finish': { status: 403, code: 'forbidden', times: 2 } } });
    await done(console_.outbox.resume());
    // Each round looks for refused ends and then sends. The same end can turn up refused again,
    // but `toldEnds` lets its title out a single time.
    for (let time = 0; time < 3; time += 1) {
      await done(lanes.refreshAndRestore());
      await done(console_.outbox.synchronize());
    }
    expect(told).toEqual(expected);
    expect(played()?.status).not.toBe('running');
  });

  it('gets more shots while its edit is open, and never after', async () => {
    await start(1);
    const edit = lanes.beginLimitAllowanceEdit(device(1));
    // A missing edit turns into a rejection here, so the test cannot pass by skipping the call.
    // The 5 shots come on top of the 20, which makes 25.
    await done(edit?.addLimits(new KeloLimitAllowanceChange({ shots: 5 })) ?? Promise.reject());
    expect(board(1).limits.shots).toBe(25);
    edit?.release();
    // The game is still running; the released edit alone is the reason for the refusal.
    await expect(edit?.addLimits(new KeloLimitAllowanceChange({ shots: 5 }))).rejects.toThrow(
      'Окно корректировки уже закрыто.',
    );
    await done(lanes.stop(device(1)));
    expect(lanes.beginLimitAllowanceEdit(device(1))).toBeUndefined();
  });

  it('starts on a board that the server wrongly holds busy, after asking once more', async () => {
    lanes = console_.laneGames(serverOnly);
    console_.tablet.play({ busy: ['dev_1'] });
    await done(lanes.refreshAndRestore());
    expect(lanes.serverDeviceFor(device(1))?.readyForGame).toBe(false);
    // The server's word that the board is not ready does not block the button, since it may be out
    // of date.
    expect(lanes.gameStartBlockedReason(device(1))).toBeUndefined();
    // No refresh follows, so the start itself has to ask the server again to learn of the change.
    console_.tablet.play({ busy: [] });
    await start(1);
    expect(lanes.isRunning(device(1))).toBe(true);
  });

  // Each row changes one property of a board that could otherwise start. A shot capability that is
  // absent is no obstacle, while one that ended in an error is.
  it.each([
    [{ phase: 'readingInfo' }, 'Подготавливаем плату…'],
    [{ phase: 'reconnectWaiting' }, 'Плата не подключена'],
    [{ limitsSafetyCapability: 'unknown' }, 'Проверяем поддержку безопасных лимитов платы…'],
    [{ requiresSafetyStop: true }, 'Проверяем безопасную блокировку платы после разрыва связи…'],
    [{ limits: undefined }, 'Проверяем подтверждённые лимиты платы…'],
    [{ limits: { shots: 3, timeSeconds: 0 } }, 'Плата не подтвердила состояние остановки 0/0. Сначала нажмите Stop.'],
    [{ sourceShotCapability: 'error' }, 'Проверяем поддержку RPC выстрелов Palvex…'],
    [{ sourceShotCapability: 'absent' }, undefined],
    [{ serialNumber: 'PLX-0999' }, 'Привод ещё не закреплён за текущей точкой'],
  ] as const)('tells why it cannot start: %o', (changes, reason) => {
    // The change is made on a copy of the snapshot; the simulated board itself stays as it was.
    expect(lanes.gameStartBlockedReason(device(1).copyWith(changes))).toBe(reason);
  });
});

describe('a board with limits but without a known game', () => {
  it('is blocked when it belongs to this location', async () => {
    // Written straight to the board, past the controller, so no game is known. `isRunning` still
    // turns true because of the limits the board holds.
    board(1).writeLimits({ shots: 5, timeSeconds: 255 }, false);
    await until(() => lanes.isRunning(device(1)));
    await done(lanes.stop(device(1)));
    expect(board(1).limits).toEqual(blocked);
  });

  it('does not wait for the server', async () => {
    vi.spyOn(console_.operations, 'isUsingCachedDevices', 'get').mockReturnValue(true);
    board(1).writeLimits({ shots: 5, timeSeconds: 255 }, false);
    await until(() => lanes.isRunning(device(1)));
    await done(lanes.stop(device(1)));
    expect(board(1).limits).toEqual(blocked);
  });

  // Each row alters a single field, and any one of them is enough to refuse the stop.
  it.each([{ bindingState: 'handoverPending' }, { locationId: 'loc_2' }, { organizationId: 'org_2' }] as const)(
    'is left alone while its record says that it belongs elsewhere: %o',
    async (elsewhere) => {
      const devices = console_.operations.devices.map((record) => new RangeDeviceRecord({ ...record, ...elsewhere }));
      vi.spyOn(console_.operations, 'devices', 'get').mockReturnValue(devices);
      board(1).writeLimits({ shots: 5, timeSeconds: 255 }, false);
      await until(() => lanes.isRunning(device(1)));
      expect(await failureOf(lanes.stop(device(1)))).toMatchObject({ code: 'device_not_bound_here' });
      // The 5 shots are still there: a refused stop must not touch a board that may be in play
      // somewhere else.
      expect(board(1).limits.shots).toBe(5);
    },
  );

  it('is left alone when it may play elsewhere', async () => {
    await console_.boards.ready(4);
    board(4).writeLimits({ shots: 5, timeSeconds: 255 }, false);
    await until(() => lanes.isRunning(device(4)));
    expect(await failureOf(lanes.stop(device(4)))).toMatchObject({ code: 'device_not_bound_here' });
    expect(board(4).limits.shots).toBe(5);
  });
});

it('a lane whose gun was lost while it went live counts as not stopped, until the gun is back and blocked', async () => {
  // The slow answer opens a gap in which the gun is already live but the console has not heard so,
  // and the link is cut in that gap.
  board(1).faults.answerDelayMs = 300;
  // `failureOf` is attached at once, so the rejection is already handled when it comes during the
  // waits below.
  const starting = failureOf(lanes.start(device(1), profile));
  await until(() => board(1).limits.shots > 0, 'the live gun');
  board(1).moveInRange(false);
  expect(await starting).toBeInstanceOf(GunsInDoubt);
  await until(() => lanes.awaitsStop(device(1)), 'the outstanding stop');
  expect(lanes.errorForDevice(device(1))).toContain('оружие может стрелять');
  board(1).faults.answerDelayMs = 0;
  board(1).moveInRange(true);
  // Nobody presses Stop again: coming back into reach is enough to block the gun and clear the
  // lane and its error.
  await until(() => !lanes.hasSomeGame(device(1)), 'the free lane');
  expect([board(1).limits, lanes.awaitsStop(device(1)), lanes.errorForDevice(device(1))]).toEqual([
    blocked,
    false,
    undefined,
  ]);
});

describe('the stop of all lanes', () => {
  it('blocks every board within a second, whether or not others answer', async () => {
    await start(1);
    await start(2);
    // With an answer only after 60 seconds, stopping the boards one after another would leave
    // board 2 live far beyond the second allowed here.
    board(1).faults.answerDelayMs = 60_000;
    const stopping = failureOf(lanes.emergencyStopAll('operator_stop_all'));
    await passTime(1000);
    expect(board(2).limits).toEqual(blocked);
    expect(await stopping).toMatchObject({ message: expect.any(String) });
    expect(lanes.canResume(device(2))).toBe(false);
    lanes.resumeCommands();
    board(1).faults.answerDelayMs = 0;
    // The halt is lifted by now, but the stop that board 1 still owes is carried out all the same.
    await until(() => board(1).limits.shots === 0, 'the stop of a board that answers again');
  });

  it('lets the other lanes sell when one board has no power, and blocks that board when it is back', async () => {
    await console_.boards.ready(4);
    board(4).fit('noReadBack');
    await start(1);
    await start(2);
    board(1).moveInRange(false);
    expect(await failureOf(lanes.emergencyStopAll('operator_stop_all'))).toMatchObject({
      message: 'Нет связи: рубеж 1. Остановим, как только плата появится.',
    });
    // A board out of reach does not hold up the others, unlike a live one in reach, for which this
    // call throws.
    lanes.resumeCommands();
    await start(2);
    expect(lanes.gameStartBlockedReason(device(1))).toBeDefined();

    board(1).moveInRange(true);
    await until(() => lanes.gameStartBlockedReason(device(1)) === undefined, 'a free lane');
    expect([board(1).limits, lanes.isRunning(device(2))]).toEqual([blocked, true]);
  });

  it('ends the game of a gun that comes back later, and names one that was left behind without a game', async () => {
    await start(1);
    await shoot(1, 2);
    board(1).moveInRange(false);
    await until(() => !isConnected(device(1)), 'the loss of the link');
    await passTime(3000);
    const message = 'Нет связи: рубеж 1. Остановим, как только плата появится.';
    expect(await failureOf(lanes.emergencyStopAll('operator_stop_all'))).toMatchObject({ message });
    board(1).moveInRange(true);
    await until(() => !lanes.hasActiveGameForDevice(device(1)), 'the end of the game');
    lanes.resumeCommands();

    await start(1);
    // A paused game must end in the same way as the running one above when its gun returns.
    await done(lanes.gameForDevice(device(1))?.pause() ?? Promise.reject());
    board(1).moveInRange(false);
    await until(() => !isConnected(device(1)), 'the loss of the link');
    expect(await failureOf(lanes.emergencyStopAll('operator_stop_all'))).toMatchObject({ message });
    board(1).moveInRange(true);
    await until(() => !lanes.hasActiveGameForDevice(device(1)), 'the end of the paused game');
    lanes.resumeCommands();

    await start(1);
    board(1).moveInRange(false);
    await until(() => !isConnected(device(1)), 'the loss of the link');
    await passTime(3000);
    // Ends the game while its gun is away and not blocked. The lane has no game left, yet the next
    // stop of all lanes must still name it.
    await done(lanes.endWithoutBoard(device(1)));
    expect(await failureOf(lanes.emergencyStopAll('operator_stop_all'))).toMatchObject({ message });
  });

  it('complains of no gun that was away just when its game was to end, and is blocked by now', async () => {
    await start(1);
    const game = lanes.gameForDevice(device(1)) ?? expect.fail();
    // Fails once without reaching the board, like a gun that was away at that moment. The empty
    // list below shows that the outcome counts, not this first failure.
    vi.spyOn(game, 'emergencyStop').mockRejectedValueOnce(new GunsInDoubt('Не удалось заблокировать.'));
    expect(await done(lanes.emergencyStopAll('operator_stop_all'))).toEqual([]);
    expect([board(1).limits, game.hasActiveGame]).toEqual([blocked, false]);
  });

  it('ends all games and lets new ones begin once the halt is lifted', async () => {
    await start(1);
    await start(2);
    await shoot(1, 2);
    await done(lanes.emergencyStopAll('operator_stop_all'));
    expect([1, 2].map((number) => board(number).limits)).toEqual([blocked, blocked]);
    // The stop is complete, but starts stay refused until `resumeCommands`.
    expect(await failureOf(lanes.start(device(1), profile))).toMatchObject({ code: 'hardware_quiescing' });
    lanes.resumeCommands();
    await start(1);
    expect(lanes.isRunning(device(1))).toBe(true);
  });

  it('lets nobody sell while a gun in reach is still live, and then without another tap', async () => {
    await start(1);
    // So many lost writes keep the gun live while its link is up, which is the case that must hold
    // the halt.
    board(1).faults.loseWrites = 1000;
    await failureOf(lanes.emergencyStopAll('operator_stop_all'));
    await until(() => isConnected(device(1)), 'a gun that is back, and live');
    expect(() => lanes.resumeCommands()).toThrow('Сначала остановите все рубежи');
    expect(await failureOf(lanes.start(device(2), profile))).toMatchObject({ code: 'hardware_quiescing' });
    board(1).faults.loseWrites = 0;
    // `resumeCommands` is not called again: the halt goes by itself once the gun is blocked.
    await until(() => board(1).limits.shots === 0 && !lanes.commandsHalted, 'a blocked gun');
    await start(2);
  });

  it('catches a start under way before it arms the board', async () => {
    const starting = failureOf(lanes.start(device(1), profile));
    // Called without awaiting the start, so the halt finds it before the board has been given
    // limits.
    const stopping = done(lanes.emergencyStopAll('operator_stop_all'));
    expect(await starting).toMatchObject({ code: 'hardware_quiescing' });
    await stopping;
    expect(board(1).limits).toEqual(blocked);
    lanes.resumeCommands();
    // A start that was called off by the stop leaves no error behind on its lane.
    expect(lanes.errorForDevice(device(1))).toBeUndefined();
    await start(1);
  });

  it('complains of a stop that a gun did not hear only until it has', async () => {
    await start(1);
    // Enough lost writes for the stop to fail, but few enough that the repeated tries get through
    // later without another command.
    board(1).faults.loseWrites = 20;
    await failureOf(lanes.stop(device(1)));
    expect(lanes.errorForDevice(device(1))).toBe('Не удалось безопасно заблокировать все платы.');
    await until(() => !lanes.hasActiveGameForDevice(device(1)), 'the end of the game');
    expect(lanes.errorForDevice(device(1))).toBeUndefined();
  });
});
