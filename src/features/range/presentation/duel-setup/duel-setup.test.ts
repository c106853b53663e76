/*
 * Checks the rules of choosing two boards as plain functions, then launches duels on simulated
 * boards with a simulated server and a fake clock. Each duel test opens its own board list and
 * builds `setup` from it, so no game is carried over from one test to the next. Faults are
 * switched on through `play`, and the outcome is read from the boards' limits, the orchestrator's
 * phase and the games on the server.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { messageOf, StateError } from '@/core/errors';
import { BoardList } from '@/features/devices/testing/board-list';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { launchDuel } from './launch-duel';
import {
  type DuelSetup,
  deviceBlockedReason,
  firstParticipants,
  launchBlockedLabel,
  type Participants,
  participantNumber,
  toggled,
} from './participants';

describe('the choice of the two boards', () => {
  // The columns are the board of the card, the boards chosen before, the tapped one and the
  // result. With `a` as the card's board, tapping `c` on `['a', 'b']` keeps only `a` and appends
  // `c`. On `['b']` nothing is kept, because `a` is not among the chosen, so the result is
  // `['c']`.
  it.each<[string, string | undefined, Participants, string, Participants]>([
    ['takes a first one', undefined, [], 'a', ['a']],
    ['takes a second one', undefined, ['a'], 'b', ['a', 'b']],
    ['takes no third one', undefined, ['a', 'b'], 'c', ['a', 'b']],
    ['lets one go', undefined, ['a', 'b'], 'a', ['b']],
    ['keeps the board of the card', 'a', ['a', 'b'], 'a', ['a', 'b']],
    ['replaces the second beside the board of the card', 'a', ['a', 'b'], 'c', ['a', 'c']],
    ['has room for one when the board of the card is gone', 'a', ['b'], 'c', ['c']],
  ])('%s', (_, first, chosen, tapped, result) => {
    expect(toggled(chosen, tapped, first)).toEqual(result);
  });

  it('numbers the boards in the order of the taps', () => {
    const numbers = (chosen: Participants, first?: string) =>
      ['a', 'b', 'c'].map((id) => participantNumber(chosen, id, first));
    expect(numbers([])).toEqual([1, 1, 1]);
    // `b` was tapped first and gets 1, `a` gets 2, and `c`, not chosen, shows the 2 it would get.
    expect(numbers(['b', 'a'])).toEqual([2, 1, 2]);
    // With a board of the card the place in the list no longer counts: that board is 1 and the
    // others are 2.
    expect(numbers(['b'], 'b')).toEqual([2, 1, 2]);
  });
});

describe('a duel', () => {
  withFakeTime();

  const profile = new GameProfile({
    ...{ id: 'duel', name: 'Пари', shots: 20, timeSeconds: 60, semiAutomaticOnly: true },
    priceAmountMinor: 100_000,
  });
  // Not in lane order, so the lanes of the game on the server show whether the order of the choice
  // is kept.
  const pair = ['dev_2', 'dev_1'];
  let boards: BoardList;
  let setup: DuelSetup;

  beforeEach(async () => {
    boards = await BoardList.open();
    // `launchDuel` starts whatever orchestrator the setup holds, so the one for duels is set after
    // the spread.
    setup = { ...boards.list, orchestrator: boards.list.laneGames.duel };
  });
  afterEach(() => boards.dispose());

  const hardware = (number: number) => boards.tablet.boards.board(number);
  // Undefined both for a board that is free and for an id that the location does not have.
  const reasonOf = (id: string) => {
    const device = setup.operations.devices.find((one) => one.id === id);
    return device && deviceBlockedReason(setup, device);
  };

  it('arms both boards and is sold once, at its price', async () => {
    await done(launchDuel(setup, profile, pair));
    // The draft carries 60 seconds as 60,000 ms, and the board has to end up with 60 seconds
    // again.
    const armed = { limits: { shots: 20, timeSeconds: 60 }, semiAutomaticOnly: true };
    expect([hardware(1), hardware(2)]).toMatchObject([armed, armed]);
    const game = boards.tablet.gamesOnServer.findLast(({ title }) => title === 'Дуэль · Пари');
    expect(game).toMatchObject({ finishRule: 'first_limit', countdownMs: 3000, price: { amountMinor: 100_000 } });
    expect(game?.lanes.map(({ deviceId, playerLabel }) => [deviceId, playerLabel])).toEqual([
      ['dev_2', 'Привод 2'],
      ['dev_1', 'Привод 1'],
    ]);
    expect(launchBlockedLabel(setup, pair)).toBe('Сначала завершите текущую игру');
  });

  it('starts again at once, though the server was last asked while the boards were playing', async () => {
    await done(launchDuel(setup, profile, pair));
    // Asked while the duel runs and not again after its end, so the device records are older than
    // the end. The launch does not refuse on them: it leaves it to the server to decide whether a
    // board is busy.
    await done(setup.operations.refresh());
    await done(setup.orchestrator.finish());
    expect(launchBlockedLabel(setup, pair)).toBeUndefined();
    await done(launchDuel(setup, profile, pair));
    expect(setup.orchestrator.phase).toBe('running');
  });

  // `isKnown` refreshes first, so that the app can learn of the outage before the tap. Otherwise
  // the launch has to find out by itself, and a silent server may cost it the five seconds of
  // patience, hence the wider limit of the last row.
  it.each([
    ['is known to be away', { outage: true }, true, 5000],
    ['has just been lost', { outage: true }, false, 5000],
    ['answers the first question only', { lose: { 'game.start': 1 } }, false, 6000],
    ['does not say a word', { delay: { '*': 60_000 } }, false, 10_000],
  ])('starts at the first tap when the server %s', async (_, trouble, isKnown, withinMs) => {
    boards.tablet.tablet.play(trouble);
    if (isKnown) await done(setup.operations.refresh());
    const from = performance.now();
    await done(launchDuel(setup, profile, pair));
    expect(performance.now() - from).toBeLessThan(withinMs);
    expect([setup.orchestrator.phase, hardware(1).limits.shots, hardware(2).limits.shots]).toEqual(['running', 20, 20]);
    boards.tablet.tablet.play({ outage: false, delay: {} });
    await done(setup.orchestrator.finish());
    // Lets requests held back by the 60-second delay run out before the games are reconciled.
    await passTime(60_000);
    await done(setup.laneGames.refreshAndRestore());
    await passTime(10_000);
    // A game that the server made although its answer never arrived must not stay open there.
    expect(boards.tablet.gamesOnServer.filter(({ status }) => !['finished', 'cancelled'].includes(status))).toEqual([]);
  });

  it('starts again though the server has not taken the end of the duel before', async () => {
    // Stays in force for the whole test, so the server still has the first duel open at the second
    // launch. If it calls the boards busy, the duel starts without it.
    boards.tablet.tablet.play({ fail: { 'game.finish': { status: 500, code: 'internal_error' } } });
    await done(launchDuel(setup, profile, pair));
    hardware(1).fire(2, 100);
    await passTime(2000);
    await done(setup.orchestrator.finish());
    await done(launchDuel(setup, profile, pair));
    expect([setup.orchestrator.phase, hardware(1).limits.shots]).toEqual(['running', 20]);
  });

  it('names the gun that another counter has just taken', async () => {
    const taken = boards.card(1).id;
    // The refusal comes during the start, after `requireParticipant` has let both boards through,
    // so the name in the message is not added there.
    vi.spyOn(setup.fleet, 'reach').mockImplementation(async (id) => {
      if (id === taken) throw new StateError('Идёт игра на другом планшете');
    });
    const refusal = await failureOf(launchDuel(setup, profile, pair));
    expect(messageOf(refusal)).toBe('Привод 1: Идёт игра на другом планшете.');
  });

  it('says what keeps it from starting', async () => {
    expect(launchBlockedLabel(setup, ['dev_1'])).toBe('Выберите два привода');
    expect(launchBlockedLabel({ ...setup, firstDeviceId: 'dev_1' }, ['dev_1'])).toBe('Выберите второй привод');
    // The missing id drops out of the device list and `dev_1` is not blocked, so one device is
    // left where two are needed.
    expect(launchBlockedLabel(setup, ['dev_1', 'dev_gone'])).toBe('Состав приводов изменился');
    expect(firstParticipants({ ...setup, firstDeviceId: 'dev_gone' })).toEqual([]);

    await done(setup.laneGames.start(boards.card(1), profile));
    expect(reasonOf('dev_1')).toBe('На приводе уже идёт игра');
    expect(launchBlockedLabel(setup, pair)).toBe('Один из приводов недоступен');
    // `dev_2` comes first in the pair and passes its check; the refusal names the second one.
    const refusal = await failureOf(launchDuel(setup, profile, pair));
    expect(messageOf(refusal)).toBe('Привод 1: На приводе уже идёт игра.');

    hardware(2).switchPower(false);
    await until(() => reasonOf('dev_2') === 'Плата не подключена по Bluetooth');
    // Both boards are checked before either is armed, so the refused duel left no limits on the
    // board that had passed.
    expect(hardware(2).limits.shots).toBe(0);
  });
});
