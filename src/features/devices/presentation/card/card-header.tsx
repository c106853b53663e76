/*
 * Draws the top row of a board's card: lane, duel mark and Bluetooth name first, signal and
 * battery after them. The header takes out what it shows itself and hands the remaining props on
 * as telemetry, which turns each reading into an icon, a tone, a short text and a spoken one. A
 * reading that is undefined gets a dash and a neutral icon, so that it can't be taken for a real
 * value such as 0%.
 */
import Battery2BarIcon from '@mui/icons-material/Battery2Bar';
import Battery4BarIcon from '@mui/icons-material/Battery4Bar';
import Battery5BarIcon from '@mui/icons-material/Battery5Bar';
import BatteryAlertIcon from '@mui/icons-material/BatteryAlert';
import BatteryFullIcon from '@mui/icons-material/BatteryFull';
import BatteryUnknownIcon from '@mui/icons-material/BatteryUnknown';
import SignalCellularAltIcon from '@mui/icons-material/SignalCellularAlt';
import SignalCellularAlt1BarIcon from '@mui/icons-material/SignalCellularAlt1Bar';
import SignalCellularAlt2BarIcon from '@mui/icons-material/SignalCellularAlt2Bar';
import Box from '@mui/material/Box';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { memo } from 'react';
import { fonts, type StatusTone, toneColour } from '@/core/theme/app-theme';
import { signalBand } from './connection-status';
import { narrowCard } from './device-identity';

interface DeviceCardHeaderProps {
  readonly laneNumber: number | undefined;
  readonly name: string;
  readonly inDuel: boolean | undefined;
  readonly rssi: number | undefined;
  readonly batteryPercent: number | undefined;
}

/**
 * A new prop that is not named before the rest pattern goes on to the telemetry. All props are
 * plain values, so memo's shallow comparison skips the drawing whenever none of them differs.
 */
export const DeviceCardHeader = memo(({ laneNumber, name, inDuel, ...telemetry }: DeviceCardHeaderProps) => {
  // Only a missing number gives the dash; a lane 0 would be shown as 0.
  const lane = laneNumber ?? '-';
  return (
    <Box
      data-testid="device-card-title"
      sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, [narrowCard]: { pr: 4.5 } }}
    >
      <Box
        role="img"
        aria-label={`Рубеж ${lane}${inDuel ? ', дуэль' : ''}, Bluetooth ${name}`}
        sx={{ display: 'flex', alignItems: 'center', gap: 1, flex: 1, minWidth: 0 }}
      >
        <Typography
          data-testid="lane-number-label"
          noWrap
          sx={{ flex: 'none', fontFamily: fonts.title, fontSize: 14, fontWeight: 700, color: 'primary.main' }}
        >
          РУБЕЖ {lane}
        </Typography>
        {inDuel && (
          <Typography sx={{ flex: 'none', fontSize: 12, fontWeight: 700, color: 'success.main' }}>ДУЭЛЬ</Typography>
        )}
        <Typography data-testid="bluetooth-name-label" noWrap color="textSecondary" sx={{ fontSize: 13, minWidth: 0 }}>
          {name}
        </Typography>
      </Box>
      <DeviceTelemetry {...telemetry} />
    </Box>
  );
});

type TelemetryProps = Pick<DeviceCardHeaderProps, 'rssi' | 'batteryPercent'>;

/**
 * In a narrow card it is not displayed at all, which hides it from a screen reader too. With
 * describeChild the tooltip only adds a description, and the aria-label stays the name.
 */
function DeviceTelemetry({ rssi, batteryPercent }: TelemetryProps) {
  const signal = rssi === undefined ? 'недоступен' : `${rssi} dBm`;
  const charge = batteryPercent === undefined ? '—' : `${batteryPercent}%`;
  // A dash says nothing when read aloud, so the label has a word in its place.
  const spokenCharge = batteryPercent === undefined ? 'недоступен' : `${batteryPercent} процентов`;
  return (
    <Tooltip title={`Сигнал: ${signal} • Батарея: ${charge}`} describeChild>
      <Box
        data-testid="card-telemetry"
        role="img"
        aria-label={`Сигнал: ${signal}. Заряд батареи: ${spokenCharge}.`}
        sx={{ display: 'flex', flex: 'none', gap: 1, '& svg': { fontSize: 16 }, [narrowCard]: { display: 'none' } }}
      >
        <Metric testId="card-signal" {...signalLook(rssi)} text={String(rssi ?? '—')} />
        <Metric testId="card-battery" {...batteryLook(batteryPercent)} text={charge} />
      </Box>
    </Tooltip>
  );
}

interface Look {
  readonly Icon: typeof BatteryFullIcon;
  readonly tone: StatusTone;
}

function Metric({ testId, Icon, tone, text }: Look & { testId: string; text: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.25 }}>
      <Icon data-testid={`${testId}-indicator`} sx={{ color: toneColour[tone] }} />
      <Typography data-testid={`${testId}-value`} component="span" color="textSecondary" sx={{ fontSize: 12 }}>
        {text}
      </Typography>
    </Box>
  );
}

/**
 * The keys are the bands that signalBand returns; a new band needs its look here.
 */
const signalLooks = {
  excellent: { Icon: SignalCellularAltIcon, tone: 'success' },
  good: { Icon: SignalCellularAltIcon, tone: 'success' },
  weak: { Icon: SignalCellularAlt2BarIcon, tone: 'info' },
  poor: { Icon: SignalCellularAlt1BarIcon, tone: 'error' },
} as const;

/**
 * A missing reading shares the one-bar icon with a poor signal, and only the tone tells them
 * apart.
 */
export function signalLook(rssi: number | undefined): Look {
  return rssi === undefined ? { Icon: SignalCellularAlt1BarIcon, tone: 'neutral' } : signalLooks[signalBand(rssi)];
}

/**
 * The bounds are inclusive and tested from low to high: 10 alerts, 11 to 25 is info, and from 26
 * the tone stays success while the icon still changes after 50 and 75.
 */
function batteryLook(percent: number | undefined): Look {
  if (percent === undefined) return { Icon: BatteryUnknownIcon, tone: 'neutral' };
  if (percent <= 10) return { Icon: BatteryAlertIcon, tone: 'error' };
  if (percent <= 25) return { Icon: Battery2BarIcon, tone: 'info' };
  const Icon = percent <= 50 ? Battery4BarIcon : percent <= 75 ? Battery5BarIcon : BatteryFullIcon;
  return { Icon, tone: 'success' };
}
