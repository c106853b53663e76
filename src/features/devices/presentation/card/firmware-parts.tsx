/*
 * Shows a board's firmware update in its card: a button while one can be started, and a rail for
 * its course and result. The rail asks `firmwareRailLook` what to show and holds no state of its
 * own; title, mark and bar are drawn from that one answer. The whole rail can be pressed after a
 * failure, provided there is a retry handler.
 */
import BluetoothIcon from '@mui/icons-material/Bluetooth';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ErrorIcon from '@mui/icons-material/Error';
import SystemUpdateAltIcon from '@mui/icons-material/SystemUpdateAlt';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { fonts, toneColour } from '@/core/theme/app-theme';
import type { KeloFirmwareUpdateSnapshot } from '@/features/devices/domain';
import { type FirmwareRailLook, firmwareRailLook } from './firmware-rail';
import { reach, stripHeight, stripText } from './status-strip';

type Action = (() => void) | undefined;

/** Under the board's picture while a newer firmware waits. */
export function FirmwareUpdateButton({ lane, onPress }: { lane: string; onPress: Action }) {
  // Without a handler the button stays in place, disabled and grey. The background is mixed from
  // `currentColor`, so it follows the text colour in both cases.
  return (
    <ButtonBase
      data-testid="firmware-update-button"
      aria-label={`${lane}. Обновить прошивку`}
      disabled={!onPress}
      onClick={onPress}
      sx={{
        flex: 'none',
        flexDirection: 'column',
        width: 64,
        height: stripHeight,
        borderRadius: 1,
        fontFamily: fonts.text,
        fontSize: 11,
        fontWeight: 700,
        color: onPress ? 'primary.main' : 'text.secondary',
        bgcolor: 'color-mix(in srgb, currentColor 14%, transparent)',
        '& svg': { fontSize: 16 },
        ...reach,
      }}
    >
      <SystemUpdateAltIcon />
      Обновить
    </ButtonBase>
  );
}

interface FirmwareRailProps {
  readonly lane: string;
  readonly update: KeloFirmwareUpdateSnapshot;
  /**
   * Heard in the phase `failed` alone; in other phases a handler passed here is ignored.
   */
  readonly onRetry: Action;
}

/** A running firmware update and its result, in the place of the lane's status. */
export function FirmwareRail({ lane, update, onRetry }: FirmwareRailProps) {
  const look = firmwareRailLook(update);
  // A phase without a look draws nothing, not even an empty frame.
  if (!look) return null;
  const retry = update.phase === 'failed' ? onRetry : undefined;
  // With a retry the outer box is a real button, which brings focus and keys. Otherwise it is a
  // `div`, and the role `group` is there so that its `aria-label` has something to name. The inner
  // box sets the tone as `color`, from which border and marks take theirs.
  return (
    <Box
      data-testid="firmware-update-rail"
      component={retry ? ButtonBase : 'div'}
      aria-label={`${lane}. ${look.spoken}`}
      role={retry ? undefined : 'group'}
      onClick={retry}
      sx={{ display: 'block', width: '100%', textAlign: 'left', borderRadius: 1 }}
    >
      <Box
        data-testid={look.progress ? 'firmware-progress-surface' : 'firmware-status-surface'}
        sx={{
          minHeight: stripHeight,
          px: 1,
          py: 0.25,
          display: 'grid',
          alignContent: 'center',
          gap: 0.5,
          borderRadius: 1,
          color: toneColour[look.tone],
          border: '1px solid color-mix(in srgb, currentColor 45%, transparent)',
          bgcolor: look.progress ? 'background.default' : 'color-mix(in srgb, currentColor 12%, transparent)',
        }}
      >
        <RailTitle look={look} phase={update.phase} />
        {look.progress && <RailBar share={look.progress.share} />}
      </Box>
    </Box>
  );
}

function RailTitle({ look, phase }: { look: FirmwareRailLook; phase: string }) {
  // `firmwareRailLook` sets at most one of the two: a percentage while the update runs, or the
  // word for a retry after a failure.
  const trailing = look.percent ?? look.trailing;
  // The title has the phase as its `key`: a new phase mounts it afresh and replays the fade, while
  // a change from 41% to 42% within a phase does not.
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, '& svg': { fontSize: 18 } }}>
      <RailMark mark={look.mark} />
      <Typography
        key={phase}
        sx={{
          ...stripText,
          flex: 1,
          minWidth: 0,
          fontWeight: 700,
          color: 'text.primary',
          animation: 'rail-title 180ms',
          '@keyframes rail-title': { from: { opacity: 0 } },
        }}
      >
        {look.title}
      </Typography>
      {trailing && (
        <Typography
          data-testid={look.percent && 'firmware-progress-percent'}
          // It would be read out a hundred times.
          aria-hidden={look.percent !== undefined}
          sx={{ flex: 'none', fontSize: 13, lineHeight: 1.25, fontWeight: 700 }}
        >
          {trailing}
        </Typography>
      )}
    </Box>
  );
}

function RailMark({ mark }: Pick<FirmwareRailLook, 'mark'>) {
  if (mark === 'bluetooth') return <BluetoothIcon />;
  if (mark === 'check') return <CheckCircleIcon />;
  if (mark === 'error') return <ErrorIcon />;
  // What is left is `spinner`. It is hidden from screen readers because the rail's label already
  // tells the state.
  return <CircularProgress data-testid="firmware-progress-indicator" aria-hidden size={16} color="inherit" />;
}

function RailBar({ share }: { share: number | undefined }) {
  // `LinearProgress` counts from 0 to 100, so a share of 0.42 becomes 42. Without a share the bar
  // runs endlessly, and the 0 is only a filler.
  return (
    <LinearProgress
      data-testid="firmware-progress-bar"
      aria-hidden
      variant={share === undefined ? 'indeterminate' : 'determinate'}
      value={(share ?? 0) * 100}
      sx={{ height: 6, borderRadius: 3 }}
    />
  );
}
