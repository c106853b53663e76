/*
 * Translates requests and status reports for the hub's demonstrations to bytes and back. A request
 * starts with the operation byte and an action code, and the code decides what follows: nothing, a
 * list of delays or a list of addresses. The status travels as the data of a fleet result, so
 * reading it first passes the shared check for operation and success.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult, TargetFleetStatus } from './fleet-result';

/** A show that the hub plays with its targets by itself. */
export type TargetDemoKind = 'sequential' | 'exhibition' | 'randomRange';

export type TargetDemoRequest =
  | { readonly action: 'stop' | 'status' }
  /** Before the start, between two raises, with all raised, between two lowerings, with all lowered. */
  | { readonly action: 'timing'; readonly delaysMs: readonly number[] }
  | { readonly action: 'start'; readonly demo: TargetDemoKind; readonly addresses: readonly number[] };

/**
 * Decoding reads exactly this many delays. Encoding writes the list as it comes, so the caller has
 * to supply all five.
 */
const delayCount = 5;
/**
 * These share one byte with the other actions, where 0 is stop, 2 is status and 3 is timing; a new
 * demonstration needs a code outside those.
 */
const startCodes: Readonly<Record<TargetDemoKind, number>> = { sequential: 1, exhibition: 4, randomRange: 5 };

export const TargetDemoRequest = {
  encode(request: TargetDemoRequest): Uint8Array {
    const writer = new ByteWriter().u8(fleetOperations.demo);
    switch (request.action) {
      case 'stop':
        return writer.u8(0).done();
      case 'status':
        return writer.u8(2).done();
      case 'timing':
        // After the action code comes a 1 that decoding insists on, then each delay as 16 bits, so
        // a delay can be 65,535 ms at most.
        writer.u8(3).u8(1);
        for (const delay of request.delaysMs) writer.u16(delay);
        return writer.done();
      case 'start':
        // The count precedes the addresses: an exhibition with targets 7 and 9 becomes 7, 4, 2, 7,
        // 9, where the first 7 is the operation.
        return writer
          .u8(startCodes[request.demo])
          .u8(request.addresses.length)
          .bytes(Uint8Array.from(request.addresses))
          .done();
    }
  },

  decode(body: Uint8Array): TargetDemoRequest {
    const reader = new ByteReader(body);
    // Skips the operation byte without checking it; the caller must have picked this decoder by
    // it.
    reader.u8();
    const code = reader.u8();
    const request = decodeAction(code, reader);
    reader.end();
    return request;
  },
};

function decodeAction(code: number, reader: ByteReader): TargetDemoRequest {
  if (code === 0) return { action: 'stop' };
  if (code === 2) return { action: 'status' };
  if (code === 3) {
    if (reader.u8() !== 1) throw new FormatError('Unknown demonstration timing');
    return { action: 'timing', delaysMs: Array.from({ length: delayCount }, () => reader.u16()) };
  }
  // Looks the code up in the table that encoding uses, so both directions stay in step.
  const demo = (Object.keys(startCodes) as TargetDemoKind[]).find((kind) => startCodes[kind] === code);
  if (!demo) throw new FormatError(`Unknown demonstration request ${code}`);
  // The inner read takes the count and the outer one that many addresses.
  return { action: 'start', demo, addresses: [...reader.bytes(reader.u8())] };
}

export interface TargetSequentialDemoStatus {
  readonly running: boolean;
  readonly phase: number;
  /** 0: none. */
  readonly currentAddress: number;
  readonly cycles: number;
  readonly lastStatus: TargetFleetStatus;
}

export const TargetSequentialDemoStatus = {
  encode(status: TargetSequentialDemoStatus): TargetFleetResult {
    const data = new ByteWriter()
      .u8(status.running ? 1 : 0)
      .u8(status.phase)
      .u8(status.currentAddress)
      .u8(0)
      .u32(status.cycles)
      .u8(TargetFleetStatus.toWire(status.lastStatus))
      .done();
    return fleetOk(fleetOperations.demo, data);
  },

  decode(result: TargetFleetResult): TargetSequentialDemoStatus {
    const data = requireFleetOk(result, fleetOperations.demo);
    // Four single bytes, a 32-bit counter and the status byte make 9. The byte at index 3 is
    // written as 0 and ignored when read.
    if (data.length !== 9) throw new FormatError('SEQUENTIAL_DEMO result length mismatch');
    // The data may be a view into a larger buffer, so its own offset has to be passed on.
    const view = new DataView(data.buffer, data.byteOffset, data.length);
    return {
      running: view.getUint8(0) !== 0,
      phase: view.getUint8(1),
      currentAddress: view.getUint8(2),
      cycles: view.getUint32(4, true),
      lastStatus: TargetFleetStatus.fromWire(view.getUint8(8)),
    };
  },
};
