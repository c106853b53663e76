import { ByteReader, ByteWriter, bytesOfHex, hexUpper } from '@/core/bytes';
import { FormatError } from '@/core/errors';

export const journalFlags = {
  timesValid: 0x01,
  /** The target's own motor made the movement: no hit. */
  actuatorDriven: 0x02,
} as const;

/** Event: a target went up or down. */
export interface TargetJournalNotification {
  readonly address: number;
  readonly sequence: number;
  readonly raised: boolean;
  readonly flags: number;
  readonly targetLocalTimeUs: bigint;
  readonly hubTimeUs: bigint;
  /** Boot id of the hub whose clock the times refer to. */
  readonly syncId: number;
  /** 24 upper-case digits; with the epoch in the second version only. */
  readonly targetUidHex?: string;
  readonly epoch?: number;
}

const uidLength = 12;

export const TargetJournalNotification = {
  encode(entry: TargetJournalNotification): Uint8Array {
    return writeMovement(new ByteWriter().u8(entry.address).u32(entry.sequence), entry);
  },

  decode(payload: Uint8Array): TargetJournalNotification {
    if (payload.length !== 27) throw new FormatError('TARGET_JOURNAL length mismatch');
    const reader = new ByteReader(payload);
    const identity = { address: reader.u8(), sequence: reader.u32() };
    return { ...identity, ...readMovement(reader, 'Invalid TARGET_JOURNAL state') };
  },

  encodeV2(entry: Required<TargetJournalNotification>): Uint8Array {
    const identity = new ByteWriter()
      .u8(2)
      .u8(entry.address)
      .bytes(bytesOfHex(entry.targetUidHex))
      .u32(entry.epoch)
      .u32(entry.sequence);
    return writeMovement(identity, entry);
  },

  decodeV2(payload: Uint8Array): TargetJournalNotification {
    if (payload.length !== 44 || payload[0] !== 2) throw new FormatError('TARGET_JOURNAL_V2 length/version mismatch');
    const refused = 'Invalid TARGET_JOURNAL_V2 identity/state';
    const reader = new ByteReader(payload.subarray(1));
    const identity = {
      address: reader.u8(),
      targetUidHex: hexUpper(reader.bytes(uidLength)),
      epoch: reader.u32(),
      sequence: reader.u32(),
    };
    const known = identity.address >= 1 && identity.address <= 254 && identity.epoch !== 0 && identity.sequence !== 0;
    if (!known) throw new FormatError(refused);
    return { ...identity, ...readMovement(reader, refused) };
  },
};

function writeMovement(head: ByteWriter, entry: TargetJournalNotification): Uint8Array {
  return head
    .u8(entry.raised ? 1 : 2)
    .u8(entry.flags)
    .i64(entry.targetLocalTimeUs)
    .i64(entry.hubTimeUs)
    .u32(entry.syncId)
    .done();
}

function readMovement(reader: ByteReader, refused: string) {
  const state = reader.u8();
  if (state !== 1 && state !== 2) throw new FormatError(refused);
  return {
    raised: state === 1,
    flags: reader.u8(),
    targetLocalTimeUs: reader.i64(),
    hubTimeUs: reader.i64(),
    syncId: reader.u32(),
  };
}
