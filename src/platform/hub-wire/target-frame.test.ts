/*
 * Checks that a frame comes through encoding and decoding unchanged, that a damaged one is
 * refused, and that a reply is matched to its own request. The small `request` is shared by the
 * tests, which derive replies from it through `reply`. The last group reads raw results, in which
 * a gateway status stands before the bytes of the reply.
 */
import { describe, expect, it } from 'vitest';
import { hex } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { type TargetEnvelopeMessage, TargetFrame, TargetFrameCodec, TargetRawRequest, TargetRawResult } from '.';

const request = new TargetFrame({ destination: 5, source: 0, sequence: 7, command: 3 });

function rawResult(...body: number[]): TargetEnvelopeMessage {
  return { kind: 'rawResult', flags: 0, transactionId: 1, body: Uint8Array.from(body) };
}

describe('a target frame', () => {
  it('has the layout that targets in the field speak', () => {
    // Preamble a5 5a, version 1, destination 5, source 0, sequence 7, command 3 and payload length
    // 0; the CRC 0xb824 follows with its low byte first.
    expect(hex(TargetFrameCodec.encode(request))).toBe('a55a01050007030024b8');
    expect(hex(TargetRawRequest.encode({ ttlMs: 500, frame: request }))).toBe('f401a55a01050007030024b8');
  });

  it('is refused with any single byte changed', () => {
    const long = new TargetFrame({
      destination: 9,
      source: 0,
      sequence: 255,
      command: 51,
      payload: new Uint8Array(64),
    });
    for (const frame of [request, long]) {
      const wire = TargetFrameCodec.encode(frame);
      expect(TargetFrameCodec.decode(wire)).toEqual(frame);
      for (const index of wire.keys()) {
        // One flipped bit is enough: in the length byte of `request`, 0 becomes 16, and the 10
        // bytes present are no longer the 26 it calls for.
        const changed = wire.with(index, (wire[index] ?? 0) ^ 0x10);
        expect(() => TargetFrameCodec.decode(changed)).toThrow(FormatError);
      }
      expect(() => TargetFrameCodec.decode(wire.subarray(1))).toThrow(FormatError);
    }
  });

  it('holds at most 64 bytes', () => {
    const tooLong = { destination: 1, source: 0, sequence: 0, command: 1, payload: new Uint8Array(65) };
    expect(() => new TargetFrame(tooLong)).toThrow(expect.objectContaining({ argument: 'payload.length' }));
  });

  it('answers only the request it belongs to', () => {
    const reply = request.reply(Uint8Array.of(0));
    const matches = (changes: Partial<TargetFrame>, asked = request) =>
      TargetFrameCodec.responseMatches(asked, new TargetFrame({ ...reply, ...changes }));
    expect(matches({})).toBe(true);
    // Each entry breaks one condition of the match; command 3 lacks the reply bit that makes it
    // 0x83.
    const foreign = [{ source: 6 }, { destination: 1 }, { sequence: 8 }, { command: 3 }, { payload: new Uint8Array() }];
    for (const changes of foreign) expect(matches(changes)).toBe(false);

    const toAll = new TargetFrame({ ...request, destination: 255 });
    // A broadcast may be answered from any address between 1 and 254.
    expect([0, 17, 254, 255].filter((source) => matches({ source }, toAll))).toEqual([17, 254]);
  });
});

describe('the result of a frame', () => {
  it('carries a reply exactly when a target answered', () => {
    const response = request.reply(Uint8Array.of(0));
    const answered = TargetRawResult.encode({ gatewayStatus: 'response', response });
    expect(TargetRawResult.decode(rawResult(...answered))).toEqual({ gatewayStatus: 'response', response });
    expect(TargetRawResult.decode(rawResult(2, 9, 9, 9))).toEqual({ gatewayStatus: 'timeout' });
    expect(() => TargetRawResult.decode(rawResult(0, 1, 2, 3))).toThrow('RAW_RESULT response/status mismatch');
    // A whole frame behind status 2 is refused, while the three stray bytes above are passed over.
    expect(() => TargetRawResult.decode(rawResult(...answered.with(0, 2)))).toThrow(
      'RAW_RESULT response/status mismatch',
    );
    expect(() => TargetRawResult.decode(rawResult(12, 0, 0, 0))).toThrow('Unknown Target Hub status 0xc');
    expect(() => TargetRawResult.decode(rawResult(0, 0, 0))).toThrow('Invalid RAW_RESULT');
  });
});
