import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';

export const hubEventCodes = {
  compactStatus: 3,
  inventoryUpdate: 16,
  scanState: 17,
  journal: 18,
  hubFirmware: 19,
  targetLost: 20,
  journalV2: 21,
} as const;

export interface TargetHubEventBody {
  /** The same as the transaction id of its envelope. */
  readonly eventId: number;
  /** One of `hubEventCodes`, or of a later hub. */
  readonly code: number;
  readonly payload: Uint8Array;
}

export const TargetHubEventBody = {
  encode({ eventId, code, payload }: TargetHubEventBody): Uint8Array {
    return new ByteWriter().u32(eventId).u32(0).u8(code).bytes(payload).done();
  },

  decode(body: Uint8Array): TargetHubEventBody {
    if (body.length < 9) throw new FormatError('Target EVENT body is too short');
    const reader = new ByteReader(body);
    const eventId = reader.u32();
    reader.u32();
    return { eventId, code: reader.u8(), payload: reader.bytes(reader.remaining) };
  },
};
