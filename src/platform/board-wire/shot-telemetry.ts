/*
 * Writes and reads the messages by which the console fetches stored shots. Requests and answers
 * have a fixed size each and travel inside the record of `sealRecord` and `openRecord`, which
 * checks length and checksum before a field is read. The number of a request comes back in its
 * answers and ties them together. Status and shot answers share one layout, read by `readCommon`,
 * and the kind in the first byte decides what its fields mean.
 */
import { type ByteReader, ByteWriter, bytesOfHex, hexUpper } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import type { BufferedShot, ShotMemoryState } from '@/platform/board-connection';
import { openRecord, sealRecord } from './record';

const operations = { status: 1, openSession: 2, read: 3 } as const;
/**
 * Without the four bytes that `sealRecord` puts in front; the same goes for the answers.
 */
const requestFields = 20;
const answerFields = 36;

/** 24 bytes. The board repeats the number in each answer. */
export type ShotRequest = { readonly number: number } & (
  | { readonly do: 'status' }
  | { readonly do: 'openSession' }
  /** One answer for each shot, at most `count` of them. */
  | { readonly do: 'read'; readonly sessionId: number; readonly fromSequence: number; readonly count: number }
);

export const ShotRequest = {
  encode(request: ShotRequest): Uint8Array {
    const fields = new ByteWriter().u8(operations[request.do]).u8(0).u16(request.number);
    // The order must match `decode`. A read fills 14 bytes, the other requests only the first
    // four.
    if (request.do === 'read') fields.u32(request.sessionId).u32(request.fromSequence).u16(request.count);
    const written = fields.done();
    // The rest stays zero. Unpadded, a request would be shorter than the least length that
    // `decode` demands.
    const padded = new Uint8Array(requestFields);
    padded.set(written);
    return sealRecord(padded);
  },

  decode(value: Uint8Array): ShotRequest {
    const fields = openRecord(value, requestFields);
    const operation = fields.u8();
    // Skips the byte that `encode` fills with 0.
    fields.u8();
    const number = fields.u16();
    if (operation === operations.status) return { do: 'status', number };
    if (operation === operations.openSession) return { do: 'openSession', number };
    if (operation !== operations.read) throw new FormatError(`Unknown shot request ${operation}.`);
    return { do: 'read', number, sessionId: fields.u32(), fromSequence: fields.u32(), count: fields.u16() };
  },
};

/**
 * A shot together with its session and tick rate, so that one answer can be understood without a
 * status read before it.
 */
interface RememberedShot extends BufferedShot {
  readonly bootId: string;
  readonly sessionId: number;
  readonly tickHz: number;
}

/** 40 bytes. */
export type ShotAnswer = { readonly number: number } & (
  | { readonly is: 'status'; readonly state: ShotMemoryState }
  /** `last`: no further shot comes for this request. */
  | { readonly is: 'shot'; readonly shot: RememberedShot; readonly last: boolean }
  /** The session opened, or there was nothing to read. */
  | { readonly is: 'done' }
  | { readonly is: 'refused' }
);

const kinds = { status: 1, shot: 2, done: 3, refused: 4 } as const;
/**
 * Both flags are bit 0 of the same byte; the kind of the answer tells which one is meant.
 */
const activeFlag = 1;
const lastFlag = 1;

export const ShotAnswer = {
  encode(answer: ShotAnswer): Uint8Array {
    const fields = new ByteWriter().u8(kinds[answer.is]);
    if (answer.is === 'status') {
      const { state } = answer;
      fields
        .u8(state.active ? activeFlag : 0)
        .u16(answer.number)
        .bytes(bytesOfHex(state.bootId));
      // No session is written as 0 and read back as null, so 0 cannot serve as the id of a
      // session.
      fields
        .u32(state.sessionId ?? 0)
        .u32(state.newestSequence)
        .i64(state.ticks)
        .u32(state.tickHz);
      // Stands at the end, apart from the newest sequence, because a shot has its sequence in that
      // place and its `odoTotal` in this one.
      fields.u32(state.oldestSequence);
    } else if (answer.is === 'shot') {
      const { shot } = answer;
      // Bit 0 says whether this is the last shot, and the source lies above it: source 3 in the
      // last answer gives 7, which `decode` splits into 3 and true. Seven bits are left for the
      // source, so it may be 127 at most.
      fields
        .u8((answer.last ? lastFlag : 0) | (shot.source << 1))
        .u16(answer.number)
        .bytes(bytesOfHex(shot.bootId));
      fields.u32(shot.sessionId).u32(shot.sequence).i64(shot.ticks).u32(shot.tickHz).u32(shot.odoTotal);
    } else
      fields
        .u8(0)
        .u16(answer.number)
        .bytes(new Uint8Array(answerFields - 4));
    return sealRecord(fields.done());
  },

  decode(value: Uint8Array): ShotAnswer {
    const fields = openRecord(value, answerFields);
    const kind = fields.u8();
    const flags = fields.u8();
    const number = fields.u16();
    // These two carry nothing but zeros after the number, so they return before the common fields
    // are read.
    if (kind === kinds.done) return { is: 'done', number };
    if (kind === kinds.refused) return { is: 'refused', number };
    const common = readCommon(fields);
    // `last` is the last field of the layout here, not the flag: the `odoTotal` of a shot, or the
    // oldest sequence of a status.
    const { bootId, sessionId, sequence, ticks, tickHz, last } = common;
    if (kind === kinds.shot) {
      const shot = { bootId, sessionId, sequence, ticks, tickHz, odoTotal: last, source: flags >> 1 };
      return { is: 'shot', number, shot, last: (flags & lastFlag) !== 0 };
    }
    if (kind !== kinds.status) throw new FormatError(`Unknown shot answer ${kind}.`);
    // Only the session id has a null; the sequences stay 0 when there is no shot.
    const session = { sessionId: sessionId || null, active: (flags & activeFlag) !== 0 };
    const state = { bootId, ...session, newestSequence: sequence, oldestSequence: last, ticks, tickHz };
    return { is: 'status', number, state };
  },
};

/**
 * Reads the 32 bytes after kind, flags and number, in the order in which `encode` writes them for
 * both kinds. The ticks pass through a signed field and are made unsigned again: -1 becomes 2^64 -
 * 1, so a counter with its top bit set does not turn negative.
 */
function readCommon(fields: ByteReader) {
  return {
    bootId: hexUpper(fields.bytes(8)),
    sessionId: fields.u32(),
    sequence: fields.u32(),
    ticks: BigInt.asUintN(64, fields.i64()),
    tickHz: fields.u32(),
    last: fields.u32(),
  };
}
