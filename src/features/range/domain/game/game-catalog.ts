/*
 * Turns the server's JSON about known players and game modes into checked records, and types a
 * page of games. A mode is the nested case: its `fromJson` reads the plain fields, lets
 * `readRules` build the overrides and hands the raw price to the price record, which decides what
 * a missing price means. A wrong JSON type fails while `Fields` reads it, a value out of range
 * when the record is built.
 */
import { Fields, recordFamily } from '@/core/json';
import { currencyCode, int, kept, list, optionalText, publicId, record, text, textOpt } from '@/core/record';
import { money } from '@/core/text';
import type { RangeServerGame } from './game';
import { maxAmountMinor } from './game-finance';
import { GameRuleOverrides } from './game-rules';
import { FinishRule } from './game-status';

/** A player known at the location. */
export class RangePlayerRecord extends record({
  id: publicId,
  displayName: text(190),
  externalReference: textOpt(190),
  notes: textOpt(5000),
}) {
  static fromJson(json: unknown): RangePlayerRecord {
    const f = new Fields(json, recordFamily, 'player');
    return new RangePlayerRecord({
      id: f.text('id'),
      displayName: f.text('display_name'),
      externalReference: f.textOpt('external_reference'),
      notes: f.textOpt('notes'),
    });
  }
}

/** What one game of a mode costs. */
export class RangeGamePrice extends record({ currency: currencyCode, amountMinor: int(0, maxAmountMinor) }) {
  /** A mode without a price is free. */
  static fromJson(json: unknown): RangeGamePrice {
    // Absent and null both become 0 RUB, so a parsed mode has a price object in either case.
    if (json === undefined || json === null) return new RangeGamePrice({ amountMinor: 0, currency: 'RUB' });
    const f = new Fields(json, recordFamily, 'price');
    return new RangeGamePrice({ amountMinor: f.int('amount_minor'), currency: f.text('currency') });
  }

  get label(): string {
    return money(this.amountMinor, this.currency, { group: '', free: 'Бесплатно' });
  }
}

/** A game mode that the location offers. */
export class RangeGameModeRecord extends record({
  id: publicId,
  name: text(190),
  rules: kept<GameRuleOverrides>(),
  price: kept<RangeGamePrice>(),
}) {
  static fromJson(json: unknown): RangeGameModeRecord {
    const f = new Fields(json, recordFamily, 'gameMode');
    const id = f.text('id');
    const name = f.text('name');
    const description = f.textOpt('description');
    const rules = readRules(f);
    const price = RangeGamePrice.fromJson(f.raw('price'));
    const mode = new RangeGameModeRecord({ id, name, rules, price });
    // The record does not keep the description, yet one that breaks the length limit still makes
    // the mode fail to load.
    optionalText(description, 5000, 'description');
    return mode;
  }
}

/**
 * The overrides could do without any rule, but a mode has to send `finish_rule` and
 * `countdown_ms`; only the two limits may be missing.
 */
function readRules(f: Fields): GameRuleOverrides {
  return new GameRuleOverrides({
    shotLimit: f.intOpt('shot_limit'),
    timeLimitMs: f.intOpt('time_limit_ms'),
    finishRule: FinishRule.fromWire(f.text('finish_rule')),
    countdownMs: f.int('countdown_ms'),
  });
}

/** Games in the server's order, with the paging that the server echoed. */
export class RangeGamesPage extends record({
  games: list<RangeServerGame>(),
  limit: int(1, 100),
  offset: int(0, 1_000_000),
}) {}
