import type { TargetHub } from '../../hardware/application/target-hub';
import {
  type HubOccupation,
  TargetCatalogVersion,
  type TargetHubConnectionPhase,
  type TargetNode,
} from '../../hardware/domain';
import { isHubAway } from '../target-error-text';

const phases: Readonly<Record<TargetHubConnectionPhase, string>> = {
  idle: 'Ожидание',
  scanning: 'Поиск',
  connecting: 'Подключение',
  handshaking: 'Сессия',
  discovering: 'Опрос',
  ready: 'Подключён',
  reconnecting: 'Переподключение',
  failed: 'Ошибка',
};

/** The hub is still looking for its first target. */
export function isDiscovering({ link, targets }: TargetHub): boolean {
  return link.phase === 'discovering' && targets.ordered.length === 0;
}

export function phaseText(hub: TargetHub): string {
  if (hub.link.phase === 'failed' && isHubAway(hub)) return phases.scanning;
  return phases[hub.link.phase === 'discovering' && !isDiscovering(hub) ? 'ready' : hub.link.phase];
}

/** Nothing is being done to the hub or its targets, something may be begun. `own`: by whoever asks, it has the hub. */
export function isHubIdle({ link, targets, traffic }: TargetHub, own?: HubOccupation): boolean {
  return link.phase === 'ready' && targets.busyAddress === undefined && [undefined, own].includes(traffic.occupant);
}

export interface FirmwareProgress {
  /** 0 to 1; none while nobody can say. */
  readonly part: number | undefined;
  readonly text: string | undefined;
}

/** How far the new firmware of a target is, or of the hub itself, whoever began the update. */
export function firmwareProgress(hub: TargetHub, address: number | undefined): FirmwareProgress | undefined {
  const { release, transfer } = hub.firmware;
  if (release && release.address === address) {
    return { part: release.progress ?? transfer?.fraction, text: release.text ?? transfer?.stage };
  }
  const isInstalling = transfer && hub.targets.busyAddress === address;
  return isInstalling ? { part: transfer.fraction, text: transfer.stage } : undefined;
}

/** A version that cannot be read is not known to be older. */
export function hasNewerFirmware(installed: string | undefined, offered: string | undefined): boolean {
  const [present, next] = [installed, offered].map((text) => TargetCatalogVersion.tryParse(text ?? ''));
  return present !== undefined && next !== undefined && next.compareTo(present) > 0;
}

export function isSameVersion(a: string, b: string | undefined): boolean {
  const [one, other] = [a, b].map((text) => TargetCatalogVersion.tryParse(text ?? ''));
  return one !== undefined && other !== undefined && one.compareTo(other) === 0;
}

export const trialSettingsText =
  'Калибровка прервалась. Прежние настройки вернутся сами, когда мишень будет на связи и остановится.';

export function hasTrialSettings({ targets }: TargetHub, uid: string | undefined): boolean {
  return targets.withTrialSettings.some((target) => target.uid === uid);
}

export function targetTitle({ placement }: TargetNode): string {
  if (!placement) return 'Мишень · не назначена';
  return `Мишень №${placement.cabinet}-${placement.shelf}-${placement.position}`;
}
