/*
 * Turns the JSON of a shot into a frozen-payload record and back. Reading runs in two stages:
 * `Fields` checks that the keys have the right JSON types, then the constructor applies the checks
 * given to `record`, such as ranges and text lengths. A shot built directly in code therefore
 * passes the same range checks as one that was read. Writing uses the same snake_case keys and
 * formats the time to milliseconds.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, shotFamily } from '@/core/json';
import { type Check, clientId, instant, int, intOpt, kept, optional, rawId, realOpt, record } from '@/core/record';
import { formatUtcMilliseconds } from '@/core/time/instant';

const durationMs = intOpt(0, 86_400_000);
const millivolts = intOpt(0, 100_000);
const mechanismMs = realOpt(0, 100_000);

/** Unlike the texts of other records, a zone that trims to nothing stays an empty text. */
const zone: Check<string | undefined> = (value, name) => {
  // The limit counts what is left after trimming, so 80 chars with blanks around them pass. A
  // missing zone stays undefined, while ' ' becomes ''.
  const text = value?.trim();
  if (text && text.length > 80) throw new ArgumentError('must not exceed 80 chars', name, value);
  return text;
};

type ShotPayload = Readonly<Record<string, unknown>>;

/** One counted shot of one lane. */
export class ShotEvent extends record({
  clientEventId: clientId,
  gameLaneId: rawId,
  deviceId: optional(rawId),
  shotIndex: int(1, 10_000_000),
  elapsedMs: durationMs,
  intervalMs: durationMs,
  reactionMs: durationMs,
  batteryMv: millivolts,
  batteryDropMv: millivolts,
  score: realOpt(-1_000_000, 1_000_000),
  triggerMs: mechanismMs,
  motorOnMs: mechanismMs,
  motorOffMs: mechanismMs,
  cycleMs: mechanismMs,
  gearSensorMs: mechanismMs,
  targetZone: zone,
  shotAt: instant,
  hit: kept<boolean | undefined>(),
  // Copies before freezing, so the caller's object stays writable and later changes to its top
  // level don't reach the shot. Nested objects are still shared. Spreading undefined gives {},
  // which is why `toJson` can count the keys without a null check.
  payload: (value: ShotPayload | undefined): ShotPayload => Object.freeze({ ...value }),
}) {
  static fromJson(json: unknown): ShotEvent {
    const f = new Fields(json, shotFamily, 'shot');
    // A shot_index of '1' would fail here as no integer, whereas 0 gets through and is refused by
    // `int(1, 10_000_000)` in the constructor.
    return new ShotEvent({
      clientEventId: f.text('client_event_id'),
      gameLaneId: f.text('game_lane_id'),
      deviceId: f.textOpt('device_id'),
      shotIndex: f.int('shot_index'),
      shotAt: f.time('shot_at'),
      elapsedMs: f.intOpt('elapsed_ms'),
      intervalMs: f.intOpt('interval_ms'),
      reactionMs: f.intOpt('reaction_ms'),
      hit: f.flagOpt('hit'),
      score: f.realOpt('score'),
      targetZone: f.textOpt('target_zone'),
      batteryMv: f.intOpt('battery_mv'),
      batteryDropMv: f.intOpt('battery_drop_mv'),
      triggerMs: f.realOpt('trigger_ms'),
      motorOnMs: f.realOpt('motor_on_ms'),
      motorOffMs: f.realOpt('motor_off_ms'),
      cycleMs: f.realOpt('cycle_ms'),
      gearSensorMs: f.realOpt('gear_sensor_ms'),
      payload: f.objectOpt('payload')?.json,
    });
  }

  /**
   * Values that are undefined drop out once the result goes through JSON.stringify. An empty
   * payload is turned into undefined for the same reason, so a shot read without one is written
   * without one.
   */
  toJson() {
    return {
      client_event_id: this.clientEventId,
      game_lane_id: this.gameLaneId,
      device_id: this.deviceId,
      shot_index: this.shotIndex,
      shot_at: formatUtcMilliseconds(this.shotAt),
      elapsed_ms: this.elapsedMs,
      interval_ms: this.intervalMs,
      reaction_ms: this.reactionMs,
      hit: this.hit,
      score: this.score,
      target_zone: this.targetZone,
      battery_mv: this.batteryMv,
      battery_drop_mv: this.batteryDropMv,
      trigger_ms: this.triggerMs,
      motor_on_ms: this.motorOnMs,
      motor_off_ms: this.motorOffMs,
      cycle_ms: this.cycleMs,
      gear_sensor_ms: this.gearSensorMs,
      payload: Object.keys(this.payload).length > 0 ? { ...this.payload } : undefined,
    };
  }
}
