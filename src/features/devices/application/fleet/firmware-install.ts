import { StateError, TimeoutError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { compareFirmwareVersions, type FirmwareRelease } from '@/features/firmware/domain';
import { BoardLinkError } from '@/platform/board-connection';
import { type BleId, HttpError } from '@/platform/ports';
import type { ArrivalParts } from './board-arrival';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { Connector } from './connector';
import { anyUpdating, becomes, type FleetContext, knownBoard, logPrefix } from './context';
import type { FirmwareShelf } from './firmware-shelf';

const returnMs = 70_000;
/** So soon a board that was told to restart does so. */
const restartMs = 1000;
const versionReads = { count: 3, everyMs: 2000 };
const successMs = 3000;

export async function installFirmware(
  fleet: FleetContext,
  { firmware: shelf, connector }: Pick<ArrivalParts, 'firmware' | 'connector'>,
  deviceId: BleId,
  release: FirmwareRelease,
): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  if (anyUpdating(fleet)) throw new StateError('Другое обновление прошивки уже выполняется');
  if (!link.readySession) throw new StateError('Для обновления дождитесь подключения платы');
  if (link.busy) throw new StateError('Дождитесь завершения команды запуска или остановки');
  const lease = fleet.options.maintenanceGate.acquire('прошивка привода');
  const before = link.snapshot.firmwareUpdate;
  // Shown before the first wait: from here on no game starts and no other update begins.
  showStage(link, release, 'downloading', 0);
  try {
    if (!(await shelf.offers(link, release))) {
      link.update({ firmwareUpdate: before });
      throw new StateError('Эта прошивка не подходит выбранной плате');
    }
    await install(fleet, connector, link, release);
    showInstalled(fleet, shelf, link, release.version);
  } catch (error) {
    if (error instanceof StateError && link.snapshot.firmwareUpdate === before) throw error;
    logFailure(`install firmware on ${deviceId}`, error, logPrefix);
    const text = failureText(error);
    link.update({ firmwareUpdate: { phase: 'failed', resultVersion: release.version, error: text } });
    throw new StateError(text);
  } finally {
    lease.release();
  }
}

function showStage(
  link: BoardLink,
  { version }: FirmwareRelease,
  phase: 'downloading' | 'transferring' | 'installing',
  progress: number,
): void {
  link.update({ firmwareUpdate: { phase, targetVersion: version, resultVersion: version, progress } });
}

async function install(
  fleet: FleetContext,
  connector: Connector,
  link: BoardLink,
  release: FirmwareRelease,
): Promise<void> {
  const image = await fleet.options.firmwareCatalog.download(release, (fraction) =>
    showStage(link, release, 'downloading', fraction),
  );
  const session = link.readySession;
  if (!session) throw new StateError('Плата отключилась во время загрузки прошивки');
  showStage(link, release, 'transferring', 0);
  await session.besides((connection) =>
    connection.uploadFirmware(image, (fraction) => showStage(link, release, 'transferring', fraction)),
  );
  showStage(link, release, 'installing', 1);
  await session
    .run((connection) => connection.activateFirmware())
    .catch((error) => {
      // The board may restart before it answers.
      if (session.open) throw error;
    });
  await callBack(fleet, connector, link, session);
  await requireVersion(fleet, link, release, session);
}

/** The radio takes seconds to notice that the board has gone, and other consoles hear it when it comes back. */
async function callBack(
  fleet: FleetContext,
  connector: Connector,
  link: BoardLink,
  session: BoardSession,
): Promise<void> {
  await fleet.schedule.pause(restartMs);
  session.hangUp();
  if (await becomes(fleet, () => !link.session, returnMs)) connector.chosen(link);
}

async function requireVersion(
  fleet: FleetContext,
  link: BoardLink,
  { version }: FirmwareRelease,
  old: BoardSession,
): Promise<void> {
  const hasReturned = () => link.readySession !== undefined && link.readySession !== old;
  if (!(await becomes(fleet, hasReturned, returnMs)))
    throw new StateError('Плата не вернулась: она выключена или на связи с другим планшетом');
  for (let read = 0; read < versionReads.count; read += 1) {
    if (read > 0) await fleet.schedule.pause(versionReads.everyMs);
    const identity = await link.readySession?.run((connection) => connection.readIdentity());
    if (identity?.firmwareVersion && compareFirmwareVersions(identity.firmwareVersion, version) === 0) {
      link.update({ firmwareVersion: identity.firmwareVersion.trim() });
      return;
    }
  }
  throw new StateError('Новая версия не подтвердилась');
}

/** For a board that comes back late: another console may have been faster. */
export function recogniseInstalled(fleet: FleetContext, shelf: FirmwareShelf, link: BoardLink): void {
  const { firmwareUpdate, firmwareVersion } = link.snapshot;
  const { phase, resultVersion } = firmwareUpdate;
  if (phase !== 'failed' || !resultVersion || !firmwareVersion) return;
  if (compareFirmwareVersions(firmwareVersion, resultVersion) !== 0) return;
  showInstalled(fleet, shelf, link, resultVersion);
}

function showInstalled(fleet: FleetContext, shelf: FirmwareShelf, link: BoardLink, resultVersion: string): void {
  link.update({ firmwareUpdate: { phase: 'success', resultVersion } });
  fleet.schedule.after(successMs, () => lookForMore(shelf, link));
}

function lookForMore(shelf: FirmwareShelf, link: BoardLink): void {
  if (link.snapshot.firmwareUpdate.phase !== 'success') return;
  link.update({ firmwareUpdate: { phase: 'idle' } });
  unawaited(shelf.checkQuietly(link), `check the firmware of ${link.id}`, logPrefix);
}

function failureText(error: unknown): string {
  if (error instanceof StateError) return error.message;
  if (error instanceof TimeoutError || hasKind(error, 'timeout')) return 'Обновление прервано по тайм-ауту';
  if (hasKind(error, 'network')) return 'Нет соединения с сервером прошивок';
  if (hasKind(error, 'disconnected')) return 'Плата отключилась во время обновления';
  if (hasKind(error, 'rejected')) return 'Плата не приняла прошивку';
  return 'Не удалось обновить прошивку';
}

function hasKind(error: unknown, kind: string): boolean {
  return (error instanceof BoardLinkError || error instanceof HttpError) && error.kind === kind;
}
