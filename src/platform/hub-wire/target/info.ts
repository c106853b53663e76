/*
 * Converts the GET_INFO reply to an object and back. Both directions walk the same fixed field
 * order, so a field moved in one has to move in the other. A payload of another length or status
 * is refused before any field is read.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { accepted } from './commands';

/** Reply of GET_INFO. */
export interface TargetInfo {
  readonly firmwareMajor: number;
  readonly firmwareMinor: number;
  readonly firmwarePatch: number;
  readonly revision: number;
  /** 0 for a target that never got one. */
  readonly address: number;
  readonly capabilities: number;
  readonly uid: Uint8Array;
  /** The target's own lamps show its state. */
  readonly statusIndicationEnabled: boolean;
}

export const uidLength = 12;
/**
 * The bit is inverted: set means that the indication is off, so a zero byte decodes as enabled.
 */
const indicationOff = 0x80;

export const TargetInfo = {
  encode(info: TargetInfo): Uint8Array {
    return new ByteWriter()
      .u8(accepted)
      .u8(info.firmwareMajor)
      .u8(info.firmwareMinor)
      .u8(info.firmwarePatch)
      .u8(info.revision)
      .u8(info.address)
      .u16(info.capabilities)
      .bytes(info.uid)
      .u8(0)
      .u8(info.statusIndicationEnabled ? 0 : indicationOff)
      .done();
  },

  decode(payload: Uint8Array): TargetInfo {
    // 22 = status 1, firmware 3, revision 1, address 1, capabilities 2, uid 12, one skipped byte
    // and the indication byte.
    if (payload.length !== 22 || payload[0] !== accepted) throw new FormatError('Invalid GET_INFO response');
    const reader = new ByteReader(payload.subarray(1));
    // Properties are evaluated in source order, so reordering them would assign the bytes to other
    // fields.
    const firmware = { firmwareMajor: reader.u8(), firmwareMinor: reader.u8(), firmwarePatch: reader.u8() };
    const own = { revision: reader.u8(), address: reader.u8() };
    const capabilities = reader.u16();
    const uid = reader.bytes(uidLength);
    reader.u8();
    return { ...firmware, ...own, capabilities, uid, statusIndicationEnabled: (reader.u8() & indicationOff) === 0 };
  },
};
