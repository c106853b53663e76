/*
 * Records what an operator gave to a lane, in one form for shots alone and one for shots, time or
 * both. Each form is read from JSON, checked in its constructor and written back, and each can be
 * turned into the other as far as the shots go. The circumstances they share, such as reason,
 * times and actor, pass through common helpers. Both insist that the remainder afterwards is the
 * remainder before plus the amount, so an entry that contradicts itself cannot be built.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, ifSet, recordFamily } from '@/core/json';
import {
  boundedInt,
  clientId,
  type InitOf,
  instant,
  instantOpt,
  int,
  kept,
  optional,
  publicId,
  record,
  text,
  withDefault,
} from '@/core/record';
import { formatUtcMilliseconds, parseUtcMilliseconds } from '@/core/time/instant';
import { maxLimit } from '@/features/devices/domain';
import { RangeGameActor } from './game-actor';

/**
 * Caps both the time given at once and the time that remains before and after.
 */
const dayMs = 86_400_000;
export const maxShotsAtOnce = 99;

/**
 * Spread into both records, so that these fields obey the same checks in each and can be copied
 * from one to the other.
 */
const common = {
  id: clientId,
  gameLaneId: publicId,
  deviceId: optional(publicId),
  reason: text(50),
  occurredAt: instant,
  acceptedAt: instantOpt,
  actor: kept<RangeGameActor | undefined>(),
};

/**
 * The remainder afterwards starts at 1 because at least one shot is added to a remainder of 0 or
 * more.
 */
const ShotFields = record({
  ...common,
  amount: int(1, maxShotsAtOnce),
  remainingBefore: int(0, maxLimit),
  remainingAfter: int(1, maxLimit),
});

/** Shots that an operator gave to a lane of a running game. */
export class RangeShotAllowanceAdjustment extends ShotFields {
  constructor(init: InitOf<typeof ShotFields>) {
    super(init);
    // Runs after super, when each number has passed its own range check. With 3 shots left and 5
    // given, only 8 is accepted.
    if (this.remainingAfter !== this.remainingBefore + this.amount) {
      throw new ArgumentError('must equal remainingBefore + amount', 'remainingAfter', this.remainingAfter);
    }
  }

  static fromJson(json: unknown): RangeShotAllowanceAdjustment {
    const f = new Fields(json, recordFamily, 'adjustment');
    return new RangeShotAllowanceAdjustment({
      id: f.text('id'),
      gameLaneId: f.text('game_lane_id'),
      deviceId: f.textOpt('device_id'),
      amount: f.int('amount'),
      remainingBefore: f.int('remaining_before'),
      remainingAfter: f.int('remaining_after'),
      ...readCircumstances(f),
    });
  }

  toJson() {
    return {
      id: this.id,
      game_lane_id: this.gameLaneId,
      device_id: this.deviceId,
      amount: this.amount,
      remaining_before: this.remainingBefore,
      remaining_after: this.remainingAfter,
      ...writeCircumstances(this),
    };
  }

  /**
   * The time amount is left out and defaults to 0, which also frees the new record from stating
   * remaining times. It has no game id, since this form does not hold one.
   */
  toLimitAllowanceAdjustment(): RangeLimitAllowanceAdjustment {
    return new RangeLimitAllowanceAdjustment({
      ...commonOf(this),
      shotsAmount: this.amount,
      remainingShotsBefore: this.remainingBefore,
      remainingShotsAfter: this.remainingAfter,
    });
  }
}

/**
 * Not checked as single fields, because whether they are required, and their range, depends on the
 * amount beside them; checkRise sees to that.
 */
const remaining = kept<number | undefined>();
const LimitFields = record({
  ...common,
  gameId: optional(publicId),
  shotsAmount: withDefault(int(0, maxShotsAtOnce), 0),
  timeAmountMs: withDefault(int(0, dayMs), 0),
  remainingShotsBefore: remaining,
  remainingShotsAfter: remaining,
  remainingTimeBeforeMs: remaining,
  remainingTimeAfterMs: remaining,
});

/** Shots, time or both that an operator gave to a lane of a running game. */
export class RangeLimitAllowanceAdjustment extends LimitFields {
  constructor(init: InitOf<typeof LimitFields>) {
    super(init);
    // Amounts left out have become 0 by now, so an entry that gives nothing is refused whether its
    // amounts are missing or zero.
    if (this.shotsAmount === 0 && this.timeAmountMs === 0) {
      throw new ArgumentError('At least one allowance amount must be positive.');
    }
    checkRise(this, 'Shot', ['shotsAmount', 'remainingShotsBefore', 'remainingShotsAfter'], maxLimit);
    checkRise(this, 'Time', ['timeAmountMs', 'remainingTimeBeforeMs', 'remainingTimeAfterMs'], dayMs);
  }

  static fromJson(json: unknown): RangeLimitAllowanceAdjustment {
    const f = new Fields(json, recordFamily, 'adjustment');
    return new RangeLimitAllowanceAdjustment({
      id: f.text('id'),
      gameId: f.textOpt('game_id'),
      gameLaneId: f.text('game_lane_id'),
      deviceId: f.textOpt('device_id'),
      shotsAmount: f.intOpt('shots_amount'),
      timeAmountMs: readTimeAmount(f),
      remainingShotsBefore: f.intOpt('remaining_shots_before'),
      remainingShotsAfter: f.intOpt('remaining_shots_after'),
      remainingTimeBeforeMs: f.intOpt('remaining_time_before_ms'),
      remainingTimeAfterMs: f.intOpt('remaining_time_after_ms'),
      ...readCircumstances(f),
    });
  }

  toJson() {
    // Only the current key names are written: an entry read with event_at or amount_time_ms goes
    // out with occurred_at and time_amount_ms.
    return {
      id: this.id,
      game_id: this.gameId,
      game_lane_id: this.gameLaneId,
      device_id: this.deviceId,
      shots_amount: this.shotsAmount,
      time_amount_ms: this.timeAmountMs,
      remaining_shots_before: this.remainingShotsBefore,
      remaining_shots_after: this.remainingShotsAfter,
      remaining_time_before_ms: this.remainingTimeBeforeMs,
      remaining_time_after_ms: this.remainingTimeAfterMs,
      ...writeCircumstances(this),
    };
  }

  /** Nothing when only time was given. */
  toShotAllowanceAdjustment(): RangeShotAllowanceAdjustment | undefined {
    // Time given along with the shots is dropped, as is the game id. The constructor already
    // guarantees both remainders when shots were given; testing them again lets the compiler treat
    // them as numbers.
    const { shotsAmount, remainingShotsBefore, remainingShotsAfter } = this;
    if (shotsAmount === 0 || remainingShotsBefore === undefined || remainingShotsAfter === undefined) return undefined;
    return new RangeShotAllowanceAdjustment({
      ...commonOf(this),
      amount: shotsAmount,
      remainingBefore: remainingShotsBefore,
      remainingAfter: remainingShotsAfter,
    });
  }
}

/** What was left before and after must differ by exactly what was given. */
function checkRise<K extends string>(
  values: Readonly<Record<K, number | undefined>>,
  kind: 'Shot' | 'Time',
  [amountName, beforeName, afterName]: readonly [K, K, K],
  max: number,
): void {
  const { [amountName]: amount, [beforeName]: before, [afterName]: after } = values;
  // An amount of 0 or undefined ends the check, so an entry for shots alone need not say anything
  // about time.
  if (!amount) return;
  if (before === undefined || after === undefined) {
    throw new ArgumentError(`${kind} remaining values are required when ${amountName} is positive.`);
  }
  // The ranges are checked before the sum. For time, 60000 ms left and 30000 given must make
  // exactly 90000, and neither remainder may exceed a day.
  boundedInt(before, 0, max, beforeName);
  boundedInt(after, 0, max, afterName);
  if (after !== before + amount) {
    throw new ArgumentError(`must equal ${beforeName} + ${amountName}`, afterName, after);
  }
}

type Common = Pick<RangeLimitAllowanceAdjustment, keyof typeof common>;

/**
 * Picks the shared fields by name, so that those peculiar to one form, such as amount, do not slip
 * into the other.
 */
function commonOf({ id, gameLaneId, deviceId, reason, occurredAt, acceptedAt, actor }: Common): Common {
  return { id, gameLaneId, deviceId, reason, occurredAt, acceptedAt, actor };
}

/** Older entries name their time `event_at`. */
function readCircumstances(f: Fields) {
  // The older key is consulted only when occurred_at is missing or null.
  return {
    reason: f.text('reason'),
    occurredAt: parseUtcMilliseconds(f.raw('occurred_at') ?? f.raw('event_at'), 'event_at'),
    acceptedAt: f.timeOpt('accepted_at'),
    actor: RangeGameActor.fromField(f, 'actor'),
  };
}

function writeCircumstances({ reason, occurredAt, acceptedAt, actor }: Common) {
  // A missing acceptance time or actor stays undefined, and JSON.stringify then leaves its key
  // out.
  return {
    reason,
    occurred_at: formatUtcMilliseconds(occurredAt),
    accepted_at: ifSet(acceptedAt, formatUtcMilliseconds),
    actor: actor?.toJson(),
  };
}

/** Some senders turn the name round. */
function readTimeAmount(f: Fields): number | undefined {
  // The chosen value is wrapped in new Fields so that it gets the usual integer check under the
  // name time_amount_ms, whichever key it came from. A time_amount_ms of 0 is taken as it is; null
  // falls through to the other key.
  const time_amount_ms = f.raw('time_amount_ms') ?? f.raw('amount_time_ms');
  return new Fields({ time_amount_ms }, recordFamily, 'adjustment').intOpt('time_amount_ms');
}
