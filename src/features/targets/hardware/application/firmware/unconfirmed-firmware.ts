import { tryAll } from '@/core/async';
import { unawaited } from '@/core/log';
import { targetCommands } from '@/platform/hub-wire';
import { TargetIdentity } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { LaterWork } from '../hub/later-work';

/**
 * Targets that may run their new firmware on trial, because something broke off before it was confirmed: with the next
 * loss of power they would go back to the old one. Each is confirmed when it answers again.
 */
export class UnconfirmedFirmware {
  private readonly hub: HubParts;
  /** The new version, by the target's UID. */
  private readonly versions = new Map<string, string>();
  private readonly later: LaterWork;

  constructor(hub: HubParts) {
    this.hub = hub;
    this.later = new LaterWork(hub, {
      what: 'confirm the new firmware of targets',
      beside: 'update',
      isOpen: () => this.versions.size > 0,
      goOn: () => this.confirmAll(),
    });
    unawaited(this.recall(), 'find out which firmware was not confirmed');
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
  async settle(uid: string): Promise<void> {
    if (this.versions.delete(uid)) await this.keep();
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
      if (board.firmwareVersion === version) await session.command(address, targetCommands.confirmFirmware);
      await this.settle(uid);
    });
  }

  private async recall(): Promise<void> {
    const kept = await this.hub.options.placements.readUnconfirmedFirmware();
    for (const [uid, version] of kept) if (!this.versions.has(uid)) this.versions.set(uid, version);
    this.later.changed();
  }

  private async keep(): Promise<void> {
    this.later.changed();
    await this.hub.options.placements.writeUnconfirmedFirmware(this.versions);
  }
}
