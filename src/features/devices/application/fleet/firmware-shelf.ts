import { SingleFlight } from '@/core/async';
import { StateError } from '@/core/errors';
import { isUpdating } from '@/features/devices/domain';
import { type BoardFirmwareType, type FirmwareRelease, releasesFor, updatesFor } from '@/features/firmware/domain';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from './board-link';
import { type FleetContext, knownBoard } from './context';

/** What firmware there is for each board. The catalog is loaded once, and anew when the operator looks. */
export class FirmwareShelf {
  private readonly fleet: FleetContext;
  private readonly loading = new SingleFlight<readonly BoardFirmwareType[]>();
  private types: readonly BoardFirmwareType[] | undefined;

  constructor(fleet: FleetContext) {
    this.fleet = fleet;
  }

  async updates(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    const link = this.idleBoard(deviceId);
    const { model, name, firmwareVersion } = link.snapshot;
    if (!(model?.trim() || name.trim()) || !firmwareVersion) {
      link.update({ firmwareUpdate: { phase: 'idle' } });
      return [];
    }
    link.update({ firmwareUpdate: { phase: 'checking' } });
    try {
      const updates = updatesFor(await this.catalog(), link.snapshot);
      const [newest] = updates;
      this.show(link, newest ? { phase: 'available', targetVersion: newest.version } : { phase: 'idle' });
      return updates;
    } catch (error) {
      this.show(link, { phase: 'failed', error: 'Не удалось проверить обновление' });
      throw error;
    }
  }

  async releases(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    const link = this.idleBoard(deviceId);
    return releasesFor(await this.reload(), link.snapshot);
  }

  async offers(link: BoardLink, wanted: FirmwareRelease): Promise<boolean> {
    const releases = releasesFor(await this.catalog(), link.snapshot);
    return releases.some(({ version, uri }) => version === wanted.version && uri === wanted.uri);
  }

  /**
   * Unasked, so without a complaint: without a network every board would show an error. The outcome of an update
   * stays until the operator has seen it.
   */
  async checkQuietly(link: BoardLink): Promise<void> {
    const { phase } = link.snapshot.firmwareUpdate;
    if (isUpdating(link.snapshot) || phase === 'success' || phase === 'failed') return;
    const catalog = await this.catalog().catch(() => undefined);
    const newest = catalog && updatesFor(catalog, link.snapshot)[0];
    this.show(link, newest ? { phase: 'available', targetVersion: newest.version } : { phase: 'idle' });
  }

  /** A check that ends late never covers the progress of an update. */
  private show(link: BoardLink, firmwareUpdate: BoardLink['snapshot']['firmwareUpdate']): void {
    if (!isUpdating(link.snapshot)) link.update({ firmwareUpdate });
  }

  private idleBoard(deviceId: BleId): BoardLink {
    const link = knownBoard(this.fleet, deviceId);
    if (isUpdating(link.snapshot)) throw new StateError('Обновление этой платы уже выполняется');
    return link;
  }

  private async catalog(): Promise<readonly BoardFirmwareType[]> {
    return this.types ?? this.reload();
  }

  private reload(): Promise<readonly BoardFirmwareType[]> {
    return this.loading.run(async () => {
      this.types = await this.fleet.options.firmwareCatalog.load();
      return this.types;
    });
  }
}
