/*
 * Holds four light levels and converts them to and from the SET_LIGHTING request and its reply.
 * The reply is the request's four bytes behind a status byte, so each reply method builds on its
 * request counterpart. Decoding also ends in the constructor, which puts every level through the
 * range check.
 */
import { FormatError, requireInRange } from '@/core/errors';
import { accepted } from './commands';

/** A target's front light and the colour behind it, 0 to 255 each. */
export class TargetLighting {
  readonly front: number;
  readonly red: number;
  readonly green: number;
  readonly blue: number;

  constructor(light: { front: number; red: number; green: number; blue: number }) {
    this.front = requireInRange(light.front, 0, 255, 'front');
    this.red = requireInRange(light.red, 0, 255, 'red');
    this.green = requireInRange(light.green, 0, 255, 'green');
    this.blue = requireInRange(light.blue, 0, 255, 'blue');
  }

  /** Request of SET_LIGHTING. */
  get wirePayload(): Uint8Array {
    // Uint8Array.of keeps only the low eight bits, so 256 would go out as 0; the constructor's
    // range check prevents that.
    return Uint8Array.of(this.front, this.red, this.green, this.blue);
  }

  /** Its reply: what the target shows now. */
  get appliedPayload(): Uint8Array {
    return Uint8Array.of(accepted, ...this.wirePayload);
  }

  static fromWire(payload: Uint8Array): TargetLighting {
    const [front, red, green, blue] = payload;
    if (payload.length !== 4) throw new FormatError('Invalid SET_LIGHTING request');
    // The length is already known to be 4 here, so the zeros only satisfy the type checker.
    return new TargetLighting({ front: front ?? 0, red: red ?? 0, green: green ?? 0, blue: blue ?? 0 });
  }

  static decodeApplied(payload: Uint8Array): TargetLighting {
    if (payload.length !== 5 || payload[0] !== accepted) throw new FormatError('Invalid SET_LIGHTING response');
    return TargetLighting.fromWire(payload.subarray(1));
  }
}
