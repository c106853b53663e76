import { FormatError } from '@/core/errors';
import { byteEnum } from '../byte-enum';
import { accepted } from './commands';

export type TargetOperation =
  'none' | 'raise' | 'lower' | 'cycle' | 'hallAutoCalibration' | 'motorTuning' | 'motorSpeedCalibration' | 'unknown';

/** No byte stands for `unknown`: it is sent as a value that nobody knows. */
const unknownByte = 255;

export const TargetOperation = byteEnum<TargetOperation>(
  {
    none: 0,
    raise: 1,
    lower: 2,
    cycle: 3,
    hallAutoCalibration: 4,
    motorTuning: 5,
    motorSpeedCalibration: 6,
    unknown: unknownByte,
  },
  () => 'unknown',
);

/** How the latest operation ended. */
export type TargetLastResult = 'none' | 'inProgress' | 'success' | 'aborted' | 'failed' | 'unknown';

export const TargetLastResult = byteEnum<TargetLastResult>(
  { none: 0, inProgress: 1, success: 2, aborted: 3, failed: 4, unknown: unknownByte },
  () => 'unknown',
);

/** `searchLimit`: a position was not found in the steps allowed. `adcUnavailable`: the sensor cannot be read. */
export type TargetFault = 'none' | 'searchLimit' | 'adcUnavailable' | 'unknown';

export const TargetFault = byteEnum<TargetFault>(
  { none: 0, searchLimit: 1, adcUnavailable: 2, unknown: unknownByte },
  () => 'unknown',
);

/** What the hub reports of a target by itself. */
interface TargetCompactStatus {
  readonly operation: TargetOperation;
  readonly motionPhase: number;
  readonly lastResult: TargetLastResult;
  readonly fault: TargetFault;
  readonly extraState: number;
  readonly opticalInput: boolean;
  readonly raised: boolean;
  readonly motorEnabled: boolean;
}

/** Reply of GET_STATUS. */
export interface TargetStatus extends TargetCompactStatus {
  readonly opticalEmitterOn: boolean;
  readonly greenLed: boolean;
  readonly redLed: boolean;
  /** The lamps are under manual control. */
  readonly ledOverride: boolean;
  /** Of a test series; 0 when none runs. */
  readonly currentCycle: number;
  readonly completedCycles: number;
  readonly requestedCycles: number;
  /** Grows with time: of two statuses the one with the larger stamp is newer. */
  readonly statusStamp: number;
}

const statusLength = 64;
const compactLength = 9;

export const TargetStatus = {
  toStatusPayload(status: TargetStatus): Uint8Array {
    const payload = new Uint8Array(statusLength);
    const view = new DataView(payload.buffer);
    payload.set(compactFields(status), 1);
    view.setUint8(10, Number(status.opticalEmitterOn));
    view.setUint8(11, Number(status.greenLed));
    view.setUint8(12, Number(status.redLed));
    view.setUint8(13, Number(status.ledOverride));
    view.setUint16(20, status.currentCycle, true);
    view.setUint16(22, status.completedCycles, true);
    view.setUint16(24, status.requestedCycles, true);
    view.setUint32(38, status.statusStamp, true);
    return payload;
  },

  fromStatusPayload(payload: Uint8Array): TargetStatus {
    if (payload.length !== statusLength || payload[0] !== accepted) {
      throw new FormatError('Invalid GET_STATUS response');
    }
    const view = viewOf(payload);
    return {
      ...readCompactFields(view),
      opticalEmitterOn: view.getUint8(10) !== 0,
      greenLed: view.getUint8(11) !== 0,
      redLed: view.getUint8(12) !== 0,
      ledOverride: view.getUint8(13) !== 0,
      currentCycle: view.getUint16(20, true),
      completedCycles: view.getUint16(22, true),
      requestedCycles: view.getUint16(24, true),
      statusStamp: view.getUint32(38, true),
    };
  },

  /** The payload of the hub's event for the target at `address`. */
  toCompact(address: number, status: TargetCompactStatus): Uint8Array {
    return Uint8Array.of(address, ...compactFields(status));
  },

  /** A report of another length changes nothing. */
  mergeCompact(status: TargetStatus, compact: Uint8Array): TargetStatus {
    return compact.length === compactLength ? { ...status, ...readCompactFields(viewOf(compact)) } : status;
  },
};

function compactFields(status: TargetCompactStatus): number[] {
  return [
    TargetOperation.toWire(status.operation),
    status.motionPhase,
    TargetLastResult.toWire(status.lastResult),
    TargetFault.toWire(status.fault),
    status.extraState,
    Number(status.opticalInput),
    Number(status.raised),
    Number(status.motorEnabled),
  ];
}

/** The same bytes in the full and in the compact status. */
function readCompactFields(view: DataView): TargetCompactStatus {
  return {
    operation: TargetOperation.fromWire(view.getUint8(1)),
    motionPhase: view.getUint8(2),
    lastResult: TargetLastResult.fromWire(view.getUint8(3)),
    fault: TargetFault.fromWire(view.getUint8(4)),
    extraState: view.getUint8(5),
    opticalInput: view.getUint8(6) !== 0,
    raised: view.getUint8(7) !== 0,
    motorEnabled: view.getUint8(8) !== 0,
  };
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
}
