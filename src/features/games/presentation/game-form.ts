/*
 * Turns a game into editable text and back, and says what is wrong with the text in between.
 * `formOf` opens a game, `typeInto` filters each change, `faultsOf` checks the whole form, and
 * `gameOf` may follow only when no fault is left. Forms are never changed in place; a change makes
 * a new one.
 */
import type { NewGameProfile } from '../application/game-profiles-controller';
import { type GameProfile, maxLimit, maxNameLength, maxPriceAmountMinor, nameLength } from '../domain';

/** The editor's fields as the operator has filled them. A limit that is switched off keeps its text. */
export interface GameForm {
  readonly name: string;
  readonly shots: string;
  readonly timeSeconds: string;
  readonly price: string;
  readonly currency: string;
  readonly shotsAreLimited: boolean;
  readonly timeIsLimited: boolean;
  readonly isDuel: boolean;
  readonly semiAutomaticOnly: boolean;
}

export type GameField = 'name' | 'shots' | 'timeSeconds' | 'price' | 'currency';

/**
 * A new game starts with both limits on. A stored game without a limit has that switch off but
 * still gets the default text, so switching it on offers a valid number.
 */
export function formOf(profile: GameProfile | undefined): GameForm {
  return {
    name: profile?.name ?? '',
    shots: String(profile?.shots ?? 20),
    timeSeconds: String(profile?.timeSeconds ?? 30),
    price: priceInput(profile?.priceAmountMinor ?? 0),
    currency: profile?.currency ?? 'RUB',
    shotsAreLimited: !profile || profile.shots !== undefined,
    timeIsLimited: !profile || profile.timeSeconds !== undefined,
    isDuel: profile?.isDuel ?? false,
    semiAutomaticOnly: profile?.semiAutomaticOnly ?? false,
  };
}

/** 1500 or 1500,50 */
function priceInput(amountMinor: number): string {
  // 150050 leaves 50 and gives "1500,50"; 150005 leaves 5, padded to "1500,05"; 150000 leaves 0
  // and gives "1500".
  const cents = amountMinor % 100;
  return `${Math.floor(amountMinor / 100)}${cents ? `,${String(cents).padStart(2, '0')}` : ''}`;
}

/**
 * "1a234" becomes "1234" and then "123". The range is left to `limitFault`, so 0 and 255 can be
 * typed.
 */
const digits = (text: string) => text.replace(/\D/g, '').slice(0, 3);

/** What a field takes of a new text, given the one it holds. */
const inputs: Readonly<Record<GameField, (text: string, present: string) => string>> = {
  // Spreading splits by code points, so the cut never leaves half of a surrogate pair.
  name: (text) => [...text].slice(0, maxNameLength).join(''),
  shots: digits,
  timeSeconds: digits,
  // Unfinished sums such as "" or "," must pass, or nobody could type; `priceFault` catches them
  // on saving. With "1,25" present, "1,255" is refused and "1,25" stays.
  price: (text, present) => (/^\d{0,11}(?:[.,]\d{0,2})?$/.test(text) ? text : present),
  currency: (text) =>
    text
      .replace(/[^a-z]/gi, '')
      .slice(0, 3)
      .toUpperCase(),
};

export function typeInto(form: GameForm, field: GameField, text: string): GameForm {
  return { ...form, [field]: inputs[field](text, form[field]) };
}

/** In minor units; undefined when the text is no sum. */
function parsePriceAmountMinor(text: string): number | undefined {
  // Asks for a digit before the separator, so "," is no sum, while "1500," is one.
  const match = /^(\d+)(?:[.,](\d{0,2}))?$/.exec(text.trim());
  // "1500,5" gives 1500 * 100 plus "5" padded to "50", that is 150050. Padding at the front would
  // make it 5 minor units.
  return match ? Number(match[1]) * 100 + Number((match[2] ?? '').padEnd(2, '0')) : undefined;
}

export type GameFaults = Partial<Record<GameField | 'limits', string>>;

/** What keeps the game from being saved, for the operator. */
export function faultsOf(form: GameForm, isNameAvailable: (name: string) => boolean): GameFaults {
  // The full `Record` makes the compiler ask for an entry here when a field is added. The text of
  // a limit that is switched off is not checked, since it will not be saved.
  const faults: Record<keyof GameFaults, string | undefined> = {
    name: nameFault(form.name.trim(), isNameAvailable),
    shots: form.shotsAreLimited ? limitFault(form.shots, 'выстрелов') : undefined,
    timeSeconds: form.timeIsLimited ? limitFault(form.timeSeconds, 'секунд') : undefined,
    limits: form.shotsAreLimited || form.timeIsLimited ? undefined : 'Включите хотя бы один лимит: выстрелы или время',
    price: priceFault(form.price),
    currency: /^[A-Z]{3}$/.test(form.currency.trim().toUpperCase()) ? undefined : '3 буквы',
  };
  // Entries without a fault are dropped, because the editor counts the keys to decide whether it
  // may save.
  return Object.fromEntries(Object.entries(faults).filter(([, fault]) => fault !== undefined));
}

function nameFault(name: string, isNameAvailable: (name: string) => boolean): string | undefined {
  if (name === '') return 'Введите название игры';
  if (nameLength(name) > maxNameLength) return `Не больше ${maxNameLength} символов`;
  return isNameAvailable(name) ? undefined : 'Игра с таким названием уже есть';
}

/**
 * The pattern also refuses an empty text, which `Number` would turn into 0 and report as out of
 * range.
 */
function limitFault(text: string, unit: string): string | undefined {
  if (!/^\d+$/.test(text)) return `Введите количество ${unit}`;
  return Number(text) >= 1 && Number(text) <= maxLimit ? undefined : `Допустимо от 1 до ${maxLimit}`;
}

function priceFault(text: string): string | undefined {
  if (text.trim() === '') return 'Введите стоимость';
  const amount = parsePriceAmountMinor(text);
  if (amount === undefined) return 'Введите сумму, например 1500,00';
  return amount > maxPriceAmountMinor ? 'Слишком большая сумма' : undefined;
}

/** Of a form without faults. */
export function gameOf(form: GameForm): NewGameProfile {
  // A limit that is switched off becomes undefined, whatever its text. The price would also be
  // undefined for an unreadable sum, which is why the faults must be ruled out first.
  return {
    name: form.name,
    shots: form.shotsAreLimited ? Number(form.shots) : undefined,
    timeSeconds: form.timeIsLimited ? Number(form.timeSeconds) : undefined,
    priceAmountMinor: parsePriceAmountMinor(form.price),
    currency: form.currency,
    semiAutomaticOnly: form.semiAutomaticOnly,
    isDuel: form.isDuel,
  };
}
