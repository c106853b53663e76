import type { ShownHubSession } from '../../../hardware/application/hub/hub-connection';
import type { TargetHub } from '../../../hardware/application/target-hub';
import type { TargetFirmwareRelease } from '../../../hardware/domain';
import { isHubIdle, targetTitle } from '../../hub/hub-state';

/** New firmware for one device, as it was when the operator was asked. */
export interface FirmwareOffer {
  /** None: the hub itself. */
  readonly address: number | undefined;
  readonly uid: string | undefined;
  readonly title: string;
  readonly currentVersion: string;
  readonly release: TargetFirmwareRelease;
}

export interface FirmwareBatch {
  readonly session: ShownHubSession;
  /** The targets in the order of their places, the hub last. */
  readonly offers: readonly FirmwareOffer[];
  /** Equal while the same devices need the same releases. */
  readonly signature: string;
}

/** Everything that has newer firmware and is `wanted`, once the hub is idle and the update server has answered. */
export function availableBatch(
  hub: TargetHub,
  wanted: (offer: FirmwareOffer) => boolean = () => true,
): FirmwareBatch | undefined {
  const { session } = hub.link;
  const { runningCheck, checkedAt, error } = hub.firmware.offers;
  const isChecked = !runningCheck && checkedAt !== undefined && !error;
  if (!session || !isChecked || !isHubIdle(hub) || hub.maintenanceGate.held) return undefined;
  const offers = [...targetOffers(hub), ...hubOffer(hub)].filter(wanted);
  if (offers.length === 0) return undefined;
  const serial = hub.link.fleetInfo?.serialNumber ?? session.peripheral.remoteId;
  return { session, offers, signature: [serial, ...offers.map(signatureOf)].join('|') };
}

/** One target alone, as its operator wishes; none when there is nothing newer for it any more. */
export function batchOfTarget(hub: TargetHub, address: number): FirmwareBatch | undefined {
  const { session } = hub.link;
  const offers = targetOffers(hub).filter((offer) => offer.address === address);
  if (!session || offers.length === 0) return undefined;
  return { session, offers, signature: [session.peripheral.remoteId, ...offers.map(signatureOf)].join('|') };
}

/** The operator may have thought about it for long. */
export function isStillAvailable(hub: TargetHub, { session, signature, offers }: FirmwareBatch): boolean {
  const wanted = new Set(offers.map(signatureOf));
  return (
    hub.link.session === session && availableBatch(hub, (one) => wanted.has(signatureOf(one)))?.signature === signature
  );
}

function targetOffers(hub: TargetHub): FirmwareOffer[] {
  return hub.targets.ordered.flatMap((node) => {
    const { address, uidHex: uid, firmwareVersion: currentVersion } = node.identity;
    const release = hub.firmware.offers.targetFirmwareUpdate(address);
    return release ? [{ address, uid, title: targetTitle(node), currentVersion, release }] : [];
  });
}

function hubOffer({ link, firmware }: TargetHub): FirmwareOffer[] {
  const release = firmware.offers.hubFirmwareUpdate;
  if (!release) return [];
  const currentVersion = link.session?.firmwareRevision ?? 'неизвестна';
  return [{ address: undefined, uid: undefined, title: 'Блок управления Target Hub', currentVersion, release }];
}

/** This release for this device. */
export function signatureOf({ address, uid, currentVersion, release }: FirmwareOffer): string {
  return `${address ?? 'hub'}:${uid ?? '-'}:${currentVersion}>${release.version}`;
}
