import { ByteReader } from '@/core/bytes';
import { FormatError } from '@/core/errors';

/** The fields behind the status byte of a target's answer, which must have this length and tell of success. */
export function replyFields(payload: Uint8Array, length: number, command: string): ByteReader {
  if (payload.length !== length || payload[0] !== 0) throw new FormatError(`Invalid ${command} response`);
  return new ByteReader(payload.slice(1));
}

export interface ByteEnum<M extends string> {
  fromByte(value: number): M;
  toByte(member: M): number;
}

/** The members in the order of their numbers on the wire, from 0. */
export function byteEnum<M extends string>(fault: string, members: readonly M[]): ByteEnum<M> {
  return {
    toByte: (member) => members.indexOf(member),
    fromByte(value) {
      const member = members[value];
      if (member === undefined) throw new FormatError(fault);
      return member;
    },
  };
}
