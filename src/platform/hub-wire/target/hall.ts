/*
 * Translates three replies about a target's Hall sensor between payload bytes and records: a
 * single reading, the captured calibration, and the progress of an automatic one. Each
 * `fromPayload` reads the fields strictly in wire order and checks them before it returns, so a
 * reply is accepted whole or refused. The `toPayload` methods write the same layout behind a zero
 * status byte.
 */
import { ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { replyFields, steps } from './reply';

const maxAdc = 4095;

/** The Hall sensor that finds the two magnets of a target's drive. */
export interface TargetHallReading {
  readonly valid: boolean;
  /** 1 is the neutral position, 0 and 2 are the two magnets. */
  readonly state: number;
  readonly adc: number;
}

export const TargetHallReading = {
  fromPayload(payload: Uint8Array): TargetHallReading {
    // 5 bytes: status, validity, state and two for the ADC value.
    const fields = replyFields(payload, 5, 'GET_HALL_SENSOR');
    const [valid, state, adc] = [fields.u8(), fields.u8(), fields.u16()];
    if (valid > 1 || state > 2 || adc > maxAdc) throw new FormatError('Invalid Hall ADC/state/validity');
    return { valid: valid === 1, state, adc };
  },

  toPayload({ valid, state, adc }: TargetHallReading): Uint8Array {
    return new ByteWriter().u8(0).u8(Number(valid)).u8(state).u16(adc).done();
  },
};

/** What is captured of the calibration: the three positions one after another, then it is kept in the target. */
export const hallStage = { neutral: 1, raisedLocked: 2, raisedFree: 4, stored: 8 } as const;
/**
 * The flags add up in order: 1, 1 + 2 = 3, 3 + 4 = 7, 7 + 8 = 15. A lone 2 or 8 would be a step
 * without those before it.
 */
const reachableStages = [0, 1, 3, 7, 15];

export interface TargetHallCalibration {
  readonly stageFlags: number;
  readonly neutralAdc: number;
  readonly raisedLockedAdc: number;
  readonly raisedFreeAdc: number;
  readonly lowerLimit: number;
  readonly upperLimit: number;
  /** What the sensor's `state` reads while the target is raised and locked. */
  readonly lockedState: number;
}

export const TargetHallCalibration = {
  fromPayload(payload: Uint8Array): TargetHallCalibration {
    const fields = replyFields(payload, 14, 'GET_HALL_CALIBRATION');
    // Each property reads on from where the last one stopped, so reordering them would shift the
    // values. With the status in front, this takes 13 of the 14 bytes.
    const calibration = {
      stageFlags: fields.u8(),
      neutralAdc: fields.u16(),
      raisedLockedAdc: fields.u16(),
      raisedFreeAdc: fields.u16(),
      lowerLimit: fields.u16(),
      upperLimit: fields.u16(),
      lockedState: fields.u8(),
    };
    // The last byte is checked but not kept in the record, and `toPayload` writes 0 for it.
    if (!isCalibration(calibration, fields.u8())) throw new FormatError('Invalid Hall calibration fields/flags');
    return calibration;
  },

  toPayload(calibration: TargetHallCalibration): Uint8Array {
    const writer = new ByteWriter().u8(0).u8(calibration.stageFlags);
    for (const value of adcValues(calibration)) writer.u16(value);
    return writer.u8(calibration.lockedState).u8(0).done();
  },
};

/**
 * The order is that of the wire: `toPayload` writes the values as they come.
 */
function adcValues(of: TargetHallCalibration): readonly number[] {
  return [of.neutralAdc, of.raisedLockedAdc, of.raisedFreeAdc, of.lowerLimit, of.upperLimit];
}

function isCalibration(calibration: TargetHallCalibration, lastByte: number): boolean {
  const { stageFlags, lowerLimit, upperLimit, lockedState } = calibration;
  // True for stages 7 and 15, once all three positions are captured. Before that the limits are
  // not compared, so 0 and 0 pass at stage 3; at stage 7 two limits of 1500 are refused.
  const isComplete = (stageFlags & hallStage.raisedFree) !== 0;
  return (
    reachableStages.includes(stageFlags) &&
    adcValues(calibration).every((adc) => adc <= maxAdc) &&
    (lockedState === 0 || lockedState === 2) &&
    (isComplete ? upperLimit > lowerLimit && lastByte <= 3 : lastByte === 0)
  );
}

export type TargetHallAutoCalibrationState = 'idle' | 'running' | 'complete' | 'failed' | 'aborted';
/**
 * The place in the list is the number on the wire: `failed` is 3. Moving a name would change what
 * a reply means.
 */
const autoStates = steps<TargetHallAutoCalibrationState>(
  ['idle', 'running', 'complete', 'failed', 'aborted'],
  'Invalid Hall auto calibration state',
);

export type TargetHallAutoCalibrationPhase =
  'idle' | 'findingNeutral' | 'findingFirstMagnet' | 'findingSecondMagnet' | 'confirmingLongNeutral' | 'complete';
const autoPhases = steps<TargetHallAutoCalibrationPhase>(
  ['idle', 'findingNeutral', 'findingFirstMagnet', 'findingSecondMagnet', 'confirmingLongNeutral', 'complete'],
  'Invalid Hall auto calibration phase',
);

export type TargetHallAutoCalibrationError = 'none' | 'adcUnavailable' | 'searchLimit' | 'invalidSignal' | 'storage';
const autoErrors = steps<TargetHallAutoCalibrationError>(
  ['none', 'adcUnavailable', 'searchLimit', 'invalidSignal', 'storage'],
  'Invalid Hall auto calibration error',
);

export interface TargetHallAutoCalibrationStatus {
  readonly state: TargetHallAutoCalibrationState;
  readonly phase: TargetHallAutoCalibrationPhase;
  readonly progressPercent: number;
  readonly count: number;
  readonly countLimit: number;
  readonly adc: number;
  readonly error: TargetHallAutoCalibrationError;
  /**
   * 0 to 15 in any combination, whereas `TargetHallCalibration` admits only the stages in their
   * order.
   */
  readonly stageFlags: number;
}

export const TargetHallAutoCalibrationStatus = {
  fromPayload(payload: Uint8Array): TargetHallAutoCalibrationStatus {
    const fields = replyFields(payload, 16, 'GET_HALL_AUTO_CALIBRATION');
    const status = {
      state: autoStates.fromWire(fields.u8()),
      phase: autoPhases.fromWire(fields.u8()),
      progressPercent: fields.u8(),
      count: fields.u32(),
      countLimit: fields.u32(),
      adc: fields.u16(),
      error: autoErrors.fromWire(fields.u8()),
      stageFlags: fields.u8(),
    };
    if (!isAutoStatus(status)) throw new FormatError('Invalid Hall auto calibration fields');
    return status;
  },

  toPayload(status: TargetHallAutoCalibrationStatus): Uint8Array {
    const writer = new ByteWriter().u8(0).u8(autoStates.toWire(status.state)).u8(autoPhases.toWire(status.phase));
    writer.u8(status.progressPercent).u32(status.count).u32(status.countLimit).u16(status.adc);
    return writer.u8(autoErrors.toWire(status.error)).u8(status.stageFlags).done();
  },
};

/**
 * A `countLimit` of 0 leaves `count` without a bound, but a running calibration needs a limit of
 * at least 100. Completion demands 100 percent and all four stage flags. An error other than
 * `none` goes only with `failed`, though `failed` may also come with `none`.
 */
function isAutoStatus(status: TargetHallAutoCalibrationStatus): boolean {
  const { state, progressPercent, count, countLimit, adc, error, stageFlags } = status;
  return (
    progressPercent <= 100 &&
    adc <= maxAdc &&
    stageFlags <= 15 &&
    (countLimit === 0 || countLimit >= count) &&
    (state !== 'running' || countLimit >= 100) &&
    (state !== 'complete' || (progressPercent === 100 && stageFlags === 15)) &&
    (state === 'failed' || error === 'none')
  );
}
