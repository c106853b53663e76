import { logFailure } from '@/core/log';
import { type TargetFirmwareRelease, TargetHubBusyException } from '../../domain';
import { logPrefix } from '../hub/hub-connection';
import type { HubParts } from '../hub/hub-parts';
import type { PinnedDevice } from './pinned-device';

interface Progress {
  readonly fraction: number;
  readonly stage: string;
}

/** What goes around the installation of a firmware, whatever device it is for: one at a time in the whole console. */
export class Installation {
  private readonly hub: HubParts;
  private shown: Progress | undefined;

  constructor(hub: HubParts) {
    this.hub = hub;
  }

  get progress(): Progress | undefined {
    return this.shown;
  }

  show(fraction: number, stage: string): void {
    this.shown = { fraction, stage };
    this.hub.news.changed();
  }

  requireFree(device: PinnedDevice): void {
    const { traffic } = this.hub;
    device.require();
    if (traffic.isOccupied('download')) throw new TargetHubBusyException('Загрузка прошивки уже выполняется');
    if (traffic.isTaken) throw new TargetHubBusyException('Другая операция уже выполняется', traffic.occupant);
    traffic.requireRadio();
  }

  /** `holder`: what others read who want to install something meanwhile. */
  async run(order: { readonly holder: string; readonly stage: string }, work: () => Promise<void>): Promise<void> {
    const { options, connection, news, traffic } = this.hub;
    const lease = options.maintenanceGate.acquire(order.holder);
    const release = traffic.occupy('update');
    try {
      news.clearError();
      this.show(0, order.stage);
      await work();
    } catch (error) {
      if (!connection.disposed) news.fail(error);
      throw error;
    } finally {
      this.shown = undefined;
      release();
      lease.release();
      news.changed();
    }
  }

  /** The hub does nothing else while the device takes the firmware. Before that it tells what its targets did. */
  async transfer({ address }: PinnedDevice, work: () => Promise<void>): Promise<void> {
    const { traffic, clock, inventory, connection, marks } = this.hub;
    const releaseTarget = address === undefined ? undefined : traffic.takeTarget(address);
    const releaseHub = traffic.occupy('transfer');
    let isDone = false;
    try {
      await marks.ask().catch((error) => logFailure('ask the hub for its journal', error, logPrefix));
      inventory.stopPolling();
      await clock.pause();
      await work();
      isDone = true;
    } finally {
      releaseTarget?.();
      releaseHub();
      // After a success the targets are read anew in any case.
      inventory.resumeAfterFirmware({ isFresh: isDone });
      if (connection.session) clock.keepInStep(connection.session);
    }
  }
}

/** For the record of the operation. */
export function versionsOf({ previousVersion }: PinnedDevice, release: TargetFirmwareRelease | undefined) {
  return { previous_version: previousVersion ?? null, ...(release && { new_version: release.version }) };
}
