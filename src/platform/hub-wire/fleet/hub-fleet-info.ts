/*
 * Asks the hub for its boot number and serial number and reads the answer. The serial number comes
 * last with its length in front, and that length has to match the rest of the data exactly.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

export interface HubFleetInfo {
  readonly bootId: number;
  readonly serialNumber: string;
}

/**
 * 2 + 4 + 4 + 1 bytes up to and including the length of the serial number.
 */
const headLength = 11;

export const HubFleetInfo = {
  request: Uint8Array.of(fleetOperations.hubInfo),

  encode({ bootId, serialNumber }: HubFleetInfo): TargetFleetResult {
    // One byte for each character, so only codes up to 255 survive the round trip.
    const serial = Uint8Array.from(serialNumber, (char) => char.charCodeAt(0));
    // The 16-bit and the second 32-bit field are written as 0 and skipped when read.
    const data = new ByteWriter().u16(0).u32(bootId).u32(0).u8(serial.length).bytes(serial).done();
    return fleetOk(fleetOperations.hubInfo, data);
  },

  decode(result: TargetFleetResult): HubFleetInfo {
    const data = requireFleetOk(result, fleetOperations.hubInfo);
    if (data.length < headLength) throw new FormatError('HUB_INFO result is too short');
    const reader = new ByteReader(data);
    reader.u16();
    const bootId = reader.u32();
    reader.u32();
    // The left side is read first, so the remainder no longer counts the length byte itself.
    if (reader.u8() !== reader.remaining) throw new FormatError('HUB_INFO serial length mismatch');
    return { bootId, serialNumber: String.fromCharCode(...data.subarray(headLength)) };
  },
};
