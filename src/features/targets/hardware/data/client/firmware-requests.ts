/*
 * Carries a firmware image to the hub over one session: begin with size and hash, then chunks by
 * offset, then end or abort. Ordinary chunks are fleet requests that are each answered, while fast
 * chunks go straight to the transport and bring no result. The caller keeps the order and the
 * offsets, as nothing here remembers how far the image has come.
 */
import { ArgumentError, requireInRange } from '@/core/errors';
import {
  HubFirmwareBegin,
  HubFirmwareChunk,
  hubCapabilities,
  hubFirmwareAbortRequest,
  hubFirmwareEndRequest,
  maxFirmwareChunkLength,
  TargetFleetResult,
} from '@/platform/hub-wire';
import type { TargetHubTransport } from '../transport/target-hub-transport';
import type { TargetHubSession } from './hub-session';

const beginMs = 20_000;
const chunkMs = 10_000;
const endMs = 10_000;
const sha256Length = 32;

type FastChannel = Pick<TargetHubTransport, 'maximumFastOtaPayloadLength' | 'writeFastOtaChunk'>;

/** Results are given whatever their status. */
export class FirmwareRequests {
  private readonly session: TargetHubSession;
  private readonly fastChannel: FastChannel;

  constructor(session: TargetHubSession, fastChannel: FastChannel) {
    this.session = session;
    this.fastChannel = fastChannel;
  }

  async beginHubOta({ sha256, size }: { sha256: Uint8Array; size: number }): Promise<TargetFleetResult> {
    // Checked before sending; a wrong length rejects the promise and the hub hears nothing.
    if (sha256.length !== sha256Length) throw new ArgumentError('Must be 32', 'sha256.length', sha256.length);
    return this.session.fleetRequest(HubFirmwareBegin.encode({ imageSize: size, sha256 }), beginMs);
  }

  async writeHubOtaChunk(bytes: Uint8Array, offset: number): Promise<TargetFleetResult> {
    // An empty chunk is refused as well as one that is too long, so the caller must not send a
    // closing chunk of zero bytes.
    requireInRange(bytes.length, 1, maxFirmwareChunkLength, 'bytes.length');
    return this.session.fleetRequest(HubFirmwareChunk.encode({ offset, data: bytes }), chunkMs);
  }

  /** Never asked twice: the hub may already be restarting. */
  endHubOta(): Promise<TargetFleetResult> {
    return this.session.fleetExchange(() => ({
      body: hubFirmwareEndRequest,
      read: ({ body }) => TargetFleetResult.decode(body),
      timeoutMs: endMs,
      resend: false,
    }));
  }

  abortHubOta(): Promise<TargetFleetResult> {
    return this.session.fleetRequest(hubFirmwareAbortRequest);
  }

  /** 0 where the hub has no fast channel. */
  get maximumFastHubOtaPayloadLength(): number {
    const { session } = this;
    // A session that has ended gives 0 too, so callers can take 0 as the sign to use
    // `writeHubOtaChunk`.
    return session.open && session.offers(hubCapabilities.fastFirmware)
      ? this.fastChannel.maximumFastOtaPayloadLength
      : 0;
  }

  /** No answer comes: the hub's firmware status tells what has arrived. */
  writeFastOtaChunk(bytes: Uint8Array, offset: number): Promise<void> {
    // The write still runs through the session, though it bypasses the fleet requests and their
    // results.
    return this.session.run(() => this.fastChannel.writeFastOtaChunk(bytes, offset));
  }
}
