import { ByteReader, ByteWriter } from '@/core/bytes';
import { crc16 } from '@/core/crypto';
import { FormatError } from '@/core/errors';

const version = 1;
const headLength = 4;

/**
 * The frame of everything a board's own services carry: version, length and checksum, then the fields. A wrong number
 * here would arm a weapon or invent a shot, so whatever does not add up is no record at all.
 */
export function sealRecord(fields: Uint8Array): Uint8Array {
  return new ByteWriter().u8(version).u8(fields.length).u16(crc16(fields)).bytes(fields).done();
}

/** The fields; a later version may have more of them at the end. */
export function openRecord(value: Uint8Array, leastLength: number): ByteReader {
  const reader = new ByteReader(value);
  if (value.length < headLength || reader.u8() < version) throw new FormatError('Not a record of a board.');
  const length = reader.u8();
  const checksum = reader.u16();
  if (length < leastLength || reader.remaining < length) throw new FormatError('The record of a board is too short.');
  const fields = reader.bytes(length);
  if (crc16(fields) !== checksum) throw new FormatError('The record of a board is damaged.');
  return new ByteReader(fields);
}
