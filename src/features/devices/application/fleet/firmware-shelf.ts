/*
 * Answers which firmware releases fit a board, from one catalog kept in memory for the whole
 * fleet. What a check finds goes into the board's `firmwareUpdate`, but not while an update of
 * that board runs. The install asks `offers` before it downloads anything.
 */
import { SingleFlight } from '@/core/async';
import { StateError } from '@/core/errors';
import { isUpdating } from '@/features/devices/domain';
import { type BoardFirmwareType, type FirmwareRelease, releasesFor, updatesFor } from '@/features/firmware/domain';
import type { BleId } from '@/platform/ports';
import { type FleetContext, knownBoard } from './context';
import type { FleetBoard } from './fleet-board';

/** What firmware there is for each board. The catalog is loaded once, and anew when the operator looks. */
export class FirmwareShelf {
  private readonly fleet: FleetContext;
  private readonly loading = new SingleFlight<readonly BoardFirmwareType[]>();
  /**
   * Nothing until a load has succeeded. A load that fails leaves the former catalog in place.
   */
  private types: readonly BoardFirmwareType[] | undefined;

  constructor(fleet: FleetContext) {
    this.fleet = fleet;
  }

  async updates(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    const board = this.idleBoard(deviceId);
    const { model, name, firmwareVersion } = board.snapshot;
    // A blank model will do if the name is not blank, but without a firmware version there is
    // nothing to compare. Such a board goes to `idle` with an empty list, and no catalog is
    // loaded.
    if (!(model?.trim() || name.trim()) || !firmwareVersion) {
      board.update({ firmwareUpdate: { phase: 'idle' } });
      return [];
    }
    board.update({ firmwareUpdate: { phase: 'checking' } });
    try {
      // The snapshot is read after the catalog has come, so what the board told meanwhile counts.
      const updates = updatesFor(await this.catalog(), board.snapshot);
      const [newest] = updates;
      this.show(board, newest ? { phase: 'available', targetVersion: newest.version } : { phase: 'idle' });
      return updates;
    } catch (error) {
      this.show(board, { phase: 'failed', error: 'Не удалось проверить обновление' });
      throw error;
    }
  }

  async releases(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    const board = this.idleBoard(deviceId);
    // Loads even when a catalog is kept, and the new one then serves the other methods too. A
    // failure goes to the caller and leaves the board's phase as it was.
    return releasesFor(await this.reload(), board.snapshot);
  }

  async offers(board: FleetBoard, wanted: FirmwareRelease): Promise<boolean> {
    const releases = releasesFor(await this.catalog(), board.snapshot);
    // Both must match: the same version under another `uri` is not the release that was offered.
    return releases.some(({ version, uri }) => version === wanted.version && uri === wanted.uri);
  }

  /**
   * Unasked, so without a complaint: without a network every board would show an error. The outcome of an update
   * stays until the operator has seen it.
   */
  async checkQuietly(board: FleetBoard): Promise<void> {
    const { phase } = board.snapshot.firmwareUpdate;
    if (isUpdating(board.snapshot) || phase === 'success' || phase === 'failed') return;
    // A failed load ends as `idle`, like a board without updates. It is not remembered, so the
    // next check tries again.
    const catalog = await this.catalog().catch(() => undefined);
    const newest = catalog && updatesFor(catalog, board.snapshot)[0];
    this.show(board, newest ? { phase: 'available', targetVersion: newest.version } : { phase: 'idle' });
  }

  /** A check that ends late never covers the progress of an update. */
  private show(board: FleetBoard, firmwareUpdate: FleetBoard['snapshot']['firmwareUpdate']): void {
    if (!isUpdating(board.snapshot)) board.update({ firmwareUpdate });
  }

  private idleBoard(deviceId: BleId): FleetBoard {
    const board = knownBoard(this.fleet, deviceId);
    // Thrown before the callers change anything, so the progress that is shown stays.
    if (isUpdating(board.snapshot)) throw new StateError('Обновление этой платы уже выполняется');
    return board;
  }

  private async catalog(): Promise<readonly BoardFirmwareType[]> {
    return this.types ?? this.reload();
  }

  private reload(): Promise<readonly BoardFirmwareType[]> {
    // Callers that come while a load runs share it: two boards checked at once before the first
    // catalog is there cost one load.
    return this.loading.run(async () => {
      this.types = await this.fleet.options.firmwareCatalog.load();
      return this.types;
    });
  }
}
