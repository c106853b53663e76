const frameSamples = 480;
const fullScale = 32_768;
const refractoryMs = 340;
const quietFramesToArm = 3;
const floorBounds = { lowest: 0.0015, highest: 0.18 } as const;
const firstFloor = 0.008;
/** Digital silence has no loudness to divide by. */
const smallestRms = 2 ** -15;

/** One frame of 10 ms: all between 0 and 1, the jump up to 2. */
interface Frame {
  readonly peak: number;
  readonly rms: number;
  /** The steepest step from one sample to the next. */
  readonly jump: number;
}

/**
 * Hears shots in a stream of 16-bit samples at 48 kHz: sharp, loud and steep frames over the noise of the room. After a
 * shot it is deaf for a while, and until the room has been quiet again, so that no echo counts.
 */
export class RangeAcousticImpulseDetector {
  private readonly nowMs: () => number;
  private readonly frame = new Int16Array(frameSamples);
  private filled = 0;
  /** The low byte of a sample whose other half comes with the next chunk. */
  private oddByte: number | undefined;
  private lastSample: number | undefined;
  private deafUntil = Number.NEGATIVE_INFINITY;
  private floor = firstFloor;
  private isArmed = true;
  private quietFrames = 0;

  constructor(nowMs: () => number = () => performance.now()) {
    this.nowMs = nowMs;
  }

  /** The number of shots in the frames that this chunk completes. */
  add(chunk: Uint8Array): number {
    let shots = 0;
    let at = 0;
    if (this.oddByte !== undefined && chunk.length > 0) {
      shots += this.accept(this.oddByte, chunk[0] as number);
      this.oddByte = undefined;
      at = 1;
    }
    for (; at + 1 < chunk.length; at += 2) shots += this.accept(chunk[at] as number, chunk[at + 1] as number);
    if (at < chunk.length) this.oddByte = chunk[at];
    return shots;
  }

  /** The sound that answers a shot is no shot. A loudspeaker may be late with it. */
  suppressFor(outputDelayMs = 0): void {
    this.deafUntil = Math.max(this.deafUntil, this.nowMs() + outputDelayMs + refractoryMs);
  }

  reset(): void {
    this.filled = 0;
    this.oddByte = undefined;
    this.lastSample = undefined;
    this.deafUntil = Number.NEGATIVE_INFINITY;
    this.floor = firstFloor;
    this.isArmed = true;
    this.quietFrames = 0;
  }

  private accept(low: number, high: number): number {
    this.frame[this.filled++] = low | (high << 8);
    if (this.filled < frameSamples) return 0;
    this.filled = 0;
    return this.isShot(this.measure()) ? 1 : 0;
  }

  private measure(): Frame {
    let peak = 0;
    let energy = 0;
    let jump = 0;
    let before = this.lastSample ?? (this.frame[0] as number);
    for (let at = 0; at < frameSamples; at++) {
      const sample = this.frame[at] as number;
      peak = Math.max(peak, Math.abs(sample));
      jump = Math.max(jump, Math.abs(sample - before));
      energy += sample * sample;
      before = sample;
    }
    this.lastSample = before;
    return { peak: peak / fullScale, rms: Math.sqrt(energy / frameSamples) / fullScale, jump: jump / fullScale };
  }

  private isShot(frame: Frame): boolean {
    if (!isImpulse(frame, Math.max(this.floor, floorBounds.lowest))) {
      this.follow(frame);
      return false;
    }
    const isHeard = this.isArmed && this.nowMs() >= this.deafUntil;
    this.isArmed = false;
    this.quietFrames = 0;
    if (isHeard) this.deafUntil = this.nowMs() + refractoryMs;
    return isHeard;
  }

  /** What is no impulse tells how loud the room is. */
  private follow({ peak, rms }: Frame): void {
    if (peak <= Math.max(0.18, 5 * Math.max(this.floor, floorBounds.lowest))) {
      const pace = rms <= this.floor ? 0.08 : 0.015;
      const floor = this.floor + (rms - this.floor) * pace;
      this.floor = Math.min(Math.max(floor, floorBounds.lowest), floorBounds.highest);
    }
    const isQuiet = rms <= Math.max(0.018, 1.8 * this.floor) && peak <= Math.max(0.08, 4 * this.floor);
    this.quietFrames = isQuiet ? this.quietFrames + 1 : 0;
    if (this.quietFrames >= quietFramesToArm) this.isArmed = true;
  }
}

function isImpulse({ peak, rms, jump }: Frame, floor: number): boolean {
  const isSharp = peak / Math.max(rms, smallestRms) >= 1.55 || (peak >= 0.7 && jump >= 0.45);
  return (
    isSharp &&
    peak >= Math.max(0.22, 4.5 * floor) &&
    rms >= Math.max(0.025, 2.2 * floor) &&
    jump >= Math.max(0.12, 3 * floor)
  );
}
