/*
 * Holds sample replies of a target against the records they stand for, in both directions, and
 * then damages them to see them refused. The first group covers the Hall sensor, the calibrations
 * and the cycle count. The second builds a 36-byte configuration and a 34-byte one cut from it,
 * and its tests share both. Sharing works because `updating` returns a new configuration and
 * leaves the old one as it was.
 */
import { describe, expect, it } from 'vitest';
import { TargetConfiguration, targetConfigFields } from './configuration';
import { TargetHallAutoCalibrationStatus, TargetHallCalibration, TargetHallReading } from './hall';
import { TargetMotorSpeedCalibrationStatus } from './motor-speed';
import { TargetLifetimeStatistics } from './statistics';

/**
 * Two hex digits for each byte, parted by single spaces; a doubled space would yield NaN, which
 * the array stores as 0.
 */
const bytes = (text: string) => Uint8Array.from(text.split(' '), (byte) => Number.parseInt(byte, 16));

describe('answers of a target', () => {
  it.each([
    [TargetHallReading, '00 01 01 ff 0f', { valid: true, state: 1, adc: 4095 }],
    [
      TargetHallCalibration,
      '00 0f 00 08 dc 05 c4 09 40 06 60 09 02 00',
      {
        stageFlags: 15,
        neutralAdc: 2048,
        raisedLockedAdc: 1500,
        raisedFreeAdc: 2500,
        lowerLimit: 1600,
        upperLimit: 2400,
        lockedState: 2,
      },
    ],
    [
      TargetHallAutoCalibrationStatus,
      '00 03 02 28 10 27 00 00 20 4e 00 00 00 08 03 01',
      {
        state: 'failed',
        phase: 'findingFirstMagnet',
        progressPercent: 40,
        count: 10_000,
        countLimit: 20_000,
        adc: 2048,
        error: 'invalidSignal',
        stageFlags: 1,
      },
    ],
    [
      TargetMotorSpeedCalibrationStatus,
      '00 05 85 05 84 03 20 03 90 01 00 00 8f 01 00 00 02 00 64 00 32 00',
      {
        state: 'complete',
        confirmedCycles: 5,
        requiredCycles: 5,
        stored: true,
        testSpeed: 900,
        selectedSpeed: 800,
        lastCycleSteps: 400,
        referenceSteps: 399,
        stage: 'stabilizationVerify',
        testStabilizationMs: 100,
        selectedStabilizationMs: 50,
      },
    ],
  ])('are read and written byte by byte (%#)', (format, text, record) => {
    expect(format.fromPayload(bytes(text))).toEqual(record);
    // `format` is a union here, so its `toPayload` asks for a value that fits all the record types
    // at once; `never` gets past that.
    expect(format.toPayload(record as never)).toEqual(bytes(text));
  });

  // Each Hall row breaks one rule. 00 10 is 4096, one above the ADC maximum; stage 2 lacks the
  // neutral step before it; at stage 7 both limits are 1500; stage 3 must end in 0. In the auto
  // calibration rows, 0x63 is 99 percent in a complete run, a running one has a limit of 50 where
  // 100 is the least, and phase 6 does not exist.
  it.each([
    [TargetHallReading, '00 01 01 ff', 'Invalid GET_HALL_SENSOR response'],
    [TargetHallReading, '01 01 01 ff 0f', 'Invalid GET_HALL_SENSOR response'],
    [TargetHallReading, '00 01 01 00 10', 'Invalid Hall ADC/state/validity'],
    [TargetHallCalibration, '00 02 00 00 00 00 00 00 00 00 00 00 00 00', 'Invalid Hall calibration fields/flags'],
    [TargetHallCalibration, '00 07 00 00 00 00 00 00 dc 05 dc 05 00 00', 'Invalid Hall calibration fields/flags'],
    [TargetHallCalibration, '00 03 00 00 00 00 00 00 00 00 00 00 00 01', 'Invalid Hall calibration fields/flags'],
    [
      TargetHallAutoCalibrationStatus,
      '00 02 05 63 00 00 00 00 00 00 00 00 00 08 00 0f',
      'Invalid Hall auto calibration fields',
    ],
    [
      TargetHallAutoCalibrationStatus,
      '00 01 01 00 00 00 00 00 32 00 00 00 00 08 00 00',
      'Invalid Hall auto calibration fields',
    ],
    [
      TargetHallAutoCalibrationStatus,
      '00 00 06 00 00 00 00 00 00 00 00 00 00 08 00 00',
      'Invalid Hall auto calibration phase',
    ],
    [
      TargetMotorSpeedCalibrationStatus,
      '00 05 05 05 84 03 20 03 90 01 00 00 8f 01 00 00 02 00 64 00 31 00',
      'Invalid motor speed calibration fields',
    ],
    [
      TargetMotorSpeedCalibrationStatus,
      '00 02 03 02 84 03 20 03 90 01 00 00 8f 01 00 00',
      'Invalid motor speed calibration fields',
    ],
  ])('are refused as a whole (%#)', (format, text, message) => {
    expect(() => format.fromPayload(bytes(text))).toThrow(message);
  });

  it('of an older target tell of the speed alone', () => {
    // 16 bytes instead of the 22 above: they end before the stage and the stabilization times, so
    // the stage is read as `speed`.
    const status = TargetMotorSpeedCalibrationStatus.fromPayload(
      bytes('00 05 ff 05 84 03 20 03 90 01 00 00 8f 01 00 00'),
    );
    expect(status).toMatchObject({ confirmedCycles: 0, stored: true, stage: 'speed', selectedStabilizationMs: 0 });
  });

  it('count the cycles of its life', () => {
    // 40 e2 01 00 is 0x0001e240, low byte first, which is 123,456.
    const page = bytes('00 03 04 01 00 00 00 00 40 e2 01 00');
    expect(TargetLifetimeStatistics.fromPage3(page)).toEqual({ completedCycles: 123_456 });
    expect(TargetLifetimeStatistics.toPage3({ completedCycles: 123_456 })).toEqual(page);
    // Comes last because it alters the array that the lines above compare with.
    page[1] = 2;
    expect(() => TargetLifetimeStatistics.fromPage3(page)).toThrow('Invalid GET_STATISTICS page 3 response');
  });
});

describe('the configuration of a target', () => {
  // Byte 33 is 0x80: no status indication, and the first magnet need not be left, hence the 0 for
  // `requireLeaveFirstMagnet` below.
  const full = bytes(
    'e8 03 f4 01 64 00 40 06 60 09 14 00 14 00 2c 01 c8 00 32 00 64 00 c8 00 0a 00 ff ff ff ff 01 00 01 80 90 01',
  );
  const current = TargetConfiguration.fromBytes(full);
  const old = TargetConfiguration.fromBytes(full.slice(0, 34));

  it('has every field at its place', () => {
    expect(targetConfigFields.map((field) => current.value(field))).toEqual([
      1000, 500, 100, 1600, 2400, 20, 20, 300, 200, 50, 100, 200, 10, 0xffff_ffff, 1, 0, 1, 0, 400,
    ]);
    expect(TargetConfiguration.fromPayload(current.toPayload()).equals(current)).toBe(true);
    expect(TargetConfiguration.fromPayload(Uint8Array.from([0, 1, ...full.slice(0, 34)])).equals(old)).toBe(true);
    expect(() => TargetConfiguration.fromPayload(Uint8Array.from([0, 1, ...full]))).toThrow(
      'Invalid GET_CONFIG response',
    );
  });

  it('changes in one field and is checked again', () => {
    expect(current.updating('sensorSearchMaxSteps', 70_000).bytes.slice(26, 30)).toEqual(bytes('70 11 01 00'));
    // 0x80 stays when 0x01 is set: the two flags share the byte.
    expect(current.updating('requireLeaveFirstMagnet', 1).bytes[33]).toBe(0x81);
    expect(current.updatingStatusIndication(true).bytes[33]).toBe(0);
    // 2400 is within the field's own bounds but equals the upper threshold, so the check of the
    // whole block refuses it.
    expect(() => current.updating('hallLowThreshold', 2400)).toThrow('Нижний порог Hall должен быть ниже верхнего');
    expect(() => current.updating('motorMaxSpeedSps', 0)).toThrow(
      expect.objectContaining({ name: 'ArgumentRangeError', argument: 'motorMaxSpeedSps' }),
    );
    expect(() => old.updating('motorLowerSpeedSps', 500)).toThrow('Требуется обновление прошивки мишени');
    expect(old.value('motorLowerSpeedSps')).toBe(400);
  });

  it.each([
    [0, 0, 'Invalid motorMaxSpeedSps: 0'],
    [33, 0x02, 'Invalid target configuration flags'],
  ])('is refused with byte %i as %i', (offset, value, message) => {
    const damaged = full.slice();
    // The speed takes two bytes: with only the first zeroed, e8 03 would become 00 03, a valid
    // 768. At offset 33 a second byte would spill into the lowering speed.
    damaged.set([value, 0].slice(0, offset === 0 ? 2 : 1), offset);
    expect(() => TargetConfiguration.fromBytes(damaged)).toThrow(message);
  });
});
