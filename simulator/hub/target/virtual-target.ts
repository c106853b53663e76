/*
 * Joins drive, sensor, speed search and flash into one device on the bus. A frame is first checked
 * for its addressee, then handled by the bootloader or by the application's table, and thrown
 * refusals become one-byte replies. Movements of the drive turn into numbered journal entries
 * while the application runs. Switching power ends motion, restores the kept address and lets the
 * flash call back into the boot routine, which resets what does not survive a start.
 */
import { bytesOfHex } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { Broadcast } from '@/core/state';
import {
  type FirmwareNumbers,
  factoryAddress,
  TargetAddressRequest,
  TargetConfiguration,
  type TargetFrame,
  TargetLighting,
  type TargetLocation,
  type TargetStatus,
  targetCommands,
} from '@/platform/hub-wire';
import { randomWord } from '../random-word';
import { FallTime } from './fall-time';
import { HallSensor } from './hall-sensor';
import { MotorSpeedSearch } from './motor-speed';
import { Refusal } from './refusal';
import { answers } from './target-answers';
import { type Movement, TargetDrive } from './target-drive';
import { TargetFlash } from './target-flash';

interface TargetMake {
  /** 24 hexadecimal digits. */
  readonly uid: string;
  readonly address: number;
  readonly serial: string;
  readonly location?: TargetLocation;
  readonly version: FirmwareNumbers;
  readonly raised: boolean;
  readonly lifetimeCycles: number;
  readonly fallTime?: FallTime;
}

/** What a target notes of each movement of its flap. */
export interface JournalEntry extends Movement {
  /** Counts from 1 in each epoch; each start of the target begins a new one. */
  readonly sequence: number;
  readonly epoch: number;
  readonly localTimeUs: number;
}

export const allDark = new TargetLighting({ front: 0, red: 0, green: 0, blue: 0 });
/**
 * Without the override, the LEDs in the status follow the flap.
 */
const automaticLeds = { override: false, green: false, red: false };

/** A board with its target on the hub's bus. What it was told to keep outlives a loss of power. */
export class VirtualTarget {
  readonly uid: Uint8Array;
  readonly drive: TargetDrive;
  readonly hall: HallSensor;
  readonly motorSpeed: MotorSpeedSearch;
  readonly flash: TargetFlash;
  readonly fallTime: FallTime;
  /** Something changed that a hub wants to know. */
  readonly changed = new Broadcast<void>();
  readonly noted = new Broadcast<JournalEntry>();
  settings = defaultSettings();
  serial: string;
  location?: TargetLocation;
  lighting = allDark;
  leds = automaticLeds;
  address: number;
  /** An update makes it forget its address, as some boards do. */
  forgetsAddress = false;
  /** So many of its next answers are lost on the bus. */
  loseReplies = 0;
  /**
   * The address that a loss of power returns to; the public one may be on trial.
   */
  private keptAddress: number;
  private powered = false;
  /**
   * Zero point of the local clock, set anew at each start.
   */
  private bootedAt = 0;
  private epoch = 0;
  private sequence = 0;

  constructor(make: TargetMake) {
    const { uid, address, serial, location, version, raised, lifetimeCycles, fallTime = new FallTime() } = make;
    this.uid = bytesOfHex(uid);
    this.address = address;
    this.keptAddress = address;
    this.serial = serial;
    this.location = location;
    this.fallTime = fallTime;
    // Passed as a function because the settings object is replaced, not changed, when a new
    // configuration arrives.
    this.drive = new TargetDrive(() => this.settings, { raised, lifetimeCycles });
    this.hall = new HallSensor(this.drive);
    this.motorSpeed = new MotorSpeedSearch(this.drive, (change) => {
      this.settings = change(this.settings);
    });
    // The target begins without power: the flash runs nothing until it is switched on, and then
    // calls back to boot.
    this.flash = new TargetFlash(version, (updated) => this.boot(updated));
    this.drive.changed.listen(() => this.changed.emit());
    this.drive.moved.listen((movement) => this.note(movement));
  }

  /** A bullet has left for it. */
  shootAt(): void {
    // Whether it hits is decided when the bullet falls, not when it leaves. A flap lowered in the
    // meantime is missed.
    setTimeout(() => this.drive.hit(), this.fallTime.next());
  }

  private note(movement: Movement): void {
    // A movement without a running application is lost to the journal. It takes no number either,
    // so the sequence shows no gap.
    if (!this.online) return;
    this.sequence += 1;
    this.noted.emit({ ...movement, sequence: this.sequence, epoch: this.epoch, localTimeUs: this.localTimeUs });
  }

  get power(): boolean {
    return this.powered;
  }

  /** Its application runs and hears the bus. */
  get online(): boolean {
    return this.flash.running === 'application';
  }

  get localTimeUs(): number {
    // Whole microseconds since the start, 2.5 ms being 2500, and at least 1, so that a time is
    // never zero.
    return Math.max(Math.floor((performance.now() - this.bootedAt) * 1000), 1);
  }

  get status(): TargetStatus {
    const { drive, leds } = this;
    const { current, completed, requested } = drive.cycles;
    // Optical input and raised state both come from the drive, so they never disagree. Green
    // stands for a raised flap and red for a fallen one, unless indication is off or the LEDs are
    // overridden. The stamp is local time in milliseconds.
    return {
      operation: drive.operation,
      motionPhase: drive.phase,
      lastResult: drive.lastResult,
      fault: drive.fault,
      extraState: 0,
      opticalInput: drive.raised,
      raised: drive.raised,
      motorEnabled: drive.busy,
      opticalEmitterOn: drive.busy,
      greenLed: leds.override ? leds.green : this.settings.statusIndicationEnabled && drive.raised,
      redLed: leds.override ? leds.red : this.settings.statusIndicationEnabled && !drive.raised,
      ledOverride: leds.override,
      currentCycle: current,
      completedCycles: completed,
      requestedCycles: requested,
      statusStamp: Math.floor(this.localTimeUs / 1000),
    };
  }

  switchPower(on: boolean): void {
    // Switching on twice must not restart the target, which would begin a new epoch.
    if (on === this.powered) return;
    this.powered = on;
    this.drive.stop();
    // Drops an address that was given only once. This has to come before the flash is switched,
    // because booting may replace the address.
    this.address = this.keptAddress;
    this.flash.switchPower(on);
    this.changed.emit();
  }

  private boot(updated: boolean): void {
    // Both addresses are reset; otherwise the next loss of power would bring the old one back.
    if (updated && this.forgetsAddress) {
      this.address = factoryAddress;
      this.keptAddress = factoryAddress;
    }
    this.bootedAt = performance.now();
    // With a new epoch the numbers may start over: entry 1 of this start cannot be taken for entry
    // 1 of the last.
    this.epoch = randomWord();
    this.sequence = 0;
    // Lighting and LED override end with each start, while settings, serial number and location
    // are left as they are.
    this.lighting = allDark;
    this.leds = automaticLeds;
    this.changed.emit();
  }

  /** The second request with the same address makes the target keep it. */
  moveTo(address: number): void {
    // Compared before the address is overwritten. Asked for 9 at address 0, the target moves to 9
    // but keeps 0; asked for 9 again, it keeps 9.
    if (address === this.address) this.keptAddress = address;
    this.address = address;
    this.changed.emit();
  }

  enterBootloader(): void {
    // The motor rests before the application goes; the flap stays where it is.
    this.drive.stop();
    this.flash.restartIntoBootloader();
  }

  /** Nothing: the frame is for somebody else, or nobody listens. */
  answer(frame: TargetFrame): TargetFrame | undefined {
    if (!this.hears(frame)) return undefined;
    const payload = this.carryOut(frame);
    // The bootloader returns nothing for a command it does not know, and then no reply is sent at
    // all.
    return payload && frame.reply(payload);
  }

  /** A new address is given by UID: whoever has it listens on the factory address, too. */
  private hears({ destination, command, payload }: TargetFrame): boolean {
    if (this.flash.running === 'nothing') return false;
    // All other commands need the exact current address; only the giving of an address is also
    // heard on the factory one.
    if (command !== targetCommands.setAddress) return destination === this.address;
    if (destination !== this.address && destination !== factoryAddress) return false;
    return isFor(this.uid, payload);
  }

  private carryOut({ command, payload }: TargetFrame): Uint8Array | undefined {
    try {
      // The bootloader has its own, smaller set of commands, so the table of the application is
      // not consulted while it runs.
      if (this.flash.running === 'bootloader') return this.flash.answer(command, payload, this.address);
      const answer = answers[command];
      if (!answer) throw new Refusal('unknownCommand');
      return answer(this, payload);
    } catch (error) {
      if (error instanceof Refusal) return Uint8Array.of(error.code);
      // A payload that cannot be decoded is answered with 2, just like a value out of range. Any
      // other error is no answer of a target and goes on to the caller.
      if (error instanceof FormatError) return Uint8Array.of(new Refusal('badValue').code);
      throw error;
    }
  }
}

function isFor(uid: Uint8Array, payload: Uint8Array): boolean {
  try {
    // Several targets may share the factory address, so one whose UID differs stays silent. So
    // does any target when the request cannot be decoded.
    return TargetAddressRequest.decode(payload).uid.every((byte, index) => byte === uid[index]);
  } catch {
    return false;
  }
}

function defaultSettings(): TargetConfiguration {
  // Pairs of value and width in bytes, in the order of the wire layout. The widths add up to 36:
  // the first 34 form the short layout and the last pair follows it.
  const values = [
    [1000, 2],
    [500, 2],
    [100, 2],
    [1590, 2],
    [2505, 2],
    [20, 2],
    [20, 2],
    [300, 2],
    [200, 2],
    [100, 2],
    [500, 2],
    [500, 2],
    [10, 2],
    [4000, 4],
    [1, 1],
    [1, 1],
    [1, 1],
    [1, 1],
    [400, 2],
  ] as const;
  // Lowest byte first: 1000 in two bytes becomes 232, 3, and 4000 in four becomes 160, 15, 0, 0.
  const bytes = values.flatMap(([value, width]) =>
    Array.from({ length: width }, (_, index) => (value >> (8 * index)) & 255),
  );
  return TargetConfiguration.fromBytes(bytes);
}
