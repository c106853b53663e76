/*
 * Reads and writes page 3 of the statistics reply: 12 bytes with a fixed four-byte start and the
 * cycle count at the end.
 */
import { ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';

const page3 = [0, 3, 4, 1];

/** What a target counts over its whole life. */
export interface TargetLifetimeStatistics {
  readonly completedCycles: number;
}

export const TargetLifetimeStatistics = {
  fromPage3(payload: Uint8Array): TargetLifetimeStatistics {
    if (payload.length !== 12 || !page3.every((byte, index) => payload[index] === byte)) {
      throw new FormatError('Invalid GET_STATISTICS page 3 response');
    }
    // The slice gives the bytes a buffer of their own, so offset 8 counts from the payload's start
    // even when it is a view into a larger buffer.
    return { completedCycles: new DataView(payload.slice().buffer).getUint32(8, true) };
  },

  toPage3({ completedCycles }: TargetLifetimeStatistics): Uint8Array {
    return new ByteWriter().bytes(Uint8Array.from(page3)).u32(0).u32(completedCycles).done();
  },
};
