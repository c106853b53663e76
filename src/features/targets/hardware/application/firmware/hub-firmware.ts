import type { TargetFirmwareRelease } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { FirmwareOffers, type OfferedFirmware } from './firmware-offers';
import { HubInstallation } from './hub-installation';
import { Installation } from './installation';
import { ReleaseInstallation, type ReleaseOrder } from './release-installation';
import { TargetInstallation } from './target-installation';

/** What screens see and use of it. */
export interface ShownFirmware
  extends Pick<
    HubFirmware,
    | 'release'
    | 'transfer'
    | 'isAtWork'
    | 'isUnconfirmed'
    | 'installFirmwareRelease'
    | 'updateTargetFirmware'
    | 'updateHubFirmware'
  > {
  readonly offers: OfferedFirmware;
}

/** Firmware of the hub and of its targets: what there is, and what is being installed. */
export class HubFirmware {
  readonly offers: FirmwareOffers;
  private readonly installation: Installation;
  private readonly targets: TargetInstallation;
  private readonly hubs: HubInstallation;
  private readonly releases: ReleaseInstallation;

  constructor(hub: HubParts) {
    const offers = new FirmwareOffers(hub);
    this.offers = offers;
    this.installation = new Installation(hub);
    this.targets = new TargetInstallation(hub, offers, this.installation);
    this.hubs = new HubInstallation(hub, offers, this.installation);
    this.releases = new ReleaseInstallation(hub, { offers, targets: this.targets, hubs: this.hubs });
  }

  /** The release of the catalog that is being downloaded or installed. */
  get release() {
    return this.releases.running;
  }

  /** How far the device is with its new firmware, from the catalog or from a file. */
  get transfer() {
    return this.installation.progress;
  }

  get isAtWork(): boolean {
    return this.release !== undefined || this.transfer !== undefined;
  }

  /** The target may run its new firmware on trial only; that ends by itself as soon as it can be reached. */
  isUnconfirmed(uid: string): boolean {
    return this.targets.isUnconfirmed(uid);
  }

  lookForTrials(): Promise<void> {
    return this.targets.lookForTrials();
  }

  /** False when `confirmInstall` said no; a target is not updated without it. */
  installFirmwareRelease(release: TargetFirmwareRelease, order?: ReleaseOrder): Promise<boolean> {
    return this.releases.install(release, order);
  }

  /** From a file. */
  updateTargetFirmware(address: number, firmwarePackage: Uint8Array): Promise<void> {
    return this.targets.installFile(address, firmwarePackage);
  }

  /** From a file. */
  updateHubFirmware(image: Uint8Array): Promise<void> {
    return this.hubs.installFile(image);
  }

  /** The hub tells by itself how much of its own firmware it has, 0 to 1. */
  hubReceived(fraction: number): void {
    this.hubs.hubReceived(fraction);
  }
}
