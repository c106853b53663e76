/*
 * Draws one board of the registry as a card: lane on the left, name, state and details in the
 * middle, an optional menu button on the right. `ServerDeviceCard` turns a server record and the
 * console's view of the board into texts and a standing, and hands them to `RegistryCard`, which
 * knows nothing of records and takes its details as children. The standing's tone picks the colour
 * of the dot and of the border. Nothing here keeps state; what is busy or connected comes from the
 * parent.
 */
import BluetoothConnectedIcon from '@mui/icons-material/BluetoothConnected';
import BluetoothDisabledIcon from '@mui/icons-material/BluetoothDisabled';
import MemoryIcon from '@mui/icons-material/Memory';
import MoreVertIcon from '@mui/icons-material/MoreVert';
import WorkspacePremiumIcon from '@mui/icons-material/WorkspacePremium';
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { memo, type ReactElement, type ReactNode } from 'react';
import { colours, smallPrint, twoLines } from '@/core/theme/app-theme';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { type DeviceStanding, deviceStanding, readinessText, type StandingTone } from './device-standing';

interface ServerDeviceCardProps {
  readonly device: RangeDeviceRecord;
  /** The console sees the board and talks with it. */
  readonly isConnected: boolean;
  /** Something is done with the board. */
  readonly isBusy: boolean;
  /** Without it there is nothing that the person may do. */
  readonly onOpenMenu?: (device: RangeDeviceRecord, button: HTMLElement) => void;
}

/**
 * `memo` compares props by identity, so a changed board must arrive as a new record to be drawn
 * again, and a parent that makes a new `onOpenMenu` at each render loses the saving.
 */
export const ServerDeviceCard = memo(({ device, isConnected, isBusy, onOpenMenu }: ServerDeviceCardProps) => {
  const standing = deviceStanding(device, isConnected);
  // The first readiness message is shown only for a board that is not ready and only when there is
  // a text, so a ready board never gets a warning line.
  const { gameReadiness, readyForGame, firmwareVersion } = device;
  return (
    <RegistryCard
      testId={`server-device-${device.id}`}
      laneNumber={device.laneNumber}
      name={device.displayName}
      kind={`${device.deviceType} • ${device.serialNumber}`}
      standing={standing}
      action={onOpenMenu && <MenuButton device={device} isBusy={isBusy} onOpen={onOpenMenu} />}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', columnGap: 1.5, rowGap: 0.5, mt: 0.75 }}>
        <Meta icon={<WorkspacePremiumIcon />} text={readinessText(device)} />
        <Reach isConnected={isConnected} />
        {firmwareVersion && <Meta icon={<MemoryIcon />} text={`FW ${firmwareVersion}`} />}
      </Box>
      {!readyForGame && gameReadiness.firstMessage && (
        <Typography variant="body2" sx={{ mt: 0.75, color: 'warning.main', ...twoLines }}>
          {gameReadiness.firstMessage}
        </Typography>
      )}
    </RegistryCard>
  );
});

/**
 * Typed over every tone, so a new `StandingTone` does not compile until it has a colour here. The
 * values serve both as `color` and as `borderColor`, so each must be a theme path or a CSS colour.
 */
const toneColour: Readonly<Record<StandingTone, string>> = {
  ready: colours.lime,
  warning: 'warning.main',
  plain: 'text.secondary',
  dimmed: 'text.disabled',
};

interface RegistryCardProps {
  readonly testId: string;
  readonly laneNumber?: number;
  readonly name: string;
  readonly kind: string;
  readonly standing: DeviceStanding;
  /**
   * Left out when there is nothing to press; the middle column then takes the free width.
   */
  readonly action?: ReactNode;
  readonly children: ReactNode;
}

/**
 * Only the `ready` tone colours the border; the other tones keep the plain divider and show in the
 * dot alone. The middle column has `minWidth: 0` because a flex item otherwise refuses to shrink
 * below its content, and a long `noWrap` name would push the action out of the card instead of
 * being cut.
 */
export function RegistryCard({ testId, laneNumber, name, kind, standing, action, children }: RegistryCardProps) {
  return (
    <Box
      component="article"
      data-testid={testId}
      sx={{
        display: 'flex',
        gap: 1.5,
        p: 1.5,
        borderRadius: 1,
        border: 1,
        borderColor: standing.tone === 'ready' ? toneColour.ready : 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <LaneBadge laneNumber={laneNumber} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Typography noWrap sx={{ fontWeight: 700 }}>
            {name}
          </Typography>
          <StateDot {...standing} />
        </Box>
        <Typography variant="body2" color="textSecondary" noWrap>
          {kind}
        </Typography>
        {children}
      </Box>
      {action}
    </Box>
  );
}

/**
 * The fixed width keeps names aligned from card to card, whether the lane has one digit or three.
 * The dash stands only for a missing number: with `??` a 0 would still be drawn as 0.
 */
function LaneBadge({ laneNumber }: { laneNumber: number | undefined }) {
  return (
    <Box sx={{ flex: 'none', width: 52, textAlign: 'center' }}>
      <Typography color="textSecondary" sx={{ fontSize: smallPrint(10), fontWeight: 700 }}>
        РУБЕЖ
      </Typography>
      <Typography color="primary" variant="h2" component="div" noWrap>
        {laneNumber ?? '—'}
      </Typography>
    </Box>
  );
}

/**
 * The colour is set once on the outer box; the dot takes it through `currentColor` and the word
 * inherits it, so the two cannot differ.
 */
function StateDot({ word, tone }: DeviceStanding) {
  return (
    <Box sx={{ flex: 'none', display: 'flex', alignItems: 'center', gap: 0.75, color: toneColour[tone] }}>
      <Box sx={{ width: 8, height: 8, borderRadius: '50%', bgcolor: 'currentColor' }} />
      <Typography variant="caption">{word}</Typography>
    </Box>
  );
}

export function Reach({ isConnected }: { isConnected: boolean }) {
  return isConnected ? (
    <Meta icon={<BluetoothConnectedIcon />} text="BT онлайн" />
  ) : (
    <Meta icon={<BluetoothDisabledIcon />} text="Не найдено по BT" />
  );
}

/**
 * Icons are sized here through the `svg` selector, so callers pass them bare.
 */
function Meta({ icon, text }: { icon: ReactElement; text: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, color: 'text.secondary', '& svg': { fontSize: 16 } }}>
      {icon}
      <Typography variant="caption">{text}</Typography>
    </Box>
  );
}

interface MenuButtonProps {
  readonly device: RangeDeviceRecord;
  readonly isBusy: boolean;
  readonly onOpen: (device: RangeDeviceRecord, button: HTMLElement) => void;
}

/**
 * The span is what the tooltip listens to: a disabled button fires no pointer events, so without
 * it the title would be missing just while the board is busy. The pressed button goes to `onOpen`
 * along with the record, as the element to which a menu can be anchored.
 */
function MenuButton({ device, isBusy, onOpen }: MenuButtonProps) {
  const title = 'Действия с приводом';
  return (
    <Tooltip title={title}>
      <Box component="span" sx={{ flex: 'none', mt: -0.75, mr: -0.75 }}>
        <IconButton
          data-testid={`server-device-menu-${device.id}`}
          aria-label={title}
          disabled={isBusy}
          onClick={({ currentTarget }) => onOpen(device, currentTarget)}
        >
          {isBusy ? <CircularProgress size={20} color="inherit" /> : <MoreVertIcon />}
        </IconButton>
      </Box>
    </Tooltip>
  );
}
