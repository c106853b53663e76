import { expect, it } from 'vitest';
import { RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import { duelOutcome, launchLine, launchTexts, soleLeader } from './game-texts';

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

it.each<[readonly number[], string | undefined, string | undefined]>([
  [[0, 0], undefined, 'Ничья · 0 очков у каждого'],
  [[7.5, 7.5], undefined, 'Ничья · 7.5 очков у каждого'],
  [[10, 7.5], 'lan_1', 'Иван победил · 10 очков'],
  [[0, 2], 'lan_2', 'Привод 2 победил · 2 очков'],
  [[5, 5, 3], undefined, undefined],
  [[5, 4, 3], 'lan_1', undefined],
  [[5], 'lan_1', undefined],
])('the winner of %j', (scores, leaderId, outcome) => {
  expect(soleLeader(lanes(...scores))?.id).toBe(leaderId);
  expect(duelOutcome(lanes(...scores))).toBe(outcome);
});

it('a game tells when it began, or that it never did', () => {
  const at = (hour: number) => Date.UTC(2026, 2, 5, hour) * 1000;
  const game = (init: object) => new RangeServerGame({ id: 'gam_1', status: 'created', finishRule: 'manual', ...init });
  const operator = { operatorFirstName: 'Олег', operatorLastName: 'Зимин' };
  expect(launchLine(game({}))).toBeUndefined();
  expect(launchLine(game({ createdAt: at(9) }))).toMatch(/^Создана: 05\.03\.2026, \d\d:00$/);
  expect(launchLine(game({ createdAt: at(9), startedAt: at(10), ...operator }))).toMatch(/^Запуск: .* • Олег Зимин$/);
  expect(launchTexts(game({ createdAt: at(9), ...operator }))?.actor).toEqual(['Создал', 'Олег Зимин']);
});
