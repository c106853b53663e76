import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { type CSSProperties, memo } from 'react';
import { textUpTo } from '@/core/theme/app-theme';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { formatShots, formatTime, limitShare, timeLeft } from './limit-values';
import { rowGap, stripHeight } from './status-strip';

interface LimitsPanelProps {
  /** The lane has no message: the numbers take its room too, and are read from the firing line. */
  readonly isLarge: boolean;
  /** Nobody plays here, so that its zeros are no alarm. */
  readonly isFree: boolean;
  readonly limits: KeloLimitsSnapshot | undefined;
  readonly maxShots: number | undefined;
  readonly maxSeconds: number | undefined;
}

/** What the customer still has. */
export function LimitsPanel({ isLarge, isFree, limits, maxShots, maxSeconds }: LimitsPanelProps) {
  const seconds = limits && timeLeft(limits);
  const shots = formatShots(limits?.shots);
  const shotDigits = Math.max(shots.length, 2);
  const digits = { '--digits': shotDigits + timeDigits } as CSSProperties;
  return (
    <Box data-testid="limits-panel" style={digits} sx={isLarge ? { ...panel, ...largePanel } : panel}>
      <LimitMeter
        isLarge={isLarge}
        isFree={isFree}
        digits={shotDigits}
        testId="shots-limit-track"
        label="ВЫСТРЕЛЫ"
        text={shots}
        share={limitShare(limits?.shots, maxShots)}
        isEmpty={limits?.shots === 0}
      />
      <LimitMeter
        isLarge={isLarge}
        isFree={isFree}
        digits={timeDigits}
        testId="time-limit-track"
        label="ВРЕМЯ"
        text={formatTime(seconds)}
        share={limitShare(seconds, maxSeconds)}
        isEmpty={seconds === 0}
      />
    </Box>
  );
}

const panel = { flex: 1, minWidth: 0, display: 'flex', gap: 2, containerType: 'inline-size' } as const;

const largePanel = { mb: `calc(-1 * (${stripHeight} + ${rowGap}px))` } as const;

/** As high as the room allows, and no wider than the panel. Large text is no larger here. */
const largeNumber = {
  fontSize: 'calc(min(54px, (100cqw - 18px) / (0.62 * var(--digits))) / var(--text-scale, 1))',
  lineHeight: 1,
  my: 'auto',
} as const;

/** "4:14" */
const timeDigits = 4;

interface LimitMeterProps extends Pick<LimitsPanelProps, 'isLarge' | 'isFree'> {
  /** The most that it shows. */
  readonly digits: number;
  readonly testId: string;
  readonly label: string;
  readonly text: string;
  readonly share: number;
  readonly isEmpty: boolean;
}

const LimitMeter = memo(({ isLarge, isFree, digits, testId, ...meter }: LimitMeterProps) => {
  const { label, text, share, isEmpty } = meter;
  const colour = isEmpty ? 'error.main' : text === '—' ? 'text.secondary' : 'text.primary';
  return (
    <Box
      role="img"
      aria-label={`${label}: ${text}`}
      sx={{ flex: digits, minWidth: 'max-content', display: 'flex', flexDirection: 'column' }}
    >
      <Typography color="textSecondary" sx={{ fontSize: textUpTo(11, 1.1), lineHeight: 1.15 }}>
        {label}
      </Typography>
      <Typography
        sx={{
          fontSize: textUpTo(26, 1),
          lineHeight: 1.1,
          fontWeight: 700,
          color: colour,
          opacity: isFree && isEmpty ? 0.5 : 1,
          ...(isLarge && largeNumber),
        }}
      >
        {text}
      </Typography>
      <Box
        data-testid={testId}
        sx={{
          flex: 'none',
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
