/*
 * Takes a catalog release from the operator's choice to the installer for the hub or for one
 * target. The device is pinned first, then the file is downloaded or reused, discovery is awaited
 * for a target, and the operator may be asked to confirm. Each of these waits can outlast the
 * device, so the pin is checked again before the next step. What is under way is kept in one
 * field, which is replaced as a whole and announced through the hub's news.
 */
import { pollUntil } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { UpdateServerException } from '@/core/update/update-server';
import { HttpError } from '@/platform/ports';
import {
  FirmwareSiteException,
  type TargetFirmwareRelease,
  TargetHubBusyException,
  TargetHubException,
} from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { FirmwareOffers } from './firmware-offers';
import type { HubInstallation } from './hub-installation';
import { PinnedDevice } from './pinned-device';
import type { TargetInstallation } from './target-installation';

/**
 * Looks every 100 ms and gives up after 150 seconds.
 */
const discovery = { everyMs: 100, withinMs: 150_000 };

export interface ReleaseOrder {
  /** None: for the hub. */
  readonly targetAddress?: number;
  /**
   * Optional for the hub, but choose refuses a target order without it.
   */
  readonly confirmInstall?: () => Promise<boolean>;
}

interface Running {
  readonly address: number | undefined;
  /** Of the download; none once it is there. */
  readonly progress?: number;
  readonly text?: string;
}

interface Installers {
  readonly offers: FirmwareOffers;
  readonly targets: TargetInstallation;
  readonly hubs: HubInstallation;
}

/** Fetches a release of the catalog and installs it. */
export class ReleaseInstallation {
  private readonly hub: HubParts;
  private readonly installers: Installers;
  private current: Running | undefined;
  /** The last file: the next device mostly gets the same. */
  private fetched: { readonly sha256: string; readonly file: Uint8Array } | undefined;

  constructor(hub: HubParts, installers: Installers) {
    this.hub = hub;
    this.installers = installers;
  }

  get running(): Running | undefined {
    return this.current;
  }

  /** False when the operator decided against it. */
  async install(release: TargetFirmwareRelease, order: ReleaseOrder = {}): Promise<boolean> {
    const { traffic, inventory, connection, news } = this.hub;
    // Stands before the try: a refusal here leaves the running state, the traffic and the news
    // untouched.
    const device = this.choose(release, order);
    const stopDownload = traffic.occupy('download');
    try {
      news.clearError();
      const file = await this.download(release, order);
      // Only a target can have been chosen while discovery was still going on; for the hub, choose
      // already demanded the ready phase.
      if (order.targetAddress !== undefined) await this.untilDiscovered(device);
      device.require();
      this.show(order, {
        text: `Прошивка проверена. ${order.confirmInstall ? 'Ожидаю подтверждения' : 'Начинаю обновление…'}`,
      });
      if (order.confirmInstall && !(await order.confirmInstall())) return false;
      // The operator may take any time to answer, so what was true before the question is checked
      // once more.
      device.require();
      this.show(order, {});
      // The download gives up its hold before the installer takes over. The finally block calls
      // this again for the paths that end earlier.
      stopDownload();
      await this.hand(device, file, release);
      return true;
    } catch (error) {
      // An unreachable site was already passed to the offers in download, so it is not put into
      // the news as well; the caller still gets the exception.
      if (!connection.disposed && !(error instanceof FirmwareSiteException)) news.fail(error);
      throw error;
    } finally {
      this.current = undefined;
      stopDownload();
      inventory.resumeAfterFirmware({ isFresh: false });
      news.changed();
    }
  }

  private choose(release: TargetFirmwareRelease, { targetAddress, confirmInstall }: ReleaseOrder): PinnedDevice {
    if (this.current) throw new TargetHubBusyException('Загрузка прошивки сейчас недоступна');
    if (!this.installers.offers.canInstallFirmwareRelease(release, targetAddress)) {
      throw new TargetHubException('Список обновлений изменился. Выберите прошивку заново');
    }
    if (targetAddress !== undefined && !confirmInstall) {
      throw new TargetHubException('Обновление мишени требует подтверждения');
    }
    // A target may be pinned during discovery because install waits for the end of it later; the
    // hub gets no such allowance.
    return PinnedDevice.choose(this.hub, targetAddress, { duringDiscovery: targetAddress !== undefined });
  }

  private async download(release: TargetFirmwareRelease, order: ReleaseOrder): Promise<Uint8Array> {
    const { sha256 } = release;
    // Matched by hash and not by version, so a release with the same version but another file is
    // downloaded anew. Only the last finished download is kept.
    if (this.fetched?.sha256 === sha256) return this.fetched.file;
    const text = `Скачиваю ${release.version} с сайта…`;
    this.show(order, { progress: 0, text });
    try {
      const file = await this.hub.options.firmwareCatalog.download(release, (progress) => {
        // A late callback must not bring the progress back once a later stage is shown. Progress 0
        // counts as loading, since the test is for undefined and not for a falsy value.
        const isLoading = this.current?.progress !== undefined;
        if (isLoading) this.show(order, { progress, text });
      });
      this.fetched = { sha256, file };
      return file;
    } catch (error) {
      if (!isOutOfReach(error)) throw error;
      this.installers.offers.siteIsOut(error);
      throw new FirmwareSiteException();
    }
  }

  private async untilDiscovered(device: PinnedDevice): Promise<void> {
    const { connection } = this.hub;
    const isDiscovered = () => {
      // Throws out of the polling when the device changes, so a lost hub does not have to wait for
      // the timeout.
      device.require({ duringDiscovery: true });
      // Undefined, not false, is what keeps the polling going.
      return connection.phase === 'ready' || undefined;
    };
    if (isDiscovered()) return;
    this.show({ targetAddress: device.address }, { text: 'Прошивка проверена. Завершаю опрос мишеней…' });
    try {
      await pollUntil(isDiscovered, discovery);
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      throw new TimeoutError('Target Hub inventory scan did not complete before firmware install');
    }
  }

  private hand(device: PinnedDevice, file: Uint8Array, release: TargetFirmwareRelease): Promise<void> {
    const { targets, hubs } = this.installers;
    const { address } = device;
    // Compared with undefined, so that an address of 0 would still mean a target.
    return address === undefined
      ? hubs.install(device, file, release)
      : targets.install(address, { device, file, release });
  }

  private show({ targetAddress: address }: ReleaseOrder, shown: Pick<Running, 'progress' | 'text'>): void {
    // Fields left out of shown disappear: show(order, {}) keeps the address and drops both text
    // and progress.
    this.current = { address, ...shown };
    this.hub.news.changed();
  }
}

function isOutOfReach(error: unknown): boolean {
  // An update server status of 503 counts as an outage of the site, while 404 reaches the caller
  // unchanged.
  return error instanceof HttpError || (error instanceof UpdateServerException && error.statusCode >= 500);
}
