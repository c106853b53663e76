/*
 * Puts an image on the hub and counts it as installed only when the hub is back after a restart
 * with the version read from that image. Checks come first, then the image is sent and committed,
 * the link is rebuilt, and the new session is compared with the device pinned at the start: the
 * serial number tells it from other hubs, the boot id from itself before the restart. Progress
 * comes both from the bytes counted here and from the hub's own reports, on one scale.
 */
import { pollUntil } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { fleetOperations, hubCapabilities, requireFleetOk } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import {
  TargetCatalogVersion,
  type TargetFirmwareRelease,
  TargetHubException,
  validateTargetHubImage,
} from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { FirmwareOffers } from './firmware-offers';
import { sendHubImage } from './hub-image-transfer';
import { type Installation, versionsOf } from './installation';
import { PinnedDevice } from './pinned-device';

const restart = { everyMs: 100, withinMs: 120_000 };
/** From here on hubs restart without anybody at their button, and say so. */
const unattendedSince = TargetCatalogVersion.tryParse('2.1.2');
/**
 * Sending fills the bar from 0.02 to 0.92; the steps after it show 0.94, 0.96 and 1.
 */
const beginning = 0.02;
const whole = 0.92;

/** Installs a firmware on the hub itself: it counts as installed when the hub has come back with it. */
export class HubInstallation {
  private readonly hub: HubParts;
  private readonly offers: FirmwareOffers;
  private readonly installation: Installation;
  private isSending = false;

  constructor(hub: HubParts, offers: FirmwareOffers, installation: Installation) {
    this.hub = hub;
    this.offers = offers;
    this.installation = installation;
  }

  async installFile(image: Uint8Array): Promise<void> {
    await this.install(PinnedDevice.choose(this.hub), image);
  }

  /** `release`: the image comes from the catalog. */
  async install(device: PinnedDevice, image: Uint8Array, release?: TargetFirmwareRelease): Promise<void> {
    const { installation } = this;
    await this.hub.door.audited({ kind: 'hubFirmware', details: versionsOf(device, release) }, async () => {
      // What can be refused beforehand is refused before `run`, so the gate is not taken and no
      // progress appears.
      installation.requireFree(device);
      if (!device.session.offers(hubCapabilities.firmwareUpdate)) {
        throw new TargetHubException('Прошивка хаба по BLE не поддерживается');
      }
      // A file brings no expected version; the one found in the image is then what the hub must
      // report at the end.
      const version = validateTargetHubImage(image, { expectedVersion: release?.version });
      // Without the serial number the hub could not be told from another one after the restart.
      if (!device.hubSerial) throw new TargetHubException('Серийный номер Target Hub ещё не считан');
      const order = { holder: 'прошивка Target Hub', stage: 'Проверяю образ Target Hub…' };
      await installation.run(order, async () => {
        await installation.transfer(device, () => this.send(device, image));
        installation.show(0.96, 'Переподключаюсь и проверяю новую прошивку…');
        requireVersion(await this.restarted(device), version);
        installation.show(1, `Прошивка ${version} установлена и проверена`);
      });
    });
    // Not awaited: the installation is already done, and a failed look at the catalog must not
    // undo its success.
    unawaited(this.offers.checkFirmwareUpdates({ force: true }), 'ask for newer firmware');
  }

  /** The hub tells by itself how much it has, 0 to 1. Some of it comes late. */
  hubReceived(fraction: number): void {
    const { progress } = this.installation;
    // Half of the image gives 0.02 + 0.5 × 0.9 = 0.47. Only a higher value is shown, so a late
    // report cannot move the bar back.
    const reached = beginning + fraction * (whole - beginning);
    if (this.isSending && progress && reached > progress.fraction) this.installation.show(reached, progress.stage);
  }

  private async send(device: PinnedDevice, image: Uint8Array): Promise<void> {
    this.isSending = true;
    try {
      await sendHubImage(device, image, (sent, { isFast }) => {
        const share = sent / image.length;
        const manner = isFast ? 'Быстрая передача' : 'Передача прошивки';
        const stage = `${manner} · ${Math.round(share * 100)}%`;
        this.installation.show(beginning + share * (whole - beginning), stage);
      });
      // Stands inside the `try`, so that a device that has changed meanwhile also leads to the
      // abort and never to the commit.
      device.require();
    } catch (error) {
      // A failure of the abort itself is swallowed, as the caller needs the error that stopped the
      // transfer.
      await device.session.firmware.abortHubOta().catch(() => undefined);
      throw error;
    } finally {
      this.isSending = false;
    }
    this.installation.show(0.94, 'Проверяю образ и перезапускаю Target Hub…');
    await this.commit(device);
  }

  /** The hub may restart before its answer is out. */
  private async commit({ session }: PinnedDevice): Promise<void> {
    try {
      requireFleetOk(await session.firmware.endHubOta(), fleetOperations.hubFirmwareEnd);
    } catch (error) {
      // Either case only means that the answer is missing. Whether the image was accepted is
      // decided later, by the version after the restart.
      const isLostInRestart = error instanceof TimeoutError || (error instanceof TargetHubException && !session.open);
      if (!isLostInRestart) throw error;
    }
  }

  // --- The restart

  /** The connection finds the hub again by itself. */
  private async restarted(device: PinnedDevice): Promise<TargetHubSession> {
    this.hub.connection.reconnect(device.session);
    try {
      return await pollUntil(() => this.sessionAfter(device), restart);
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      throw new TargetHubException(
        'Образ передан, но запуск новой прошивки не подтверждён. Оставьте Target Hub включённым и телефон рядом; приложение восстановит связь автоматически.',
      );
    }
  }

  private sessionAfter(device: PinnedDevice): TargetHubSession | undefined {
    const { connection } = this.hub;
    const { session, fleetInfo } = connection;
    if (connection.disposed) throw new TargetHubException('Обновление Target Hub прервано');
    if (!session?.open || !fleetInfo) return undefined;
    // Another hub has answered: it is passed over, and the polling goes on.
    if (fleetInfo.serialNumber !== device.hubSerial) {
      connection.reconnect(session, { passesOver: true });
      return undefined;
    }
    // Both sources must name the same new boot, or facts from before the restart could be mixed
    // with the new session. The revision may arrive later still, so it is waited for too.
    const hasRestarted = session.info.bootId !== device.session.info.bootId && fleetInfo.bootId === session.info.bootId;
    return hasRestarted && session.firmwareRevision !== undefined ? session : undefined;
  }
}

function requireVersion(session: TargetHubSession, expected: string): void {
  const { firmwareRevision } = session;
  if (firmwareRevision !== expected) {
    throw new TargetHubException(
      `После перезапуска Target Hub сообщает версию ${firmwareRevision}, ожидалась ${expected}. Обновление не подтверждено: возможен откат.`,
    );
  }
  const version = TargetCatalogVersion.tryParse(expected);
  // 2.2.0 must announce the capability, 2.1.1 need not, and a version that cannot be parsed is not
  // held to it.
  const mustTell = version && unattendedSince && version.compareTo(unattendedSince) >= 0;
  if (mustTell && !session.offers(hubCapabilities.unattendedUpdate)) {
    throw new TargetHubException('Новая прошивка не подтвердила поддержку обновления без кнопок');
  }
}
