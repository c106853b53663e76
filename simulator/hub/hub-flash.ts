import { hex } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import {
  type FirmwarePart,
  HubFirmwareBegin,
  HubFirmwareChunk,
  HubFirmwareStatus,
  hubEventCodes,
  type TargetFleetResult,
  type TargetFleetStatus,
  TargetHubOtaProgress,
} from '@/platform/hub-wire';
import { hubImageVersion } from './hub-image-reader';
import type { ReportingHub } from './reporting-hub';

const LARGEST_IMAGE = 3 << 20;
const TELL_EVERY_BYTES = 4096;

/** The hub's own firmware: what runs, and the new image that a console sends. */
export class HubFlash {
  version: string;
  /** The new firmware does not start: the hub comes back with the old one. */
  rollsBack = false;
  private readonly hub: ReportingHub;
  private readonly restart: () => void;
  private incoming?: { readonly image: Uint8Array; readonly digest: string; received: number };

  constructor(version: string, hub: ReportingHub, restart: () => void) {
    this.version = version;
    this.hub = hub;
    this.restart = restart;
  }

  begin(body: Uint8Array): TargetFleetStatus {
    const { imageSize, sha256: digest } = HubFirmwareBegin.decode(body);
    if (imageSize === 0 || imageSize > LARGEST_IMAGE) return 'badRequest';
    this.incoming = { image: new Uint8Array(imageSize), digest: hex(digest), received: 0 };
    return 'ok';
  }

  chunk(body: Uint8Array): TargetFleetStatus {
    if (!this.incoming) return 'badState';
    return this.take(HubFirmwareChunk.decode(body)) ? 'ok' : 'badRequest';
  }

  /** Only what continues the image counts; a packet after a lost one is sent again. */
  take({ offset, data }: FirmwarePart): boolean {
    const { incoming } = this;
    if (!incoming || offset !== incoming.received || offset + data.length > incoming.image.length) return false;
    incoming.image.set(data, offset);
    incoming.received += data.length;
    if (Math.floor(offset / TELL_EVERY_BYTES) !== Math.floor(incoming.received / TELL_EVERY_BYTES)) {
      this.hub.report(hubEventCodes.hubFirmware, TargetHubOtaProgress.encode(this.progress));
    }
    return true;
  }

  get status(): TargetFleetResult {
    return HubFirmwareStatus.encode(this.progress);
  }

  private get progress(): TargetHubOtaProgress {
    return { bytesDone: this.incoming?.received ?? 0, bytesTotal: this.incoming?.image.length ?? 0 };
  }

  /** A whole image makes the hub restart after its answer. */
  finish(): TargetFleetStatus {
    const { incoming } = this;
    this.incoming = undefined;
    if (!incoming) return 'badState';
    const version = hubImageVersion(incoming.image);
    const isWhole = incoming.received === incoming.image.length && hex(sha256(incoming.image)) === incoming.digest;
    if (!version || !isWhole) return 'integrity';
    if (!this.rollsBack) this.version = version;
    this.restart();
    return 'ok';
  }

  abort(): void {
    this.incoming = undefined;
  }
}
