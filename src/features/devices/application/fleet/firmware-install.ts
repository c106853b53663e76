import { StateError, TimeoutError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { compareFirmwareVersions, type FirmwareRelease } from '@/features/firmware/domain';
import { BoardLinkError } from '@/platform/board-connection';
import { type BleId, HttpError } from '@/platform/ports';
import type { BoardLink } from './board-link';
import { type BoardSession, isUnanswered } from './board-session';
import type { Connector } from './connector';
import { anyUpdating, becomes, type FleetContext, knownBoard, logPrefix, nextSession } from './context';
import type { FirmwareShelf } from './firmware-shelf';

const returnMs = 70_000;
/** So soon a board that was told to restart does so. */
const restartMs = 1000;
/** A link that breaks while the firmware goes over it is mostly back by then. */
const nextLinkMs = 20_000;
const mostLinks = 20;
const mostRestarts = 3;
const successMs = 3000;
const notTakenText = 'Новая версия не подтвердилась';

/** False: the board has all of it, but has not come back so far. Its next link tells what became of it. */
export async function installFirmware(
  fleet: FleetContext,
  { firmware: shelf, connector }: { readonly firmware: FirmwareShelf; readonly connector: Connector },
  deviceId: BleId,
  release: FirmwareRelease,
): Promise<boolean> {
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
    const isInstalled = await install(fleet, connector, link, release);
    if (isInstalled) showInstalled(fleet, shelf, link, release.version);
    else link.update({ firmwareUpdate: { phase: 'handedOver', resultVersion: release.version } });
    return isInstalled;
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
): Promise<boolean> {
  const image = await fleet.options.firmwareCatalog.download(release, (fraction) =>
    showStage(link, release, 'downloading', fraction),
  );
  if (!link.readySession) throw new StateError('Плата отключилась во время загрузки прошивки');
  showStage(link, release, 'transferring', 0);
  let session = await upload(fleet, link, image, (fraction) => showStage(link, release, 'transferring', fraction));
  showStage(link, release, 'installing', 1);
  for (let restarts = 1; ; restarts += 1) {
    const isToldSo = await activate(session);
    await callBack(fleet, connector, link, session);
    const next = await nextSession(fleet, link, { after: session, withinMs: returnMs });
    if (!next) return false;
    if (runs(link, release.version)) return true;
    if (isToldSo || restarts === mostRestarts) throw new StateError(notTakenText);
    session = next;
  }
}

/** The board keeps what it has when the link breaks, and goes on there. */
async function upload(
  fleet: FleetContext,
  link: BoardLink,
  image: Uint8Array,
  progress: (fraction: number) => void,
): Promise<BoardSession> {
  for (let links = 1, session = link.readySession; ; links += 1) {
    if (!session) throw new StateError('Плата отключилась во время обновления');
    try {
      await session.besides((connection) => connection.uploadFirmware(image, progress));
      return session;
    } catch (error) {
      if (!isBroken(session, error) || links === mostLinks) throw error;
      session.hangUp();
      session = await nextSession(fleet, link, { after: session, withinMs: nextLinkMs });
    }
  }
}

/** False: nobody knows whether the board has heard it. */
async function activate(session: BoardSession): Promise<boolean> {
  try {
    await session.run((connection) => connection.activateFirmware());
    return true;
  } catch (error) {
    if (!isBroken(session, error)) throw error;
    return false;
  }
}

function isBroken(session: BoardSession, error: unknown): boolean {
  return !session.open || isUnanswered(error);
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
  if (await becomes(fleet, () => link.session !== session, returnMs)) connector.want(link);
}

function runs({ snapshot: { firmwareVersion } }: BoardLink, version: string): boolean {
  return firmwareVersion !== undefined && compareFirmwareVersions(firmwareVersion, version) === 0;
}

/** For a board that has just told what runs on it: it may have come back late, and another console was faster. */
export function settleInstallation(fleet: FleetContext, shelf: FirmwareShelf, link: BoardLink): void {
  const { phase, resultVersion } = link.snapshot.firmwareUpdate;
  if ((phase !== 'failed' && phase !== 'handedOver') || !resultVersion) return;
  if (runs(link, resultVersion)) showInstalled(fleet, shelf, link, resultVersion);
  else if (phase === 'handedOver')
    link.update({ firmwareUpdate: { phase: 'failed', resultVersion, error: notTakenText } });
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
