/*
 * Remembers the hub, board and version for which a firmware was chosen, and refuses to go on once
 * one of them differs. choose takes the snapshot after checking that the hub and the target are
 * usable, require compares the live state with it, and ask puts that check in front of one
 * exchange with the hub. The stored fields stay as they were, while identity and version read the
 * hub anew at each call. A passed check therefore holds until the next await, and callers repeat
 * it after waiting.
 */
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetHubBusyException, TargetHubException, TargetHubSessionEndedException } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { hasUid } from '../hub/inventory/target-hydration';
import { silenceOf } from '../hub/pinned-target';

const changed = 'Подключение, плата или версия изменились. Повторите обновление';

interface Patience {
  /** A target may be chosen while the hub still looks for the others. */
  readonly duringDiscovery?: boolean;
}

/** The device for which somebody chose a firmware, as it was then: no other one ever gets it. */
export class PinnedDevice {
  readonly session: TargetHubSession;
  /** None for the hub itself. */
  readonly address: number | undefined;
  readonly hubSerial: string | undefined;
  readonly uidHex: string | undefined;
  readonly previousVersion: string | undefined;
  private readonly hub: HubParts;

  private constructor(hub: HubParts, session: TargetHubSession, address: number | undefined) {
    this.hub = hub;
    this.session = session;
    this.address = address;
    this.hubSerial = hub.connection.fleetInfo?.serialNumber;
    // The two getters read this.hub and this.address, so both must be set before these lines.
    this.uidHex = this.identity?.uidHex;
    this.previousVersion = this.version;
  }

  static choose(hub: HubParts, address?: number, patience: Patience = {}): PinnedDevice {
    const { connection, traffic, nodes } = hub;
    const { session } = connection;
    // Who wants to install beside a download is refused by the installation, on the record.
    if (traffic.isTaken && !traffic.isOccupied('download'))
      throw new TargetHubBusyException('Другая операция уже выполняется', traffic.occupant);
    if (connection.disposed || !session?.open || !isReady(hub, patience)) {
      throw new TargetHubException('Оборудование сейчас не готово к обновлению');
    }
    traffic.requireRadio();
    const node = address === undefined ? undefined : nodes.get(address);
    // require tells boards apart by their UID. If none were known here, undefined would later
    // equal undefined for whatever board sits at the address.
    if (address !== undefined && !(node?.online && hasUid(node))) {
      throw new TargetHubException('Мишень не в сети или её UID не считан');
    }
    return new PinnedDevice(hub, session, address);
  }

  /** Fails when anything about it is different now. */
  require(patience: Patience = {}): void {
    const { connection, nodes } = this.hub;
    // The session is compared as an object: a new session to the same hub, with the same serial
    // number, counts as a change.
    const isSameHub =
      connection.session === this.session &&
      this.session.open &&
      connection.fleetInfo?.serialNumber === this.hubSerial &&
      isReady(this.hub, patience);
    // For the hub itself both UIDs are undefined, so its serial number above and its version here
    // decide.
    const isSame = this.identity?.uidHex === this.uidHex && this.version === this.previousVersion;
    if (connection.disposed || !isSameHub || !isSame) throw new TargetHubException(changed);
    // Comes last, so that a target which is the same but offline is reported as silent and not as
    // changed.
    if (this.address !== undefined && !nodes.get(this.address)?.online) throw silenceOf(this.address);
  }

  async ask<T>(question: (session: TargetHubSession) => Promise<T>): Promise<T> {
    this.require();
    try {
      return await this.session.run(() => question(this.session));
    } catch (error) {
      // A session that ends during the question gets the same words as a device found changed
      // beforehand; other errors pass through as they are.
      throw error instanceof TargetHubSessionEndedException ? new TargetHubSessionEndedException(changed) : error;
    }
  }

  private get identity() {
    return this.address === undefined ? undefined : this.hub.nodes.get(this.address)?.identity;
  }

  private get version(): string | undefined {
    return this.address === undefined ? this.hub.connection.session?.firmwareRevision : this.identity?.firmwareVersion;
  }
}

function isReady({ connection }: HubParts, { duringDiscovery = false }: Patience): boolean {
  return connection.phase === 'ready' || (duringDiscovery && connection.phase === 'discovering');
}
