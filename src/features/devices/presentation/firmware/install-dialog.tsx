/*
 * Puts the firmware install question on screen and gives back the operator's answer as a promise.
 * The data comes from installQuestion as plain text and tones. The rows and boxes below only give
 * it layout, icons and colour before confirmDialog takes it as its body. A rule about what to ask
 * or warn therefore belongs in installQuestion, not here.
 */
import DownloadIcon from '@mui/icons-material/Download';
import HistoryIcon from '@mui/icons-material/History';
import PowerIcon from '@mui/icons-material/Power';
import ScienceIcon from '@mui/icons-material/Science';
import SignalCellularAltIcon from '@mui/icons-material/SignalCellularAlt';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { smallPrint, toneColour } from '@/core/theme/app-theme';
import { confirmDialog } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { FirmwareRelease } from '@/features/firmware/domain';
import { type InstallDetail, type InstallWarning, installQuestion } from './install-question';

/** Asks before a board gets another firmware. It installs nothing itself. */
export function confirmFirmwareInstall(
  board: KeloDeviceSnapshot,
  release: FirmwareRelease,
  hasGame: boolean,
): Promise<boolean> {
  // Labels and signs serve as React keys in the two lists, so a label must not repeat among the
  // details, nor a sign among the warnings.
  const { title, confirm, details, warnings } = installQuestion(board, release, hasGame);
  return confirmDialog({
    testId: 'firmware-install-dialog',
    title,
    confirm,
    confirmIcon: <DownloadIcon />,
    confirmTestId: 'confirm-firmware-install',
    barrier: 0.72,
    text: (
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
        {details.map((detail) => (
          <DetailRow key={detail.label} {...detail} />
        ))}
        {warnings.map((warning) => (
          <WarningBox key={warning.sign} {...warning} />
        ))}
      </Box>
    ),
  });
}

/**
 * A detail without a tone leaves the colour undefined, so the value keeps the usual text colour.
 * Breaking anywhere keeps a long serial number without spaces inside the dialog.
 */
function DetailRow({ label, value, tone }: InstallDetail) {
  return (
    <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 2 }}>
      <Typography variant="body2" color="textSecondary">
        {label}
      </Typography>
      <Typography
        variant="body2"
        align="right"
        sx={{ fontWeight: 700, overflowWrap: 'anywhere', color: tone && toneColour[tone] }}
      >
        {value}
      </Typography>
    </Box>
  );
}

/**
 * Has one entry for each sign of InstallWarning. WarningBox looks the icon up with no fallback, so
 * a new sign needs its icon here too.
 */
const signs = {
  power: PowerIcon,
  older: HistoryIcon,
  untested: ScienceIcon,
  game: SportsEsportsIcon,
  signal: SignalCellularAltIcon,
} as const;

/**
 * The tone is set once, as the box's colour. Border, background and icon pick it up through
 * currentColor, while the text goes back to the primary colour to stay readable.
 */
function WarningBox({ sign, tone, text }: InstallWarning) {
  const Icon = signs[sign];
  return (
    <Box
      sx={{
        display: 'flex',
        gap: 1,
        p: 1,
        borderRadius: 1,
        color: toneColour[tone],
        border: '1px solid color-mix(in srgb, currentColor 35%, transparent)',
        bgcolor: 'color-mix(in srgb, currentColor 10%, transparent)',
      }}
    >
      <Icon fontSize="small" />
      <Typography sx={{ fontSize: smallPrint(13), lineHeight: 1.4, color: 'text.primary' }}>{text}</Typography>
    </Box>
  );
}
