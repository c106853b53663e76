/*
 * Takes the operator from a board to an installed release: load the releases, let one be picked in
 * a sheet, ask for confirmation, install. Both entry points share this path and differ in the
 * question to the fleet and in the texts. A set in the state of the list holds the boards with an
 * open flow. Because the list may go off screen during any wait, the flow asks isShown again
 * before it goes on. An installation that has begun is not stopped by that; only its messages are
 * dropped.
 */
import ErrorIcon from '@mui/icons-material/Error';
import SystemUpdateAltIcon from '@mui/icons-material/SystemUpdateAlt';
import { StateError } from '@/core/errors';
import { logError } from '@/core/log';
import { openSheet, showSnack } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { FirmwareRelease } from '@/features/firmware/domain';
import { currentDevice, type DeviceList } from '../device-list/device-list';
import { gameErrorMessage } from '../device-list/messages';
import { modelLabel } from './board-labels';
import { confirmFirmwareInstall } from './install-dialog';
import type { OfferedReleases } from './release-look';
import { FirmwareReleaseSheet } from './release-sheet';

/**
 * The promise settles when the whole flow is over, or at once if the board already has one.
 */
type Flow = (list: DeviceList, board: KeloDeviceSnapshot) => Promise<void>;

/** Offers the releases that are newer than the board's firmware. */
export const openFirmwareUpdates: Flow = (list, board) => openFirmwareReleases(list, board, 'updates');

/** Offers every release for the board's model, older ones and those that are not recommended yet included. */
export const openAllFirmwareReleases: Flow = (list, board) => openFirmwareReleases(list, board, 'all');

/**
 * The `nothing` texts begin in lower case because they continue a sentence that starts with the
 * model of the board.
 */
const texts = {
  updates: {
    loading: 'Проверяем доступные обновления…',
    nothing: 'уже установлена последняя прошивка',
    failed: 'Не удалось проверить обновления. Проверьте интернет-соединение',
  },
  all: {
    loading: 'Загружаем каталог прошивок…',
    nothing: 'в каталоге пока нет прошивок',
    failed: 'Не удалось загрузить каталог прошивок. Проверьте интернет-соединение',
  },
} as const;

/** One at a time for each board, from the look into the catalog to the end of the installation. */
async function openFirmwareReleases(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  offer: OfferedReleases,
): Promise<void> {
  const { openFirmwareFlows } = list.state;
  // Nothing is awaited between the check and the add, so two quick taps cannot both get through.
  if (openFirmwareFlows.has(board.id)) return;
  openFirmwareFlows.add(board.id);
  try {
    const release = await chooseRelease(list, board, offer);
    if (release) await install(list, board, release);
  } finally {
    // Runs after a cancel, a failure and a success alike. A board left in the set could open no
    // further flow with this state.
    openFirmwareFlows.delete(board.id);
  }
}

async function chooseRelease(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  offer: OfferedReleases,
): Promise<FirmwareRelease | undefined> {
  const releases = await loadReleases(list, board, offer);
  // Undefined means that loading failed and the operator has been told. An empty list is a valid
  // answer and gets its own message below.
  if (!releases || !list.state.isShown) return undefined;
  if (releases.length === 0) {
    showFirmwareMessage(list, `Для ${modelLabel(board)} ${texts[offer].nothing}`);
    return undefined;
  }
  // The sheet closes with the picked release. Without one there is nothing to confirm, and the
  // flow ends silently.
  const release = await openSheet<FirmwareRelease>((close) => (
    <FirmwareReleaseSheet board={asShown(list, board)} offer={offer} releases={releases} onPick={close} />
  ));
  if (!release || !list.state.isShown) return undefined;
  // The sheet may have stood open for long, so the board is read anew. The question then goes by
  // its present values and by whether it has a game now.
  const current = asShown(list, board);
  const isConfirmed = await confirmFirmwareInstall(current, release, list.laneGames.hasSomeGame(current));
  // A yes that comes after the list has left the screen installs nothing.
  return isConfirmed && list.state.isShown ? release : undefined;
}

/** As it is now, on the lane of its card. */
function asShown(list: DeviceList, board: KeloDeviceSnapshot): KeloDeviceSnapshot {
  // The fleet has the fresh values, but the lane of a card is set in mergeDevices from the
  // server's record or the game in play. A card on lane 3 thus stays on lane 3 whatever the
  // fleet's snapshot says.
  return currentDevice(list, board).copyWith({ laneNumber: board.laneNumber });
}

/** Nothing after a failure, which the operator has read. */
async function loadReleases(
  list: DeviceList,
  { id }: KeloDeviceSnapshot,
  offer: OfferedReleases,
): Promise<readonly FirmwareRelease[] | undefined> {
  const { fleet } = list;
  // Undefined if the list is not on screen, hence the optional call at the end.
  const hideLoading = showFirmwareMessage(list, texts[offer].loading, { ms: 0 });
  try {
    // The await matters: a bare return of the promise would let a rejection pass the catch and
    // would hide the loading message at once.
    return await (offer === 'all' ? fleet.firmwareReleasesFor(id) : fleet.firmwareUpdatesFor(id));
  } catch (error) {
    logError('Firmware catalog loading failed', error);
    showFirmwareFailure(list, error, texts[offer].failed);
    return undefined;
  } finally {
    // After a failure the error message has already been shown, so this must take away the loading
    // message and no other.
    hideLoading?.();
  }
}

async function install(list: DeviceList, { id }: KeloDeviceSnapshot, release: FirmwareRelease): Promise<void> {
  showFirmwareMessage(list, `Начинаем установку версии ${release.version}…`);
  try {
    // False is no failure: the release was handed over, but the board has not come back yet. Only
    // a thrown error counts as failed.
    const isInstalled = await list.fleet.installFirmware(id, release);
    const isAwaited = 'передана, но плата ещё не вернулась. Её карточка покажет результат';
    showFirmwareMessage(list, `Прошивка ${release.version} ${isInstalled ? 'установлена' : isAwaited}`);
  } catch (error) {
    logError('Firmware installation failed', error);
    showFirmwareFailure(list, error, 'Не удалось установить прошивку. Проверьте питание и Bluetooth-соединение');
  }
}

/** A refusal of the fleet says itself what is in the way. */
function showFirmwareFailure({ state }: DeviceList, error: unknown, otherwise: string): void {
  // Other errors, such as a lost connection, are not worded for operators, so they get the
  // caller's text. The original goes to the log in either case.
  const text = error instanceof StateError ? gameErrorMessage(error) : otherwise;
  if (state.isShown) showSnack(text, { tone: 'error', icon: <ErrorIcon /> });
}

function showFirmwareMessage({ state }: DeviceList, text: string, { ms }: { ms?: number } = {}) {
  // Returns the function that hides the message, which loadReleases needs.
  return state.isShown ? showSnack(text, { icon: <SystemUpdateAltIcon />, ms }) : undefined;
}
