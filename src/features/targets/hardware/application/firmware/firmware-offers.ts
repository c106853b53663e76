import { messageOf } from '@/core/errors';
import { logLine } from '@/core/log';
import { type Instant, instantFromMs } from '@/core/time/instant';
import { hubCapabilities, targetCapabilities } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetCatalogVersion, type TargetFirmwareCatalog, type TargetFirmwareRelease } from '../../domain';
import { logPrefix } from '../hub/hub-connection';
import type { HubParts } from '../hub/hub-parts';
import { hasUid } from '../hub/inventory/target-hydration';

const checkEveryMs = 300_000;
const lookAgainEveryMs = 60_000;

/** The first hubs do not tell what hardware they are. */
const firstHubs = { model: 'Target Hub ESP32-S3', versions: [undefined, '2.0.0', '2.1.0'] };

/** What screens see and use of them. */
export type OfferedFirmware = Pick<
  FirmwareOffers,
  | 'error'
  | 'runningCheck'
  | 'checkedAt'
  | 'checkFirmwareUpdates'
  | 'hubFirmwareReleases'
  | 'hubFirmwareUpdate'
  | 'targetFirmwareReleases'
  | 'targetFirmwareUpdate'
  | 'supportsTargetOta'
  | 'canInstallFirmwareRelease'
>;

/** Which firmware there is on the update server for the hub and for each of its targets. */
export class FirmwareOffers {
  private readonly hub: HubParts;
  private latest: TargetFirmwareCatalog | undefined;
  private failure: unknown;
  private running: Promise<void> | undefined;
  private endedAt: { readonly instant: Instant; readonly ms: number } | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(hub: HubParts) {
    this.hub = hub;
  }

  // --- The catalog

  /** The last one that could be read. */
  get catalog(): TargetFirmwareCatalog | undefined {
    return this.latest;
  }

  get error(): unknown {
    return this.failure;
  }

  get runningCheck(): Promise<void> | undefined {
    return this.running;
  }

  get checkedAt(): Instant | undefined {
    return this.endedAt?.instant;
  }

  /** Asks the update server when it has not been asked for a while, and from then on for as long as there is a hub. */
  async checkFirmwareUpdates({ force = false } = {}): Promise<void> {
    if (this.hub.connection.disposed) return;
    if (!this.running) {
      if (!force && this.dueInMs > 0) {
        this.schedule();
        return;
      }
      this.failure = undefined;
      this.running = this.fetch();
      this.hub.news.changed();
    }
    await this.running;
  }

  /** Nothing is offered until it answers again. */
  siteIsOut(error: unknown): void {
    this.failure = error;
    this.schedule();
  }

  /** There is internet again: nobody is told for minutes that the site is out of reach. */
  async checkAfterOutage(): Promise<void> {
    if (this.failure !== undefined) await this.checkFirmwareUpdates({ force: true });
  }

  stopChecking(): void {
    clearTimeout(this.timer);
  }

  private async fetch(): Promise<void> {
    const { options, connection, news } = this.hub;
    try {
      this.latest = await options.firmwareCatalog.fetch();
    } catch (error) {
      this.failure = error;
      logLine(`${logPrefix}No firmware catalog: ${messageOf(error)}`);
    }
    this.running = undefined;
    if (connection.disposed) return;
    this.endedAt = { instant: instantFromMs(Date.now()), ms: performance.now() };
    this.schedule();
    news.changed();
  }

  private get dueInMs(): number {
    const everyMs = this.failure === undefined ? checkEveryMs : lookAgainEveryMs;
    return this.endedAt ? this.endedAt.ms + everyMs - performance.now() : 0;
  }

  private schedule(): void {
    this.stopChecking();
    if (!this.hub.connection.session) return;
    this.timer = setTimeout(() => void this.checkFirmwareUpdates({ force: true }), Math.max(0, this.dueInMs));
  }

  // --- What fits

  /** The newest first. */
  get hubFirmwareReleases(): readonly TargetFirmwareRelease[] {
    const { session } = this.hub.connection;
    if (!session?.offers(hubCapabilities.firmwareUpdate)) return [];
    const { hardwareRevision: hardware } = session;
    if (hardware === undefined) return isFirstHub(session) ? (this.latest?.releasesFor('hub') ?? []) : [];
    return this.latest?.releasesFor('hub', { hardware }) ?? [];
  }

  /** The newest first. */
  targetFirmwareReleases(address: number): readonly TargetFirmwareRelease[] {
    const node = this.hub.nodes.get(address);
    const canTake = this.hub.connection.session && node?.online && hasUid(node) && this.supportsTargetOta(address);
    return canTake ? (this.latest?.releasesFor('target') ?? []) : [];
  }

  supportsTargetOta(address: number): boolean {
    const capabilities = this.hub.nodes.get(address)?.identity.capabilities ?? 0;
    return (capabilities & targetCapabilities.firmwareUpdate) !== 0;
  }

  /** The newest one, when the hub does not have it. */
  get hubFirmwareUpdate(): TargetFirmwareRelease | undefined {
    const [newest] = this.hubFirmwareReleases;
    return newest && this.canInstallFirmwareRelease(newest) ? newest : undefined;
  }

  /** The newest one, when the target does not have it. */
  targetFirmwareUpdate(address: number): TargetFirmwareRelease | undefined {
    const [newest] = this.targetFirmwareReleases(address);
    return newest && this.canInstallFirmwareRelease(newest, address) ? newest : undefined;
  }

  /** Only what is offered, and never an older version than the device has. Without an address: on the hub. */
  canInstallFirmwareRelease(release: TargetFirmwareRelease, address?: number): boolean {
    const { connection, nodes } = this.hub;
    const isForHub = address === undefined;
    const releases = isForHub ? this.hubFirmwareReleases : this.targetFirmwareReleases(address);
    if (!releases.includes(release)) return false;
    const running = isForHub ? connection.session?.firmwareRevision : nodes.get(address)?.identity.firmwareVersion;
    if (running === undefined) return release === releases[0];
    const [version, installed] = [release.parsedVersion, TargetCatalogVersion.tryParse(running)];
    return version !== undefined && installed !== undefined && version.compareTo(installed) > 0;
  }
}

function isFirstHub({ modelNumber, firmwareRevision }: TargetHubSession): boolean {
  return modelNumber === firstHubs.model && firstHubs.versions.includes(firmwareRevision);
}
