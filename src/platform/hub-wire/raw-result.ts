import { ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { byteEnum } from './byte-enum';
import type { TargetEnvelopeMessage } from './envelope';
import { type TargetFrame, TargetFrameCodec } from './target-frame';

/** What became of a frame on the bus. */
export type TargetGatewayStatus =
  | 'response'
  | 'broadcastSent'
  /** No target answered in time. */
  | 'timeout'
  | 'cancelled'
  | 'invalidRaw'
  | 'queueFull'
  | 'notReady'
  /** The frame was not sent in time. */
  | 'expired'
  | 'ioError'
  | 'idConflict'
  | 'inProgress'
  | 'unsupportedCommand';

export const TargetGatewayStatus = byteEnum<TargetGatewayStatus>(
  {
    response: 0,
    broadcastSent: 1,
    timeout: 2,
    cancelled: 3,
    invalidRaw: 4,
    queueFull: 5,
    notReady: 6,
    expired: 7,
    ioError: 8,
    idConflict: 9,
    inProgress: 10,
    unsupportedCommand: 11,
  },
  (value) => {
    throw new FormatError(`Unknown Target Hub status 0x${value.toString(16)}`);
  },
);

/** The frame is there exactly when a target answered. */
export type TargetRawResult =
  | { readonly gatewayStatus: 'response'; readonly response: TargetFrame }
  | { readonly gatewayStatus: Exclude<TargetGatewayStatus, 'response'>; readonly response?: undefined };

const headLength = 4;

export const TargetRawResult = {
  encode({ gatewayStatus, response }: TargetRawResult): Uint8Array {
    const head = new ByteWriter().u8(TargetGatewayStatus.toWire(gatewayStatus)).bytes(new Uint8Array(headLength - 1));
    return (response ? head.bytes(TargetFrameCodec.encode(response)) : head).done();
  },

  decode({ kind, body }: TargetEnvelopeMessage): TargetRawResult {
    if (kind !== 'rawResult' || body.length < headLength) throw new FormatError('Invalid RAW_RESULT');
    const gatewayStatus = TargetGatewayStatus.fromWire(body[0] ?? 0);
    const response = body.subarray(headLength);
    if ((gatewayStatus === 'response') !== response.length > 0) {
      throw new FormatError('RAW_RESULT response/status mismatch');
    }
    if (gatewayStatus !== 'response') return { gatewayStatus };
    return { gatewayStatus, response: TargetFrameCodec.decode(response) };
  },
};
