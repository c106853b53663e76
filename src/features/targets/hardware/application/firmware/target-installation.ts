/*
 * Installs a firmware file on one target, whether it comes from the operator or the catalog. Both
 * ways meet in install, which puts the checks and the transfer into one audited operation, makes
 * sure that the pinned board is still at the address, and leaves the writing to the updater.
 * Around the trial it records the expected version for the board's UID and settles that record
 * after success. The targets are read again at the end, and a failure there does not undo the
 * result.
 */
import { messageOf } from '@/core/errors';
import { targetCommands } from '@/platform/hub-wire';
import { TargetFirmwarePackage, type TargetFirmwareRelease, TargetHubException, TargetIdentity } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { FirmwareOffers } from './firmware-offers';
import { type Installation, versionsOf } from './installation';
import { PinnedDevice } from './pinned-device';
import { TargetFirmwareUpdater } from './target-firmware-updater';
import { UnconfirmedFirmware } from './unconfirmed-firmware';

/** Installs a firmware on one target. */
export class TargetInstallation {
  private readonly hub: HubParts;
  private readonly offers: FirmwareOffers;
  private readonly installation: Installation;
  private readonly updater: TargetFirmwareUpdater;
  private readonly unconfirmed: UnconfirmedFirmware;

  constructor(hub: HubParts, offers: FirmwareOffers, installation: Installation) {
    this.hub = hub;
    this.offers = offers;
    this.installation = installation;
    this.unconfirmed = new UnconfirmedFirmware(hub);
    // Kept for the life of this object, because the updater remembers the locks whose release has
    // not been confirmed.
    this.updater = new TargetFirmwareUpdater(hub.options.client, hub.options.targetBootWord);
  }

  isUnconfirmed(uid: string): boolean {
    return this.unconfirmed.has(uid);
  }

  /** The hub is there, with its targets: another console may have left one of them on trial. */
  lookForTrials(): Promise<void> {
    return this.unconfirmed.look((address) => this.offers.supportsTargetOta(address));
  }

  async installFile(address: number, file: Uint8Array): Promise<void> {
    // The device is pinned at this moment and without patience: during discovery the file is
    // refused.
    await this.install(address, { device: PinnedDevice.choose(this.hub, address), file });
  }

  /** `release`: the file comes from the catalog. */
  async install(
    address: number,
    { device, file, release }: { device: PinnedDevice; file: Uint8Array; release?: TargetFirmwareRelease },
  ): Promise<void> {
    const { installation } = this;
    // The checks stand inside the audited work, so a refusal by one of them falls within the
    // audited operation too.
    await this.hub.door.audited({ kind: 'targetFirmware', address, details: versionsOf(device, release) }, async () => {
      installation.requireFree(device);
      if (!this.offers.supportsTargetOta(address)) {
        throw new TargetHubException('Эта мишень не поддерживает обновление по RS-485');
      }
      const order = { holder: `прошивка мишени №${address}`, stage: 'Проверяю пакет TFW1…' };
      await installation.run(order, () =>
        installation.transfer(device, async () => {
          // Decoded before the target is asked anything, so a damaged package ends the
          // installation early.
          const firmware = TargetFirmwarePackage.decode(file);
          await this.requireSameBoard(address, device);
          const { uidHex = '' } = device;
          const show = (fraction: number, stage: string) => installation.show(fraction, stage);
          const version = firmware.version.toString();
          // Called by the updater just before it activates the new slot, so the record exists even
          // if the link is lost during the trial.
          const beforeTrial = () => this.unconfirmed.expect(uidHex, version);
          await this.updater.update(address, firmware, show, beforeTrial);
          // Reached only when the update has succeeded; after a failure the expectation is not
          // settled here.
          await this.unconfirmed.settle(uidHex, version);
        }),
      );
    });
    // Outside the audited work, and skipped when the installation fails, since the error has left
    // the method by then.
    await this.readTargets(address);
  }

  /** Boards may have been exchanged since the hub last looked. */
  private async requireSameBoard(address: number, device: PinnedDevice): Promise<void> {
    // Asks the board itself and does not rely on what the inventory remembers.
    const { payload } = await device.ask((session) => session.command(address, targetCommands.getInfo));
    device.require();
    const { uidHex, firmwareVersion } = TargetIdentity.fromInfoPayload(address, payload);
    // The version counts as well: the same board, pinned at 1.17.0 but by now running 1.18.0, is
    // refused.
    if (uidHex === device.uidHex && firmwareVersion === device.previousVersion) return;
    throw new TargetHubException('На этом адресе другая мишень или новая версия. Повторите опрос');
  }

  /** The target is updated, whether the hub finds all of them again or not. */
  private async readTargets(address: number): Promise<void> {
    const { inventory, connection, news } = this.hub;
    // Kept from before the refresh, to notice a connection that was replaced meanwhile.
    const { session } = connection;
    try {
      await inventory.refresh();
    } catch (error) {
      // The failed reading belongs to a session that is gone, so nothing is reported about it.
      if (session !== connection.session) return;
      const installed = `Прошивка мишени №${address} обновлена. Опрос мишеней пока не завершён`;
      // Put into the news and not thrown: the caller sees a successful installation, and the
      // message says that just the reading is unfinished.
      news.fail(new TargetHubException(`${installed}: ${messageOf(error)}`));
    }
  }
}
