/*
 * Checks the sentences about games against the domain rules that feed them. Lane scores and a
 * tally of missing hits go through the real duelResult, and its result goes on to duelOutcome, so
 * a row fails when either the rule or the wording changes. The small builders make the lanes,
 * tallies and expected sentences for the tables, and the last test builds games directly to read
 * their launch texts.
 */
import { expect, it } from 'vitest';
import {
  completeTally,
  duelResult,
  type HitTally,
  RangeServerGame,
  RangeServerGameLane,
} from '@/features/range/domain';
import { duelOutcome, launchLine, launchTexts, missingHits } from './game-texts';

/**
 * Ids follow position, so the first score belongs to lan_1, which the uncounted maps below rely
 * on. Only the first lane has a player name; the others fall back to the device name, so a win of
 * the second reads "Привод 2".
 */
const lanes = (...scores: readonly number[]) =>
  scores.map(
    (scoreTotal, index) =>
      new RangeServerGameLane({
        id: `lan_${index + 1}`,
        deviceId: `dev_${index + 1}`,
        serialNumber: `PLX-${index + 1}`,
        deviceDisplayName: `Привод ${index + 1}`,
        playerName: index === 0 ? 'Иван' : undefined,
        laneNumber: index + 1,
        status: 'finished',
        scoreTotal,
      }),
  );

// With 5, 4 and 3 the result does name lan_1, yet no sentence comes out, because duelOutcome
// speaks for exactly two lanes.
it.each<[readonly number[], string | undefined, string | undefined]>([
  [[0, 0], undefined, 'Ничья · 0 очков у каждого'],
  [[7.5, 7.5], undefined, 'Ничья · 7.5 очков у каждого'],
  [[10, 7.5], 'lan_1', 'Иван победил · 10 очков'],
  [[0, 2], 'lan_2', 'Привод 2 победил · 2 очков'],
  [[5, 5, 3], undefined, undefined],
  [[5, 4, 3], 'lan_1', undefined],
  [[5], 'lan_1', undefined],
])('the winner of %j', (scores, leaderId, outcome) => {
  const result = duelResult(lanes(...scores), { isCounting: false, tally: completeTally });
  expect(result.kind === 'won' ? result.winner.id : undefined).toBe(leaderId);
  expect(duelOutcome(lanes(...scores), result)).toBe(outcome);
});

const open = 'Победитель не определён';
const won = (score: number) => `Иван победил · ${score} очков`;
/**
 * The arguments are the hits each lane may still gain. At 2 : 1 one more for lan_2 makes it even,
 * so the duel stays open; at 3 : 1 it reaches only 3 : 2 and the victory holds.
 */
const inDoubt = (lan_1: number, lan_2: number) => ({ inDoubt: 1, uncounted: { lan_1, lan_2 } });
/**
 * The total is the sum of both lanes, so untold(3, 3) has to read as 6 shots.
 */
const untold = (lan_1: number, lan_2: number) => ({
  untold: lan_1 + lan_2,
  uncounted: { lan_1, lan_2 },
});
/**
 * The lane is a free key, so a row can name one that the game does not have: local_2 leaves 2 : 1
 * open.
 */
const unplaced = (lane: string, hits: number) => ({ unplaced: hits, uncounted: { [lane]: hits } });

it.each<[string, readonly [number, number], Partial<HitTally> | 'counting', string | undefined, RegExp?]>([
  ['hits are on their way, or the score was not read since', [2, 1], 'counting', undefined],
  ['the hub could tell nothing', [0, 0], untold(3, 3), open, /6 выстрелов\. Target Hub был не на связи/],
  ['the hub went away after some hits', [2, 1], untold(0, 1), open, /1 выстрел\. Target Hub был/],
  ['the hub is still away', [2, 1], { ...untold(0, 1), isHubAwaited: true }, open, /когда он вернётся/],
  ['the hub was away, and the other one had too few shots then', [3, 1], untold(2, 1), won(3), /3 выстрела/],
  ['a gun was away when it ended', [2, 1], { unread: 5, uncounted: { lan_2: 5 } }, open, /^Платы не было на связи/],
  ['nothing stood', [0, 0], { nothingToHit: true }, open, /ни одна мишень не стояла/],
  ['a hit in doubt may make it even', [2, 1], inDoubt(1, 1), open, /1 попадание\. Выстрелы/],
  ['a hit in doubt changes no victory', [3, 1], inDoubt(1, 1), won(3), /1 попадание\. Выстрелы/],
  ['a hit in doubt may decide a draw', [1, 1], inDoubt(1, 0), open, /1 попадание/],
  ['only a neighbour or the winner has made it', [2, 1], inDoubt(1, 0), won(2), /1 попадание/],
  ['others have shot at the same targets', [2, 1], { byOthers: 1 }, open, /от чужих выстрелов/],
  ['others may have lent a hit, and it changes no victory', [3, 1], { byOthers: 1 }, won(3), /от чужих выстрелов/],
  ['the place of a target is not known yet', [0, 0], unplaced('lan_1', 1), open, /не знает места/],
  ['such hits change no victory', [3, 0], unplaced('lan_2', 2), won(3), /2 попадания\. Сервер не знает места/],
  ['the server refuses a hit for good', [1, 1], { refused: ['lan_1'] }, open, /не принял: 1 попадание/],
  ['a game without the server has got other lanes there', [2, 1], unplaced('local_2', 1), open, /1 попадание/],
])('a duel says who has won for certain: %s', (_, scores, known, outcome, missing = /^/) => {
  const isCounting = known === 'counting';
  // Spreading false adds nothing, so a counting row keeps the complete tally; the others override
  // just the fields they name.
  const tally = { ...completeTally, ...(!isCounting && known) };
  expect(duelOutcome(lanes(...scores), duelResult(lanes(...scores), { isCounting, tally }))).toBe(outcome);
  // Rows without a pattern get /^/, which matches even an empty text.
  expect(missingHits(tally).join('\n')).toMatch(missing);
});

it.each<[readonly [number, number], string]>([
  [[1, 3], 'Впереди Привод 2 · 3 : 1'],
  [[0, 0], 'Счёт равный · 0 : 0'],
])('nobody has won for certain where the hits of %j were counted at another console', (scores, outcome) => {
  // Without a tally nobody is named the winner, even at 1 : 3.
  const result = duelResult(lanes(...scores), { isCounting: false, tally: undefined });
  expect(duelOutcome(lanes(...scores), result)).toBe(outcome);
});

it('a game tells when it began, or that it never did', () => {
  // Date.UTC counts months from 0, so 2 is March; the factor turns milliseconds into microseconds.
  const at = (hour: number) => Date.UTC(2026, 2, 5, hour) * 1000;
  const game = (init: object) => new RangeServerGame({ id: 'gam_1', status: 'created', finishRule: 'manual', ...init });
  const operator = { operatorFirstName: 'Олег', operatorLastName: 'Зимин' };
  expect(launchLine(game({}))).toBeUndefined();
  expect(launchLine(game({ createdAt: at(9) }))).toMatch(/^Создана: 05\.03\.2026, \d\d:00$/);
  expect(launchLine(game({ createdAt: at(9), startedAt: at(10), ...operator }))).toMatch(/^Запуск: .* • Олег Зимин$/);
  expect(launchTexts(game({ createdAt: at(9), ...operator }))?.actor).toEqual(['Создал', 'Олег Зимин']);
});
