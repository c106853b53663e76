/*
 * Keeps a target's settings as the raw bytes they have on the wire and reads or changes single
 * fields by the offsets in one table. Blocks arrive through `fromPayload`, which strips two
 * leading bytes, or straight through `fromBytes`; both end in the same check, so an instance holds
 * a valid block. A change copies the block, alters the copy and sends it through `fromBytes`
 * again, leaving the original untouched. Blocks come in two lengths, and the shorter one lacks the
 * last field.
 */
import { ArgumentRangeError, FormatError, UnsupportedError } from '@/core/errors';

/** Where a field lies in the block, its width in bytes, and its bounds. The order is that of validation. */
const layout = {
  motorMaxSpeedSps: [0, 2, 1, 5000],
  motorLowSpeedSps: [2, 2, 1, 5000],
  raiseFastSteps: [4, 2, 0, 10_000],
  hallLowThreshold: [6, 2, 0, 4094],
  hallHighThreshold: [8, 2, 1, 4095],
  hallExtraStepsAfterFirst: [10, 2, 0, 1000],
  hallExtraStepsAfterSecond: [12, 2, 0, 1000],
  hallStabilizeMs: [14, 2, 0, 60_000],
  lowerBatchSteps: [16, 2, 1, 1000],
  lowerCheckAfterBatchMs: [18, 2, 0, 60_000],
  cycleAfterRaiseWaitMs: [20, 2, 0, 60_000],
  cycleAfterLowerPauseMs: [22, 2, 0, 60_000],
  defaultCycleCount: [24, 2, 1, 50_000],
  sensorSearchMaxSteps: [26, 4, 0, 0xffff_ffff],
  photoRaisedLevel: [30, 1, 0, 1],
  forwardDirLevel: [31, 1, 0, 1],
  firstMagnetIsHigh: [32, 1, 0, 1],
  requireLeaveFirstMagnet: [33, 1, 0, 1],
  motorLowerSpeedSps: [34, 2, 1, 5000],
} as const satisfies Record<string, readonly [offset: number, width: 1 | 2 | 4, min: number, max: number]>;

export type TargetConfigField = keyof typeof layout;
export const targetConfigFields = Object.keys(layout) as readonly TargetConfigField[];

export function targetConfigBounds(field: TargetConfigField): { readonly min: number; readonly max: number } {
  const [, , min, max] = layout[field];
  return { min, max };
}

/** Older targets keep no lowering speed of their own: their block is two bytes shorter. */
const shortLength = 34;
const fullLength = 36;
const loweringSpeedOfOldTargets = 400;

/** The last flag byte: whether to leave the first magnet before the search, and "no status indication". */
const flagsOffset = 33;
const leaveFirstMagnet = 0x01;
const indicationOff = 0x80;

/** The checked block of settings that a target keeps for its motor, its sensors and its cycle. */
export class TargetConfiguration {
  private readonly block: Uint8Array;

  private constructor(block: Uint8Array) {
    this.block = block;
  }

  static fromPayload(payload: Uint8Array): TargetConfiguration {
    const [status, version] = payload;
    // Version 1 needs 34 + 2 = 36 bytes in all, version 2 needs 38. Other versions get the longer
    // length here but are refused next.
    const length = version === 1 ? shortLength : fullLength;
    if (status !== 0 || (version !== 1 && version !== 2) || payload.length !== length + 2) {
      throw new FormatError('Invalid GET_CONFIG response');
    }
    return TargetConfiguration.fromBytes(payload.subarray(2));
  }

  static fromBytes(bytes: ArrayLike<number>): TargetConfiguration {
    // Kept as plain numbers until they are checked: a Uint8Array would silently turn 256 into 0
    // and 1.5 into 1.
    const given = Array.from(bytes);
    const isBlock = given.length === shortLength || given.length === fullLength;
    if (!isBlock || !given.every((byte) => Number.isInteger(byte) && byte >= 0 && byte <= 255)) {
      throw new FormatError('Invalid target configuration');
    }
    const configuration = new TargetConfiguration(Uint8Array.from(given));
    configuration.check();
    return configuration;
  }

  get hasLoweringSpeed(): boolean {
    return this.block.length === fullLength;
  }

  get statusIndicationEnabled(): boolean {
    return (this.flags & indicationOff) === 0;
  }

  get bytes(): Uint8Array {
    return this.block.slice();
  }

  /** The answer of a target that is asked for its configuration. */
  toPayload(): Uint8Array {
    return Uint8Array.from([0, this.hasLoweringSpeed ? 2 : 1, ...this.block]);
  }

  value(field: TargetConfigField): number {
    // Without the mask a set `indicationOff` would read as 128 and break the bound of 1.
    if (field === 'requireLeaveFirstMagnet') return this.flags & leaveFirstMagnet;
    if (field === 'motorLowerSpeedSps' && !this.hasLoweringSpeed) return loweringSpeedOfOldTargets;
    const [offset, width] = layout[field];
    const bytes = this.block.subarray(offset, offset + width);
    // Folds from the last byte, the highest: e8 03 gives 3 * 256 + 232 = 1000. Multiplying, unlike
    // shifting, keeps 0xffffffff positive.
    return bytes.reduceRight((value, byte) => value * 256 + byte, 0);
  }

  /**
   * A value outside the field's bounds fails as ArgumentRangeError, but a conflict between the two
   * Hall thresholds shows only in `fromBytes`, as FormatError.
   */
  updating(field: TargetConfigField, value: number): TargetConfiguration {
    if (field === 'motorLowerSpeedSps' && !this.hasLoweringSpeed) {
      throw new UnsupportedError('Требуется обновление прошивки мишени');
    }
    const [offset, width, min, max] = layout[field];
    if (!Number.isInteger(value) || value < min || value > max) {
      throw new ArgumentRangeError(`must be between ${min} and ${max}`, field, value);
    }
    const changed = this.bytes;
    // The array keeps the low 8 bits of each quotient: 70,000 gives 70,000, 273, 1 and 0, stored
    // as hex 70 11 01 00.
    for (let index = 0; index < width; index++) changed[offset + index] = Math.floor(value / 256 ** index);
    // The loop has just overwritten the whole flag byte with 0 or 1; this puts the indication bit
    // back from the unchanged block.
    if (field === 'requireLeaveFirstMagnet') changed[flagsOffset] = (this.flags & indicationOff) | value;
    return TargetConfiguration.fromBytes(changed);
  }

  updatingStatusIndication(isOn: boolean): TargetConfiguration {
    const changed = this.bytes;
    changed[flagsOffset] = isOn ? this.flags & ~indicationOff : this.flags | indicationOff;
    return TargetConfiguration.fromBytes(changed);
  }

  equals(other: TargetConfiguration): boolean {
    return this.block.length === other.block.length && this.block.every((byte, index) => byte === other.block[index]);
  }

  private get flags(): number {
    // Both lengths reach past offset 33, so the fallback only satisfies the type.
    return this.block[flagsOffset] ?? 0;
  }

  private check(): void {
    // Must look at the raw byte: `value` masks it, so a stray 0x02 would pass the loop below.
    if ((this.flags & ~(leaveFirstMagnet | indicationOff)) !== 0) {
      throw new FormatError('Invalid target configuration flags');
    }
    for (const field of targetConfigFields) {
      const { min, max } = targetConfigBounds(field);
      // For a short block the lowering speed reads as 400 here and passes.
      const value = this.value(field);
      if (value < min || value > max) throw new FormatError(`Invalid ${field}: ${value}`);
    }
    if (this.value('hallLowThreshold') >= this.value('hallHighThreshold')) {
      throw new FormatError('Нижний порог Hall должен быть ниже верхнего');
    }
  }
}
