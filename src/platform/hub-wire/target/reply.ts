import { ByteReader } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { type ByteEnum, byteEnum } from '../byte-enum';
import { accepted } from './commands';

/** The fields behind the status byte of a target's answer, which must have this length and tell of success. */
export function replyFields(payload: Uint8Array, length: number, command: string): ByteReader {
  if (payload.length !== length || payload[0] !== accepted) throw new FormatError(`Invalid ${command} response`);
  return new ByteReader(payload.subarray(1));
}

/** The members have the numbers from 0 in their order; any other number is refused with this text. */
export function steps<M extends string>(members: readonly M[], refusal: string): ByteEnum<M> {
  const wire = Object.fromEntries(members.map((member, index) => [member, index])) as Record<M, number>;
  return byteEnum(wire, () => {
    throw new FormatError(refusal);
  });
}
