/*
 * Decodes and encodes the state of a motor calibration. Decoding checks the length, reads the
 * fields in wire order, fills in defaults where the stabilization part is absent, and only then
 * checks the values against each other. Encoding writes the 22-byte form and checks no ranges
 * itself.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { steps } from './reply';

const maxSpeed = 5000;
const maxStabilizationMs = 60_000;
const minStabilizationMs = 50;

export type TargetMotorSpeedCalibrationState =
  'idle' | 'positioning' | 'testing' | 'verifying' | 'saving' | 'complete' | 'failed' | 'aborted';
/**
 * The position in the list is the wire number: idle is 0, aborted is 7. Inserting or reordering a
 * name changes the protocol.
 */
const states = steps<TargetMotorSpeedCalibrationState>(
  ['idle', 'positioning', 'testing', 'verifying', 'saving', 'complete', 'failed', 'aborted'],
  'Invalid motor speed calibration state',
);

/** A safe speed is found first, then the shortest rest that a raised target needs. */
export type TargetMotorCalibrationStage = 'speed' | 'stabilizationSearch' | 'stabilizationVerify';
const stages = steps<TargetMotorCalibrationStage>(
  ['speed', 'stabilizationSearch', 'stabilizationVerify'],
  'Invalid motor calibration stage',
);

export interface TargetMotorSpeedCalibrationStatus {
  readonly state: TargetMotorSpeedCalibrationState;
  readonly confirmedCycles: number;
  readonly requiredCycles: number;
  readonly stored: boolean;
  /** Steps per second. */
  readonly testSpeed: number;
  readonly selectedSpeed: number;
  readonly lastCycleSteps: number;
  readonly referenceSteps: number;
  readonly stage: TargetMotorCalibrationStage;
  readonly testStabilizationMs: number;
  readonly selectedStabilizationMs: number;
}

export const TargetMotorSpeedCalibrationStatus = {
  /** Older targets answer with the first 16 bytes alone. */
  fromPayload(payload: Uint8Array): TargetMotorSpeedCalibrationStatus {
    // 16 = status, state, cycles and required cycles at 1 byte each, two speeds of 2 and two step
    // counts of 4. The longer form adds stage 1, a skipped byte and two times of 2, which makes
    // 22.
    if ((payload.length !== 16 && payload.length !== 22) || payload[0] !== 0) {
      throw new FormatError('Invalid MOTOR_SPEED_CALIBRATION response');
    }
    const fields = new ByteReader(payload.slice(1));
    const state = states.fromWire(fields.u8());
    // Two values share this byte: bit 7 is the stored flag, the low seven bits are the count. 0x83
    // gives 3 confirmed cycles and stored; a count of 0x7f is read as 0, so 0xff gives 0 and
    // stored.
    const cycles = fields.u8();
    const speed = {
      state,
      confirmedCycles: (cycles & 0x7f) === 0x7f ? 0 : cycles & 0x7f,
      stored: (cycles & 0x80) !== 0,
      requiredCycles: fields.u8(),
      testSpeed: fields.u16(),
      selectedSpeed: fields.u16(),
      lastCycleSteps: fields.u32(),
      referenceSteps: fields.u32(),
    };
    // After the shared fields a short payload has nothing left, a long one still has 6 bytes.
    const status = { ...speed, ...(fields.remaining > 0 ? stabilizationIn(fields) : noStabilization) };
    // The times are checked only in the long form: a short payload gets 0 for both, which would
    // fail the minimum once the state is complete.
    if (!hasValidSpeeds(status) || (payload.length === 22 && !hasValidTimes(status))) {
      throw new FormatError('Invalid motor speed calibration fields');
    }
    return status;
  },

  toPayload(status: TargetMotorSpeedCalibrationStatus): Uint8Array {
    const writer = new ByteWriter().u8(0).u8(states.toWire(status.state));
    // The count must stay within 0 to 126: 127 reads back as 0, and anything larger runs into the
    // stored bit.
    writer.u8(status.confirmedCycles | (status.stored ? 0x80 : 0)).u8(status.requiredCycles);
    writer.u16(status.testSpeed).u16(status.selectedSpeed).u32(status.lastCycleSteps).u32(status.referenceSteps);
    writer.u8(stages.toWire(status.stage)).u8(0);
    return writer.u16(status.testStabilizationMs).u16(status.selectedStabilizationMs).done();
  },
};

const noStabilization = { stage: 'speed', testStabilizationMs: 0, selectedStabilizationMs: 0 } as const;

function stabilizationIn(fields: ByteReader) {
  const stage = stages.fromWire(fields.u8());
  fields.u8();
  return { stage, testStabilizationMs: fields.u16(), selectedStabilizationMs: fields.u16() };
}

/**
 * A selected speed of 0 passes until the state is complete; from then on it has to be 1 to 5000.
 */
function hasValidSpeeds(status: TargetMotorSpeedCalibrationStatus): boolean {
  const { state, confirmedCycles, requiredCycles, testSpeed, selectedSpeed } = status;
  return (
    confirmedCycles <= requiredCycles &&
    testSpeed <= maxSpeed &&
    selectedSpeed <= maxSpeed &&
    (state !== 'complete' || selectedSpeed > 0)
  );
}

/**
 * Before completion a selected time of 0 passes; a complete calibration needs 50 to 60000 ms.
 */
function hasValidTimes({ state, ...times }: TargetMotorSpeedCalibrationStatus): boolean {
  const { testStabilizationMs, selectedStabilizationMs } = times;
  return (
    testStabilizationMs <= maxStabilizationMs &&
    selectedStabilizationMs <= maxStabilizationMs &&
    (state !== 'complete' || selectedStabilizationMs >= minStabilizationMs)
  );
}
