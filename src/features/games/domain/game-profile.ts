/*
 * Defines one game with its limits, price and shooting rules, and refuses invalid ones at
 * construction. Stored data passes through `fromJson` into the same constructor, so both routes
 * obey the same rules and defaults. After that the fields are readonly, and `equals`, `toJson` and
 * the display texts simply read them.
 */
import { ArgumentError, FormatError } from '@/core/errors';
import { type Family, Fields, isObject } from '@/core/json';
import { boundedInt, currencyCode } from '@/core/record';
import { count, money, shotsWord } from '@/core/text';

export const maxNameLength = 32;
/**
 * Inclusive, and shared by shots and seconds: 254 passes, 255 throws.
 */
export const maxLimit = 254;
/**
 * Far below `Number.MAX_SAFE_INTEGER`, so amounts up to this bound are exact integers.
 */
export const maxPriceAmountMinor = 1_000_000_000_000;

export interface GameProfileInit {
  readonly id: string;
  readonly name: string;
  /** Without a value the game has no such limit; it needs one of the two. */
  readonly shots?: number;
  readonly timeSeconds?: number;
  readonly priceAmountMinor?: number;
  readonly currency?: string;
  readonly semiAutomaticOnly?: boolean;
  readonly isDuel?: boolean;
}

/** In code points: an emoji is one. */
export function nameLength(name: string): number {
  // Spreading a string walks its code points, whereas `length` would count '😀' as 2.
  return [...name].length;
}

function profileId(value: string): string {
  const id = value.trim();
  if (id === '') throw new ArgumentError('must not be empty', 'id', value);
  return id;
}

function profileName(value: string): string {
  const name = value.trim();
  // Measured after trimming, so outer blanks neither use up the 32 characters nor make an empty
  // name valid. Upper and lower case are kept as typed.
  if (name === '' || nameLength(name) > maxNameLength) {
    throw new ArgumentError(`must contain between 1 and ${maxNameLength} characters after trimming`, 'name', value);
  }
  return name;
}

function limit(value: number | undefined, name: string): number | undefined {
  // Undefined means unlimited and passes through. Zero, fractions and null are refused, so a
  // stored null has to become undefined before it gets here.
  if (value === undefined || (Number.isInteger(value) && value >= 1 && value <= maxLimit)) return value;
  throw new ArgumentError(`must be between 1 and ${maxLimit}, or null`, name, value);
}

/** A game as a location sells it: its limits, its price and how one may shoot. */
export class GameProfile {
  readonly id: string;
  readonly name: string;
  readonly shots?: number;
  readonly timeSeconds?: number;
  readonly priceAmountMinor: number;
  readonly currency: string;
  /** Single shots only. */
  readonly semiAutomaticOnly: boolean;
  /** Two boards play against each other. */
  readonly isDuel: boolean;

  constructor(init: GameProfileInit) {
    this.id = profileId(init.id);
    this.name = profileName(init.name);
    this.shots = limit(init.shots, 'shots');
    this.timeSeconds = limit(init.timeSeconds, 'timeSeconds');
    this.priceAmountMinor = boundedInt(init.priceAmountMinor ?? 0, 0, maxPriceAmountMinor, 'priceAmountMinor');
    this.currency = currencyCode(init.currency ?? 'RUB');
    this.semiAutomaticOnly = init.semiAutomaticOnly ?? false;
    this.isDuel = init.isDuel ?? false;
    // Either limit may be missing, but not both: 5 seconds without a shot limit is a valid game.
    if (this.shots === undefined && this.timeSeconds === undefined) {
      throw new ArgumentError('At least one of shots or timeSeconds must be limited.');
    }
  }

  /** Reads the form in which this device keeps a preset. */
  static fromJson(json: unknown): GameProfile {
    if (!isObject(json) || typeof json.id !== 'string' || typeof json.name !== 'string') {
      throw new FormatError('A game profile requires string id and name.');
    }
    const fields = new Fields(json, storedProfile, 'A game profile');
    // Only a missing key counts as unset and takes the constructor's default. A null is set, so
    // `priceAmountMinor: null` reaches the strict reader and is refused, while a null limit goes
    // through `intOpt` and means unlimited.
    const isSet = (key: string) => json[key] !== undefined;
    return new GameProfile({
      id: json.id,
      name: json.name,
      shots: fields.intOpt('shots'),
      timeSeconds: fields.intOpt('timeSeconds'),
      priceAmountMinor: isSet('priceAmountMinor') ? fields.int('priceAmountMinor') : undefined,
      currency: isSet('currency') ? fields.text('currency') : undefined,
      semiAutomaticOnly: isSet('semiAutomaticOnly') && fields.flag('semiAutomaticOnly'),
      isDuel: isSet('isDuel') && fields.flag('isDuel'),
    });
  }

  /**
   * Absent limits are written as null, and the two flags appear only when true; `fromJson` reads a
   * missing flag as false.
   */
  toJson() {
    return {
      id: this.id,
      name: this.name,
      shots: this.shots ?? null,
      timeSeconds: this.timeSeconds ?? null,
      priceAmountMinor: this.priceAmountMinor,
      currency: this.currency,
      ...(this.semiAutomaticOnly && { semiAutomaticOnly: true }),
      ...(this.isDuel && { isDuel: true }),
    };
  }

  /**
   * Merging and `GameCatalogue.update` detect changes through this comparison, so an edit to a
   * field left out here would go unnoticed. Undefined is accepted because a game may be missing on
   * the other side.
   */
  equals(other: GameProfile | undefined): boolean {
    return (
      other !== undefined &&
      this.id === other.id &&
      this.name === other.name &&
      this.shots === other.shots &&
      this.timeSeconds === other.timeSeconds &&
      this.priceAmountMinor === other.priceAmountMinor &&
      this.currency === other.currency &&
      this.semiAutomaticOnly === other.semiAutomaticOnly &&
      this.isDuel === other.isDuel
    );
  }

  get priceLabel(): string {
    // The non-breaking space keeps the digit groups on one line: 123456789 minor units give '1 234
    // 567,89 RUB'.
    return money(this.priceAmountMinor, this.currency, { group: '\u00A0', free: 'Бесплатно' });
  }

  /** The rules in one line. */
  get summary(): string {
    // The shots part always comes first, hence its capital letter and the lower case of the time
    // part.
    const parts = [
      this.shots === undefined ? 'Без лимита выстрелов' : count(this.shots, ...shotsWord),
      this.timeSeconds === undefined ? 'без лимита времени' : `${this.timeSeconds} сек`,
    ];
    if (this.isDuel) parts.push('Дуэль');
    if (this.semiAutomaticOnly) parts.push('Только одиночка');
    return parts.join(' • ');
  }

  toString(): string {
    // The defaults replace undefined, so a missing limit is printed as null.
    const { id, name, shots = null, timeSeconds = null, priceAmountMinor, currency, semiAutomaticOnly, isDuel } = this;
    const values = { id, name, shots, timeSeconds, priceAmountMinor, currency, semiAutomaticOnly, isDuel };
    const texts = Object.entries(values).map(([key, value]) => `${key}: ${value}`);
    return `GameProfile(${texts.join(', ')})`;
  }
}

/**
 * Initialised after the class, which works because `fromJson` reads it only when called.
 */
const storedProfile: Family = {
  noZone: 'utc',
  nameOf: (key) => `Game profile ${key}`,
  say: { missing: (name) => `${name} must be a string.` },
};
