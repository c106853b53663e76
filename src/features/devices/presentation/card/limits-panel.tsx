import { type CSSProperties, memo } from 'react';
import { AppTheme, textUpTo } from '@/core/theme/app-theme';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { formatShots, formatTime, limitShare, timeLeft } from './limit-values';
import { rowGap, stripHeight } from './status-strip';

interface LimitsPanelProps {
  /** The lane has no message: the numbers take its room too, and are read from the firing line. */
  readonly isLarge: boolean;
  /** Nobody plays here: its zeros are no alarm, and the eye goes to the lanes where somebody does. */
  readonly isFree: boolean;
  readonly limits: Pick<KeloLimitsSnapshot, 'shots' | 'timeSeconds'> | undefined;
  readonly maxShots: number | undefined;
  readonly maxSeconds: number | undefined;
}

/** What the customer still has. Plain elements: it is drawn with every shot, and `sx` would be worked out each time. */
export function LimitsPanel({ isLarge, isFree, limits, maxShots, maxSeconds }: LimitsPanelProps) {
  const seconds = limits && timeLeft(limits);
  const shots = formatShots(limits?.shots);
  const shotDigits = Math.max(shots.length, 2);
  const digits = { '--digits': shotDigits + timeDigits } as CSSProperties;
  return (
    <div data-testid="limits-panel" style={{ ...panel, ...digits, ...(isLarge && largePanel) }}>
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
    </div>
  );
}

const { palette } = AppTheme.dark;

const panel: CSSProperties = { flex: 1, minWidth: 0, display: 'flex', gap: 16, containerType: 'inline-size' };

const largePanel: CSSProperties = { marginBottom: `calc(-1 * (${stripHeight} + ${rowGap}px))` };

const meter: CSSProperties = { minWidth: 'max-content', display: 'flex', flexDirection: 'column' };

const labelLook: CSSProperties = {
  fontSize: textUpTo(11, 1.1),
  lineHeight: 1.15,
  color: palette.text.secondary,
};

/** No wider than the panel. Large text is no larger here. */
function numberUpTo(px: number): string {
  return `calc(min(${px}px, (100cqw - 18px) / (0.62 * var(--digits))) / var(--text-scale, 1))`;
}

const number: CSSProperties = { fontSize: numberUpTo(26), lineHeight: 1.1, fontWeight: 700 };

/** As high as the room allows. */
const largeNumber: CSSProperties = {
  ...number,
  fontSize: numberUpTo(54),
  lineHeight: 1,
  margin: 'auto 0',
};

const freeNumber: CSSProperties = { ...largeNumber, fontSize: numberUpTo(30) };

const track: CSSProperties = { flex: 'none', height: 5, borderRadius: 3, overflow: 'hidden' };

const fill: CSSProperties = { height: '100%', backgroundColor: palette.primary.main, transformOrigin: 'left' };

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

const LimitMeter = memo(({ isLarge, isFree, digits, testId, ...meterOf }: LimitMeterProps) => {
  const { label, text, share, isEmpty } = meterOf;
  const colour = isEmpty ? palette.error.main : palette.text.primary;
  return (
    <div role="img" aria-label={`${label}: ${text}`} style={{ ...meter, flex: digits }}>
      <div style={labelLook}>{label}</div>
      <div
        style={{
          ...(isLarge ? (isFree ? freeNumber : largeNumber) : number),
          color: text === '—' ? palette.text.secondary : colour,
          opacity: isFree && isEmpty ? 0.5 : 1,
        }}
      >
        {text}
      </div>
      <div data-testid={testId} style={{ ...track, backgroundColor: `color-mix(in srgb, ${colour} 16%, transparent)` }}>
        <div data-testid="limit-track-fill" style={{ ...fill, transform: `scaleX(${share})` }} />
      </div>
    </div>
  );
});
