/*
 * Checks the form's rules without drawing anything: which faults a form shows, how a price becomes
 * minor units, what a field accepts while typing, and that a game survives the way into the form
 * and back. The cases start from one valid form and change only what they are about.
 */
import { expect, it } from 'vitest';
import { GameProfile } from '../domain';
import { faultsOf, formOf, type GameField, type GameForm, gameOf, typeInto } from './game-form';

/**
 * The defaults lack nothing but a name, so this form has no faults, as the first row below
 * confirms.
 */
const filled: GameForm = { ...formOf(undefined), name: 'Новая' };
/**
 * Only one name counts as taken. The row that types it with spaces around it shows that the name
 * is trimmed before the check.
 */
const faults = (change: Partial<GameForm>) => faultsOf({ ...filled, ...change }, (name) => name !== 'Занято');

it.each<[Partial<GameForm>, ReturnType<typeof faults>]>([
  [{}, {}],
  [{ name: '  ' }, { name: 'Введите название игры' }],
  [{ name: ' Занято ' }, { name: 'Игра с таким названием уже есть' }],
  [
    { shots: '0', timeSeconds: '255' },
    { shots: 'Допустимо от 1 до 254', timeSeconds: 'Допустимо от 1 до 254' },
  ],
  [
    { shots: '', timeSeconds: '' },
    { shots: 'Введите количество выстрелов', timeSeconds: 'Введите количество секунд' },
  ],
  [{ shots: '', shotsAreLimited: false }, {}],
  [{ shotsAreLimited: false, timeIsLimited: false }, { limits: 'Включите хотя бы один лимит: выстрелы или время' }],
  [{ price: ' ' }, { price: 'Введите стоимость' }],
  [{ price: ',' }, { price: 'Введите сумму, например 1500,00' }],
  [{ price: '10000000000,01' }, { price: 'Слишком большая сумма' }],
  [{ currency: 'US' }, { currency: '3 буквы' }],
])('the form with %o shows %o', (change, shown) => {
  expect(faults(change)).toEqual(shown);
});

it.each([
  ['0', 0],
  ['1500', 150_000],
  ['1500,5', 150_050],
  ['1500,', 150_000],
  ['0.05', 5],
  ['10000000000', 1_000_000_000_000],
])('a price typed as %s costs %d minor units', (price, amount) => {
  expect(gameOf({ ...filled, price }).priceAmountMinor).toBe(amount);
});

// The columns are the field, the text it holds, the text typed and the text it holds afterwards. A
// price that does not fit is refused whole, while the other fields keep the part that fits.
it.each<[GameField, string, string, string]>([
  ['price', '12', '12 ', '12'],
  ['price', '1,25', '1,255', '1,25'],
  ['price', '99999999999', '999999999990', '99999999999'],
  ['currency', '', 'us1dx', 'USD'],
  ['shots', '', '1a234', '123'],
  ['name', '', '😀'.repeat(33), '😀'.repeat(32)],
])('the field %s that holds "%s" makes of "%s"', (field, before, typed, after) => {
  expect(typeInto({ ...filled, [field]: before }, field, typed)[field]).toBe(after);
});

it('an opened game that is saved again stays as it was', () => {
  // It has no shots limit: the form shows 20 with the switch off, and `gameOf` must make undefined
  // of that again.
  const game = new GameProfile({ id: 'g', name: 'A', timeSeconds: 9, priceAmountMinor: 150_050, currency: 'EUR' });
  expect(new GameProfile({ id: 'g', ...gameOf(formOf(game)) })).toEqual(game);
  expect(formOf(game)).toMatchObject({ shots: '20', shotsAreLimited: false, price: '1500,50' });
});
