/*
 * Builds and checks a request for a new game before it is sent, then writes its body. Rules that
 * concern one field sit in the field checks; the rule that needs mode and limits together sits in
 * the draft's constructor. `toJson` goes down through finance and lanes and uses the server's key
 * names. Values that are not set stay undefined there and drop out when the body is turned into
 * JSON text.
 */
import { ArgumentError } from '@/core/errors';
import { ifSet } from '@/core/json';
import {
  type Check,
  clientId,
  currencyCode,
  type InitOf,
  int,
  intOpt,
  kept,
  optional,
  publicId,
  record,
  textOpt,
  withDefault,
} from '@/core/record';
import { maxAmountMinor } from './game-finance';
import { type GameRuleOverrides, LaneLimitOverrides } from './game-rules';
import { FinishRule } from './game-status';

const maxLanes = 100;

export class RangeGameFinanceDraft extends record({
  currency: currencyCode,
  priceAmountMinor: int(0, maxAmountMinor),
}) {
  toJson() {
    return { price_amount_minor: this.priceAmountMinor, currency: this.currency };
  }
}

/** One lane of a game that is to be created. */
export class RangeGameLaneDraft extends record({
  deviceId: publicId,
  playerId: optional(publicId),
  playerLabel: textOpt(190),
  laneNumber: intOpt(1, 10_000),
  limits: withDefault(kept<LaneLimitOverrides>(), new LaneLimitOverrides()),
}) {
  /**
   * The nested limits go out as flat keys beside the lane's own. A lane made without limits has
   * the default object, so reading them needs no check.
   */
  toJson() {
    return {
      device_id: this.deviceId,
      player_id: this.playerId,
      player_label: this.playerLabel,
      lane_number: this.laneNumber,
      shot_limit: this.limits.shotLimit,
      time_limit_ms: this.limits.timeLimitMs,
    };
  }
}

/**
 * Checks the lanes as a group, which no single lane can do: their count, then repeated boards,
 * then repeated numbers.
 */
const lanes: Check<readonly RangeGameLaneDraft[]> = (given, name) => {
  if (given.length < 1 || given.length > maxLanes) {
    throw new ArgumentError(`must contain between 1 and ${maxLanes} lanes`, name, given.length);
  }
  // Lanes without a number are left out, or two of them would look like a repeated number.
  const numbers = given.map((lane) => lane.laneNumber).filter((number) => number !== undefined);
  if (hasRepeats(given.map((lane) => lane.deviceId))) {
    throw new ArgumentError('A device cannot occur twice in one game.');
  }
  if (hasRepeats(numbers)) throw new ArgumentError('Explicit lane numbers must be unique.');
  // The draft keeps a frozen copy, so later changes to the caller's array cannot get round these
  // checks.
  return Object.freeze([...given]);
};

function hasRepeats(values: readonly unknown[]): boolean {
  // A set holds each value once: for 3, 3 its size is 1 against a length of 2.
  return new Set(values).size < values.length;
}

const DraftFields = record({
  clientRequestId: clientId,
  title: textOpt(190),
  gameModeId: optional(publicId),
  lanes,
  rules: kept<GameRuleOverrides>(),
  finance: kept<RangeGameFinanceDraft | undefined>(),
  /** How the boards are to shoot here; the server does not hear of it. */
  semiAutomaticOnly: withDefault(kept<boolean>(), false),
});

/** A game that the console asks the server to create. */
export class RangeGameDraft extends DraftFields {
  constructor(init: InitOf<typeof DraftFields>) {
    super(init);
    const { finishRule, shotLimit, timeLimitMs } = this.rules;
    // An unset finish rule counts as not manual. With a game mode this is allowed, since the mode
    // may supply the limit.
    const isEndless = finishRule !== 'manual' && shotLimit === undefined && timeLimitMs === undefined;
    if (this.gameModeId === undefined && isEndless) {
      throw new ArgumentError('A game without a mode requires a shot or time limit.');
    }
  }

  /** The body of the request. Rules that are not set here are left to the game mode. */
  toJson() {
    const { shotLimit, timeLimitMs, finishRule, countdownMs } = this.rules;
    return {
      client_request_id: this.clientRequestId,
      title: this.title,
      game_mode_id: this.gameModeId,
      shot_limit: shotLimit,
      time_limit_ms: timeLimitMs,
      finish_rule: ifSet(finishRule, FinishRule.toWire),
      countdown_ms: countdownMs,
      finance: this.finance?.toJson(),
      lanes: this.lanes.map((lane) => lane.toJson()),
    };
  }
}
