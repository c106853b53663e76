/*
 * Runs the flows of the board list against simulated boards and checks what the cards and the
 * panel for stopping all games then show and permit. Each test opens its own BoardList, gives
 * commands through flows such as startDefaultGame or stopAllGames, and disturbs a gun through its
 * link, power, range or answer delay. cardOf works out the card afresh at each call, so a passing
 * state can be caught by calling it inside the condition given to until. A flow that has to be
 * watched halfway is started without await and awaited later.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { blockedLimits, knownLimits } from '@/features/devices/domain';
import { answering, BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { RangeDeviceBinding } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { inlineStatus, isOutOfReach } from '../card/inline-status';
import { resumeGame } from '../lane-actions/resume-game';
import { startDefaultGame } from '../lane-actions/start-game';
import { stopGame } from '../lane-actions/stop-game';
import { stopAllGames } from '../stop-all/stop-all-games';
import { stopAllState } from '../stop-all/stop-all-state';
import { resolutionsBySerial, resolutionsForAttention } from './bindings';
import { type CardPermissions, cardState } from './card-state';
import type { DeviceList } from './device-list';
import { listedDevices } from './merge-devices';

withFakeTime();

let boards: BoardList;
let list: DeviceList;

beforeEach(async () => {
  boards = await BoardList.open();
  list = boards.list;
});
afterEach(() => boards.dispose());

/**
 * The card is looked up at the call, so the flow gets the board as it is listed at that moment.
 */
const start = (number: number) => done(startDefaultGame(list, boards.card(number)));

/** By number, or by the id of the card. */
function cardOf(board: number | string, seenBy = list) {
  // Ids serve for rows without a live board, such as 'cached:dev_3'.
  const id = typeof board === 'string' ? board : boards.card(board).id;
  const device = listedDevices(list).find((listed) => listed.id === id);
  if (!device) throw new Error(`${id} is not listed.`);
  // Another viewer changes only whose rights and state are asked; the device and the pending
  // resolutions still come from the test's own list.
  const { shown, may } = cardState(seenBy, device, resolutionsBySerial(list.operations.pendingDeviceResolutions));
  // Turns the flags into names, so { stop: true, start: false } gives ['stop'] and an exact
  // comparison also proves that nothing else is permitted. The names come in the key order of
  // `may`, on which the exact lists below depend.
  const allowed = Object.keys(may).filter((action) => may[action as keyof CardPermissions]);
  return { ...shown, allowed };
}

it('while a gun of a duel comes back, the other lane does not tell of the stop that failed without it', async () => {
  const { duel } = list.laneGames;
  await done(duel.createAndStart(boards.tablet.draft({ boards: [1, 2], shotLimit: 10 })));
  const returning = boards.tablet.boards.board(1);
  returning.faults.answerDelayMs = 200;
  returning.dropLink();
  // Gathers the detail seen at each poll, because a text shown only for a moment would be gone by
  // the time of the pause.
  const told = new Set<unknown>();
  const isPaused = () => {
    const status = inlineStatus(cardOf(2));
    told.add(typeof status === 'object' && status.detail);
    return duel.phase === 'paused';
  };
  await until(isPaused, 'the pause');
  // This text has to turn up first: it proves that the polls fell into the check of the game,
  // without which the next line could pass having seen nothing.
  expect(told).toContain('Проверяем игру и последние данные платы');
  expect([...told].join()).not.toContain('Не удалось');
});

describe('a card offers', () => {
  it('a game on a free board, then its end and its correction', async () => {
    expect(cardOf(1)).toMatchObject({ gameRunning: false, blockedReason: undefined });
    expect(cardOf(1).allowed).toContain('start');
    await start(1);
    expect(cardOf(1)).toMatchObject({ gameRunning: true, gameBusy: false, maxShots: 20 });
    expect(cardOf(1).allowed).toEqual(expect.arrayContaining(['stop', 'editLimits']));
    // arrayContaining lets further actions through, so the absence of a start needs a check of its
    // own.
    expect(cardOf(1).allowed).not.toContain('start');
  });

  it('the end of a game to everybody, and nothing else of it to whoever may not run games', async () => {
    await start(1);
    // A shallow copy: it shares the games and the state with the list, so this viewer looks at the
    // same running game with fewer rights.
    const viewer = { ...list, canOperateGames: false, canConfigureEquipment: false };
    expect(cardOf(1, viewer)).toMatchObject({ blockedReason: list.operateGamesDeniedReason, allowed: ['stop'] });
    expect(stopAllState(viewer, listedDevices(list))).toMatchObject({ phase: 'playing', count: 1 });
  });

  it('to pair a board again that belongs to another tablet, and says so on its lane', async () => {
    const { tablet } = boards;
    // The bond has to go before the link drops, so that the tablet meets the refusal when it
    // connects again.
    tablet.boards.board(1).bonds.phone = false;
    tablet.boards.board(1).dropLink();
    await start(1);
    // It rests: whoever wants to play finds out.
    await passTime(3000);
    await start(1);
    await until(() => boards.card(1).phase === 'failed', 'the refused board');
    expect(cardOf(1)).toMatchObject({
      device: { laneNumber: 1, statusText: 'Плата сопряжена с другим телефоном. Сбросьте сопряжение на плате' },
      allowed: expect.arrayContaining(['retryPairing']),
    });
  });

  it('nothing while the board is known only from the server', () => {
    // Filtered before the getter is replaced, so the card sees a fixed fleet without this board,
    // and its row can come only from the server's record.
    const others = list.fleet.devices.filter(({ serialNumber }) => serialNumber !== 'PLX-0003');
    vi.spyOn(list.fleet, 'devices', 'get').mockReturnValue(others);
    const card = cardOf('cached:dev_3');
    expect(card).toMatchObject({ blockedReason: 'Плата не подключена', allowed: ['stop'] });
    expect(card.device.laneNumber).toBe(3);
  });

  it('no start and no other update while any board is updated', () => {
    // The flag belongs to the whole fleet: board 1 is held back although it is not the one being
    // updated.
    vi.spyOn(list.fleet, 'firmwareUpdateInProgress', 'get').mockReturnValue(true);
    const card = cardOf(1);
    expect(card.blockedReason).toBe('Дождитесь завершения обновления оборудования');
    expect(card.allowed).toEqual(['stop', 'editSettings']);
  });

  it('what the duel allows on both of its lanes', async () => {
    const duel = list.laneGames.duel;
    // Not awaited yet, since the countdown exists only while the start is still under way.
    const starting = duel.createAndStart(boards.tablet.draft({ boards: [1, 2], shotLimit: 10 }));
    await until(() => duel.phase === 'countdown', 'the countdown');
    // A countdown counts neither as busy nor as a pending command, which leaves the stop on offer.
    expect(cardOf(2)).toMatchObject({ countingDown: true, gameBusy: false, pendingAction: undefined });
    expect(cardOf(2).allowed).toContain('stop');
    await done(starting);
    expect(cardOf(2)).toMatchObject({ gameRunning: true, maxShots: 10, inDuel: true });
    expect(cardOf(2).allowed).not.toContain('editLimits');
    await done(duel.pause());
    expect(cardOf(2)).toMatchObject({ gamePaused: true, gameRunning: false, blockedReason: undefined });
    // Nobody has fired, so all 10 shots of the draft are kept for the resumption.
    expect(cardOf(2).leftForLater).toMatchObject({ shots: 10 });
    expect(cardOf(2).allowed).toEqual(expect.arrayContaining(['stop', 'resume']));
    // The duel stays paused. The reason alone has to take the resumption away and appear on the
    // card word for word.
    vi.spyOn(duel, 'resumeBlockedReason', 'get').mockReturnValue('Один из игроков закончил.');
    expect(cardOf(2).blockedReason).toBe('Один из игроков закончил.');
    expect(cardOf(2).allowed).not.toContain('resume');
  });
});

it('boards that somebody else holds are listed, explained and of no use; a detached one is not shown at all', async () => {
  const { boards: range } = boards.tablet;
  // The serial number is read only once the board is ready, and the binding is then asked for by
  // that number.
  for (const number of [5, 6, 7, 8]) {
    range.board(number).switchPower(true);
    await range.ready(number);
    const { serialNumber } = range.device(number);
    await done(list.operations.ensureDeviceBound(new RangeDeviceBinding({ serialNumber })));
  }
  const reasons = [6, 7, 8].map((number) => {
    const { blockedReason, allowed } = cardOf(number);
    // Not even the stop is left here, unlike on a board that is merely out of reach.
    expect(allowed).toEqual([]);
    return blockedReason;
  });
  expect(reasons).toEqual([
    'Устройство привязано к другой точке этого аккаунта',
    'Устройство привязано к другому аккаунту',
    'Устройство ожидает передачи между аккаунтами',
  ]);
  expect(() => boards.card(5)).toThrow();
  const asked = resolutionsForAttention(list.operations.pendingDeviceResolutions, list.fleet.devices);
  expect(asked.map(({ serialNumber }) => serialNumber)).toEqual(['PLX-0006', 'PLX-0008']);
});

it('both cards of a duel tell why it rests when one gun is out of reach, and let it be ended', async () => {
  const { tablet } = boards;
  await done(list.laneGames.duel.createAndStart(tablet.draft({ boards: [1, 2], shotLimit: 20 })));
  tablet.boards.board(1).moveInRange(false);
  // While the second gun is still live, each poll also checks that its game cannot be ended
  // without the board.
  const isStopped = () => {
    const { waitsForLanes, gameRunning, allowed } = cardOf(2);
    if (gameRunning) expect(allowed, 'of a live gun').not.toContain('endWithoutBoard');
    return waitsForLanes !== undefined && !gameRunning;
  };
  await until(isStopped, 'the stop for the lost gun');
  const lines = [1, 2].map((number) => inlineStatus(cardOf(number)));
  expect(lines).toMatchObject([
    { message: 'Связь потеряна · переподключаем привод…' },
    { message: 'Ждём рубеж 1 · нет связи', detail: 'Игра сохранена · продолжим после подключения' },
  ]);
  // No shot was fired before the loss, so both lanes keep their full 20.
  expect([1, 2].map((number) => cardOf(number).leftForLater?.shots)).toEqual([20, 20]);
  expect([1, 2].map((number) => cardOf(number).allowed.includes('endWithoutBoard'))).toEqual([true, true]);
  // Games are counted, not lanes: this duel on two boards is one game, whereas two games of single
  // lanes make two.
  expect(stopAllState(list, listedDevices(list))?.title).toBe('Сейчас идёт 1 игра');
  // The end fails for want of the gun, yet the wish is kept: the card now promises to finish after
  // the connection, no longer to go on.
  await expect(done(list.laneGames.duel.finish())).rejects.toThrow();
  expect(inlineStatus(cardOf(2))).toMatchObject({ detail: 'Игра сохранена · завершим после подключения' });
});

it('a game that waits for its gun, and goes on, never shows the zeros of a blocked one', async () => {
  await start(1);
  const gun = boards.tablet.boards.board(1);
  gun.faults.answerDelayMs = 100;
  const shown = new Set<number | undefined>();
  // Wraps a condition so that each poll also notes the shots on display. What is left for later
  // goes before the limits of the device, which may be blocked during the pause.
  const watch = (state: () => boolean) => () => {
    const { device, leftForLater } = cardOf(1);
    shown.add((leftForLater ?? device.limits)?.shots);
    return state();
  };
  gun.dropLink();
  await until(
    watch(() => cardOf(1).gamePaused === true),
    'the pause',
  );
  const resuming = resumeGame(list, boards.card(1));
  await until(
    watch(() => cardOf(1).gameRunning === true && !cardOf(1).gameBusy),
    'the game to go on',
  );
  await done(resuming);
  // One wrong reading is enough to fail: a 0 seen once would make this [20, 0].
  expect([...shown]).toEqual([20]);
});

it('a card does not tell of a duel what was lost in the game before', async () => {
  const gun = boards.tablet.boards.board(1);
  await start(1);
  gun.fire(6, 50);
  await passTime(1500);
  // The first 6 shots had time to be read. The next 3 meet an answer delay of 300 ms and the power
  // goes after 270 ms, so exactly those 3 are lost.
  gun.faults.answerDelayMs = 300;
  gun.fire(3, 50);
  // Reported, and not read yet.
  await passTime(270);
  gun.faults.answerDelayMs = 0;
  gun.powerCycle();
  await until(() => cardOf(1).gamePaused === true, 'the gun');
  await done(stopGame(list, boards.card(1)));
  expect(cardOf(1).gameError).toBe('Плата теряла питание. Не записано выстрелов: 3.');
  const { duel } = list.laneGames;
  // The same board plays again, now in a duel that loses nothing, so the message about the 3 shots
  // has to be gone.
  await done(duel.createAndStart(boards.tablet.draft({ boards: [1, 2] })));
  await done(duel.finish());
  expect(cardOf(1).gameError).toBeUndefined();
});

describe('the stop of all games', () => {
  const panel = () => stopAllState(list, listedDevices(list));
  const stopEverything = () => {
    // Without a panel there is nothing to stop, and throwing keeps a test from passing on a stop
    // that did nothing.
    const state = panel();
    if (!state) throw new Error('There is nothing to stop.');
    return answering(stopAllGames(list, state), true);
  };
  const isBlocked = (number: number) => boards.tablet.boards.device(number).hasCanonicalIdleLimits;

  it('ends games with limits, and games can start again', async () => {
    expect(panel()).toBeUndefined();
    const starting = start(1);
    // The panel has to count the game as soon as the gun can fire, before the start has finished.
    await until(() => boards.tablet.boards.board(1).limits.shots > 0, 'the live gun');
    expect(panel()).toMatchObject({ phase: 'playing', count: 1 });
    await starting;
    expect(panel()).toMatchObject({ phase: 'playing', count: 1, title: 'Сейчас идёт 1 игра' });
    await start(2);
    expect(panel()?.title).toBe('Сейчас идут 2 игры');
    await stopEverything();
    expect([isBlocked(1), isBlocked(2), panel()]).toEqual([true, true, undefined]);
    expect(cardOf(1).allowed).toContain('start');
  });

  it('leaves a game without an end of its own to its card, and the others sell on', async () => {
    const game = list.laneGames.gameForDevice(boards.card(1));
    // If the lane has no game object, the rejection fails the test here instead of letting it run
    // on without a game.
    await done(game?.createAndStart(boards.tablet.draft({ shotLimit: 20, finishRule: 'manual' })) ?? Promise.reject());
    await stopEverything();
    // The gun is blocked although the game stays open, which is why the panel still counts it
    // until its own card ends it.
    expect(isBlocked(1)).toBe(true);
    expect(panel()).toMatchObject({ phase: 'playing', count: 1 });
    expect(cardOf(2).allowed).toContain('start');
    expect(cardOf(1).allowed).toContain('stop');
    expect(cardOf(1).allowed).not.toContain('resume');

    await done(stopGame(list, boards.card(1)));
    expect(panel()).toBeUndefined();
  });

  it('names the lane whose board does not obey, and keeps new games back until it is blocked', async () => {
    await start(1);
    // Replaced only after the start, whose own limits had to reach the board. From here on the gun
    // keeps its shots whatever is written.
    const disobey = vi.spyOn(boards.tablet.boards.board(1), 'writeLimits').mockImplementation(() => {});
    await stopEverything();
    expect(panel()).toMatchObject({ phase: 'failed', subtitle: expect.stringContaining('рубеж 1') });
    expect(cardOf(2)).toMatchObject({ blockedReason: expect.stringContaining('Сначала остановите все') });
    disobey.mockRestore();
    // Nobody asks for the stop again: once the board obeys, the halt has to complete by itself.
    await until(() => panel()?.phase !== 'failed', 'the end of the halt');
    expect([isBlocked(1), cardOf(2).allowed.includes('start')]).toEqual([true, true]);
  });

  it('is owed to a lane whose gun is away, and its card says so until the gun is blocked', async () => {
    const gun = boards.tablet.boards.board(1);
    await start(1);
    gun.moveInRange(false);
    await until(() => cardOf(1).awaitingHardwareRecovery === true, 'the lost gun');
    // The gun is lost, but no stop has been asked for yet, so none is owed.
    expect(cardOf(1).awaitsStop).toBe(false);
    // Its card may lie out of sight.
    expect(panel()).toMatchObject({
      phase: 'playing',
      subtitle: 'Нет связи: рубеж 1. Проверьте оружие там.',
      isWarning: true,
    });
    await stopEverything();
    // The stop has ended for the tablet while the gun out of reach still holds its 20 shots; the
    // card has to tell of that debt.
    expect([cardOf(1).awaitsStop, gun.limits.shots]).toEqual([true, 20]);
    gun.moveInRange(true);
    // Coming back into reach is enough to bring the gun to 0, with no further command.
    await until(() => !cardOf(1).awaitsStop && gun.limits.shots === 0, 'the stop');
  });

  // With answers taking 100 ms, the two times cut the start off at different steps.
  it.each([100, 250])('is owed to a gun that is lost %i ms into its start, whatever it allowed before', async (ms) => {
    const gun = boards.tablet.boards.board(1);
    gun.faults.answerDelayMs = 100;
    await start(2);
    const starting = startDefaultGame(list, boards.card(1));
    await passTime(ms);
    gun.moveInRange(false);
    await done(starting);
    // The last limits read are those of a blocked gun, yet they do not count as known, since the
    // start was cut off.
    expect([boards.card(1).limits, knownLimits(boards.card(1))]).toEqual([blockedLimits, undefined]);
    expect(isOutOfReach(cardOf(1))).toBe(true);
    expect(panel()?.subtitle).toBe('Нет связи: рубеж 1. Проверьте оружие там.');
  });

  it('shows on every card that it stops, and offers nothing meanwhile', async () => {
    await start(1);
    const stopping = stopEverything();
    await until(() => list.state.stoppingAll);
    expect(panel()).toMatchObject({ phase: 'stopping' });
    // The stop was given from the panel, yet the card shows it like a command of its own.
    expect(cardOf(1).pendingAction).toBe('stopping');
    expect(cardOf(1).allowed).not.toContain('stop');
    expect(cardOf(2).blockedReason).toContain('выполняется остановка рубежей');
    // Lets the flow finish before the boards are disposed of.
    await stopping;
  });
});
