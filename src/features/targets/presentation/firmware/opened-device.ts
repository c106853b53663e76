/*
 * Remembers which hub session and which target were there when the device was opened, and answers
 * from the hub's present state what may be done with it. The getters compute anew at each call, so
 * a caller that waits must ask again. isSame is the base: releases and mayInstall give nothing
 * once it is false.
 */
import { hubCapabilities } from '@/platform/hub-wire';
import type { ShownHubSession } from '../../hardware/application/hub/hub-connection';
import type { TargetHub } from '../../hardware/application/target-hub';
import type { TargetFirmwareRelease, TargetNode } from '../../hardware/domain';
import type { TargetAccess } from '../details/opened-target';
import { type FirmwareProgress, firmwareProgress } from '../hub/hub-state';

/** The hub, or the target at an address, as it was when somebody chose it: firmware goes to no other. */
export class OpenedDevice {
  readonly hub: TargetHub;
  /** None: the hub itself. */
  readonly address: number | undefined;
  private readonly access: TargetAccess;
  private readonly session: ShownHubSession | undefined;
  private readonly uid: string | undefined;

  constructor(hub: TargetHub, access: TargetAccess, address?: number) {
    this.hub = hub;
    this.access = access;
    this.address = address;
    this.session = hub.link.session;
    // Comes last, because the node getter needs hub and address to be set.
    this.uid = this.node?.identity.uidHex;
  }

  /**
   * Sessions are compared as objects, so a reconnect makes another device even on the same hub.
   * Opened without a session, it is never the same. For the hub both uids are undefined and match.
   */
  get isSame(): boolean {
    return (
      this.session !== undefined && this.session === this.hub.link.session && this.uid === this.node?.identity.uidHex
    );
  }

  get installedVersion(): string | undefined {
    return this.address === undefined ? this.hub.link.session?.firmwareRevision : this.node?.identity.firmwareVersion;
  }

  get releases(): readonly TargetFirmwareRelease[] {
    if (!this.isSame) return [];
    const { offers } = this.hub.firmware;
    return this.address === undefined ? offers.hubFirmwareReleases : offers.targetFirmwareReleases(this.address);
  }

  get canUpdate(): boolean {
    if (this.address !== undefined) return this.hub.firmware.offers.supportsTargetOta(this.address);
    return this.hub.link.session?.offers(hubCapabilities.firmwareUpdate) ?? false;
  }

  get mayConfigure(): boolean {
    return this.access.canConfigureNow();
  }

  get mayInstall(): boolean {
    const { hub, address } = this;
    // A target may be updated while the hub still discovers others; the hub itself needs 'ready'.
    const isPhaseRight = hub.link.phase === 'ready' || (address !== undefined && hub.link.phase === 'discovering');
    // An absent node counts as unreachable, just like one that is offline.
    const isReachable = address === undefined || this.node?.online === true;
    return this.isSame && this.mayConfigure && !this.isBusy && isPhaseRight && this.canUpdate && isReachable;
  }

  get progress(): FirmwareProgress | undefined {
    return firmwareProgress(this.hub, this.address);
  }

  private get isBusy(): boolean {
    const { hub, access } = this;
    // One target at work or any occupant of the traffic blocks every device on this hub.
    const isHubTaken = hub.targets.busyAddress !== undefined || hub.traffic.occupant !== undefined;
    return isHubTaken || hub.maintenanceGate.held || access.boardFirmwareBusyNow();
  }

  private get node(): TargetNode | undefined {
    return this.address === undefined ? undefined : this.hub.targets.nodes.get(this.address);
  }
}
