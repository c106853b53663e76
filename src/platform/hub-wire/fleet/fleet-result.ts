/*
 * Holds what the fleet messages have in common: the operation codes, the status codes and the
 * frame of a result. A result is the operation byte, a status byte and data whose form depends on
 * the operation. Decoders of single operations call requireFleetOk first, which separates an
 * answer that does not belong to the request from one in which the hub reports a failure.
 */
import { ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { byteEnum } from '../byte-enum';

/** First byte of a fleet request and of its result. */
export const fleetOperations = {
  hubInfo: 1,
  timeSync: 2,
  inventory: 3,
  rescan: 4,
  automation: 5,
  firmwareLock: 6,
  demo: 7,
  hubFirmwareBegin: 16,
  hubFirmwareChunk: 17,
  hubFirmwareEnd: 18,
  hubFirmwareAbort: 19,
  hubFirmwareStatus: 20,
} as const;

export type TargetFleetStatus =
  'ok' | 'badRequest' | 'busy' | 'notFound' | 'badState' | 'integrity' | 'io' | 'authRequired' | 'unsupported';

export const TargetFleetStatus = byteEnum<TargetFleetStatus>(
  {
    ok: 0,
    badRequest: 1,
    busy: 2,
    notFound: 3,
    badState: 4,
    integrity: 5,
    io: 6,
    authRequired: 7,
    unsupported: 8,
  },
  (value) => {
    // An unknown code is an error and is not mapped to a failure status, so callers see only the
    // members above.
    throw new FormatError(`Unknown Fleet status ${value}`);
  },
);

/** The hub's answer to a request that concerns itself or all of its targets. */
export interface TargetFleetResult {
  readonly operation: number;
  readonly status: TargetFleetStatus;
  readonly data: Uint8Array;
}

export const TargetFleetResult = {
  encode({ operation, status, data }: TargetFleetResult): Uint8Array {
    return new ByteWriter().u8(operation).u8(TargetFleetStatus.toWire(status)).bytes(data).done();
  },

  decode(body: Uint8Array): TargetFleetResult {
    const [operation, status] = body;
    // Compares with undefined because 0 is a valid status, namely ok. Two bytes suffice; the data
    // may be empty.
    if (operation === undefined || status === undefined) throw new FormatError('Fleet result body is too short');
    // Takes a copy, so the result does not change when the received buffer is used again.
    return { operation, status: TargetFleetStatus.fromWire(status), data: body.slice(2) };
  },
};

/** The hub did not do what it was asked. */
export class TargetFleetException extends Error {
  override readonly name = 'TargetFleetException';
  readonly operation: number;
  readonly status: TargetFleetStatus;

  constructor(operation: number, status: TargetFleetStatus) {
    // Operation 16 with status busy reads "TargetFleetException(op=0x10, status=busy)".
    super(`TargetFleetException(op=0x${operation.toString(16)}, status=${status})`);
    this.operation = operation;
    this.status = status;
  }

  override toString(): string {
    // The message already starts with the name, which the inherited method would put in front once
    // more.
    return this.message;
  }
}

/** The data of a result that answers `operation` and reports success. */
export function requireFleetOk(result: TargetFleetResult, operation: number): Uint8Array {
  // Comes before the status check, so a failure of some other operation is not taken for the
  // answer to this one.
  if (result.operation !== operation) throw new FormatError('Fleet operation mismatch');
  if (result.status !== 'ok') throw new TargetFleetException(result.operation, result.status);
  return result.data;
}

export function fleetOk(operation: number, data: Uint8Array = new Uint8Array()): TargetFleetResult {
  return { operation, status: 'ok', data };
}
