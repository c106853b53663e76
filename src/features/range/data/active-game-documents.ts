/*
 * Turns three parts of a running game into plain JSON values and back: the snapshot of the game,
 * the runtime state of its boards and the draft it was made from. Each description pairs `write`
 * with `read` and carries the suffix, the size limit and the message that its entry needs. Writing
 * yields snake-case names, and a value of `undefined` leaves no key in the JSON text. Reading goes
 * through `Fields` and builds domain records again, so bad content ends in an error instead of a
 * half-filled record.
 */
import { FormatError } from '@/core/errors';
import { Fields, ifSet, recordFamily, storedFamily } from '@/core/json';
import type { InitOf } from '@/core/record';
import { formatUtc, formatUtcMilliseconds } from '@/core/time/instant';
import {
  FinishRule,
  GameRuleOverrides,
  GameStatus,
  LaneLimitOverrides,
  RangeActiveGameDeviceRuntimeState,
  RangeActiveGameRuntimeState,
  RangeGameDetail,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
  RangeGameLaneStatus,
  RangeLimitAllowanceAdjustment,
  RangeServerGame,
  RangeServerGameLane,
  RangeShotAllowanceAdjustment,
} from '@/features/range/domain';

/** One kind of document that the store keeps for each owner of a running game. */
export interface ActiveGameDocument<T> {
  readonly name: string;
  /**
   * Appended to the key of the owner, so that the documents of one owner are separate entries.
   * Changing it would leave what is already stored unfound.
   */
  readonly suffix: string;
  /** Of the whole text, in UTF-16 units. */
  readonly maxLength: number;
  readonly tooLarge: string;
  /**
   * The result has to survive `JSON.stringify`, which turns a `Map` into `{}`; that is why maps go
   * through `Object.fromEntries` below.
   */
  write(value: T): Readonly<Record<string, unknown>>;
  /**
   * Throws on content that it cannot accept, such as a snapshot without lanes.
   */
  read(document: Readonly<Record<string, unknown>>): T;
}

/**
 * Puts `_` before each letter that differs from its lower case, so `timeLimitMs` becomes
 * `time_limit_ms`. A digit equals its own lower case and gets none.
 */
type Snake<Name extends string> = Name extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${Snake<Rest>}`
  : Name;

/** All fields of a record by their stored names: one that is added to the record has to be written, or left out by name. */
type Written<R extends new (init: never) => unknown, Left extends keyof InitOf<R> = never> = {
  /**
   * Only the names are checked. The values are `unknown`, so a wrong unit or a time in the wrong
   * format still compiles.
   */
  readonly [Name in Exclude<keyof InitOf<R>, Left> & string as Snake<Name>]: unknown;
};

/** More lanes than boards can play here: nothing that this console has stored. */
const maxLanes = 8;

export const snapshotDocument: ActiveGameDocument<RangeGameDetail> = {
  name: 'snapshot',
  suffix: '.snapshot.v1',
  maxLength: 262_144,
  tooLarge: 'Снимок активной игры слишком большой.',
  write: (detail) => ({
    game: writeGame(detail.game),
    lanes: detail.lanes.map(writeLane),
    shot_allowance_adjustments: detail.shotAllowanceAdjustments.map((adjustment) => adjustment.toJson()),
    limit_allowance_adjustments: detail.limitAllowanceAdjustments.map((adjustment) => adjustment.toJson()),
  }),
  // Relies on the `fromJson` of the domain records, which takes the names that `writeGame` and
  // `writeLane` produce. A name changed on one side has to change on the other. Both lists of
  // adjustments may be absent.
  read(document) {
    const f = new Fields(document, recordFamily, 'snapshot');
    return new RangeGameDetail({
      game: RangeServerGame.fromJson(f.raw('game')),
      lanes: atMostEight(f.list('lanes', (lane) => RangeServerGameLane.fromJson(lane.json))),
      shotAllowanceAdjustments: f.listOpt('shot_allowance_adjustments', (item) =>
        RangeShotAllowanceAdjustment.fromJson(item.json),
      ),
      limitAllowanceAdjustments: f.listOpt('limit_allowance_adjustments', (item) =>
        RangeLimitAllowanceAdjustment.fromJson(item.json),
      ),
    });
  },
};

/**
 * Used by the snapshot and the draft. An empty list is refused too: 1 to 8 lanes pass, 0 and 9
 * throw.
 */
function atMostEight<T>(lanes: T[]): T[] {
  if (lanes.length < 1 || lanes.length > maxLanes) throw new FormatError('Invalid game lanes.');
  return lanes;
}

/** A game that is picked up again does without these. */
type LeftBehind = 'createdBy' | 'startedBy' | 'endedBy' | 'finance' | 'result';

/**
 * The return type demands a key for each field outside `LeftBehind`, even where the value is
 * `undefined`. `ifSet` keeps an unset time `undefined`, so it leaves no key in the text.
 */
function writeGame(game: RangeServerGame): Written<typeof RangeServerGame, LeftBehind> {
  return {
    id: game.id,
    title: game.title,
    status: GameStatus.toWire(game.status),
    finish_rule: FinishRule.toWire(game.finishRule),
    shot_limit: game.shotLimit,
    time_limit_ms: game.timeLimitMs,
    countdown_ms: game.countdownMs,
    client_request_id: game.clientRequestId,
    created_at: ifSet(game.createdAt, formatUtcMilliseconds),
    scheduled_at: ifSet(game.scheduledAt, formatUtcMilliseconds),
    started_at: ifSet(game.startedAt, formatUtcMilliseconds),
    paused_at: ifSet(game.pausedAt, formatUtcMilliseconds),
    pause_accumulated_ms: game.pauseAccumulatedMs,
    ended_at: ifSet(game.endedAt, formatUtcMilliseconds),
    end_reason: game.endReason,
    shots_count: game.shotsCount,
    hits_count: game.hitsCount,
    score_total: game.scoreTotal,
    operator_first_name: game.operatorFirstName,
    operator_last_name: game.operatorLastName,
    lane_count: game.laneCount,
    extra_shots_granted: game.extraShotsGranted,
    shot_allowance_adjustment_count: game.shotAllowanceAdjustmentCount,
    extra_time_granted_ms: game.extraTimeGrantedMs,
    time_allowance_adjustment_count: game.timeAllowanceAdjustmentCount,
    limit_allowance_adjustment_count: game.limitAllowanceAdjustmentCount,
    is_modified: game.isModified,
  };
}

/**
 * The name of the device is stored as `display_name`, as the lane's `fromJson` expects it. `Snake`
 * would demand `device_display_name`, so the field is excluded from the check and added by hand.
 */
function writeLane(
  lane: RangeServerGameLane,
): Written<typeof RangeServerGameLane, 'deviceDisplayName'> & { readonly display_name: string } {
  return {
    id: lane.id,
    player_id: lane.playerId,
    player_name: lane.playerName,
    player_label: lane.playerLabel,
    lane_number: lane.laneNumber,
    status: RangeGameLaneStatus.toWire(lane.status),
    shot_limit: lane.shotLimit,
    time_limit_ms: lane.timeLimitMs,
    started_at: ifSet(lane.startedAt, formatUtcMilliseconds),
    ended_at: ifSet(lane.endedAt, formatUtcMilliseconds),
    shots_count: lane.shotsCount,
    hits_count: lane.hitsCount,
    score_total: lane.scoreTotal,
    extra_shots_granted: lane.extraShotsGranted,
    shot_allowance_adjustment_count: lane.shotAllowanceAdjustmentCount,
    effective_shot_limit: lane.effectiveShotLimit,
    extra_time_granted_ms: lane.extraTimeGrantedMs,
    time_allowance_adjustment_count: lane.timeAllowanceAdjustmentCount,
    limit_allowance_adjustment_count: lane.limitAllowanceAdjustmentCount,
    effective_time_limit_ms: lane.effectiveTimeLimitMs,
    device_id: lane.deviceId,
    serial_number: lane.serialNumber,
    display_name: lane.deviceDisplayName,
  };
}

export const runtimeDocument: ActiveGameDocument<RangeActiveGameRuntimeState> = {
  name: 'runtime state',
  suffix: '.runtime.v1',
  maxLength: 65_536,
  tooLarge: 'Состояние активной игры слишком большое.',
  // Times use `formatUtc` here and not the millisecond form, because a deadline such as
  // 03:04:05.678901 has to come back unchanged. A flag that is false becomes `undefined` through
  // `||` and leaves no key, so the text holds only the flags that are set.
  write: (state) => ({
    runtime: {
      game_id: state.gameId,
      shot_limit_correction_deadline_utc: ifSet(state.shotLimitCorrectionDeadlineUtc, formatUtc),
      shot_exhaustion_proof_invalidated: state.shotExhaustionProofInvalidated || undefined,
      boards_locked: state.boardsLocked || undefined,
      devices: Object.fromEntries([...state.devices].map(([id, device]) => [id, writeDevice(device)])),
      given_shots: Object.fromEntries(state.givenShots),
      given_seconds: Object.fromEntries(state.givenSeconds),
      fired_before: Object.fromEntries(state.firedBefore),
      open_correction: state.openCorrection?.toJson(),
      shots_before_correction: state.shotsBeforeCorrection,
      is_correction_given: state.isCorrectionGiven || undefined,
      board_behind: state.boardBehind,
      shared_time_ends_at: ifSet(state.sharedTimeEndsAt, formatUtc),
    } satisfies Written<typeof RangeActiveGameRuntimeState>,
  }),
  // The closing `satisfies` names all the fields of the record, also the optional ones. A field
  // that is written but forgotten here therefore does not compile, where the constructor alone
  // would accept its absence and the value would be lost on a restart.
  read(document) {
    const f = new Fields(document.runtime, storedFamily, 'runtime');
    const devices = f.objectOpt('devices');
    return new RangeActiveGameRuntimeState({
      gameId: f.text('game_id'),
      shotLimitCorrectionDeadlineUtc: f.timeOpt('shot_limit_correction_deadline_utc'),
      shotExhaustionProofInvalidated: f.flagOpt('shot_exhaustion_proof_invalidated'),
      boardsLocked: f.flagOpt('boards_locked'),
      devices: devices && new Map(Object.keys(devices.json).map((id) => [id, readDevice(devices.object(id))])),
      givenShots: readCounts(f.objectOpt('given_shots')),
      givenSeconds: readCounts(f.objectOpt('given_seconds')),
      firedBefore: readCounts(f.objectOpt('fired_before')),
      openCorrection: ifSet(f.objectOpt('open_correction')?.json, RangeLimitAllowanceAdjustment.fromJson),
      shotsBeforeCorrection: f.intOpt('shots_before_correction'),
      isCorrectionGiven: f.flagOpt('is_correction_given'),
      boardBehind: f.textOpt('board_behind'),
      sharedTimeEndsAt: f.timeOpt('shared_time_ends_at'),
    } satisfies Record<keyof InitOf<typeof RangeActiveGameRuntimeState>, unknown>);
  },
};

/**
 * The keys are ids that are not known beforehand, so they are taken from the object itself. An
 * absent object gives `undefined`, an empty one an empty map.
 */
function readCounts(f: Fields | undefined): ReadonlyMap<string, number> | undefined {
  return f && new Map(Object.keys(f.json).map((id) => [id, f.int(id)]));
}

/**
 * Both numbers are written even when they are 0, since `readDevice` requires both.
 */
function writeDevice({ remainingShots, remainingTimeSeconds }: RangeActiveGameDeviceRuntimeState) {
  return { remaining_shots: remainingShots, remaining_time_seconds: remainingTimeSeconds };
}

/**
 * The range is left to the constructor of the record: 0 and 255 pass, 256 is refused and with it
 * the whole runtime document.
 */
function readDevice(f: Fields): RangeActiveGameDeviceRuntimeState {
  return new RangeActiveGameDeviceRuntimeState({
    remainingShots: f.int('remaining_shots'),
    remainingTimeSeconds: f.int('remaining_time_seconds'),
  });
}

export const draftDocument: ActiveGameDocument<RangeGameDraft> = {
  name: 'draft',
  suffix: '.draft.v1',
  maxLength: 131_072,
  tooLarge: 'Параметры активной игры слишком большие.',
  // The launch policy is added after `toJson` is spread, in an object of its own, and only when it
  // is set. A draft stored without it is read as `semiAutomaticOnly: false`.
  write: (draft) => ({
    draft: {
      ...draft.toJson(),
      local_launch_policy: draft.semiAutomaticOnly ? { semi_automatic_only: true } : undefined,
    },
  }),
  // No `satisfies` guards this side, so a new field of the draft has to be added here by hand or
  // it is lost on loading. The rules lie flat beside the title in the document and are gathered
  // into `GameRuleOverrides` here.
  read(document) {
    const f = new Fields(document.draft, storedFamily, 'draft');
    return new RangeGameDraft({
      lanes: atMostEight(f.list('lanes', readDraftLane)),
      finance: ifSet(f.objectOpt('finance'), readDraftFinance),
      semiAutomaticOnly: f.objectOpt('local_launch_policy')?.flagOpt('semi_automatic_only'),
      clientRequestId: f.text('client_request_id'),
      title: f.textOpt('title'),
      gameModeId: f.textOpt('game_mode_id'),
      rules: new GameRuleOverrides({
        shotLimit: f.intOpt('shot_limit'),
        timeLimitMs: f.intOpt('time_limit_ms'),
        finishRule: ifSet(f.textOpt('finish_rule'), FinishRule.fromWire),
        countdownMs: f.intOpt('countdown_ms'),
      }),
    });
  },
};

/**
 * The limits of a lane lie flat beside its ids, under the same two names as the limits of the
 * whole game one level up. Both stay `undefined` for a lane without limits of its own.
 */
function readDraftLane(f: Fields): RangeGameLaneDraft {
  return new RangeGameLaneDraft({
    deviceId: f.text('device_id'),
    playerId: f.textOpt('player_id'),
    playerLabel: f.textOpt('player_label'),
    laneNumber: f.intOpt('lane_number'),
    limits: new LaneLimitOverrides({ shotLimit: f.intOpt('shot_limit'), timeLimitMs: f.intOpt('time_limit_ms') }),
  });
}

/**
 * Finance as a whole may be absent, but once it is there both fields are required. The amount is a
 * whole number: 150050 passes, while 1.5 makes the whole draft unreadable.
 */
function readDraftFinance(f: Fields): RangeGameFinanceDraft {
  return new RangeGameFinanceDraft({ priceAmountMinor: f.int('price_amount_minor'), currency: f.text('currency') });
}
