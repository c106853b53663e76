/*
 * Holds a hit on a target along with how it was matched to a shot, and writes it in two forms. The
 * request form leaves out the match method, latency and confidence; the full form adds them and
 * can be read back by `fromJson`. Reading checks the JSON types, then the constructor checks
 * single values and last the rule that spans several of them. The payload helpers also serve
 * target commands.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, targetFamily, wireEnum } from '@/core/json';
import {
  type Check,
  clientId,
  instant,
  kept,
  optional,
  type RecordInit,
  rawId,
  realOpt,
  record,
  textOpt,
  withDefault,
} from '@/core/record';
import { formatUtcMilliseconds, parseUtcMilliseconds } from '@/core/time/instant';

export type TargetCorrelationMethod = 'explicit' | 'nearestTime' | 'unmatched';
export const TargetCorrelationMethod = wireEnum<TargetCorrelationMethod>('Unknown target correlation method: ', {
  explicit: 'explicit',
  nearestTime: 'nearest_time',
  unmatched: 'unmatched',
});

export type TargetPayload = Readonly<Record<string, unknown>>;

/**
 * Copies, then freezes the copy, so the caller's object is left writable. This reaches the top
 * level only; nested objects stay shared.
 */
export const payload: Check<TargetPayload> = (value) => Object.freeze({ ...value });

const confidence: Check<number> = (value, name) => {
  // Written as a negated range so that NaN, for which both comparisons are false, is refused too.
  if (!(value >= 0 && value <= 1)) throw new ArgumentError('must be between 0 and 1', name, value);
  return value;
};

const hit = {
  clientEventId: clientId,
  targetId: rawId,
  gameLaneId: optional(rawId),
  shotClientEventId: optional(clientId),
  eventAt: instant,
  targetZone: textOpt(80),
  score: realOpt(-1_000_000, 1_000_000),
  correlationConfidence: optional(confidence),
  correlationMethod: kept<TargetCorrelationMethod | undefined>(),
  correlationLatencyMs: kept<number | undefined>(),
  payload: withDefault(payload, {}),
};

/** A hit on a target, perhaps matched to the shot of a board. */
export class TargetHit extends record(hit) {
  constructor(init: RecordInit<typeof hit>) {
    super(init);
    // Runs after `super`, which sets the fields it reads. The test is against undefined, since a
    // confidence or latency of 0 is still a metric: 'unmatched' with confidence 0 is refused.
    // Metrics without a method are let through.
    const hasMetrics = this.correlationLatencyMs !== undefined || this.correlationConfidence !== undefined;
    if (this.correlationMethod === 'unmatched' && hasMetrics) {
      throw new ArgumentError('An unmatched hit cannot have correlation metrics.');
    }
  }

  static fromJson(json: unknown): TargetHit {
    const fields = new Fields(json, targetFamily, 'hit');
    return new TargetHit({
      clientEventId: fields.text('client_event_id'),
      targetId: fields.text('target_id'),
      gameLaneId: fields.textOpt('game_lane_id'),
      shotClientEventId: fields.textOpt('shot_client_event_id'),
      eventAt: parseUtcMilliseconds(fields.raw('event_at'), 'event_at'),
      targetZone: fields.textOpt('target_zone'),
      score: fields.realOpt('score'),
      payload: fields.objectOpt('payload')?.json,
      correlationMethod: fields.has('correlation_method')
        ? TargetCorrelationMethod.fromWire(fields.text('correlation_method'))
        : undefined,
      correlationLatencyMs: fields.intOpt('correlation_latency_ms'),
      correlationConfidence: fields.realOpt('correlation_confidence'),
    });
  }

  /** As the server takes it. How the shot was found stays in the console. */
  toRequestJson() {
    // A shot id that was found is sent, but not by which method or how surely.
    return {
      client_event_id: this.clientEventId,
      target_id: this.targetId,
      game_lane_id: this.gameLaneId,
      shot_client_event_id: this.shotClientEventId,
      event_at: formatUtcMilliseconds(this.eventAt),
      target_zone: this.targetZone,
      score: this.score,
      payload: unlessEmpty(this.payload),
    };
  }

  /**
   * Built on the request form, so a key added there reaches the stored form as well; `fromJson`
   * must then read it too.
   */
  toJson() {
    return {
      ...this.toRequestJson(),
      correlation_method: this.correlationMethod && TargetCorrelationMethod.toWire(this.correlationMethod),
      correlation_latency_ms: this.correlationLatencyMs,
      correlation_confidence: this.correlationConfidence,
    };
  }
}

/**
 * Undefined makes JSON.stringify drop the key. Otherwise the result is a shallow copy that, unlike
 * the frozen payload, can be changed.
 */
export function unlessEmpty(payload: TargetPayload): TargetPayload | undefined {
  return Object.keys(payload).length > 0 ? { ...payload } : undefined;
}
