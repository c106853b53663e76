import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

export interface HubTimeSyncRequest {
  readonly nonce: number;
  readonly phoneSendUs: bigint;
}

export const HubTimeSyncRequest = {
  encode({ nonce, phoneSendUs }: HubTimeSyncRequest): Uint8Array {
    return new ByteWriter().u8(fleetOperations.timeSync).u32(nonce).i64(phoneSendUs).done();
  },

  decode(body: Uint8Array): HubTimeSyncRequest {
    const reader = new ByteReader(body);
    reader.u8();
    const request = { nonce: reader.u32(), phoneSendUs: reader.i64() };
    reader.end();
    return request;
  },
};

/** Repeats the request and adds the hub's own clock at its arrival and at the answer. */
export interface HubTimeSyncSample extends HubTimeSyncRequest {
  readonly hubReceiveUs: bigint;
  readonly hubSendUs: bigint;
  readonly bootId: number;
}

export const HubTimeSyncSample = {
  encode(sample: HubTimeSyncSample): TargetFleetResult {
    const data = new ByteWriter()
      .u32(sample.nonce)
      .i64(sample.phoneSendUs)
      .i64(sample.hubReceiveUs)
      .i64(sample.hubSendUs)
      .u32(sample.bootId)
      .done();
    return fleetOk(fleetOperations.timeSync, data);
  },

  decode(result: TargetFleetResult): HubTimeSyncSample {
    const data = requireFleetOk(result, fleetOperations.timeSync);
    if (data.length !== 32) throw new FormatError('TIME_SYNC result length mismatch');
    const reader = new ByteReader(data);
    return {
      nonce: reader.u32(),
      phoneSendUs: reader.i64(),
      hubReceiveUs: reader.i64(),
      hubSendUs: reader.i64(),
      bootId: reader.u32(),
    };
  },
};
