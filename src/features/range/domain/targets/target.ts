/*
 * Reads, checks and writes a single target, and holds the state words and the number check that
 * shelves and cabinets use as well. Reading fills in defaults for missing states and switches
 * before the record's checks run. The constructor has no such defaults, so code that builds a
 * target directly must give these values itself.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, targetFamily, wireEnum } from '@/core/json';
import { type Check, instantOpt, kept, rawId, record, rgbColor, text, textOpt } from '@/core/record';
import { formatUtcMilliseconds } from '@/core/time/instant';

export { rgbColor as normalizeRgbColor };

/** Shared by cabinets, shelves and targets. */
export type TargetAvailability = 'active' | 'maintenance' | 'disabled';
/**
 * `fromWire` refuses a word that is not listed here and names it in the message, as in 'Unknown
 * target availability: lost'. A new state of the server must be added here before layouts with it
 * can be read.
 */
export const TargetAvailability = wireEnum<TargetAvailability>('Unknown target availability: ', {
  active: 'active',
  maintenance: 'maintenance',
  disabled: 'disabled',
});

export type TargetMechanicalState = 'raised' | 'lowered' | 'moving' | 'unknown' | 'error';
export const TargetMechanicalState = wireEnum<TargetMechanicalState>('Unknown target mechanical state: ', {
  raised: 'raised',
  lowered: 'lowered',
  moving: 'moving',
  unknown: 'unknown',
  error: 'error',
});

/**
 * Looks at the lower bound alone; that a number from JSON is an integer is settled earlier by
 * `fields.int`.
 */
export const positiveNumber: Check<number> = (value, name) => {
  if (value < 1) throw new ArgumentError('must be positive', name, value);
  return value;
};

const target = {
  id: rawId,
  targetNumber: positiveNumber,
  displayName: text(190),
  hardwareUid: textOpt(190),
  controllerChannel: textOpt(80),
  backgroundRgb: rgbColor as Check<string>,
  lastHitAt: instantOpt,
  lastSeenAt: instantOpt,
  status: kept<TargetAvailability>(),
  mechanicalState: kept<TargetMechanicalState>(),
  targetLightOn: kept<boolean>(),
  sensorEnabled: kept<boolean>(),
};

/** A target of the server's structure. Its channel is the RS-485 address on the hub's bus, as decimal text. */
export class RangeTarget extends record(target) {
  static fromJson(json: unknown): RangeTarget {
    const fields = new Fields(json, targetFamily, 'target');
    // A target sent without its state reads as active, 'unknown' in its mechanics, light off,
    // black and with its sensor on. The colour default goes through `rgbColor` like a sent one, so
    // ' #ab0000 ' becomes '#AB0000'.
    return new RangeTarget({
      id: fields.text('id'),
      targetNumber: fields.int('target_number'),
      displayName: fields.text('display_name'),
      status: TargetAvailability.fromWire(fields.textOr('status', 'active')),
      mechanicalState: TargetMechanicalState.fromWire(fields.textOr('mechanical_state', 'unknown')),
      hardwareUid: fields.textOpt('hardware_uid'),
      controllerChannel: fields.textOpt('controller_channel'),
      targetLightOn: fields.flagOr('target_light_on', false),
      backgroundRgb: fields.textOr('background_rgb', '#000000'),
      sensorEnabled: fields.flagOr('sensor_enabled', true),
      lastHitAt: fields.timeOpt('last_hit_at'),
      lastSeenAt: fields.timeOpt('last_seen_at'),
    });
  }

  /**
   * Absent hardware and channel texts are written as null, absent times as undefined, which
   * JSON.stringify drops. `fromJson` takes both as absent, so a target survives the round trip.
   */
  toJson() {
    return {
      id: this.id,
      target_number: this.targetNumber,
      display_name: this.displayName,
      hardware_uid: this.hardwareUid ?? null,
      controller_channel: this.controllerChannel ?? null,
      status: TargetAvailability.toWire(this.status),
      mechanical_state: TargetMechanicalState.toWire(this.mechanicalState),
      target_light_on: this.targetLightOn,
      background_rgb: this.backgroundRgb,
      sensor_enabled: this.sensorEnabled,
      last_hit_at: this.lastHitAt === undefined ? undefined : formatUtcMilliseconds(this.lastHitAt),
      last_seen_at: this.lastSeenAt === undefined ? undefined : formatUtcMilliseconds(this.lastSeenAt),
    };
  }
}
