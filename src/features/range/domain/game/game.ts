/*
 * Reads a game from the server's JSON, checks it and makes changed copies of it. Reading collects
 * the fields and hands them to the constructor, which fills in the adjustment total and the
 * modified mark before the field checks run. A transition's answer is read into a small result of
 * its own, which the game then takes over if the ids agree. The copying methods spread the present
 * game and go through the same constructor, so a copy is checked like a game that was just read.
 */
import { Fields, isObject, recordFamily } from '@/core/json';
import {
  clientId,
  type InitOf,
  instantOpt,
  int,
  intOpt,
  kept,
  optional,
  publicId,
  record,
  textOpt,
  withDefault,
} from '@/core/record';
import { personName } from '@/core/text';
import {
  type Allowances,
  isSent,
  limitAdjustmentCount,
  readAllowances,
  type StatisticsOverlay,
  withAllowanceAdded,
} from './allowances';
import { RangeGameActor } from './game-actor';
import { RangeGameFinance } from './game-finance';
import { FinishRule, GameStatus } from './game-status';

const maxCount = 2_147_483_647;
/** A hundred lanes with one day each. */
const maxExtraTimeMs = 8_640_000_000;
const count = withDefault(int(0, maxCount), 0);

/**
 * Fields marked kept are taken as given, so their values must be checked before they get here, as
 * fromJson does with the statuses. The upper bound of pauseAccumulatedMs is a bigint because a
 * plain number would round it up by one, and the refusal prints the bound.
 */
const GameFields = record({
  id: publicId,
  title: textOpt(190),
  clientRequestId: optional(clientId),
  createdAt: instantOpt,
  scheduledAt: instantOpt,
  startedAt: instantOpt,
  pausedAt: instantOpt,
  endedAt: instantOpt,
  endReason: textOpt(50),
  operatorFirstName: textOpt(190),
  operatorLastName: textOpt(190),
  shotLimit: intOpt(1, 1_000_000),
  timeLimitMs: intOpt(100, 86_400_000),
  countdownMs: intOpt(0, 60_000),
  pauseAccumulatedMs: intOpt(0, 9_223_372_036_854_775_807n),
  shotsCount: count,
  hitsCount: count,
  laneCount: intOpt(0, 100),
  extraShotsGranted: withDefault(int(0, 1_000_000), 0),
  shotAllowanceAdjustmentCount: count,
  extraTimeGrantedMs: withDefault(int(0, maxExtraTimeMs), 0),
  timeAllowanceAdjustmentCount: count,
  limitAllowanceAdjustmentCount: count,
  status: kept<GameStatus>(),
  finishRule: kept<FinishRule>(),
  scoreTotal: withDefault(kept<number>(), 0),
  createdBy: kept<RangeGameActor | undefined>(),
  startedBy: kept<RangeGameActor | undefined>(),
  endedBy: kept<RangeGameActor | undefined>(),
  isModified: withDefault(kept<boolean>(), false),
  finance: kept<RangeGameFinance | undefined>(),
  /** Whatever the server said of the outcome; the console only carries it along. */
  result: kept<unknown>(),
});

/** One game as the range server holds it. */
export class RangeServerGame extends GameFields {
  constructor(init: InitOf<typeof GameFields>) {
    // Both values are worked out before super, which takes the finished set of fields. The
    // computed total is put over init for hasAllowances, so adjustments that were only counted by
    // kind mark the game too. A given isModified, even false, is not derived again; copies
    // therefore have to set it themselves.
    const limitAllowanceAdjustmentCount = limitAdjustmentCount(init);
    const isModified = init.isModified ?? hasAllowances({ ...init, limitAllowanceAdjustmentCount });
    super({ ...init, limitAllowanceAdjustmentCount, isModified });
  }

  static fromJson(json: unknown): RangeServerGame {
    const f = new Fields(json, recordFamily, 'game');
    // The satisfies clause at the end demands each key of GameFields, so a field added there does
    // not compile until it is read here too.
    return new RangeServerGame({
      id: f.text('id'),
      title: f.textOpt('title'),
      status: GameStatus.fromWire(f.text('status')),
      finishRule: FinishRule.fromWire(f.text('finish_rule')),
      shotLimit: f.intOpt('shot_limit'),
      timeLimitMs: f.intOpt('time_limit_ms'),
      countdownMs: f.intOpt('countdown_ms'),
      clientRequestId: f.textOpt('client_request_id'),
      createdAt: f.timeOpt('created_at'),
      scheduledAt: f.timeOpt('scheduled_at'),
      startedAt: f.timeOpt('started_at'),
      pausedAt: f.timeOpt('paused_at'),
      pauseAccumulatedMs: f.intOpt('pause_accumulated_ms'),
      endedAt: f.timeOpt('ended_at'),
      endReason: f.textOpt('end_reason'),
      shotsCount: f.intOr('shots_count', 0),
      hitsCount: f.intOr('hits_count', 0),
      scoreTotal: f.realOpt('score_total'),
      operatorFirstName: f.textOpt('operator_first_name'),
      operatorLastName: f.textOpt('operator_last_name'),
      createdBy: RangeGameActor.fromField(f, 'created_by'),
      startedBy: RangeGameActor.fromField(f, 'started_by'),
      endedBy: RangeGameActor.fromField(f, 'ended_by'),
      laneCount: f.intOpt('lane_count'),
      ...readAllowances(f),
      isModified: readModified(f),
      finance: isObject(f.raw('finance')) ? RangeGameFinance.fromJson(f.raw('finance')) : undefined,
      result: f.raw('result'),
    } satisfies Record<keyof InitOf<typeof GameFields>, unknown>);
  }

  /** The operator to show. */
  get operatorName(): string | undefined {
    return this.startedBy?.displayName ?? this.createdBy?.displayName ?? this.legacyOperatorName;
  }

  /** Older games carry their operator's names instead of the actors. */
  get legacyOperatorName(): string | undefined {
    // An empty name becomes undefined, so that callers can test for a missing operator in one way.
    return personName(this.operatorFirstName, this.operatorLastName) || undefined;
  }

  /**
   * An answer about another game leaves this one as it is. A missing start time keeps the known
   * one. The answer carries no pause time, so the old one stays while the game is paused and is
   * dropped in any other status.
   */
  withMutation({ gameId, status, startedAt }: RangeGameMutationResult): RangeServerGame {
    if (gameId !== this.id) return this;
    return new RangeServerGame({
      ...this,
      status,
      startedAt: startedAt ?? this.startedAt,
      pausedAt: status === 'paused' ? this.pausedAt : undefined,
    });
  }

  withLimitAllowanceAdded(shots: number, timeMs: number): RangeServerGame {
    // The mark has to be set here: the spread carries the old false along, and the constructor
    // would keep it.
    return new RangeServerGame({ ...this, ...withAllowanceAdded(this, shots, timeMs), isModified: true });
  }

  withStatisticsOverlay(overlay: StatisticsOverlay): RangeServerGame {
    // The overlay comes after the game's own fields and so replaces its counters. The mark is
    // never taken back: a modified game stays modified even if the overlay counts no adjustment.
    return new RangeServerGame({
      ...this,
      ...overlay,
      isModified: this.isModified || hasAllowances(overlay) || overlay.shotAllowanceAdjustmentCount > 0,
    });
  }
}

/** Nobody pays for a game without a shot. */
export function isPaid({ shotsCount }: Pick<RangeServerGame, 'shotsCount'>): boolean {
  // Goes by the shots alone and does not look at the finance.
  return shotsCount > 0;
}

const MutationFields = record({
  // The check is told the name 'id', so that a refusal names the key that the server sent and not
  // the field.
  gameId: (value: string) => publicId(value, 'id'),
  startedAt: instantOpt,
  status: kept<GameStatus>(),
});

/** The server's answer to the start, pause, resumption, finish or cancellation of a game. */
export class RangeGameMutationResult extends MutationFields {
  static fromJson(json: unknown): RangeGameMutationResult {
    const f = new Fields(json, recordFamily, 'game');
    return new RangeGameMutationResult({
      gameId: f.text('id'),
      status: GameStatus.fromWire(f.text('status')),
      startedAt: f.timeOpt('started_at'),
    });
  }
}

/** The game that the server made, or had already made for the same request. */
export class RangeGameCreateResult extends record({ gameId: publicId }) {}

function hasAllowances(given: Partial<Allowances>): boolean {
  // The defaults let a partly filled object through: a counter that is missing counts as 0.
  const { extraShotsGranted = 0, extraTimeGrantedMs = 0, limitAllowanceAdjustmentCount = 0 } = given;
  return extraShotsGranted > 0 || extraTimeGrantedMs > 0 || limitAllowanceAdjustmentCount > 0;
}

/**
 * The first key that was sent decides, so is_modified outranks shot_allowance_adjusted. With
 * neither, undefined leaves the decision to the constructor; a false would stop it from looking at
 * the allowances.
 */
function readModified(f: Fields): boolean | undefined {
  const key = ['is_modified', 'shot_allowance_adjusted'].find((candidate) => isSent(f, candidate));
  return key === undefined ? undefined : f.flagOr(key, false);
}
