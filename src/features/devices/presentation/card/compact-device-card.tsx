import RefreshIcon from '@mui/icons-material/Refresh';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { memo } from 'react';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { DeviceCardHeader } from './card-header';
import type { CompactDeviceCardProps } from './card-inputs';
import { cardConnectionStatus } from './connection-status';
import { DeviceIdentity } from './device-identity';
import { FirmwareRail, FirmwareUpdateButton } from './firmware-parts';
import { FinishButton, GameButton } from './game-button';
import { gameControl } from './game-control';
import { inlineStatus } from './inline-status';
import { InlineStatusSwitch } from './inline-status-switch';
import { LimitsPanel } from './limits-panel';
import { sameCard } from './same-card';
import { StatusStrip } from './status-strip';

/** A board of the list: its lane, what the customer has left, one button for the game, and what matters most now. */
export const CompactDeviceCard = memo((card: CompactDeviceCardProps) => {
  const { device, onRetryPairing, onFirmwareUpdates } = card;
  const control = gameControl(card);
  return (
    <Box
      component="article"
      data-testid={`device-card-${device.id}`}
      aria-label={`${device.name}, ${cardConnectionStatus(device).label}`}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        gap: 0.75,
        minHeight: 110,
        p: 1,
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <DeviceCardHeader
        laneNumber={device.laneNumber}
        name={device.name}
        rssi={device.rssi}
        batteryPercent={device.batteryPercent}
      />
      {onRetryPairing && <PairingRow device={device} onRetry={onRetryPairing} />}
      <Box sx={{ display: 'flex', gap: 1.25, alignItems: 'center' }}>
        <DeviceIdentity device={device} onOpenDetails={card.onOpenDetails} />
        <LimitsPanel limits={device.limits} maxShots={card.maxShots} maxSeconds={card.maxSeconds} />
        <GameButton control={control} />
      </Box>
      <Box sx={{ display: 'flex', gap: 1 }}>
        {device.firmwareUpdate.phase === 'available' && <FirmwareUpdateButton onPress={onFirmwareUpdates} />}
        <CardStatus card={card} />
        {control.finish && <FinishButton run={control.finish.run} />}
      </Box>
    </Box>
  );
}, sameCard);

function CardStatus({ card }: { card: CompactDeviceCardProps }) {
  const status = inlineStatus(card);
  if (!status) return <InlineStatusSwitch slot="empty" content={null} />;
  if (status !== 'firmware') return <InlineStatusSwitch slot={status.slot} content={<StatusStrip status={status} />} />;
  const rail = <FirmwareRail update={card.device.firmwareUpdate} onRetry={card.onFirmwareUpdates} />;
  return <InlineStatusSwitch slot="firmware" content={rail} />;
}

function PairingRow({ device, onRetry }: { device: KeloDeviceSnapshot; onRetry: () => void }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
      <Typography variant="body2" sx={{ flex: 1, color: 'warning.main' }}>
        {device.statusText ?? 'Сопряжение не завершено'}
      </Typography>
      <Button data-testid={`retry-pairing-${device.id}`} startIcon={<RefreshIcon />} onClick={onRetry}>
        Повторить
      </Button>
    </Box>
  );
}
