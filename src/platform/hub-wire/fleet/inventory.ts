/*
 * Carries the hub's list of targets, page by page on request and record by record as changes
 * occur. Records have a fixed length and no separators, so a page is a short head with a count,
 * followed by that many records. Each page names the address to ask for next, which the caller
 * puts into the following request until it is 0. Pages and updates share the record codec and both
 * carry a generation number.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { fleetOk, fleetOperations, requireFleetOk, type TargetFleetResult } from './fleet-result';

export const inventoryFlags = {
  online: 0x01,
  raisedValid: 0x02,
  motorEnabled: 0x08,
  fault: 0x10,
  placementValid: 0x20,
  journalCaughtUp: 0x40,
} as const;

/** What the hub knows of one target without asking it. */
export interface TargetInventoryRecord {
  readonly address: number;
  /** 0 where the target has no place yet. */
  readonly cabinet: number;
  readonly shelf: number;
  readonly position: number;
  /** 1: raised. Counts only with its flag. */
  readonly raisedState: number;
  /**
   * Bits from inventoryFlags; test them one by one, as several can be set together.
   */
  readonly flags: number;
  readonly firmwareMajor: number;
  readonly firmwareMinor: number;
  readonly firmwarePatch: number;
  readonly capabilities: number;
  /** Without a known meaning; a change still tells of a changed target. */
  readonly detail: number;
  readonly serialHash: number;
  /** Since the hub last heard the target. */
  readonly ageMs: number;
}

/**
 * Ten single bytes, three 32-bit numbers and a 16-bit age: 10 + 12 + 2. Encoding and decoding have
 * to change together with it.
 */
const recordLength = 24;
/** As many as one result holds. */
const inventoryPageSize = 4;

export const TargetInventoryRecord = {
  // The age has 16 bits, so 65,535 ms is the most that a record can express.
  encode(record: TargetInventoryRecord): Uint8Array {
    return new ByteWriter()
      .u8(record.address)
      .u8(record.cabinet)
      .u8(record.shelf)
      .u8(record.position)
      .u8(record.raisedState)
      .u8(record.flags)
      .u8(record.firmwareMajor)
      .u8(record.firmwareMinor)
      .u8(record.firmwarePatch)
      .u8(0)
      .u32(record.capabilities)
      .u32(record.detail)
      .u32(record.serialHash)
      .u16(record.ageMs)
      .done();
  },

  decode(bytes: Uint8Array): TargetInventoryRecord {
    if (bytes.length !== recordLength) throw new FormatError('Inventory record length mismatch');
    // Honours the offset of the bytes, as a record may lie in the middle of a page. The fixed
    // positions below skip byte 9, which is written as 0.
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    return {
      address: view.getUint8(0),
      cabinet: view.getUint8(1),
      shelf: view.getUint8(2),
      position: view.getUint8(3),
      raisedState: view.getUint8(4),
      flags: view.getUint8(5),
      firmwareMajor: view.getUint8(6),
      firmwareMinor: view.getUint8(7),
      firmwarePatch: view.getUint8(8),
      capabilities: view.getUint32(10, true),
      detail: view.getUint32(14, true),
      serialHash: view.getUint32(18, true),
      ageMs: view.getUint16(22, true),
    };
  },
};

export const TargetInventoryRequest = {
  encode(cursorAddress: number): Uint8Array {
    // Four records need 2 bytes of result frame, 7 of page head and 96 of data, 105 together. A
    // fifth would make 129, one more than a message holds. The cursor is a single byte, as
    // addresses are.
    return Uint8Array.of(fleetOperations.inventory, cursorAddress, inventoryPageSize);
  },

  decode(body: Uint8Array): { readonly cursorAddress: number; readonly limit: number } {
    const reader = new ByteReader(body);
    reader.u8();
    // The reads follow the order of the bytes, so these two properties must not be swapped.
    const request = { cursorAddress: reader.u8(), limit: reader.u8() };
    reader.end();
    return request;
  },
};

export interface TargetInventoryPage {
  readonly generation: number;
  /** 2: the inventory is complete. */
  readonly state: number;
  /** Address to ask for next; 0 after the last page. */
  readonly nextCursor: number;
  readonly records: readonly TargetInventoryRecord[];
}

/**
 * A 32-bit generation, then state, next cursor and count with one byte each.
 */
const pageHeadLength = 7;

export const TargetInventoryPage = {
  encode({ generation, state, nextCursor, records }: TargetInventoryPage): TargetFleetResult {
    const writer = new ByteWriter().u32(generation).u8(state).u8(nextCursor).u8(records.length);
    for (const record of records) writer.bytes(TargetInventoryRecord.encode(record));
    return fleetOk(fleetOperations.inventory, writer.done());
  },

  decode(result: TargetFleetResult): TargetInventoryPage {
    const data = requireFleetOk(result, fleetOperations.inventory);
    if (data.length < pageHeadLength) throw new FormatError('Inventory result is too short');
    const reader = new ByteReader(data);
    const head = { generation: reader.u32(), state: reader.u8(), nextCursor: reader.u8() };
    const count = reader.u8();
    // Checked before any record is read: a count of 2 requires exactly 48 more bytes, so neither a
    // cut page nor surplus data gets through.
    if (reader.remaining !== count * recordLength) throw new FormatError('Inventory record count mismatch');
    // Each call moves the reader on by one record, which keeps the records in the order sent.
    const records = Array.from({ length: count }, () => TargetInventoryRecord.decode(reader.bytes(recordLength)));
    return { ...head, records };
  },
};

/** Event: one record changed. */
export interface TargetInventoryUpdate {
  readonly generation: number;
  readonly record: TargetInventoryRecord;
}

export const TargetInventoryUpdate = {
  encode({ generation, record }: TargetInventoryUpdate): Uint8Array {
    return new ByteWriter().u32(generation).bytes(TargetInventoryRecord.encode(record)).done();
  },

  decode(payload: Uint8Array): TargetInventoryUpdate {
    // The generation and one record, 28 bytes, with neither operation nor status byte, as an event
    // answers no request.
    if (payload.length !== 4 + recordLength) throw new FormatError('INVENTORY_UPDATE length mismatch');
    const reader = new ByteReader(payload);
    return { generation: reader.u32(), record: TargetInventoryRecord.decode(reader.bytes(recordLength)) };
  },
};
