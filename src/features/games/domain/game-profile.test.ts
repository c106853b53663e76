/*
 * Checks the limits that the `GameProfile` constructor enforces and the texts it offers for
 * display. Each case changes a valid game in only the fields under test.
 */
import { expect, it } from 'vitest';
import { GameProfile, type GameProfileInit } from './game-profile';

/**
 * The spread comes last, so an explicit `shots: undefined` removes the 20 and leaves the game
 * without limits.
 */
const game = (init: Partial<GameProfileInit>) => new GameProfile({ id: 'g', name: 'Игра', shots: 20, ...init });

it.each<[Partial<GameProfileInit>, string]>([
  [{ name: '😀'.repeat(33) }, 'must contain between 1 and 32 characters after trimming'],
  [{ name: '  ' }, 'must contain between 1 and 32 characters after trimming'],
  [{ shots: 255 }, 'must be between 1 and 254, or null'],
  [{ timeSeconds: 0 }, 'must be between 1 and 254, or null'],
  [{ priceAmountMinor: -1 }, 'must be between 0 and 1000000000000'],
  [{ currency: 'E1R' }, 'must contain exactly three Latin letters'],
  [{ shots: undefined }, 'At least one of shots or timeSeconds must be limited.'],
])('no board is armed and nothing is sold with %o', (init, text) => {
  expect(() => game(init)).toThrow(text);
});

it('shows its price and its rules as people say them', () => {
  // 32 emoji are 64 UTF-16 units, yet pass, because names are measured in code points.
  expect(game({ name: '😀'.repeat(32), currency: ' eur ' }).currency).toBe('EUR');
  expect(game({}).priceLabel).toBe('Бесплатно');
  expect(game({ priceAmountMinor: 123_456_789 }).priceLabel).toBe('1\u00A0234\u00A0567,89 RUB');
  // 21 takes the singular 'выстрел', as Russian numbers ending in 1 do, except those ending in 11.
  expect(game({ shots: 21, timeSeconds: 30, isDuel: true, semiAutomaticOnly: true }).summary).toBe(
    '21 выстрел • 30 сек • Дуэль • Только одиночка',
  );
  expect(game({ shots: undefined, timeSeconds: 5 }).summary).toBe('Без лимита выстрелов • 5 сек');
});
