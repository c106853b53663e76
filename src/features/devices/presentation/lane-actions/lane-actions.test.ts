/*
 * Tests what an operator can do with a lane, from Play, Stop and Resume to added shots and the
 * choice of a board, against simulated boards. `card` gives what the console knows of a board,
 * `hardware` the board itself with its limits and faults, and `told` the two texts that the
 * operator reads. Time is fake and is carried on by helpers such as `passTime`, `until` and
 * `done`; a flow that is started without waiting for it lets a test look in, or press Stop,
 * halfway.
 */
import type { ReactElement } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { RangeApiException } from '@/core/api';
import { messageOf, StateError } from '@/core/errors';
import { type ConfirmQuestion, overlays, showSnack } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { answering, BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { done } from '@/features/range/testing/game-tablet';
import { type GameControl, gameControl } from '../card/game-control';
import { ListActions } from '../device-list/board-actions';
import { cardState } from '../device-list/card-state';
import type { DeviceList } from '../device-list/device-list';
import { addLimitAllowance } from './add-limits';
import { chooseBoard } from './choose-board';
import { resumeGame } from './resume-game';
import { chooseAndStartGame, startDefaultGame } from './start-game';
import { endWithoutBoard, stopGame } from './stop-game';

// The overlays stay real, because `question` reads the open dialog from them; only the snack is
// replaced, to be read by `told`.
vi.mock('@/core/ui', async (original) => ({ ...(await original<object>()), showSnack: vi.fn() }));

withFakeTime();

let boards: BoardList;
let list: DeviceList;

beforeEach(async () => {
  vi.mocked(showSnack).mockClear();
  boards = await BoardList.open();
  list = boards.list;
});
afterEach(() => boards.dispose());

/**
 * Asked anew at each use: the waits below depend on seeing the phase and the limits change, which
 * a snapshot kept in a variable might not show.
 */
const card = (number: number) => boards.card(number);
const hardware = (number: number) => boards.tablet.boards.board(number);
/** What the operator reads: in the board's card, and below. */
const told = (number: number) => [boards.notice(number), vi.mocked(showSnack).mock.lastCall?.[0]];
const start = (number: number) => done(startDefaultGame(list, card(number)));
/**
 * The half second passes even without a shot, so games with and without shots reach their Stop in
 * the same way.
 */
const shoot = async (shots: number, number = 1) => {
  if (shots > 0) hardware(number).fire(shots, 50);
  await passTime(500);
};
const playWhole = async (number: number, shots: number) => {
  await start(number);
  await shoot(shots, number);
  await done(stopGame(list, card(number)));
};

describe('Play', () => {
  it('sells the usual game with one tap, however often it is tapped', async () => {
    // Both taps come before either is waited for, so the second meets a start that has only just
    // begun.
    const taps = [startDefaultGame(list, card(1)), startDefaultGame(list, card(1))];
    // No time has passed yet: the lane must count as starting from the tap itself, not from the
    // first answer of the board.
    expect(list.state.pendingAction(card(1).id)).toBe('starting');
    await done(Promise.all(taps));
    expect(hardware(1).limits).toEqual({ shots: 20, timeSeconds: 255 });
    expect(list.state.isBusy(card(1).id)).toBe(false);
    expect(told(1)).toEqual(['Игра запущена · 20 выстрелов', '«20 выстрелов» запущена на рубеже 1']);
    expect(showSnack).toHaveBeenCalledTimes(1);
  });

  it('sells the game that the operator picks', async () => {
    const picked = list.gameProfiles.profiles.find(({ id }) => id === 'twenty-shots-30-seconds');
    await answering(chooseAndStartGame(list, card(2)), picked);
    expect(hardware(2).limits).toEqual({ shots: 20, timeSeconds: 30 });
  });

  it('sells nothing for want of a price, and asks for it', async () => {
    // The missing price lasts through both ways to play, and each has to ask the server again,
    // hence two calls in the end.
    const isPriced = vi.spyOn(list.gameProfiles, 'hasPrice').mockReturnValue(false);
    const asked = vi.spyOn(list.gameProfiles, 'refreshFromServer');
    for (const play of [startDefaultGame, chooseAndStartGame]) {
      await done(play(list, card(1)));
      expect(told(1)).toEqual([undefined, 'Цены игр ещё не получены с сервера. Проверьте интернет и повторите.']);
    }
    expect(hardware(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
    expect(asked).toHaveBeenCalledTimes(2);
    isPriced.mockRestore();
    // The same tap sells once the price is back, so the refusals have not left the lane blocked.
    await start(1);
    expect(hardware(1).limits.shots).toBe(20);
  });

  it('opens the set-up of a duel and starts nothing', async () => {
    const duel = new GameProfile({ id: 'duel', name: 'Дуэль', shots: 5, isDuel: true });
    await answering(chooseAndStartGame(list, card(1)), duel);
    expect(list.onOpenDuelSetup).toHaveBeenCalledWith(expect.objectContaining({ id: card(1).id }), duel);
    // Choosing a duel must give the lane back, since the set-up is only opened here and no command
    // is running.
    expect(list.state.isBusy(card(1).id)).toBe(false);
  });

  it('refuses a board that is not confirmed as stopped', async () => {
    // Written to the board directly and not through a game, so the console finds 3 shots on a gun
    // that it has not started.
    hardware(1).writeLimits({ shots: 3, timeSeconds: 255 }, false);
    await passTime(1000);
    await start(1);
    expect(told(1)).toEqual([undefined, 'Сначала остановите плату и дождитесь подтверждения лимитов 0/0.']);
    expect(list.state.isBusy(card(1).id)).toBe(false);
  });

  it('asks nobody to stop a gun that has gone while the game was chosen', async () => {
    const profile = list.gameProfiles.defaultProfile;
    const choosing = chooseAndStartGame(list, card(1));
    // The gun goes after the choice has been opened and before it is answered, so the state seen
    // at the tap is no longer true. The refusal must speak of the absent board and not ask for a
    // stop.
    hardware(1).moveInRange(false);
    await passTime(5000);
    await answering(choosing, profile);
    expect(told(1)).toEqual([undefined, 'Плата выключена или на другом планшете']);
  });

  it.each(['before its link', 'over its link'])('sells a gun whose answers have become slow %s', async (when) => {
    // With the link dropped first, the new connection has to cope with the slow answers from its
    // beginning; in the other row they slow down over a link that already stands.
    if (when === 'before its link') hardware(1).dropLink();
    hardware(1).faults.answerDelayMs = 1000;
    await until(() => card(1).hasCanonicalIdleLimits, 'the gun');
    const isInDoubt = vi.fn();
    // Looks at the board on each change of the fleet, because a doubt that came and went during
    // the start would not show at the end.
    boards.tablet.boards.fleet.listen(() => card(1).requiresSafetyStop && isInDoubt());
    await start(1);
    expect([told(1)[0], hardware(1).limits.shots]).toEqual(['Игра запущена · 20 выстрелов', 20]);
    expect(isInDoubt).not.toHaveBeenCalled();
  });

  it('tells a failure in the card for six seconds', async () => {
    vi.spyOn(list.laneGames, 'start').mockRejectedValue(new StateError('Плата занята.'));
    await start(1);
    expect(told(1)).toEqual(['Запуск не выполнен · Плата занята.', 'Плата занята.']);
    // 5900 ms and then 200 more lie on both sides of the six seconds: the notice is still there at
    // 5.9 s and gone by 6.1 s.
    await passTime(5900);
    expect(boards.notice(1)).toBeDefined();
    await passTime(200);
    expect(boards.notice(1)).toBeUndefined();
  });

  it('says nothing in the words of the machine', async () => {
    // A plain `Error` carries text that is not meant for the operator, so a general sentence
    // replaces it. The `StateError` of the test above is shown word for word.
    vi.spyOn(list.laneGames, 'start').mockRejectedValue(new Error('disk I/O error'));
    await start(1);
    const text = 'Не удалось выполнить игровую команду';
    expect(told(1)).toEqual([`Запуск не выполнен · ${text}`, text]);
  });
});

describe('Stop and Resume', () => {
  it.each([
    ['with the server', 1, false, 'Игра завершена · результат сохранён', ''],
    ['without it', 1, true, 'Результат сохранён на телефоне', ''],
    [
      'in which nobody has fired',
      0,
      false,
      'Игра отменена · выстрелов не было',
      '. Выстрелов не было, она не оплачивается',
    ],
  ])('end a game %s', async (_, shots, outage, notice, more) => {
    await start(1);
    await shoot(shots);
    boards.tablet.tablet.play({ outage });
    // The outage begins after the shots, and this refresh lets the console notice it, so the game
    // starts with the server in all rows and only its end differs.
    await done(list.operations.refresh());
    await done(stopGame(list, card(1)));
    expect(hardware(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
    expect(told(1)).toEqual([notice, `Игра остановлена на рубеже 1${more}`]);
  });

  it.each([
    [2, 0, 'Игра завершена · результат сохранён', ''],
    [0, 2, 'Игра отменена · выстрелов не было', '. Выстрелов не было, она не оплачивается'],
  ])('end a duel with %i shots, after a game with %i on its lane', async (shots, shotsBefore, notice, more) => {
    // The game before leaves shots on lane 1 that must not count for the duel. With 2 shots before
    // and 0 in the duel, the duel is still cancelled as one in which nobody fired.
    await playWhole(1, shotsBefore);
    await done(list.laneGames.duel.createAndStart(boards.tablet.draft({ boards: [1, 2] })));
    await shoot(shots);
    await done(stopGame(list, card(1)));
    expect(told(1)).toEqual([notice, `Игра остановлена на рубежах 1 и 2${more}`]);
  });

  it('blocks the gun before anybody is asked whether to end a duel without its other board', async () => {
    const { duel } = list.laneGames;
    await done(duel.createAndStart(boards.tablet.draft({ boards: [1, 2] })));
    // Board 1 is reported as absent, so a Stop from lane 2 leads to a question instead of ending
    // the duel at once.
    vi.spyOn(duel, 'absentBoards', 'get').mockReturnValue(['dev_1']);
    const stopping = stopGame(list, card(2));
    // The question has not been answered yet, and gun 2 must already be at zero; the no that
    // follows leaves the duel itself active.
    await passTime(300);
    expect(hardware(2).limits).toEqual({ shots: 0, timeSeconds: 0 });
    await answering(stopping, false);
    expect(duel.hasActiveGame).toBe(true);
  });

  it.each([
    ['with the server', false],
    ['without it', true],
  ])('call a duel off while it counts down, %s', async (_, outage) => {
    const { duel } = list.laneGames;
    // Two shots from an earlier game on this lane must not make the called-off duel look like one
    // that was played.
    await playWhole(2, 2);
    boards.tablet.tablet.play({ outage });
    const draft = boards.tablet.draft({ boards: [1, 2], shotLimit: 10, countdownMs: 3000 });
    const start = outage ? duel.createAndStartOffline(draft) : duel.createAndStart(draft);
    // This start is going to be rejected. Turning the rejection into its text at once keeps it
    // from being reported as unhandled while the test goes on, and lets the text be compared
    // below.
    const starting = start.catch(messageOf);
    await until(() => duel.phase === 'countdown', 'the countdown');
    // 2500 of the 3000 ms have gone, so the Stop comes about half a second before the guns would
    // be armed.
    await passTime(2500);
    const stopping = stopGame(list, card(2));
    // 60 steps of 50 ms run well past the end of the countdown. Checking each step catches a gun
    // that is armed for a moment and then blocked again, which a look at the end would miss.
    for (let ms = 0; ms < 3000; ms += 50) {
      await passTime(50);
      expect([hardware(1).limits.shots, hardware(2).limits.shots]).toEqual([0, 0]);
    }
    expect(await starting).toBe('Запуск игры отменён.');
    await stopping;
    expect(told(2)).toEqual(['Запуск отменён', 'Игра не началась на рубежах 1 и 2']);
    expect(duel.hasActiveGame).toBe(false);
    // The game must not stay running on the server either, and the start that follows shows that
    // lane 1 is free again.
    expect(boards.tablet.gamesOnServer.filter(({ status }) => status === 'running')).toEqual([]);
    await done(startDefaultGame(list, card(1)));
    expect(hardware(1).limits.shots).toBe(20);
  });

  it('act on both lanes of a duel, and never on a lane alone', async () => {
    const duel = list.laneGames.duel;
    await done(duel.createAndStart(boards.tablet.draft({ boards: [1, 2] })));
    await done(duel.pause());
    const resumeLane = vi.spyOn(list.laneGames, 'resume');
    // With the duel refusing to resume, falling back to the single lane would be the mistake to
    // catch: the duel stays paused and `resume` of the lane is not called.
    const refusal = vi.spyOn(duel, 'canResume', 'get').mockReturnValue(false);
    await done(resumeGame(list, card(2)));
    expect([duel.phase, resumeLane.mock.calls]).toEqual(['paused', []]);

    refusal.mockRestore();
    hardware(1).faults.answerDelayMs = 100;
    const resuming = resumeGame(list, card(2));
    // 50 ms is half of the delay of 100 ms, so the resume is still under way when both cards are
    // read. The card of lane 1 has to show it too, though only lane 2 was tapped.
    await passTime(50);
    const shown = [1, 2].map((number) => cardState(list, card(number), new Map()).shown.pendingAction);
    expect(shown).toEqual(['resuming', 'resuming']);
    await done(resuming);
    expect([duel.phase, ...told(2)]).toEqual(['running', 'Игра продолжена', 'Игра продолжена на рубежах 1 и 2']);
    await done(stopGame(list, card(2)));
    expect([hardware(1).limits.shots, hardware(2).limits.shots, duel.phase]).toEqual([0, 0, 'finished']);
  });
});

/** The card's round button, as it is now. */
function button(number: number): GameControl {
  // Joins the state of the card with the actions that are allowed on it, so `onTap` runs a real
  // action. The result is a snapshot and has to be asked for again after each change.
  const { shown, may } = cardState(list, card(number), new Map());
  return gameControl({ ...shown, ...new ListActions(list).allowed(card(number).id, may) });
}

/**
 * Takes the same arguments as `startDefaultGame` and `resumeGame` so that the table below can call
 * all three alike.
 */
const addFive = (_: DeviceList, board: KeloDeviceSnapshot) =>
  answering(addLimitAllowance(list, board), { shots: 5, timeSeconds: 0 });

it.each([
  ['start', startDefaultGame, ['Запуск отменён', 'Игра не началась на рубеже 1']],
  ['resume', resumeGame, ['Игра завершена · результат сохранён', 'Игра остановлена на рубеже 1']],
  ['top-up', addFive, ['Игра завершена · результат сохранён', 'Игра остановлена на рубеже 1']],
])(
  'a gun has its Stop as soon as it may fire, also while the %s still waits for its answer',
  async (name, arm, texts) => {
    // Resume and top-up need a game that is already running. The single shot makes its end a saved
    // result and not a cancelled game.
    if (name !== 'start') {
      await start(1);
      await shoot(1);
    }
    if (name === 'resume') {
      // Fails the test when there is no game to pause; the optional call alone would pass over it
      // in silence.
      await done(list.laneGames.gameForDevice(card(1))?.pause() ?? expect.fail());
    }
    hardware(1).faults.answerDelayMs = 400;
    const arming = arm(list, card(1));
    // The gun already holds shots while its answer is still up to 400 ms away. This is the gap in
    // which Stop has to be there and enabled.
    await until(() => hardware(1).limits.shots > 0 && list.laneGames.isArming(card(1)), 'the live gun');
    expect(button(1)).toMatchObject({ testId: 'stop-game-button', isEnabled: true, busyAction: undefined });
    button(1).onTap?.();
    // Slightly more than one delay of 400 ms, so the gun has to be at zero before the slow answers
    // are switched off below.
    await passTime(450);
    expect(hardware(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
    hardware(1).faults.answerDelayMs = 0;
    await done(arming);
    await until(() => button(1).label === 'Запустить игру', 'a free lane');
    expect(told(1)).toEqual(texts);
    // The command that Stop cuts short must leave neither an error on the lane nor a red message,
    // only the texts of the stop.
    const errors = vi.mocked(showSnack).mock.calls.filter(([, options]) => options?.tone === 'error');
    expect([list.laneGames.errorForDevice(card(1)), errors], 'whoever stops knows').toEqual([undefined, []]);
  },
);

it('a Stop calls a start off at whatever moment it comes, and says so', async () => {
  hardware(1).faults.answerDelayMs = 40;
  // Tries eight moments, from 0 to 140 ms in steps of 20, while each answer takes 40 ms, so the
  // Stop falls before, between and after the answers.
  for (let moment = 0; moment < 160; moment += 20) {
    const starting = startDefaultGame(list, card(1));
    await passTime(moment);
    const { onTap } = button(1);
    // At this moment the button offers nothing to tap. The start is carried through and its game
    // ended, so that the next round finds the lane free.
    if (!onTap) {
      await done(starting);
      await done(stopGame(list, card(1)));
      continue;
    }
    onTap();
    await done(starting);
    // The tap returns no promise to wait for, so the lane itself is watched until the stop has
    // finished.
    await until(() => !list.state.isBusy(card(1).id), 'the stop');
    expect(told(1), `after ${moment} ms`).toEqual(['Запуск отменён', 'Игра не началась на рубеже 1']);
  }
});

/** The question on the screen. */
function question(): ConfirmQuestion {
  // Renders the topmost overlay with an empty close function, only to read the props of its
  // question. With no overlay open the next line throws, and the test fails there.
  const element = overlays.list.at(-1)?.render(() => {}) as ReactElement<ConfirmQuestion>;
  return element.props;
}

it.each([
  ['a game', 1, () => start(1), 'на рубеже 1', 'Осталось: 20 выстрелов.'],
  [
    'a duel from the lane that is still there',
    2,
    () => done(list.laneGames.duel.createAndStart(boards.tablet.draft({ boards: [1, 2] }))),
    'на рубежах 1 и 2',
    'Осталось: рубеж 1: ',
  ],
])('ends %s without its board when the operator does not wait', async (_, number, begin, lanes, left) => {
  await begin();
  // Board 1 goes missing in both rows. The single game is then ended from its own card, the duel
  // from lane 2, whose board is still there.
  hardware(1).moveInRange(false);
  await until(() => card(1).phase !== 'ready' && !list.laneGames.duel.isBusy, 'the lost board');
  const end = number === 1 ? endWithoutBoard : stopGame;
  // A no comes first and has to leave the game active; the same flow is then run again with a yes
  // and ends it. The title and the remaining shots are read while the first question is open.
  await answering(end(list, card(number)), false, () => {
    expect(question().title).toContain(lanes);
    expect(question().text).toContain(left);
  });
  expect(list.laneGames.duel.hasActiveGame || list.laneGames.hasActiveGameForDevice(card(1))).toBe(true);
  await answering(end(list, card(number)), true);
  expect(list.laneGames.duel.hasActiveGame || list.laneGames.hasActiveGameForDevice(card(1))).toBe(false);
});

describe('more shots for a running game', () => {
  it("reach the board, and the lane named is the card's, not the one that this console saved", async () => {
    await start(1);
    // The saved lane becomes 7 while the card still shows 1, so a message that names lane 7 would
    // give away the wrong source. The limit itself goes from 20 to 25.
    await done(list.fleet.setLaneNumber(card(1).id, 7));
    await answering(addLimitAllowance(list, card(1)), { shots: 5, timeSeconds: 0 });
    expect(hardware(1).limits.shots).toBe(25);
    expect(told(1)).toEqual([
      'Лимиты изменены · +5 выстрелов',
      'Добавлено 5 выстрелов на рубеже 1. Игра отмечена как изменённая.',
    ]);
  });

  it.each([
    [{ shots: 7, timeSeconds: 0 }, 'Сейчас можно добавить не более 7 выстрелов.'],
    [{ shots: 7, timeSeconds: 90 }, 'Сейчас можно добавить не более 7 выстрелов и 1 мин 30 сек.'],
    [{ shots: 0, timeSeconds: 0 }, 'Лимиты больше нельзя увеличить.'],
  ])('are refused when only %o are left after the choice', async (left, text) => {
    await start(1);
    // The bounds shrink while the sheet is open: 10 shots were allowed when it opened, and at most
    // 7 are by the time it is answered. The board keeps its 20 in each row.
    await answering(addLimitAllowance(list, card(1)), { shots: 10, timeSeconds: 0 }, () => {
      vi.spyOn(list.laneGames, 'maxLimitShotAllowanceAddition').mockReturnValue(left.shots);
      vi.spyOn(list.laneGames, 'maxLimitTimeAllowanceAdditionSeconds').mockReturnValue(left.timeSeconds);
    });
    expect(told(1)[1]).toBe(text);
    expect(hardware(1).limits.shots).toBe(20);
  });

  it('leave the game free to end when they fail', async () => {
    await start(1);
    const game = list.laneGames.gameForDevice(card(1));
    // Stands for the release of the reservation. It must come exactly once although the command
    // fails, or the game would stay held by an edit that is over.
    const endEdit = vi.spyOn(game as NonNullable<typeof game>, 'endShotAllowanceEdit');
    vi.spyOn(list.fleet, 'addLimitAllowance').mockRejectedValue(new RangeApiException({ code: 'x', message: 'Нет.' }));
    await answering(addLimitAllowance(list, card(1)), { shots: 5, timeSeconds: 0 });
    expect(told(1)).toEqual(['Лимиты не изменены · Нет.', 'Нет.']);
    expect(endEdit).toHaveBeenCalledTimes(1);
  });
});

it.each([
  ['an operator who chose a new board', false, 4, 'Это новая плата. Добавить её на точку может владелец или техник'],
  ['an operator who chose a board of the location', false, 1, undefined],
  ['whoever may add it', true, 4, undefined],
])('after "Найти плату" %s reads who can add it: %s, %i, %s', async (_, canConfigureEquipment, number, text) => {
  // The choice is answered with the board's id, as if the operator had picked it. Board 4 is not
  // bound to the location, board 1 is.
  vi.spyOn(list.fleet, 'chooseBoard').mockResolvedValue(boards.tablet.boards.id(number));
  await done(chooseBoard({ ...list, canConfigureEquipment }));
  const said = vi.mocked(showSnack).mock.lastCall?.[0];
  // A row without a text expects silence, either because the board is already known here or
  // because the operator may add it.
  if (text) expect(said).toContain(text);
  else expect(said).toBeUndefined();
});
