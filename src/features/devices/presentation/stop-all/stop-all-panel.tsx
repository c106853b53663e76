import StopCircleIcon from '@mui/icons-material/StopCircle';
import WarningIcon from '@mui/icons-material/Warning';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import type { StopAllState } from './stop-all-state';

const buttons = { playing: 'Остановить все', stopping: 'Стоп…', failed: 'Повторить' } as const;

/** Always in reach: it stays at the lower edge while the boards scroll. */
export function StopAllGamesPanel({ state, onPress }: { state: StopAllState; onPress: () => void }) {
  const { phase, title, subtitle } = state;
  const isFailed = phase === 'failed';
  return (
    <Box
      data-testid="stop-all-games-panel"
      role="group"
      aria-label={`${title}. ${subtitle}`}
      aria-live={phase === 'playing' ? undefined : 'assertive'}
      sx={{
        position: 'sticky',
        bottom: 0,
        zIndex: 1,
        mt: 'auto',
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        px: 1,
        py: 0.75,
        borderRadius: 1,
        color: 'error.main',
        border: `${isFailed ? 2 : 1}px solid color-mix(in srgb, currentColor ${isFailed ? 90 : 45}%, transparent)`,
        bgcolor: ({ palette }) =>
          `color-mix(in srgb, ${palette.error.main} ${isFailed ? 24 : 12}%, ${palette.background.default})`,
      }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, '& svg': { fontSize: 20 } }}>
          <Mark phase={phase} />
          <Typography sx={{ fontWeight: 700, fontSize: 14, color: 'text.primary' }}>{title}</Typography>
        </Box>
        <Typography
          data-testid={isFailed ? 'stop-all-games-error' : undefined}
          sx={{ fontSize: 11, lineHeight: 1.3, color: isFailed ? 'error.main' : 'text.secondary' }}
        >
          {subtitle}
        </Typography>
      </Box>
      <Button
        data-testid="stop-all-games-button"
        variant="contained"
        color="error"
        disabled={phase === 'stopping'}
        onClick={onPress}
        sx={{ flex: 'none', px: 1.25, fontSize: 14 }}
      >
        {buttons[phase]}
      </Button>
    </Box>
  );
}

function Mark({ phase }: Pick<StopAllState, 'phase'>) {
  if (phase === 'stopping') return <CircularProgress data-testid="stop-all-games-progress" size={18} color="inherit" />;
  return phase === 'failed' ? <WarningIcon /> : <StopCircleIcon />;
}
