/*
 * Shows the firmware releases for an opened device, with a line on the state of the catalogue and
 * a button for a file of one's own. The sheet redraws on the hub's notifications and at each
 * render reads the device's getters anew, so a changed link or target shows at once. CatalogState
 * picks the one message that matters, and a ReleaseRow stands for each release. Installing and
 * choosing a file are left to the callbacks of whoever opened the sheet.
 */
import CheckIcon from '@mui/icons-material/Check';
import DownloadIcon from '@mui/icons-material/Download';
import FileIcon from '@mui/icons-material/FileOpen';
import RefreshIcon from '@mui/icons-material/Refresh';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { unawaited } from '@/core/log';
import { usePacedNotifier } from '@/core/state';
import { dayText } from '@/core/text';
import { rangeTimeZoneLocation } from '@/core/time/zones';
import { Sheet } from '@/core/ui';
import type { TargetFirmwareRelease } from '../../hardware/domain';
import { hasNewerFirmware, isSameVersion } from '../hub/hub-state';
import type { OpenedDevice } from './opened-device';
import { FirmwareProgressLine } from './progress-line';

interface TargetFirmwareSheetProps {
  readonly device: OpenedDevice;
  /** Only what is newer than the device's own. */
  readonly onlyUpdates: boolean;
  /**
   * Called with the release of the tapped row; closing the sheet is up to the receiver.
   */
  readonly onInstall: (release: TargetFirmwareRelease) => void;
  readonly onChooseFile: () => void;
}

/** The firmware that the update server has for the hub, or for one target. */
export function TargetFirmwareSheet({ device, onlyUpdates, onInstall, onChooseFile }: TargetFirmwareSheetProps) {
  // The device itself notifies nobody. This subscription to its hub is what brings the getters
  // below up to date.
  const hub = usePacedNotifier(device.hub);
  const { offers } = hub.firmware;
  const { address, installedVersion, isSame } = device;
  // With onlyUpdates unset every release stays, older and installed ones included. Once the device
  // is no longer the same its releases are empty, and so is this list.
  const releases = device.releases.filter(({ version }) => !onlyUpdates || hasNewerFirmware(installedVersion, version));
  // Part of the test ids: 'hub' without an address, 'target-3' for address 3.
  const deviceId = address === undefined ? 'hub' : `target-${address}`;
  const name = address === undefined ? 'блока управления' : `мишени №${address}`;
  const title = onlyUpdates ? `Обновление ${name}` : `Все прошивки ${name}`;
  // The file button asks for phase 'ready' on top of mayInstall, because mayInstall also accepts
  // 'discovering' for a target. During discovery a release can thus be offered for installation
  // while the file button stays disabled.
  return (
    <Sheet
      testId="target-firmware-sheet"
      title={title}
      subtitle={installedVersion ? `Установлена версия ${installedVersion}` : 'Текущая версия неизвестна'}
      maxHeight={0.94}
      footer={
        <Stack spacing={1}>
          <FirmwareProgressLine progress={device.progress} />
          <Button
            data-testid={`${deviceId}-firmware-file`}
            startIcon={<FileIcon />}
            disabled={!device.mayInstall || hub.link.phase !== 'ready'}
            onClick={onChooseFile}
          >
            Выбрать файл вручную
          </Button>
          <Typography variant="caption" color="textSecondary" sx={{ textAlign: 'center' }}>
            {address === undefined ? 'Образ ESP32-S3 · .bin' : 'Пакет мишени STM32 · .fwpkg'}
          </Typography>
        </Stack>
      }
    >
      <Stack spacing={1.5} divider={<Divider />}>
        <Stack spacing={1}>
          <Button
            data-testid="target-firmware-check"
            startIcon={<RefreshIcon />}
            disabled={!isSame || offers.runningCheck !== undefined}
            onClick={() => unawaited(offers.checkFirmwareUpdates({ force: true }), 'look for new firmware')}
          >
            Проверить версии на сайте
          </Button>
          <CatalogState device={device} hasReleases={releases.length > 0} onlyUpdates={onlyUpdates} />
          {!device.mayConfigure && <Alert severity="info">Для установки нужны права настройки оборудования.</Alert>}
          {isSame && !device.canUpdate && (
            <Alert severity="info">Эта плата не поддерживает обновление по беспроводному каналу.</Alert>
          )}
        </Stack>
        {releases.map((release) => (
          <ReleaseRow
            key={release.version}
            testId={`${deviceId}-release-${release.version}`}
            release={release}
            isInstalled={isSameVersion(release.version, installedVersion)}
            onInstall={
              device.mayInstall && offers.canInstallFirmwareRelease(release, address)
                ? () => onInstall(release)
                : undefined
            }
          />
        ))}
      </Stack>
    </Sheet>
  );
}

interface CatalogStateProps {
  readonly device: OpenedDevice;
  readonly hasReleases: boolean;
  readonly onlyUpdates: boolean;
}

/**
 * The order of the checks is the order of importance: a running installation silences the rest,
 * then comes a changed device, a running check, a failed check and at last an empty list.
 */
function CatalogState({ device: { hub, isSame, progress }, hasReleases, onlyUpdates }: CatalogStateProps) {
  // What is being installed restarts its device: the progress says all there is to say.
  if (progress) return null;
  // Comes before the empty list: a changed device has no releases, and "no versions" would be the
  // wrong reason for that.
  if (!isSame) {
    return <Alert severity="warning">Подключение или мишень изменились. Закройте окно и откройте его заново.</Alert>;
  }
  // A check that runs again hides the error of the one before it until it ends.
  const { runningCheck, error } = hub.firmware.offers;
  if (runningCheck) {
    return (
      <Box role="status">
        <Typography variant="body2">Проверяю версии на сайте…</Typography>
        <LinearProgress sx={{ mt: 0.5 }} />
      </Box>
    );
  }
  // Shown even if releases are listed, since those may come from an earlier check.
  if (error) {
    return (
      <Alert data-testid="target-firmware-catalog-error" severity="warning">
        Сайт недоступен. Можно повторить проверку или выбрать файл вручную.
      </Alert>
    );
  }
  // The rows below speak for themselves, so a message is needed just for an empty list.
  if (hasReleases) return null;
  return (
    <Typography variant="body2">
      {onlyUpdates ? 'Новых версий прошивки нет.' : 'Совместимых версий на сайте пока нет.'}
    </Typography>
  );
}

interface ReleaseRowProps {
  readonly testId: string;
  readonly release: TargetFirmwareRelease;
  readonly isInstalled: boolean;
  /**
   * Undefined disables the button. On a release that is not installed it also changes the label to
   * "Недоступно".
   */
  readonly onInstall: (() => void) | undefined;
}

/**
 * The label and the disabled state are decided apart: an installed release reads "Установлена" but
 * can still be tapped when onInstall is there, which allows installing the same version again.
 */
function ReleaseRow({ testId, release, isInstalled, onInstall }: ReleaseRowProps) {
  const { version, description, sizeBytes, publishedAt } = release;
  // Rounded to whole units of 1024 bytes: 300000 bytes give 292.97 and are shown as 293.
  const size = `${Math.round(sizeBytes / 1024)} КБ`;
  // The date is written in UTC, so it is the same day for every reader. A description of nothing
  // but blanks falls back to the placeholder, and pre-line keeps the line breaks of a real one.
  return (
    <Box data-testid={testId}>
      <Typography sx={{ fontWeight: 700 }}>{`Версия ${version}${isInstalled ? ' · установлена' : ''}`}</Typography>
      <Typography variant="body2" sx={{ whiteSpace: 'pre-line', my: 0.5 }}>
        {description.trim() || 'Описание изменений не опубликовано.'}
      </Typography>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
        <Typography variant="caption" color="textSecondary">
          {publishedAt === undefined ? size : `${size} · ${dayText(publishedAt, rangeTimeZoneLocation('UTC'))}`}
        </Typography>
        <Button startIcon={isInstalled ? <CheckIcon /> : <DownloadIcon />} disabled={!onInstall} onClick={onInstall}>
          {isInstalled ? 'Установлена' : onInstall ? 'Начать загрузку' : 'Недоступно'}
        </Button>
      </Box>
    </Box>
  );
}
