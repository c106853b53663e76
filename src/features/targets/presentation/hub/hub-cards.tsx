/*
 * Translates the state of the hub and of its targets into the props of one shared device card. The
 * hub's card draws on the link session, a target's card on its node, and both ask the same helpers
 * for firmware progress and for the note about the firmware site. The callbacks come from the
 * screen and are passed through unchanged.
 */
import type { OfferedFirmware } from '../../hardware/application/firmware/firmware-offers';
import type { TargetHub } from '../../hardware/application/target-hub';
import type { TargetNode } from '../../hardware/domain';
import { TargetDeviceCard } from './device-card';
import { firmwareProgress, hasNewerFirmware, isDiscovering, phaseText, targetTitle } from './hub-state';

interface FirmwareActions {
  /** All versions. */
  readonly onOpenFirmware?: () => void;
  readonly onUpdate?: (() => void) | undefined;
}

/**
 * Without a session the card is offline and has neither version nor signal strength, while the
 * serial number comes from the fleet info and does not depend on the session. The `undefined`
 * address given to `firmwareProgress` stands for the hub itself.
 */
export function HubCard({ hub, onOpenFirmware, onUpdate }: FirmwareActions & { readonly hub: TargetHub }) {
  const { session } = hub.link;
  return (
    <TargetDeviceCard
      testId="target-hub-card"
      kind="hub"
      title="Target Hub"
      serialNumber={hub.link.fleetInfo?.serialNumber}
      firmwareVersion={session?.firmwareRevision}
      statusText={phaseText(hub)}
      isOnline={session !== undefined}
      rssi={session?.peripheral.rssi}
      isDiscovering={isDiscovering(hub)}
      update={firmwareProgress(hub, undefined)}
      firmwareNote={firmwareNote(hub.firmware.offers, session !== undefined)}
      hasUpdate={hasNewerFirmware(session?.firmwareRevision, hub.firmware.offers.hubFirmwareUpdate?.version)}
      onUpdate={onUpdate}
      onOpenFirmware={onOpenFirmware}
    />
  );
}

interface HubTargetCardProps extends FirmwareActions {
  readonly hub: TargetHub;
  readonly node: TargetNode;
  /** Why none of its hits counts. */
  readonly hitsRefusal: string | undefined;
  readonly onManage: () => void;
}

/**
 * `actions` gathers what is left of the props: `onManage` and the two firmware callbacks.
 */
export function HubTargetCard({ hub, node, hitsRefusal, ...actions }: HubTargetCardProps) {
  const { identity, online, status } = node;
  const { address } = identity;
  // Both warnings can hold at once; they are joined with a line break, calibration first.
  const warnings = [
    ...(hub.targets.hall.isMissing(identity.uidHex) ? ['Датчик Холла не откалиброван'] : []),
    ...(hitsRefusal ? [hitsRefusal] : []),
  ];
  return (
    <TargetDeviceCard
      testId={`hub-target-${address}`}
      kind="target"
      title={targetTitle(node)}
      serialNumber={identity.serialNumber}
      firmwareVersion={identity.firmwareVersion}
      statusText={`${online ? 'На связи' : 'Нет связи'} · RS-485 №${address}`}
      isOnline={online}
      raised={status?.raised}
      warning={warnings.join('\n')}
      update={firmwareProgress(hub, address)}
      firmwareNote={firmwareNote(hub.firmware.offers, online)}
      hasUpdate={hub.firmware.offers.targetFirmwareUpdate(address) !== undefined}
      {...actions}
      onUpdate={actions.onUpdate}
      onOpenFirmware={actions.onOpenFirmware}
    />
  );
}

function firmwareNote({ runningCheck, error }: OfferedFirmware, isOnline: boolean) {
  // A running check goes before an error of an earlier one, and is told even for a device that is
  // offline. The error is told only for one that is online.
  if (runningCheck) return 'Проверяем прошивки на сайте…';
  return isOnline && error ? 'Сайт временно недоступен' : undefined;
}
