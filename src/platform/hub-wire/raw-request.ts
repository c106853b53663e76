import { ByteReader, ByteWriter } from '@/core/bytes';
import { requireInRange } from '@/core/errors';
import { type TargetFrame, TargetFrameCodec } from './target-frame';

export const maxTtlMs = 30_000;

/** Asks the hub to pass a frame on to its bus. */
export interface TargetRawRequest {
  /** How long the hub may wait for the target; 0 leaves it to the hub. */
  readonly ttlMs: number;
  readonly frame: TargetFrame;
}

export const TargetRawRequest = {
  encode({ ttlMs, frame }: TargetRawRequest): Uint8Array {
    requireInRange(ttlMs, 0, maxTtlMs, 'ttlMs');
    return new ByteWriter().u16(ttlMs).bytes(TargetFrameCodec.encode(frame)).done();
  },

  decode(body: Uint8Array): TargetRawRequest {
    const reader = new ByteReader(body);
    return { ttlMs: reader.u16(), frame: TargetFrameCodec.decode(reader.bytes(reader.remaining)) };
  },
};
