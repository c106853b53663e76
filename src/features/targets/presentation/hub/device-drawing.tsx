/*
 * Draws hub and target as line art and a signal as five bars. DeviceDrawing fades the strokes of
 * an offline device and hands over to Hub or Target, where a small dot carries the state as a
 * colour. litBars turns dBm into the count that SignalBars lights. The drawings are hidden from
 * screen readers, so whoever places them has to give the words.
 */
import { useTheme } from '@mui/material/styles';
import { colours } from '@/core/theme/app-theme';

/**
 * Shared by the dot of an offline device and the unlit bars.
 */
const dim = 'rgba(255, 255, 255, 0.36)';

interface DeviceDrawingProps {
  readonly kind: 'hub' | 'target';
  /** Of a target; none while nobody knows. */
  readonly raised: boolean | undefined;
  readonly isOnline: boolean;
}

/** A line drawing that tells from afar whether the device answers, and whether a target stands. */
export function DeviceDrawing({ kind, raised, isOnline }: DeviceDrawingProps) {
  return (
    <svg
      viewBox="0 0 144 90"
      width="144"
      height="90"
      aria-hidden
      fill="none"
      stroke="#FFFFFF"
      strokeOpacity={isOnline ? 1 : 0.38}
      strokeWidth="1.4"
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {kind === 'hub' ? <Hub isOnline={isOnline} /> : <Target raised={raised} isOnline={isOnline} />}
    </svg>
  );
}

function Hub({ isOnline }: { isOnline: boolean }) {
  return (
    <>
      <path d="M30 28H97L114 16H47ZM97 30L114 17V59L97 71M58 42L74 56L65 64V35L74 42L58 56M35 74H43M83 74H91" />
      <rect x="30" y="28" width="67" height="43" rx="3" />
      <circle cx="39" cy="61" r="1.6" stroke="none" fill={isOnline ? colours.accent : dim} />
    </>
  );
}

function Target({ raised, isOnline }: Omit<DeviceDrawingProps, 'kind'>) {
  const { palette } = useTheme();
  // Offline outranks the position: a last known state must not glow like a current one. Online,
  // the unknown position has a colour of its own.
  const mark = !isOnline ? dim : raised === undefined ? colours.accent : raised ? colours.lime : palette.error.main;
  // Only a known false draws the target lying down; an unknown position is drawn standing, and the
  // dot tells the difference.
  return (
    <>
      {raised === false ? (
        <>
          <ellipse cx="72" cy="68" rx="23" ry="11" fill="#FFFFFF" fillOpacity="0.06" />
          <ellipse cx="72" cy="68" rx="15" ry="7" />
          <circle cx="72" cy="68" r="3" stroke="none" fill={mark} />
        </>
      ) : (
        <>
          {[27, 18, 9].map((radius) => (
            <circle key={radius} cx="72" cy="33" r={radius} />
          ))}
          <circle cx="72" cy="33" r="2.6" stroke="none" fill={mark} />
          <path d="M68 60V76H76V60" />
        </>
      )}
      <rect x="48" y="76" width="48" height="7" rx="2" />
      <path d="M43 83H101" />
    </>
  );
}

/** How many of five bars a signal lights: all from -50 dBm up, one from -80 down, none when it is lost. */
export function litBars(rssi: number): number {
  if (rssi <= -127) return 0;
  // Clamped to 50..80, so -90 still lights one bar and -40 no more than five.
  const weakness = Math.min(Math.max(Math.abs(rssi), 50), 80);
  // Spreads 30 dB over four steps above the first bar: -65 gives 15 * 4 / 30 = 2, so 3 bars; -70
  // gives 1.33, rounded to 1, so 2.
  return Math.round(((80 - weakness) * 4) / 30) + 1;
}

export function SignalBars({ lit }: { lit: number }) {
  // SVG counts y downwards, so 16 - height stands each bar on the bottom edge. The last starts at
  // 4 * 5.2 = 20.8 and with its 3.2 ends exactly at 24.
  return (
    <svg viewBox="0 0 24 16" width="24" height="16" aria-hidden>
      {[4, 7, 10, 13, 16].map((height, index) => (
        <rect
          key={height}
          x={index * 5.2}
          y={16 - height}
          width="3.2"
          height={height}
          rx="1"
          fill={index < lit ? colours.accent : dim}
        />
      ))}
    </svg>
  );
}
