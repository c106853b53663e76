/*
 * Opens the firmware sheet for the hub or one target and carries out what is chosen there. A
 * release goes through installRelease or the caller's onUpdateTarget, a file through installFile
 * or installHubFile. All of them share the OpenedDevice made at the start, so after each wait the
 * file paths can tell whether the same device is still there. Failures end as a snack in
 * tellFailure, successes in tellInstalled.
 */
import { confirmDialog, openSheet, showSnack } from '@/core/ui';
import { hubCapabilities } from '@/platform/hub-wire';
import type { FilePicker } from '@/platform/ports';
import type { TargetHub } from '../../hardware/application/target-hub';
import {
  TargetCatalogVersion,
  TargetFirmwarePackage,
  type TargetFirmwareRelease,
  TargetHubException,
  validateTargetHubImage,
} from '../../hardware/domain';
import type { TargetAccess } from '../details/opened-target';
import { targetErrorText } from '../target-error-text';
import { TargetFirmwareSheet } from './firmware-sheet';
import { OpenedDevice } from './opened-device';

interface FirmwareSheetQuestion {
  readonly hub: TargetHub;
  readonly access: TargetAccess;
  readonly files: FilePicker;
  /** None: the hub itself. */
  readonly address?: number;
  readonly onlyUpdates?: boolean;
  /** Brings the target to its newest release, with the progress to be seen and without another question. */
  readonly onUpdateTarget?: (address: number) => void;
}

/** Ends when the sheet is closed; an installation goes on. */
export async function showTargetFirmwareSheet(question: FirmwareSheetQuestion): Promise<void> {
  const { hub, access, files, address, onlyUpdates = false } = question;
  // Made before anything is awaited, since it remembers the session and target of this moment.
  const device = new OpenedDevice(hub, access, address);
  // Not awaited, so the sheet opens at once and fills in when the check ends.
  void tellFailure(() => hub.firmware.offers.checkFirmwareUpdates());
  await openSheet((close) => (
    <TargetFirmwareSheet
      device={device}
      onlyUpdates={onlyUpdates}
      onInstall={(release) => {
        // Whatever shows the target's installation comes next; the hub's progress is shown in the sheet.
        if (address !== undefined) close();
        // Compared by checksum, not by version. Without an update the left side is undefined and
        // the release counts as not the newest.
        const isNewest =
          address !== undefined && hub.firmware.offers.targetFirmwareUpdate(address)?.sha256 === release.sha256;
        // The caller's way knows just the newest release; an older one, or the hub's, is installed
        // from here.
        if (isNewest && question.onUpdateTarget) question.onUpdateTarget(address);
        else void installRelease(device, release);
      }}
      onChooseFile={() => {
        // The device outlives the sheet, so the installation can go on with it after closing.
        close();
        void tellFailure(() => (address === undefined ? installHubFile(device, files) : installFile(device, files)));
      }}
    />
  ));
}

/**
 * Turns a rejection into a snack, which lets callers drop the promise with void.
 */
async function tellFailure(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    showSnack(targetErrorText(error), { tone: 'error' });
  }
}

function tellInstalled({ address }: OpenedDevice): void {
  showSnack(`Прошивка ${address === undefined ? 'Target Hub' : 'мишени'} обновлена и проверена`, { tone: 'success' });
}

/**
 * The question is handed over as a callback and not asked here, because its text speaks of a file
 * already downloaded. For the hub neither an address nor a question is passed.
 */
function installRelease(device: OpenedDevice, release: TargetFirmwareRelease): Promise<void> {
  const { hub, address } = device;
  const confirmInstall = () =>
    confirmDialog({
      testId: 'target-firmware-question',
      title: `Обновить мишень №${address} до ${release.version}?`,
      text: 'Файл скачан и проверен. Не отключайте питание до завершения.\n\nМишень должна быть неподвижна; приложение проверит её состояние.',
      confirm: 'Установить',
    });
  return tellFailure(async () => {
    const options = address === undefined ? {} : { targetAddress: address, confirmInstall };
    // A falsy result ends quietly: neither success nor failure is told.
    if (await hub.firmware.installFirmwareRelease(release, options)) tellInstalled(device);
  });
}

async function installFile(device: OpenedDevice, files: FilePicker): Promise<void> {
  // The version is read before the picker opens, to be compared with the one found afterwards.
  const { address, installedVersion } = device;
  const bytes = await files.pick('fwpkg');
  // A cancelled picker ends without a word.
  if (!bytes || address === undefined) return;
  // A wrong file is no trouble of the hub's, whose screen would go on showing it.
  TargetFirmwarePackage.decode(bytes);
  // isSame covers the session and the uid, not the version. A target that went from 1.8.0 to 1.9.0
  // while the picker was open is still the same one, yet the choice was made for its old state.
  if (!device.isSame || device.installedVersion !== installedVersion) {
    throw new TargetHubException('Подключение или мишень изменились. Повторите выбор');
  }
  await device.hub.firmware.updateTargetFirmware(address, bytes);
  tellInstalled(device);
}

async function installHubFile(device: OpenedDevice, files: FilePicker): Promise<void> {
  const image = await files.pick('bin');
  if (!image) return;
  // Checked before the question, which needs the version found in the image.
  const version = validateTargetHubImage(image);
  // Called after each wait, for the picker and for the answer, as the link can change during
  // either.
  const requireSame = () => {
    if (!device.isSame) throw new TargetHubException('Подключение изменилось. Выберите прошивку заново');
  };
  requireSame();
  const isWanted = await confirmDialog({
    title: `Установить ${version} на Target Hub?`,
    text: hubUpdateInstructions(device.hub.link.session, version),
    confirm: 'Установить',
  });
  if (!isWanted) return;
  requireSame();
  await device.hub.firmware.updateHubFirmware(image);
  tellInstalled(device);
}

/** From here on the hub restarts into new firmware without a hand on its button. */
const firstUnattended = TargetCatalogVersion.tryParse('2.1.2');

function hubUpdateInstructions(session: TargetHub['link']['session'], version: string): string {
  // Without a session the capability counts as absent, and the text speaks of confirmation by
  // hand.
  const instructions = session?.offers(hubCapabilities.unattendedUpdate)
    ? 'Target Hub перезапустится автоматически. Приложение восстановит связь и проверит версию. Оставьте питание включённым и телефон рядом; нажимать кнопки на плате не нужно.'
    : 'Текущая прошивка требует физического подтверждения обновления. Для обновлений без кнопок сначала установите новую прошивку Target Hub через USB — это нужно только один раз.';
  const chosen = TargetCatalogVersion.tryParse(version);
  // 2.1.1 is below 2.1.2 and gets the warning; 2.1.2 itself does not. A version that cannot be
  // parsed gets none either.
  if (!chosen || !firstUnattended || chosen.compareTo(firstUnattended) >= 0) return instructions;
  return `${instructions}\n\nВнимание: версия ${version} возвращает старый режим — для следующих обновлений снова потребуется физическое подтверждение или прошивка через USB.`;
}
