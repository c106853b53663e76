/*
 * Models the processor of a target as a small state machine: nothing, bootloader or application,
 * with timers moving it from one to the next. An update goes through begin, sequential writes and
 * end, and lands in the slot that is not confirmed. The new application then runs on trial, and a
 * loss of power returns to the confirmed slot unless the target was told to keep the new one.
 */
import { crc32 } from '@/core/crypto';
import {
  FirmwareBeginReply,
  FirmwareBeginRequest,
  FirmwareData,
  FirmwareEndReply,
  type FirmwareNumbers,
  type FirmwarePart,
  type FirmwareSlot,
  TargetBootInfo,
  TargetBootVersions,
  targetCommands,
} from '@/platform/hub-wire';
import { Refusal } from './refusal';

const bootloader = { major: 1, minor: 4, patch: 0 };
const chunkSize = 56;
const slotCapacity = 0x4f00;
/**
 * The addresses lie 0x5000 bytes apart, more than the capacity of 0x4f00, so a full image in slot
 * 0 ends before slot 1 begins.
 */
const loadAddresses = [0x08003100, 0x08008100] as const;
const RESTART_MS = 100;
/** A bootloader that nobody talks to starts the application again. */
const PATIENCE_MS = 15_000;

interface Writing extends FirmwareBeginRequest {
  readonly slot: FirmwareSlot;
  readonly bytes: Uint8Array;
  written: number;
}

/** What a target's processor runs, and the two places in which it keeps applications. */
export class TargetFlash {
  /** The next new application does not start: the bootloader goes back to the old one. */
  rollsBack = false;
  /**
   * 'nothing' covers both a target without power and one in the middle of a restart; in neither
   * does it hear commands.
   */
  running: 'application' | 'bootloader' | 'nothing' = 'nothing';
  /** The slot of the running application. */
  slot: FirmwareSlot = 0;
  /**
   * The confirmed slot. It differs from the running one only while an update is on trial.
   */
  private active: FirmwareSlot = 0;
  private readonly versions: [FirmwareNumbers, FirmwareNumbers];
  private readonly started: (updated: boolean) => void;
  private updated = false;
  private writing?: Writing;
  private timer?: ReturnType<typeof setTimeout>;

  constructor(version: FirmwareNumbers, started: TargetFlash['started']) {
    this.versions = [version, version];
    this.started = started;
  }

  get version(): FirmwareNumbers {
    return this.versions[this.slot];
  }

  /** Without power everything but a confirmed application is forgotten. */
  switchPower(on: boolean): void {
    // A restart still pending would otherwise start an application in a target that is switched
    // off.
    clearTimeout(this.timer);
    this.running = 'nothing';
    this.writing = undefined;
    // Has to precede the start, because the version is looked up by the running slot.
    this.slot = this.active;
    if (on) this.startApplication();
  }

  /** The target stays with what runs now. */
  confirm(): void {
    this.active = this.slot;
  }

  restartIntoBootloader(): void {
    this.restart(() => {
      this.running = 'bootloader';
      this.waitForWork();
    });
  }

  /** Nothing: the command is none of a bootloader's. */
  answer(command: number, payload: Uint8Array, address: number): Uint8Array | undefined {
    // Any command renews the patience, even one the bootloader does not know. Commands that
    // restart clear this timer again.
    this.waitForWork();
    switch (command) {
      case targetCommands.getBootInfo:
        return TargetBootInfo.encode({ bootloader, address, chunkSize, slotCapacity });
      case targetCommands.getBootVersions:
        return TargetBootVersions.encode(this.active);
      case targetCommands.beginFirmware:
        return this.begin(FirmwareBeginRequest.decode(payload));
      case targetCommands.writeFirmware:
        return this.write(FirmwareData.decode(payload));
      case targetCommands.endFirmware:
        return this.end();
      case targetCommands.abortFirmware:
        this.writing = undefined;
        return Uint8Array.of(0);
      case targetCommands.startApplication:
        this.restart(() => this.startApplication());
        return Uint8Array.of(0);
      default:
        return undefined;
    }
  }

  private begin(request: FirmwareBeginRequest): Uint8Array {
    if (request.size > slotCapacity) throw new Refusal('badValue');
    // Writes beside the confirmed application, so a broken update never costs the one that is
    // known to run.
    const slot = this.active === 0 ? 1 : 0;
    // Rounds up to whole blocks of 8: an image of 1001 bytes needs 1008.
    const bytes = new Uint8Array(Math.ceil(request.size / 8) * 8);
    this.writing = { ...request, slot, bytes, written: 0 };
    return FirmwareBeginReply.encode({ slot, chunkSize, loadAddress: loadAddresses[slot] });
  }

  private write({ offset, data }: FirmwarePart): Uint8Array {
    const { writing } = this;
    if (!writing) throw new Refusal('wrongState');
    // Data has to arrive without gap or repetition. After 56 bytes only offset 56 is accepted;
    // sending the first chunk again is refused.
    if (offset !== writing.written || offset + data.length > writing.bytes.length) throw new Refusal('badValue');
    writing.bytes.set(data, offset);
    writing.written += data.length;
    return FirmwareData.encodeReply(writing.written);
  }

  private end(): Uint8Array {
    const { writing } = this;
    const isWhole = writing && writing.written === writing.bytes.length;
    // The checksum covers the image alone, not the padding, which may hold any value but must have
    // been written.
    if (!isWhole || crc32(writing.bytes.subarray(0, writing.size)) !== writing.crc32) throw new Refusal('wrongState');
    const { slot, version } = writing;
    this.writing = undefined;
    // One number holds all three parts: 0x010203 becomes 1.2.3.
    this.versions[slot] = { major: version >> 16, minor: (version >> 8) & 255, patch: version & 255 };
    // On a rollback the image is stored, but the old slot stays the running one and the start does
    // not count as an update.
    if (!this.rollsBack) this.slot = slot;
    this.updated = !this.rollsBack;
    this.restart(() => this.startApplication());
    return FirmwareEndReply.encode(slot);
  }

  /** The answer to the command that asked for it is still sent. */
  private restart(begin: () => void): void {
    clearTimeout(this.timer);
    // Deaf from now on, while the reply to the current command is still returned.
    this.running = 'nothing';
    this.timer = setTimeout(begin, RESTART_MS);
  }

  private startApplication(): void {
    this.running = 'application';
    // Read and cleared before the callback, so only the first start after an update is reported as
    // one.
    const { updated } = this;
    this.updated = false;
    this.started(updated);
  }

  private waitForWork(): void {
    if (this.running !== 'bootloader') return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.startApplication(), PATIENCE_MS);
  }
}
