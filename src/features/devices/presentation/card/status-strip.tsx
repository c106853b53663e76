import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ErrorIcon from '@mui/icons-material/Error';
import InfoIcon from '@mui/icons-material/Info';
import PauseCircleIcon from '@mui/icons-material/PauseCircle';
import WarningIcon from '@mui/icons-material/Warning';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { toneColour } from './connection-status';
import type { LaneStatus } from './inline-status';

const icons = {
  plain: InfoIcon,
  neutral: InfoIcon,
  info: InfoIcon,
  success: CheckCircleIcon,
  warning: WarningIcon,
  error: ErrorIcon,
} as const;

export const stripHeight = 40;

/** A button of the strip's height answers to a finger a little above and below it. */
export const reach = { '&::after': { content: '""', position: 'absolute', inset: '-4px 0 -8px' } } as const;

/** One message about the lane, in the colour of its tone. */
export function StatusStrip({ status }: { status: LaneStatus }) {
  const { k, tone, message, detail, spoken, progress, action } = status;
  return (
    <Box
      data-testid={k}
      role={action ? 'group' : undefined}
      aria-label={spoken}
      sx={{
        position: 'relative',
        overflow: 'hidden',
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        minHeight: stripHeight,
        px: 1,
        py: 0.5,
        borderRadius: 1,
        color: toneColour[tone],
        border: `1px solid color-mix(in srgb, currentColor ${tone === 'neutral' ? 16 : 45}%, transparent)`,
        bgcolor: `color-mix(in srgb, currentColor ${tone === 'neutral' ? 5 : 12}%, transparent)`,
      }}
    >
      <StatusIcon status={status} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography
          data-testid="lane-inline-status-text"
          sx={{
            fontSize: 12,
            lineHeight: 1.25,
            fontWeight: 700,
            color: tone === 'neutral' ? 'inherit' : 'text.primary',
          }}
        >
          {message}
        </Typography>
        {detail && (
          <Typography color="textSecondary" sx={{ fontSize: 11, lineHeight: 1.25 }}>
            {detail}
          </Typography>
        )}
      </Box>
      {action && (
        <Button
          data-testid="lane-inline-status-action"
          color="inherit"
          onClick={action.run}
          sx={{ flex: 'none', minHeight: stripHeight, my: -0.5, px: 1, fontSize: 13 }}
        >
          {action.label}
        </Button>
      )}
      {progress !== undefined && (
        <LinearProgress
          data-testid="lane-inline-status-progress"
          aria-hidden
          variant="determinate"
          value={Math.min(Math.max(progress, 0), 1) * 100}
          color="inherit"
          sx={{ position: 'absolute', left: 0, right: 0, bottom: 0, height: 3 }}
        />
      )}
    </Box>
  );
}

function StatusIcon({ status: { slot, tone, isBusy } }: { status: LaneStatus }) {
  if (isBusy) {
    return (
      <CircularProgress
        data-testid="lane-inline-status-busy-indicator"
        aria-hidden
        variant="determinate"
        value={72}
        size={18}
        color="inherit"
      />
    );
  }
  const Icon = slot === 'paused' ? PauseCircleIcon : icons[tone];
  return <Icon sx={{ fontSize: 20 }} />;
}
