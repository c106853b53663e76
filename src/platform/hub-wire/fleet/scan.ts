import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

/** Has the hub look for targets on its whole bus. The result is the generation of the new inventory. */
export const TargetRescan = {
  request: Uint8Array.of(fleetOperations.rescan, 1, 254),

  encode(generation: number): TargetFleetResult {
    return fleetOk(fleetOperations.rescan, new ByteWriter().u32(generation).done());
  },

  decode(result: TargetFleetResult): number {
    const data = requireFleetOk(result, fleetOperations.rescan);
    if (data.length !== 4) throw new FormatError('RESCAN generation length mismatch');
    return new ByteReader(data).u32();
  },
};

/** Event: how far the hub's look for targets is. */
export interface TargetFleetScanState {
  readonly generation: number;
  /** 1: under way. */
  readonly state: number;
  readonly onlineCount: number;
  readonly firstAddress: number;
  readonly lastAddress: number;
}

export const TargetFleetScanState = {
  encode(scan: TargetFleetScanState): Uint8Array {
    return new ByteWriter()
      .u32(scan.generation)
      .u8(scan.state)
      .u8(scan.onlineCount)
      .u8(scan.firstAddress)
      .u8(scan.lastAddress)
      .done();
  },

  decode(payload: Uint8Array): TargetFleetScanState {
    if (payload.length !== 8) throw new FormatError('SCAN_STATE length mismatch');
    const reader = new ByteReader(payload);
    return {
      generation: reader.u32(),
      state: reader.u8(),
      onlineCount: reader.u8(),
      firstAddress: reader.u8(),
      lastAddress: reader.u8(),
    };
  },
};
