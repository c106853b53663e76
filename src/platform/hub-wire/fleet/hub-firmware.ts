/*
 * Encodes the steps of sending a new firmware image to the hub: begin with size and hash, chunks
 * with their offsets, then end or abort. Progress comes back in two forms, as an event and as the
 * answer to a status request, and both decode to the same pair of byte counts. The order of the
 * steps is up to the caller.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { maxMessageLength } from '../envelope';
import { FirmwarePart } from '../firmware-part';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

export interface HubFirmwareBegin {
  readonly imageSize: number;
  readonly sha256: Uint8Array;
}

export const HubFirmwareBegin = {
  encode({ imageSize, sha256 }: HubFirmwareBegin): Uint8Array {
    // The hash is written without a length, and decoding expects 32 bytes, which makes 37 in all.
    return new ByteWriter().u8(fleetOperations.hubFirmwareBegin).u32(imageSize).bytes(sha256).done();
  },

  decode(body: Uint8Array): HubFirmwareBegin {
    const reader = new ByteReader(body);
    reader.u8();
    // Properties are evaluated in the order written, so the size has to stay before the hash.
    const begin = { imageSize: reader.u32(), sha256: reader.bytes(32) };
    reader.end();
    return begin;
  },
};

/**
 * The operation byte and the 4-byte offset take 5 of the 128 bytes of a message, which leaves 123
 * for the image.
 */
export const maxFirmwareChunkLength = maxMessageLength - 5;

export const HubFirmwareChunk = {
  encode: (part: FirmwarePart): Uint8Array =>
    Uint8Array.of(fleetOperations.hubFirmwareChunk, ...FirmwarePart.encode(part)),
  // Skips the operation byte; the rest is a firmware part as it stands.
  decode: (body: Uint8Array): FirmwarePart => FirmwarePart.decode(body.subarray(1)),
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
    // The leading 0 is skipped when read. With two 32-bit counts the event is 9 bytes long, and
    // decoding accepts no other length.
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
    // Unlike the event, the answer has no leading byte, so the counts start at index 0.
    return fleetOk(fleetOperations.hubFirmwareStatus, new ByteWriter().u32(bytesDone).u32(bytesTotal).done());
  },

  decode(result: TargetFleetResult): TargetHubOtaProgress {
    const data = requireFleetOk(result, fleetOperations.hubFirmwareStatus);
    // Only a shorter answer is refused; bytes after the two counts are ignored.
    if (data.length < 8) throw new FormatError('HUB_OTA_STATUS length mismatch');
    const reader = new ByteReader(data);
    return { bytesDone: reader.u32(), bytesTotal: reader.u32() };
  },
};
