import { tryAll } from '@/core/async';
import { unawaited } from '@/core/log';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetCommandException, TargetIdentity } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { isPassing } from '../hub/inventory/target-reader';
import { LaterWork } from '../hub/later-work';

/**
 * Targets that may run their new firmware on trial, because something broke off before it was confirmed: with the next
 * loss of power they would go back to the old one. Each is confirmed when it answers again, by whichever console has the
 * hub then.
 */
export class UnconfirmedFirmware {
  private readonly hub: HubParts;
  /** The new version, by the target's UID. */
  private readonly versions = new Map<string, string>();
  /** What each target ran when it was last asked here, by its UID. Another version may have been installed elsewhere. */
  private readonly met = new Map<string, string>();
  private readonly recalled: Promise<void>;
  private readonly later: LaterWork;

  constructor(hub: HubParts) {
    this.hub = hub;
    this.later = new LaterWork(hub, {
      what: 'confirm the new firmware of targets',
      beside: 'update',
      isOpen: () => this.versions.size > 0,
      goOn: () => this.confirmAll(),
    });
    this.recalled = this.recall();
    unawaited(this.recalled, 'find out which firmware was not confirmed');
  }

  has(uid: string): boolean {
    return this.versions.has(uid);
  }

  /** Before the target starts it. */
  async expect(uid: string, version: string): Promise<void> {
    this.versions.set(uid, version);
    await this.keep();
  }

  /** The target stays with it, or has gone back to the old one. */
  async settle(uid: string, version: string): Promise<void> {
    this.versions.delete(uid);
    this.met.set(uid, version);
    await this.keep();
  }

  /** The hub is there, with its targets. */
  async look(isUpdatable: (address: number) => boolean): Promise<void> {
    await this.recalled;
    for (const { online, identity } of this.hub.nodes.all.values()) {
      const { uidHex, firmwareVersion, address } = identity;
      if (!online || uidHex === '' || this.has(uidHex) || !isUpdatable(address)) continue;
      const known = this.met.get(uidHex);
      if (known === undefined) this.met.set(uidHex, firmwareVersion);
      else if (known !== firmwareVersion) this.versions.set(uidHex, firmwareVersion);
    }
    await this.keep();
  }

  private async confirmAll(): Promise<void> {
    const each = [...this.versions].map(
      ([uid, version]) =>
        () =>
          this.confirm(uid, version),
    );
    const [failure] = await tryAll(each, 'series');
    if (failure) throw failure;
  }

  private async confirm(uid: string, version: string): Promise<void> {
    const address = this.hub.nodes.answering(uid)?.identity.address;
    if (address === undefined) return;
    await this.hub.door.enter(address, async (session) => {
      const { payload } = await session.command(address, targetCommands.getInfo);
      const board = TargetIdentity.fromInfoPayload(address, payload);
      if (board.uidHex !== uid) return;
      if (board.firmwareVersion === version) await confirmRunning(session, address);
      await this.settle(uid, board.firmwareVersion);
    });
  }

  private async recall(): Promise<void> {
    const { placements } = this.hub.options;
    const [kept, met] = await Promise.all([placements.readUnconfirmedFirmware(), placements.readMetFirmware()]);
    for (const [uid, version] of kept) if (!this.versions.has(uid)) this.versions.set(uid, version);
    for (const [uid, version] of met) if (!this.met.has(uid)) this.met.set(uid, version);
    this.later.changed();
  }

  private async keep(): Promise<void> {
    this.later.changed();
    const { placements } = this.hub.options;
    await Promise.all([placements.writeUnconfirmedFirmware(this.versions), placements.writeMetFirmware(this.met)]);
  }
}

/** One that refuses has nothing to confirm. */
async function confirmRunning(session: TargetHubSession, address: number): Promise<void> {
  try {
    await session.command(address, targetCommands.confirmFirmware);
  } catch (error) {
    if (!(error instanceof TargetCommandException) || isPassing(error)) throw error;
  }
}
