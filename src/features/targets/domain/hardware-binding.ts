/*
 * Describes which board, at which address of which hub, belongs to a numbered place, and checks
 * each part against its format or range. The result can be written as the server's JSON or
 * compared with a structure to see whether the server already has it.
 */
import { ArgumentError, requireInRange } from '@/core/errors';
import { type Check, record } from '@/core/record';
import type { TargetLayout } from '@/features/range/domain';
import { hubSerial, uidForBind, uidForIndex } from '../hardware/domain';

/**
 * Tests and returns the form that `hubSerial` makes, not the raw input, so `isRecordedIn` compares
 * like with like.
 */
const hubSerialNumber: Check<string> = (value, name) => {
  const serial = hubSerial(value);
  if (serial.length >= 3 && serial.length <= 64 && /^[A-Z0-9][A-Z0-9._:-]*$/.test(serial)) return serial;
  throw new ArgumentError('must be a valid Target Hub serial number', name, value);
};

function upTo(max: number): Check<number> {
  return (value, name) => requireInRange(value, 1, max, name);
}

/** How many of each the server's structure can have. The boards themselves would take 255. */
export const structureLimits = { cabinet: 32, shelf: 32, position: 64 } as const;

const binding = {
  hubSerialNumber,
  hardwareUid: uidForBind as Check<string>,
  rs485Address: upTo(254),
  cabinetNumber: upTo(structureLimits.cabinet),
  shelfNumber: upTo(structureLimits.shelf),
  targetNumber: upTo(structureLimits.position),
};

/** Which board of which hub hangs at a place of the range's structure. */
export class TargetHardwareBinding extends record(binding) {
  toJson() {
    return {
      hub_serial_number: this.hubSerialNumber,
      hardware_uid: this.hardwareUid,
      rs485_address: this.rs485Address,
      cabinet_number: this.cabinetNumber,
      shelf_number: this.shelfNumber,
      target_number: this.targetNumber,
    };
  }

  isRecordedIn({ cabinets }: TargetLayout): boolean {
    // If the cabinet, shelf or target is missing, `target` is undefined; the channel comparison
    // below then fails and the answer is false.
    const target = cabinets
      .find((one) => one.cabinetNumber === this.cabinetNumber)
      ?.shelves.find((one) => one.shelfNumber === this.shelfNumber)
      ?.targets.find((one) => one.targetNumber === this.targetNumber);
    const hub = cabinets.find((one) => one.cabinetNumber === this.cabinetNumber)?.controllerReference;
    // The hub is recorded on the cabinet, UID and address on the target. The channel is text and
    // compared as such: " 5 " matches address 5, "05" does not.
    return (
      hubSerial(hub) === this.hubSerialNumber &&
      uidForIndex(target?.hardwareUid) === this.hardwareUid &&
      target?.controllerChannel?.trim() === String(this.rs485Address)
    );
  }
}
