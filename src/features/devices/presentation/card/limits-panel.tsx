import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { memo } from 'react';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { formatShots, formatTime, limitShare, timeLeft } from './limit-values';

interface LimitsPanelProps {
  readonly limits: KeloLimitsSnapshot | undefined;
  readonly maxShots: number | undefined;
  readonly maxSeconds: number | undefined;
}

/** What the customer still has. */
export function LimitsPanel({ limits, maxShots, maxSeconds }: LimitsPanelProps) {
  const seconds = limits && timeLeft(limits);
  return (
    <Box data-testid="limits-panel" sx={{ flex: 1, minWidth: 0, display: 'flex', gap: 1.5 }}>
      <LimitMeter
        testId="shots-limit-track"
        label="ВЫСТРЕЛЫ"
        text={formatShots(limits?.shots)}
        share={limitShare(limits?.shots, maxShots)}
        isEmpty={limits?.shots === 0}
      />
      <LimitMeter
        testId="time-limit-track"
        label="ВРЕМЯ"
        text={formatTime(seconds)}
        share={limitShare(seconds, maxSeconds)}
        isEmpty={seconds === 0}
      />
    </Box>
  );
}

interface LimitMeterProps {
  readonly testId: string;
  readonly label: string;
  readonly text: string;
  readonly share: number;
  readonly isEmpty: boolean;
}

const LimitMeter = memo(({ testId, label, text, share, isEmpty }: LimitMeterProps) => {
  const colour = isEmpty ? 'error.main' : text === '—' ? 'text.secondary' : 'text.primary';
  return (
    <Box role="img" aria-label={`${label}: ${text}`} sx={{ flex: 1, minWidth: 0 }}>
      <Typography color="textSecondary" sx={{ fontSize: 11, lineHeight: 1.15 }}>
        {label}
      </Typography>
      <Typography sx={{ fontSize: 26, lineHeight: 1.1, fontWeight: 700, color: colour }}>{text}</Typography>
      <Box
        data-testid={testId}
        sx={{
          height: 5,
          borderRadius: 3,
          overflow: 'hidden',
          color: isEmpty ? 'error.main' : 'text.primary',
          bgcolor: 'color-mix(in srgb, currentColor 16%, transparent)',
        }}
      >
        <Box
          data-testid="limit-track-fill"
          style={{ transform: `scaleX(${share})` }}
          sx={{ height: 1, bgcolor: 'primary.main', transformOrigin: 'left', transition: 'transform 200ms' }}
        />
      </Box>
    </Box>
  );
});
