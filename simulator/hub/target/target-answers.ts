/*
 * Maps each application command to a function that decodes the payload, acts on the target and
 * encodes the reply. The functions keep no state of their own; all of it lives in the target
 * passed in. Commands that must not disturb a running motor are wrapped in a check, and refusals
 * are thrown for the caller to turn into an answer. Long operations are only started here, and
 * their outcome is read later through status commands.
 */
import {
  CycleCount,
  MotorTuning,
  RunningApplication,
  TargetAddressReply,
  TargetAddressRequest,
  TargetConfiguration,
  TargetHallAutoCalibrationStatus,
  TargetHallCalibration,
  TargetHallReading,
  TargetInfo,
  TargetLifetimeStatistics,
  TargetLighting,
  TargetLocation,
  TargetMotorSpeedCalibrationStatus,
  TargetSerialNumber,
  TargetStatus,
  TestLeds,
  targetCapabilities,
  targetCommands,
} from '@/platform/hub-wire';
import { simulatedBootWord } from '../boot-word';
import { Refusal } from './refusal';
import type { VirtualTarget } from './virtual-target';

type Answer = (target: VirtualTarget, payload: Uint8Array) => Uint8Array;

const TUNING_MS = 100;
const LIFETIME_PAGE = 3;
const shortLength = 34;

/**
 * Folds the values into one mask with a bitwise or, so a capability added to the list is offered
 * without a change here.
 */
export const everyCapability = Object.values(targetCapabilities).reduce((all, one) => all | one, 0);

/**
 * Zero means accepted. The refusal codes start at 1, so the first byte tells the two apart.
 */
function done(): Uint8Array {
  return Uint8Array.of(0);
}

/** Only while the motor rests. */
function atRest(answer: Answer): Answer {
  // The check runs with each command, not when the table is built. Raise, lower and stop are left
  // unwrapped, because they may break off what the motor is doing.
  return (target, payload) => {
    if (target.drive.busy) throw new Refusal('busy');
    return answer(target, payload);
  };
}

function capture(stage: 'neutral' | 'locked' | 'free'): Answer {
  return atRest((target) => {
    // The sensor leaves its calibration untouched when it returns false, so a refused capture
    // loses no earlier stage.
    if (!target.hall.capture(stage)) throw new Refusal('wrongState');
    return TargetHallCalibration.toPayload(target.hall.calibration);
  });
}

/** What the application of a target answers, by command. */
export const answers: Readonly<Record<number, Answer>> = {
  // Makes the running slot the one that a loss of power returns to.
  [targetCommands.confirmFirmware]: ({ flash }) => {
    flash.confirm();
    return done();
  },
  [targetCommands.getInfo]: ({ flash, address, uid, settings }) =>
    TargetInfo.encode({
      firmwareMajor: flash.version.major,
      firmwareMinor: flash.version.minor,
      firmwarePatch: flash.version.patch,
      revision: 1,
      address,
      capabilities: everyCapability,
      uid,
      statusIndicationEnabled: settings.statusIndicationEnabled,
    }),
  [targetCommands.getStatus]: ({ status }) => TargetStatus.toStatusPayload(status),
  [targetCommands.getApplicationVersion]: ({ flash }) => RunningApplication.encode(flash),

  // --- Motion
  [targetCommands.raise]: ({ drive }) => {
    drive.raise();
    return done();
  },
  [targetCommands.lower]: ({ drive }) => {
    drive.lower();
    return done();
  },
  [targetCommands.cycle]: atRest(({ drive }, payload) => {
    const count = CycleCount.decode(payload);
    // The drive would take zero cycles as work done at once and report success.
    if (count === 0) throw new Refusal('badValue');
    drive.cycle(count);
    return done();
  }),
  [targetCommands.stop]: ({ drive }) => {
    drive.stop();
    return done();
  },
  [targetCommands.clearFault]: ({ drive }) => {
    drive.clearFault();
    return done();
  },
  [targetCommands.motorTuning]: atRest(({ drive }, payload) => {
    const { mode, steps } = MotorTuning.decode(payload);
    if (mode < 1 || mode > 4 || steps > 1000) throw new Refusal('badValue');
    // The reply goes out while the tuning still runs. A jam shows only afterwards, as a failed
    // last result in the status.
    drive.perform('motorTuning', async (pause) => {
      await pause(TUNING_MS);
      return !drive.jammed;
    });
    return done();
  }),

  // --- Settings and place
  // Who does not ask for the second layout gets the first, which ends before the lowering speed.
  [targetCommands.getConfiguration]: ({ settings }, [layout]) =>
    (layout === 2 ? settings : TargetConfiguration.fromBytes(settings.bytes.subarray(0, shortLength))).toPayload(),
  [targetCommands.setConfiguration]: atRest((target, payload) => {
    // A short payload must not wipe the fields it does not know. The default settings have 36
    // bytes, so after a write of 34 the last two keep their old value.
    const kept = payload.length === shortLength ? target.settings.bytes.subarray(shortLength) : [];
    // Replaces the whole object. The drive sees the new one because it asks for the settings
    // through a function each time.
    target.settings = TargetConfiguration.fromBytes([...payload, ...kept]);
    return done();
  }),
  [targetCommands.setAddress]: atRest((target, payload) => {
    const { uid, newAddress } = TargetAddressRequest.decode(payload);
    if (newAddress < 1 || newAddress > 254) throw new Refusal('badValue');
    // Read before the move, which overwrites it; the reply needs both addresses.
    const oldAddress = target.address;
    target.moveTo(newAddress);
    return TargetAddressReply.encode({ uid, oldAddress, newAddress });
  }),
  [targetCommands.getLocation]: ({ location }) => TargetLocation.toReply(location),
  // Allowed while the motor runs, as it touches no part of the drive. The signal tells listeners
  // that the location is a new one.
  [targetCommands.setLocation]: (target, payload) => {
    target.location = TargetLocation.fromRequest(payload);
    target.changed.emit();
    return TargetLocation.toReply(target.location);
  },
  [targetCommands.getSerialNumber]: ({ serial }) => TargetSerialNumber.toReply(serial),
  [targetCommands.setSerialNumber]: (target, payload) => {
    const serial = TargetSerialNumber.fromRequest(payload);
    // The parser reports an unusable serial number by returning nothing, which becomes a refusal
    // before anything is stored.
    if (!serial) throw new Refusal('badValue');
    target.serial = serial;
    target.changed.emit();
    return done();
  },

  // --- Lights
  [targetCommands.setLighting]: (target, payload) => {
    target.lighting = TargetLighting.fromWire(payload);
    return target.lighting.appliedPayload;
  },
  [targetCommands.setTestLeds]: (target, payload) => {
    // Stored only; the status getter decides from it whether the override or the flap position
    // sets the LEDs.
    target.leds = TestLeds.decode(payload);
    return done();
  },

  // --- Sensors and calibration
  [targetCommands.getHallSensor]: ({ hall }) => TargetHallReading.toPayload(hall.reading),
  [targetCommands.getHallCalibration]: ({ hall }) => TargetHallCalibration.toPayload(hall.calibration),
  [targetCommands.captureHallNeutral]: capture('neutral'),
  [targetCommands.captureHallLocked]: capture('locked'),
  [targetCommands.captureHallFree]: capture('free'),
  [targetCommands.startHallAutoCalibration]: atRest(({ hall }) => {
    // The search runs up to its first pause within this call, so the reply already tells the first
    // phase and not the state before it.
    hall.calibrate();
    return TargetHallAutoCalibrationStatus.toPayload(hall.autoCalibration);
  }),
  [targetCommands.getHallAutoCalibration]: ({ hall }) =>
    TargetHallAutoCalibrationStatus.toPayload(hall.autoCalibration),
  [targetCommands.startMotorSpeedCalibration]: atRest(({ motorSpeed }) => {
    // As with the sensor, the first state, 'positioning', is set before the reply is made.
    motorSpeed.start();
    return TargetMotorSpeedCalibrationStatus.toPayload(motorSpeed.status);
  }),
  [targetCommands.getMotorSpeedCalibration]: ({ motorSpeed }) =>
    TargetMotorSpeedCalibrationStatus.toPayload(motorSpeed.status),
  [targetCommands.getStatistics]: ({ drive }, [page]) => {
    // An empty payload leaves the page undefined and is refused like any wrong page.
    if (page !== LIFETIME_PAGE) throw new Refusal('badValue');
    return TargetLifetimeStatistics.toPage3({ completedCycles: drive.lifetimeCycles });
  },

  // --- Firmware
  [targetCommands.enterBootloader]: atRest((target, payload) => {
    // The whole payload has to match, so a missing or an additional byte is refused as well.
    if (String.fromCharCode(...payload) !== simulatedBootWord) throw new Refusal('badValue');
    // Stops the drive and schedules the restart; the reply below still leaves, since it is
    // returned from the call already under way.
    target.enterBootloader();
    return done();
  }),
};
