/*
 * Shows the releases offered for a board as a sheet of tiles and reports the one tapped through
 * onPick. Neither the choice of releases nor their order is made here: both come from the caller,
 * and the first in the list is treated as the leading one. Each tile gets its look ready from
 * releaseLook and only translates it into colours, icons and a disabled state.
 */
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import SystemUpdateAltIcon from '@mui/icons-material/SystemUpdateAlt';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { smallPrint, surfaces, toneColour } from '@/core/theme/app-theme';
import { Sheet } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { FirmwareRelease } from '@/features/firmware/domain';
import { spokenLane } from '../card/game-control';
import { firmwareVersionLabel, modelLabel } from './board-labels';
import { type OfferedReleases, type ReleaseLook, releaseLook } from './release-look';

/**
 * The releases need distinct versions, because the version is the key and the test id of a tile.
 * Their order matters beyond the layout: index 0 becomes isFirst and can earn the "recommended" or
 * "newest" badge.
 */
interface FirmwareReleaseSheetProps {
  readonly board: KeloDeviceSnapshot;
  readonly offer: OfferedReleases;
  /** In the order shown. */
  readonly releases: readonly FirmwareRelease[];
  /**
   * Called on each tap of a tile that is not installed. The tap does nothing else here, so what
   * follows, closing the sheet included, is up to the caller.
   */
  readonly onPick: (release: FirmwareRelease) => void;
}

/** Picks a firmware for a board. It installs nothing itself. */
export function FirmwareReleaseSheet({ board, offer, releases, onPick }: FirmwareReleaseSheetProps) {
  return (
    <Sheet
      testId="firmware-release-sheet"
      height={0.78}
      icon={<SystemUpdateAltIcon />}
      title={offer === 'all' ? 'Все прошивки' : 'Доступные обновления'}
      subtitle={
        <Box sx={{ whiteSpace: 'pre-line' }}>{`${spokenLane(board)}\n${subtitle(board, offer, releases)}`}</Box>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
        {releases.map((release, index) => (
          <ReleaseTile
            key={release.version}
            release={release}
            look={releaseLook(release, { offer, isFirst: index === 0, installedVersion: board.firmwareVersion })}
            onPick={() => onPick(release)}
          />
        ))}
      </Box>
    </Sheet>
  );
}

/**
 * Gives one line, or two when every release is listed and a current version is known. The line
 * breaks show only because the box around this text uses pre-line.
 */
function subtitle(board: KeloDeviceSnapshot, offer: OfferedReleases, releases: readonly FirmwareRelease[]): string {
  const installed = `${modelLabel(board)}  •  сейчас ${firmwareVersionLabel(board.firmwareVersion)}`;
  // Takes the catalog's version from the first release that carries one, on the understanding that
  // the releases of one list share it. With an empty list there is none, and the second line is
  // left out.
  const current = releases.find(({ catalogLastVersion }) => catalogLastVersion)?.catalogLastVersion;
  return offer === 'all' && current ? `${installed}\nАктуальная по каталогу: ${current}` : installed;
}

interface ReleaseTileProps {
  readonly release: FirmwareRelease;
  readonly look: ReleaseLook;
  readonly onPick: () => void;
}

/**
 * An installed release is disabled, so it cannot be picked, and shows a check mark instead of the
 * arrow. The aria-label replaces the tile's content as its spoken name, hence the badge is
 * repeated there in lower case: "Прошивка 1.4.0, доступна". The inner elements are spans because a
 * button may not contain block elements.
 */
function ReleaseTile({ release: { version, description }, look, onPick }: ReleaseTileProps) {
  // The tone colours the whole button, and the version's background and the badge take it over
  // through currentColor. The outline is separate and falls back to the divider colour.
  const { badge, tone, outline, isInstalled } = look;
  // A description of nothing but spaces becomes empty here, so the greyed fallback text appears
  // instead of a blank tile.
  const notes = description.trim();
  return (
    <ButtonBase
      data-testid={`firmware-release-${version}`}
      aria-label={`Прошивка ${version}${badge ? `, ${badge.toLowerCase()}` : ''}`}
      disabled={isInstalled}
      onClick={onPick}
      sx={{
        p: 1.5,
        gap: 1.5,
        minHeight: 64,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: outline ? toneColour[outline] : 'divider',
        color: toneColour[tone],
        bgcolor: surfaces.faint,
        '&:active': { filter: 'brightness(1.4)' },
      }}
    >
      <Typography
        component="span"
        sx={{
          flex: 'none',
          minWidth: 72,
          px: 1,
          py: 0.75,
          borderRadius: 1,
          textAlign: 'center',
          fontWeight: 700,
          bgcolor: 'color-mix(in srgb, currentColor 14%, transparent)',
        }}
      >
        {version}
      </Typography>
      <Box component="span" sx={{ flex: 1, minWidth: 0, display: 'block' }}>
        {badge && (
          <Typography component="span" sx={{ display: 'block', fontSize: smallPrint(11), fontWeight: 700, mb: 0.25 }}>
            {badge}
          </Typography>
        )}
        <Typography
          variant="body2"
          component="span"
          color={notes ? 'textPrimary' : 'textSecondary'}
          sx={{ display: 'block', whiteSpace: 'pre-line', overflowWrap: 'anywhere' }}
        >
          {notes || 'Описание для этой версии не указано'}
        </Typography>
      </Box>
      {isInstalled ? <CheckCircleIcon /> : <ChevronRightIcon sx={{ color: 'text.secondary' }} />}
    </ButtonBase>
  );
}
