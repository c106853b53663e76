/*
 * Turns calls about a single target into commands of the session and checks or decodes what comes
 * back. Where an argument is checked, that happens before anything is sent. Requests for settings,
 * sensors, calibrations and statistics pass through `ask`, which admits the addresses 1 to 254;
 * those for location, serial number, address and lights go straight to `session.command` without
 * that check. Nothing about a target is remembered between calls, so each read asks anew.
 */
import { ArgumentError, FormatError, requireInRange } from '@/core/errors';
import {
  accepted,
  MotorTuning,
  TargetAddressReply,
  TargetAddressRequest,
  TargetLocation,
  TargetSerialNumber,
  TestLeds,
  targetCommands,
  uidLength,
} from '@/platform/hub-wire';
import {
  TargetCommandException,
  TargetConfiguration,
  TargetHallAutoCalibrationStatus,
  TargetHallCalibration,
  TargetHallReading,
  TargetHubException,
  TargetLifetimeStatistics,
  TargetLighting,
  TargetMotorSpeedCalibrationStatus,
  TargetPlacement,
} from '../../domain';
import type { TargetHubSession } from './hub-session';

/**
 * Sent as the payload of the command to ask for layout 2; a target that refuses it is asked again
 * without a payload.
 */
const configurationLayout = Uint8Array.of(2);
const statisticsPage = Uint8Array.of(3);
/**
 * From `!` to `~`, which leaves out the space and the control characters; an empty text fails too.
 */
const serialText = /^[\x21-\x7e]{1,32}$/;

/** The stages that a calibration has reached after the capture of a position. */
const stagesAfterCapture = new Map<number, number>([
  [targetCommands.captureHallNeutral, 1],
  [targetCommands.captureHallLocked, 3],
  [targetCommands.captureHallFree, 15],
]);

/**
 * What `setAddressByUid` needs. The UID must have 12 bytes and the new address lie in 1..254. The
 * expected old address is not sent; it is only held against the answer.
 */
export interface TargetAddressChange {
  readonly uid: Uint8Array;
  readonly newAddress: number;
  /** 0 for a target that was never given one. */
  readonly expectedOldAddress: number;
}

export class TargetRequests {
  private readonly session: Pick<TargetHubSession, 'command'>;

  constructor(session: Pick<TargetHubSession, 'command'>) {
    this.session = session;
  }

  // --- Settings

  async getConfiguration(address: number): Promise<TargetConfiguration> {
    return TargetConfiguration.fromPayload(await this.configurationOf(address));
  }

  /** Older targets refuse to be asked for a layout. A lost answer does not make a target an old one. */
  private async configurationOf(address: number): Promise<Uint8Array> {
    try {
      // The `await` is needed: without it a rejection would pass by this `catch`, and an older
      // target would not be asked a second time.
      return await this.ask(address, targetCommands.getConfiguration, configurationLayout);
    } catch (error) {
      // A status from the target means that it heard the request and refused it. Without one, as
      // on a gateway timeout, the error goes on to the caller and nothing is asked again.
      if (!(error instanceof TargetCommandException) || error.targetStatus === undefined) throw error;
      return this.ask(address, targetCommands.getConfiguration);
    }
  }

  async setConfiguration(address: number, configuration: TargetConfiguration): Promise<void> {
    const reply = await this.ask(address, targetCommands.setConfiguration, configuration.bytes);
    if (!isBareAcceptance(reply)) throw new FormatError('Invalid SET_CONFIG acknowledgement');
  }

  /** Reads the configuration and writes it back: another request may run in between. */
  async setStatusIndicationEnabled(address: number, enabled: boolean): Promise<void> {
    const configuration = await this.getConfiguration(address);
    await this.setConfiguration(address, configuration.updatingStatusIndication(enabled));
  }

  // --- Sensors and calibrations

  async getHallSensor(address: number): Promise<TargetHallReading> {
    return TargetHallReading.fromPayload(await this.ask(address, targetCommands.getHallSensor));
  }

  async getHallCalibration(address: number): Promise<TargetHallCalibration> {
    return TargetHallCalibration.fromPayload(await this.ask(address, targetCommands.getHallCalibration));
  }

  /** 9 takes the neutral position, 10 the raised and locked one, 11 the raised and free one. */
  async captureHallCalibration(address: number, captureCommand: number): Promise<TargetHallCalibration> {
    // The table both limits the commands that may be sent and gives the flags to expect.
    const stages = stagesAfterCapture.get(captureCommand);
    if (stages === undefined) throw new ArgumentError('No capture command', 'captureCommand', captureCommand);
    const calibration = TargetHallCalibration.fromPayload(await this.ask(address, captureCommand));
    // The flags must match exactly: after the locked position 3 is due, so 1 fails, and so does
    // 15.
    if (calibration.stageFlags !== stages) throw new FormatError('Hall capture did not confirm its stage');
    return calibration;
  }

  async startHallAutoCalibration(address: number): Promise<TargetHallAutoCalibrationStatus> {
    // The start already answers with a status, in the same form that `getHallAutoCalibration`
    // reads, so a caller can go on by polling that.
    const reply = await this.ask(address, targetCommands.startHallAutoCalibration);
    return TargetHallAutoCalibrationStatus.fromPayload(reply);
  }

  async getHallAutoCalibration(address: number): Promise<TargetHallAutoCalibrationStatus> {
    const reply = await this.ask(address, targetCommands.getHallAutoCalibration);
    return TargetHallAutoCalibrationStatus.fromPayload(reply);
  }

  async motorTuning(address: number, { mode, steps }: MotorTuning): Promise<void> {
    requireInRange(mode, 1, 4, 'mode');
    requireInRange(steps, 0, 1000, 'steps');
    const reply = await this.ask(address, targetCommands.motorTuning, MotorTuning.encode({ mode, steps }));
    if (!isBareAcceptance(reply)) throw new FormatError('Invalid MOTOR_TUNING acknowledgement');
  }

  async startMotorSpeedCalibration(address: number): Promise<TargetMotorSpeedCalibrationStatus> {
    const reply = await this.ask(address, targetCommands.startMotorSpeedCalibration);
    return TargetMotorSpeedCalibrationStatus.fromPayload(reply);
  }

  async getMotorSpeedCalibration(address: number): Promise<TargetMotorSpeedCalibrationStatus> {
    const reply = await this.ask(address, targetCommands.getMotorSpeedCalibration);
    return TargetMotorSpeedCalibrationStatus.fromPayload(reply);
  }

  async getLifetimeStatistics(address: number): Promise<TargetLifetimeStatistics> {
    return TargetLifetimeStatistics.fromPage3(await this.ask(address, targetCommands.getStatistics, statisticsPage));
  }

  // --- Who and where a target is

  async getLocation(address: number): Promise<TargetPlacement | undefined> {
    const { payload } = await this.session.command(address, targetCommands.getLocation);
    // `undefined` means that the target has no location, which is not an error; an answer of the
    // wrong form throws.
    const location = locationOf(payload, 'Invalid GET_LOCATION response');
    if (!location) return undefined;
    const { cabinet, shelf, position } = location;
    // None of the three may be 0 once the target says that it has a location: cabinet 2, shelf 0,
    // position 5 is refused.
    if (!cabinet || !shelf || !position) throw new TargetHubException('Invalid provisioned target location');
    return new TargetPlacement(location);
  }

  /** Gives what the target holds now; without a placement it is to forget its own. */
  async setLocation(address: number, placement: TargetPlacement | undefined): Promise<TargetPlacement | undefined> {
    const request = TargetLocation.toRequest(placement);
    const { payload } = await this.session.command(address, targetCommands.setLocation, { payload: request });
    const location = locationOf(payload, 'Invalid SET_LOCATION response');
    // Built from the answer and not from the argument, so the caller sees what the target reports.
    return location && new TargetPlacement(location);
  }

  async setSerialNumber(address: number, serial: string): Promise<void> {
    if (!serialText.test(serial)) {
      throw new ArgumentError('Use 1..32 printable ASCII characters without spaces', 'serial', serial);
    }
    const payload = TargetSerialNumber.toRequest(serial);
    await this.session.command(address, targetCommands.setSerialNumber, { payload });
  }

  /** Sent to `address`, taken only by the target with this UID. */
  async setAddressByUid(address: number, { uid, newAddress, expectedOldAddress }: TargetAddressChange): Promise<void> {
    if (uid.length !== uidLength) throw new ArgumentError('Must be 12', 'uid.length', uid.length);
    requireInRange(newAddress, 1, 254, 'newAddress');
    const payload = TargetAddressRequest.encode({ uid, newAddress });
    const reply = await this.session.command(address, targetCommands.setAddress, { payload });
    // The whole answer is built in advance, so the UID, the old and the new address are verified
    // in one comparison.
    const expected = TargetAddressReply.encode({ uid, oldAddress: expectedOldAddress, newAddress });
    // The lengths are compared as well, since `every` looks no further than `expected` and would
    // pass a longer answer. An old address of 255 fails even when the answer repeats it.
    const confirmed =
      expectedOldAddress <= 254 &&
      reply.payload.length === expected.length &&
      expected.every((byte, index) => byte === reply.payload[index]);
    // By now the command has gone out, so this error does not mean that the target kept its old
    // address.
    if (!confirmed) throw new TargetHubException('SET_ADDRESS response failed UID/old/new verification');
  }

  // --- Lights

  async setTestLeds(address: number, leds: TestLeds): Promise<void> {
    await this.session.command(address, targetCommands.setTestLeds, { payload: TestLeds.encode(leds) });
  }

  /** Gives what the target shows now. */
  async setLighting(address: number, lighting: TargetLighting): Promise<TargetLighting> {
    const options = { payload: lighting.wirePayload };
    const { payload } = await this.session.command(address, targetCommands.setLighting, options);
    // The answer decides: asked for front 255, a target that answers `0080000000` yields front
    // 128.
    return TargetLighting.decodeApplied(payload);
  }

  /** For what only one target that has its address can answer. */
  private async ask(address: number, command: number, payload?: Uint8Array): Promise<Uint8Array> {
    // Refuses 0 and 255 before anything is sent.
    requireInRange(address, 1, 254, 'address');
    return (await this.session.command(address, command, { payload })).payload;
  }
}

/**
 * Exactly one byte, the accepting one: `00` passes, while `0000` and an empty reply do not.
 */
function isBareAcceptance(reply: Uint8Array): boolean {
  return reply.length === 1 && reply[0] === accepted;
}

/**
 * Keeps two outcomes apart: `undefined` for a target without a location, and an exception with the
 * caller's message for an answer that cannot be decoded. The decoder's own error is dropped.
 */
function locationOf(payload: Uint8Array, refused: string): TargetLocation | undefined {
  try {
    return TargetLocation.fromReply(payload);
  } catch {
    throw new TargetHubException(refused);
  }
}
