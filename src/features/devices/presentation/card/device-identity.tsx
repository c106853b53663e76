import InfoIcon from '@mui/icons-material/Info';
import MemoryIcon from '@mui/icons-material/Memory';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Tooltip from '@mui/material/Tooltip';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { cardConnectionStatus, toneColour } from './connection-status';

interface DeviceIdentityProps {
  readonly device: KeloDeviceSnapshot;
  readonly onOpenDetails: (() => void) | undefined;
}

/** The board's picture, which opens all that is known about it. */
export function DeviceIdentity({ device, onOpenDetails }: DeviceIdentityProps) {
  const { tone } = cardConnectionStatus(device);
  return (
    <Tooltip title="Информация об устройстве">
      <ButtonBase
        data-testid="device-photo-button"
        aria-label={`Открыть информацию об устройстве ${device.name}`}
        onClick={onOpenDetails}
        sx={{
          flex: 'none',
          width: 64,
          borderRadius: 1,
          border: 1,
          borderColor: 'divider',
          bgcolor: 'rgba(255, 255, 255, 0.04)',
          '&:active': { filter: 'brightness(1.4)' },
        }}
      >
        <DeviceArtwork device={device} />
        <Box
          sx={{
            position: 'absolute',
            top: 5,
            right: 5,
            width: 9,
            height: 9,
            borderRadius: '50%',
            bgcolor: toneColour[tone],
          }}
        />
        <InfoIcon sx={{ position: 'absolute', bottom: 3, right: 3, fontSize: 15, color: 'text.secondary' }} />
      </ButtonBase>
    </Tooltip>
  );
}

/** Fills its frame. */
export function DeviceArtwork({ device }: { device: KeloDeviceSnapshot }) {
  const model = device.isV3 ? 'v3' : device.isV2 ? 'v2' : undefined;
  if (!model) return <MemoryIcon data-testid="device-photo" sx={{ fontSize: 36, color: 'text.secondary' }} />;
  return (
    <Box
      component="img"
      data-testid="device-photo"
      src={`/assets/devices/palvex_${model}.svg`}
      alt=""
      draggable={false}
      sx={{ width: '88%', height: '88%', objectFit: 'contain' }}
    />
  );
}
