import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { maxMessageLength } from '../envelope';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

export interface HubFirmwareBegin {
  readonly imageSize: number;
  readonly sha256: Uint8Array;
}

export const HubFirmwareBegin = {
  encode({ imageSize, sha256 }: HubFirmwareBegin): Uint8Array {
    return new ByteWriter().u8(fleetOperations.hubFirmwareBegin).u32(imageSize).bytes(sha256).done();
  },

  decode(body: Uint8Array): HubFirmwareBegin {
    const reader = new ByteReader(body);
    reader.u8();
    const begin = { imageSize: reader.u32(), sha256: reader.bytes(32) };
    reader.end();
    return begin;
  },
};

export interface HubFirmwareChunk {
  readonly offset: number;
  readonly data: Uint8Array;
}

export const maxFirmwareChunkLength = maxMessageLength - 5;

export const HubFirmwareChunk = {
  encode({ offset, data }: HubFirmwareChunk): Uint8Array {
    return new ByteWriter().u8(fleetOperations.hubFirmwareChunk).u32(offset).bytes(data).done();
  },

  decode(body: Uint8Array): HubFirmwareChunk {
    const reader = new ByteReader(body);
    reader.u8();
    return { offset: reader.u32(), data: reader.bytes(reader.remaining) };
  },
};

export const hubFirmwareEndRequest = Uint8Array.of(fleetOperations.hubFirmwareEnd);
export const hubFirmwareAbortRequest = Uint8Array.of(fleetOperations.hubFirmwareAbort);

export interface TargetHubOtaProgress {
  readonly bytesDone: number;
  readonly bytesTotal: number;
}

/** Event: how much of a new image the hub has. */
export const TargetHubOtaProgress = {
  encode({ bytesDone, bytesTotal }: TargetHubOtaProgress): Uint8Array {
    return new ByteWriter().u8(0).u32(bytesDone).u32(bytesTotal).done();
  },

  decode(payload: Uint8Array): TargetHubOtaProgress {
    if (payload.length !== 9) throw new FormatError('HUB_OTA event length mismatch');
    const reader = new ByteReader(payload);
    reader.u8();
    return { bytesDone: reader.u32(), bytesTotal: reader.u32() };
  },
};

/** The same as an answer. */
export const HubFirmwareStatus = {
  request: Uint8Array.of(fleetOperations.hubFirmwareStatus),

  encode({ bytesDone, bytesTotal }: TargetHubOtaProgress): TargetFleetResult {
    return fleetOk(fleetOperations.hubFirmwareStatus, new ByteWriter().u32(bytesDone).u32(bytesTotal).done());
  },

  decode(result: TargetFleetResult): TargetHubOtaProgress {
    const data = requireFleetOk(result, fleetOperations.hubFirmwareStatus);
    if (data.length < 8) throw new FormatError('HUB_OTA_STATUS length mismatch');
    const reader = new ByteReader(data);
    return { bytesDone: reader.u32(), bytesTotal: reader.u32() };
  },
};
