/*
 * Draws the card of a hub or target: state and signal on top, the drawing, its details and, when
 * there is one, the firmware update. The card is memoised with looksTheSame, which ignores
 * exchanged callbacks. Three tap areas lie on top of each other: the manage button stretched over
 * the whole card, and above it the drawing and the update button. The drawing tells a single tap
 * from a double one by a timer, so that both can lead to different places.
 */
import LinkOffIcon from '@mui/icons-material/LinkOff';
import RefreshIcon from '@mui/icons-material/Refresh';
import TuneIcon from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { Fragment, type MouseEvent, memo, useEffect, useRef } from 'react';
import { colours, fonts, surfaces } from '@/core/theme/app-theme';
import { DeviceDrawing, litBars, SignalBars } from './device-drawing';
import type { FirmwareProgress } from './hub-state';

interface TargetDeviceCardProps {
  readonly testId: string;
  readonly kind: 'hub' | 'target';
  readonly title: string;
  readonly serialNumber: string | undefined;
  readonly firmwareVersion: string | undefined;
  readonly statusText: string;
  readonly isOnline: boolean;
  /**
   * Undefined means the position is not known, which differs from false, a lowered target.
   */
  readonly raised?: boolean;
  readonly rssi?: number;
  readonly isDiscovering?: boolean;
  /** Stands for as long as it is true. */
  readonly warning?: string | undefined;
  /** Its firmware is being replaced. */
  readonly update: FirmwareProgress | undefined;
  readonly firmwareNote: string | undefined;
  /**
   * Shows the update button; whether it can be pressed depends on onUpdate and on a running
   * update.
   */
  readonly hasUpdate: boolean;
  readonly onUpdate: (() => void) | undefined;
  readonly onManage?: () => void;
  /** All versions of its firmware. */
  readonly onOpenFirmware: (() => void) | undefined;
}

/**
 * One device on the hub's line, or the hub itself. A tap opens it, a double tap on its drawing its firmware. While many
 * targets move only the cards that look different are drawn.
 */
export const TargetDeviceCard = memo(DeviceCard, looksTheSame);

/** What a tap does asks the hub anew: of the functions only matters whether they are there. */
function looksTheSame(before: TargetDeviceCardProps, now: TargetDeviceCardProps): boolean {
  // Keys of both sides, so that a prop which has just appeared or gone is noticed too.
  const keys = Object.keys({ ...before, ...now }) as (keyof TargetDeviceCardProps)[];
  const isFunction = (value: unknown) => typeof value === 'function';
  // A signal going from -60 to -61 redraws the card, a new onManage closure does not. A skipped
  // card keeps the older function, so callbacks must read current state when called and not
  // capture it. A function that becomes undefined does redraw, since buttons depend on it.
  return keys.every((key) => Object.is(before[key], now[key]) || (isFunction(before[key]) && isFunction(now[key])));
}

function DeviceCard(props: TargetDeviceCardProps) {
  const { testId, title, update, firmwareNote, onUpdate } = props;
  // Blank strings count as missing: a serial number of spaces shows the dash, and a blank progress
  // text the preparing one. The update button is lifted by zIndex, or the stretched manage button
  // would take its taps.
  return (
    <Box data-testid={testId} sx={{ ...card, ...(update && updating) }}>
      <CardHeader {...props} />
      <Drawing {...props} />
      <Typography component="h3" sx={{ fontFamily: fonts.title, fontSize: 14, fontWeight: 700, textAlign: 'center' }}>
        {title}
      </Typography>
      <Box sx={{ textAlign: 'center', overflowWrap: 'anywhere' }}>
        <Detail text={`S/N: ${props.serialNumber?.trim() || '—'}`} />
        <Detail text={`Прошивка: ${props.firmwareVersion?.trim() || '—'}`} />
        {firmwareNote && <Detail text={firmwareNote} />}
        {props.warning && (
          <Typography variant="caption" component="div" color="warning" sx={{ whiteSpace: 'pre-line' }}>
            {props.warning}
          </Typography>
        )}
      </Box>
      {update && (
        <Box sx={{ width: '100%' }}>
          <Detail text={update.text?.trim() || 'Подготавливаю прошивку…'} />
          <LinearProgress
            data-testid={`${testId}-update-progress`}
            variant={update.part === undefined ? 'indeterminate' : 'determinate'}
            value={(update.part ?? 0) * 100}
            sx={{ mt: 0.5 }}
          />
        </Box>
      )}
      {props.hasUpdate && (
        <Button
          data-testid={`${testId}-update`}
          endIcon={<RefreshIcon />}
          disabled={update !== undefined || !onUpdate}
          onClick={onUpdate}
          sx={{ zIndex: 1 }}
        >
          Обновить
        </Button>
      )}
    </Box>
  );
}

function Detail({ text }: { text: string }) {
  return (
    <Typography variant="caption" component="div" color="textSecondary">
      {text}
    </Typography>
  );
}

/**
 * Used to split the status text and to put it together again, so both must agree on it.
 */
const separator = ' · ';

function CardHeader({ title, statusText, isOnline, rssi, isDiscovering, onManage }: TargetDeviceCardProps) {
  // The status breaks between its parts and never inside one. The parts serve as keys and so have
  // to differ within a text. Signal strength is shown for an online device alone, as an old
  // reading would mislead. The manage button is static so that its ::after measures itself by the
  // card, the nearest positioned ancestor; giving this header a position would shrink the tap area
  // to it.
  return (
    <Box sx={{ width: '100%', minHeight: 40, display: 'flex', alignItems: 'flex-start', gap: 0.5 }}>
      <Box sx={{ flex: 1, minWidth: 0, display: 'flex', flexWrap: 'wrap', columnGap: 1.5, rowGap: 0.5, pt: 0.5 }}>
        <Box sx={{ color: isOnline ? colours.lime : 'text.secondary' }}>
          <Typography variant="caption" component="div">
            {`● ${statusText}`.split(separator).map((part, index) => (
              <Fragment key={part}>
                {index > 0 && separator}
                {/* A narrow card would break an address at its hyphen. */}
                <Box component="span" sx={{ whiteSpace: 'nowrap' }}>
                  {part}
                </Box>
              </Fragment>
            ))}
          </Typography>
          {isDiscovering && <LinearProgress aria-label="Поиск мишеней" sx={{ width: 64, mt: 0.5 }} />}
        </Box>
        {isOnline && rssi !== undefined && (
          <Box
            role="img"
            aria-label={`Уровень сигнала: ${rssi} dBm`}
            sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}
          >
            <SignalBars lit={litBars(rssi)} />
            <Typography variant="caption">{`${rssi} dBm`}</Typography>
          </Box>
        )}
      </Box>
      {onManage && (
        <Tooltip title={`Управление: ${title}`}>
          {/* The whole card is this button: a technician does not aim. */}
          <IconButton
            aria-label={`Управление: ${title}`}
            onClick={onManage}
            sx={{ position: 'static', m: -1, '&::after': { content: '""', position: 'absolute', inset: 0 } }}
          >
            <TuneIcon fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </Box>
  );
}

/** Until then a second tap may follow. */
const doubleTapMs = 250;

function Drawing({ kind, title, raised, isOnline, onManage, onOpenFirmware }: TargetDeviceCardProps) {
  // A ref, because the pending tap must survive redraws without causing one.
  const tap = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A card that goes away within the wait must not open anything afterwards.
  useEffect(() => () => clearTimeout(tap.current), []);
  // detail is the browser's count of clicks in a row, 0 for a keyboard. A first tap waits 250 ms
  // before onManage; a second one 180 ms later clears that timer and opens the firmware instead. A
  // third does nothing more.
  const press = ({ detail }: MouseEvent) => {
    clearTimeout(tap.current);
    // Neither a key nor a screen reader taps twice.
    if (detail === 0 || detail === 2) onOpenFirmware?.();
    else if (detail === 1) tap.current = setTimeout(() => onManage?.(), doubleTapMs);
  };
  // aria-disabled and not disabled: without onOpenFirmware a single tap on the drawing still has
  // to reach onManage. The zIndex keeps the drawing above the stretched manage button.
  return (
    <Tooltip title="Все версии прошивки · двойное нажатие">
      <ButtonBase
        aria-label={`${title}: ${kind === 'target' ? `${positionOf(raised, isOnline)}; ` : ''}все версии прошивки`}
        aria-disabled={!onOpenFirmware}
        onClick={press}
        sx={{ position: 'relative', zIndex: 1, borderRadius: 1, touchAction: 'manipulation' }}
      >
        <DeviceDrawing kind={kind} raised={raised} isOnline={isOnline} />
        {kind === 'target' && !isOnline && (
          <LinkOffIcon
            data-testid="target-artwork-offline-badge"
            sx={{ position: 'absolute', top: 0, right: 0, fontSize: 22, color: 'error.main' }}
          />
        )}
      </ButtonBase>
    </Tooltip>
  );
}

/**
 * Offline, the position is announced as the last known one, because nothing confirms it any more.
 */
function positionOf(raised: boolean | undefined, isOnline: boolean): string {
  const position = raised === undefined ? 'положение неизвестно' : raised ? 'мишень поднята' : 'мишень опущена';
  return isOnline ? position : `нет связи; последнее известное состояние — ${position}`;
}

/**
 * The relative position is what the manage button's tap area stretches to.
 */
const card = {
  position: 'relative',
  display: 'flex',
  flexDirection: 'column',
  alignItems: 'center',
  gap: 0.75,
  p: 1.25,
  borderRadius: 1,
  border: 1,
  borderColor: 'divider',
  bgcolor: 'background.paper',
} as const;

/**
 * Spread after card, so these two values replace the border and background there.
 */
const updating = {
  borderColor: 'primary.main',
  bgcolor: surfaces.chosen,
} as const;
