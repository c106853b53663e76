import BusinessIcon from '@mui/icons-material/Business';
import CloseIcon from '@mui/icons-material/Close';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import InfoIcon from '@mui/icons-material/Info';
import MoveDownIcon from '@mui/icons-material/MoveDown';
import QrCode2Icon from '@mui/icons-material/QrCode2';
import RadarIcon from '@mui/icons-material/Radar';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { shortDayAtTimeText } from '@/core/text';
import type { Instant } from '@/core/time/instant';
import type { RangeDeviceResolution } from '@/features/range/domain';
import { bindingAttention } from './binding-attention';

/** The boards are shown as the server knew them earlier. */
export function OfflineDeviceCacheBanner({ cachedAt }: { cachedAt: Instant | undefined }) {
  return (
    <Box
      data-testid="offline-device-cache-banner"
      role="group"
      aria-label="Офлайн. Показаны сохранённые устройства текущей точки."
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        px: 1.5,
        py: 1,
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        color: 'text.secondary',
      }}
    >
      <CloudOffIcon fontSize="small" />
      <Typography variant="body2">
        {cachedAt === undefined
          ? 'Офлайн · показаны сохранённые устройства точки'
          : `Офлайн · данные точки сохранены ${shortDayAtTimeText(cachedAt, 'phone')}`}
      </Typography>
    </Box>
  );
}

const icons = { move: MoveDownIcon, organization: BusinessIcon, handover: QrCode2Icon, info: InfoIcon } as const;

export interface DeviceBindingAttentionCardProps {
  readonly resolution: RangeDeviceResolution;
  readonly canManageHandovers: boolean;
  /** Another operation of the user runs. */
  readonly isBusy: boolean;
  readonly onAction: () => void;
}

/** A board whose owner on the server needs a person's decision. */
export function DeviceBindingAttentionCard(props: DeviceBindingAttentionCardProps) {
  const { resolution, canManageHandovers, isBusy, onAction } = props;
  const { icon, title, text, action } = bindingAttention(resolution, canManageHandovers);
  const Icon = icons[icon];
  return (
    <Box
      data-testid={`device-binding-attention-${resolution.serialNumber}`}
      sx={{
        display: 'flex',
        gap: 1,
        p: 1,
        borderRadius: 1,
        border: '1px solid color-mix(in srgb, currentColor 45%, transparent)',
        color: 'primary.main',
        bgcolor: 'background.paper',
      }}
    >
      <Box
        sx={{
          flex: 'none',
          display: 'grid',
          placeItems: 'center',
          width: 44,
          height: 44,
          borderRadius: 1,
          bgcolor: 'color-mix(in srgb, currentColor 14%, transparent)',
        }}
      >
        <Icon />
      </Box>
      <Box sx={{ flex: 1, minWidth: 0, color: 'text.primary' }}>
        <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
        <Typography color="textSecondary" sx={{ fontSize: 13, lineHeight: 1.35 }}>
          {text}
        </Typography>
        {action && (
          <Button
            data-testid="device-binding-attention-action"
            variant="outlined"
            startIcon={<Icon />}
            disabled={isBusy}
            onClick={onAction}
            sx={{ mt: 0.75 }}
          >
            {action}
          </Button>
        )}
      </Box>
      <Tooltip title="Скрыть">
        <span>
          <IconButton aria-label="Скрыть" disabled sx={{ mt: -1, mr: -1 }}>
            <CloseIcon />
          </IconButton>
        </span>
      </Tooltip>
    </Box>
  );
}

export function EmptyDeviceList() {
  return (
    <Box sx={{ flex: 1, display: 'grid', placeContent: 'center', justifyItems: 'center', gap: 1, p: 3 }}>
      <RadarIcon sx={{ fontSize: 48, color: 'primary.main' }} />
      <Typography align="center">Ищем устройства с именем Kelo</Typography>
      <Typography variant="body2" color="textSecondary" align="center">
        Tornvale в список не добавляется
      </Typography>
    </Box>
  );
}
