/*
 * Puts a firmware release on one board: the image is downloaded, sent over the board's link,
 * activated, and then checked against the version the board tells after it has come back. Progress
 * and outcome live in the `firmwareUpdate` of the board's snapshot, which the checks of the
 * firmware shelf write too. A board that stays away too long is left as `handedOver`, and
 * `settleInstallation` decides later, from what the board then says it runs.
 */
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { compareFirmwareVersions, type FirmwareRelease } from '@/features/firmware/domain';
import { type BoardLink, endsLink } from './board-link';
import { anyUpdating, type FailureTexts, type FleetContext, inWords, logPrefix, nextLink } from './context';
import type { FirmwareShelf } from './firmware-shelf';
import type { FleetBoard } from './fleet-board';

/**
 * How long a board may stay away after its activation. Running out is no failure: the install then
 * ends as `handedOver`.
 */
const returnMs = 70_000;
/** A link that breaks while the firmware goes over it is mostly back by then. */
const backMs = 20_000;
const mostLinks = 20;
const mostRestarts = 3;
const successMs = 3000;
const notTakenText = 'Новая версия не подтвердилась';
/**
 * Looked up by the `kind` of the error in `inWords`; a kind without an entry gets `otherwise`, and
 * a StateError keeps its own text.
 */
const failures: FailureTexts = {
  timeout: 'Обновление прервано по тайм-ауту',
  network: 'Нет соединения с сервером прошивок',
  disconnected: 'Плата отключилась во время обновления',
  rejected: 'Плата не приняла прошивку',
  otherwise: 'Не удалось обновить прошивку',
};

/** False: the board has all of it, but has not come back so far. Its next link tells what became of it. */
export async function installFirmware(
  fleet: FleetContext,
  shelf: FirmwareShelf,
  board: FleetBoard,
  release: FirmwareRelease,
): Promise<boolean> {
  if (anyUpdating(fleet)) throw new StateError('Другое обновление прошивки уже выполняется');
  if (!board.readyLink) throw new StateError('Для обновления дождитесь подключения платы');
  if (board.busy) throw new StateError('Дождитесь завершения команды запуска или остановки');
  const lease = fleet.options.maintenanceGate.acquire('прошивка привода');
  // Put back as the same object when the release is refused: the catch below knows a refusal by
  // that identity.
  const before = board.snapshot.firmwareUpdate;
  // Shown before the first wait: from here on no game starts and no other update begins.
  showStage(board, release, 'downloading', 0);
  try {
    if (!(await shelf.offers(board, release))) {
      board.update({ firmwareUpdate: before });
      throw new StateError('Эта прошивка не подходит выбранной плате');
    }
    const isInstalled = await install(fleet, board, release);
    if (isInstalled) showInstalled(fleet, shelf, board, release.version);
    else board.update({ firmwareUpdate: { phase: 'handedOver', resultVersion: release.version } });
    return isInstalled;
  } catch (error) {
    // Refused before anything was done, so the board shows what it showed before and no failure.
    if (error instanceof StateError && board.snapshot.firmwareUpdate === before) throw error;
    logFailure(`install firmware on ${board.id}`, error, logPrefix);
    const failure = inWords(error, failures);
    // `resultVersion` stays with the failure, so that `settleInstallation` can still turn it into
    // a success if the board comes back with that version.
    board.update({ firmwareUpdate: { phase: 'failed', resultVersion: release.version, error: failure.message } });
    throw failure;
  } finally {
    lease.release();
  }
}

function showStage(
  board: FleetBoard,
  { version }: FirmwareRelease,
  phase: 'downloading' | 'transferring' | 'installing',
  progress: number,
): void {
  board.update({ firmwareUpdate: { phase, targetVersion: version, resultVersion: version, progress } });
}

async function install(fleet: FleetContext, board: FleetBoard, release: FirmwareRelease): Promise<boolean> {
  const image = await fleet.options.firmwareCatalog.download(release, (fraction) =>
    showStage(board, release, 'downloading', fraction),
  );
  if (!board.readyLink) throw new StateError('Плата отключилась во время загрузки прошивки');
  showStage(board, release, 'transferring', 0);
  // The link that carried the last of the image, perhaps not the one it began on. Activation goes
  // over this one.
  let link = await upload(fleet, board, image, (fraction) => showStage(board, release, 'transferring', fraction));
  showStage(board, release, 'installing', 1);
  // Say the activation gets no answer and the board returns with the old version: it is activated
  // again over the new link, three times at most. Once an activation was confirmed, an old version
  // means at once that the update was not taken.
  for (let restarts = 1; ; restarts += 1) {
    const isToldSo = await activate(link);
    const next = await nextLink(fleet, board, link, { withinMs: returnMs });
    if (!next) return false;
    if (runs(board, release.version)) return true;
    if (isToldSo || restarts === mostRestarts) throw new StateError(notTakenText);
    link = next;
  }
}

/** The board keeps what it has when the link breaks, and goes on there. */
async function upload(
  fleet: FleetContext,
  board: FleetBoard,
  image: Uint8Array,
  progress: (fraction: number) => void,
): Promise<BoardLink> {
  // One pass for each link. A break on links 1 to 19 waits for the next one, a break on the 20th
  // is thrown, and so is an error that does not end the link. When no link comes back in time, the
  // check at the top of the next pass throws.
  for (let links = 1, link = board.readyLink; ; links += 1) {
    if (!link) throw new StateError('Плата отключилась во время обновления');
    try {
      await link.besides((connection) => connection.uploadFirmware(image, progress));
      return link;
    } catch (error) {
      if (!endsLink(error) || links === mostLinks) throw error;
      link.hangUp();
      link = await nextLink(fleet, board, link, { withinMs: backMs });
    }
  }
}

/** False: nobody knows whether the board has heard it. */
async function activate(link: BoardLink): Promise<boolean> {
  try {
    await link.run((connection) => connection.activateFirmware());
    return true;
  } catch (error) {
    // Without an answer the board may still have restarted into the new version, so `install`
    // judges by what it runs afterwards.
    if (!endsLink(error)) throw error;
    return false;
  }
}

function runs({ snapshot: { firmwareVersion } }: FleetBoard, version: string): boolean {
  // An unknown version counts as not running it, and so does a newer one: 1.5.0 on the board does
  // not confirm 1.4.0.
  return firmwareVersion !== undefined && compareFirmwareVersions(firmwareVersion, version) === 0;
}

/** For a board that has just told what runs on it: it may have come back late, and another console was faster. */
export function settleInstallation(fleet: FleetContext, shelf: FirmwareShelf, board: FleetBoard): void {
  const { phase, resultVersion } = board.snapshot.firmwareUpdate;
  // A failed check for updates carries no `resultVersion` and is left alone here.
  if ((phase !== 'failed' && phase !== 'handedOver') || !resultVersion) return;
  if (runs(board, resultVersion)) showInstalled(fleet, shelf, board, resultVersion);
  else if (phase === 'handedOver')
    board.update({ firmwareUpdate: { phase: 'failed', resultVersion, error: notTakenText } });
}

function showInstalled(fleet: FleetContext, shelf: FirmwareShelf, board: FleetBoard, resultVersion: string): void {
  board.update({ firmwareUpdate: { phase: 'success', resultVersion } });
  fleet.schedule.after(successMs, () => lookForMore(shelf, board));
}

function lookForMore(shelf: FirmwareShelf, board: FleetBoard): void {
  if (board.snapshot.firmwareUpdate.phase !== 'success') return;
  // Leaves `success` first, because `checkQuietly` returns at once in that phase.
  board.update({ firmwareUpdate: { phase: 'idle' } });
  unawaited(shelf.checkQuietly(board), `check the firmware of ${board.id}`, logPrefix);
}
