/*
 * Draws one board with its lane, its state and a single button that either opens or closes
 * maintenance. Two sources are combined: the device's own status and the open maintenance record,
 * which may disagree. The flags worked out from them at the top of the card drive the colours, the
 * pill and the button. The card holds no state and leaves the work itself to the callbacks.
 */
import CloudOffIcon from '@mui/icons-material/CloudOff';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { dayText } from '@/core/text';
import { colours, twoLines } from '@/core/theme/app-theme';
import type { RangeDeviceRecord, RangeMaintenanceRecord } from '@/features/range/domain';

interface MaintenanceDeviceCardProps {
  readonly device: RangeDeviceRecord;
  /** The work that keeps the board out of use. */
  readonly record: RangeMaintenanceRecord | undefined;
  /** The server has told which works are open. */
  readonly isKnown: boolean;
  /**
   * Blocks the button while a change is running, so that a second one cannot be started from this
   * card.
   */
  readonly isBusy: boolean;
  readonly onOpen: () => void;
  readonly onClose: (record: RangeMaintenanceRecord) => void;
}

/**
 * The callbacks are gathered into `actions`, and `act` picks one of them at the click.
 */
export function MaintenanceDeviceCard({ device, record, isKnown, isBusy, ...actions }: MaintenanceDeviceCardProps) {
  // Either source is enough: a board marked `maintenance` counts as in work even when no record
  // came with it.
  const isInWork = record !== undefined || device.status === 'maintenance';
  // Without a record there is nothing to hand to `onClose`, so the button is disabled for such a
  // board; otherwise `act` would fall through to `onOpen`.
  const isOrphan = isInWork && !record;
  const isDisabled = device.status === 'disabled';
  const tint = isInWork ? colours.accent : colours.lime;
  // Follows the record alone, so an orphan keeps the plain divider although its lane badge has the
  // accent tint.
  const border = record?.overdue ? colours.error : record ? colours.accent : 'divider';
  const act = () => (record ? actions.onClose(record) : actions.onOpen());
  return (
    <Box
      data-testid={`maintenance-device-${device.id}`}
      sx={{ p: 1.5, borderRadius: 1, border: 1, borderColor: border, bgcolor: 'background.paper' }}
    >
      <Stack direction="row" spacing={1.5} sx={{ alignItems: 'center' }}>
        <Box sx={{ ...badge, color: tint, borderColor: tint }}>{device.laneNumber ?? '—'}</Box>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography sx={{ ...twoLines, fontWeight: 700 }}>{device.displayName}</Typography>
          <Typography variant="body2" color="textSecondary">
            {device.serialNumber}
          </Typography>
        </Box>
        <StatusPill
          isDisabled={isDisabled}
          isOverdue={record?.overdue === true}
          isInWork={isInWork}
          isKnown={isKnown}
        />
      </Stack>
      {record && <Work record={record} />}
      <Button
        variant={record ? 'contained' : 'outlined'}
        fullWidth
        startIcon={isKnown ? undefined : <CloudOffIcon />}
        disabled={isBusy || isDisabled || !isKnown || isOrphan}
        onClick={act}
        sx={{ mt: 1.5 }}
      >
        {actionLabel({ isKnown, isOrphan, hasRecord: record !== undefined })}
      </Button>
    </Box>
  );
}

const badge = {
  width: 40,
  height: 40,
  flex: 'none',
  display: 'grid',
  placeItems: 'center',
  borderRadius: 1,
  border: 1,
  fontWeight: 700,
} as const;

/**
 * `isKnown` must be asked first. Before the records are known, a board with status `maintenance`
 * has no record and looks like an orphan, though its record may simply not have arrived.
 */
function actionLabel(now: { isKnown: boolean; isOrphan: boolean; hasRecord: boolean }): string {
  if (!now.isKnown) return 'Сервис недоступен';
  if (now.isOrphan) return 'Нет записи обслуживания';
  return now.hasRecord ? 'Вернуть в строй' : 'В обслуживание';
}

interface StatusPillProps {
  readonly isDisabled: boolean;
  readonly isOverdue: boolean;
  readonly isInWork: boolean;
  readonly isKnown: boolean;
}

function StatusPill(now: StatusPillProps) {
  const [text, colour] = statusOf(now);
  return (
    <Typography
      variant="caption"
      sx={{ color: colour, border: 1, borderColor: colour, borderRadius: 5, px: 1, fontWeight: 700, flex: 'none' }}
    >
      {text}
    </Typography>
  );
}

/**
 * Several flags can be true at once, and the first match wins. An overdue record also makes
 * `isInWork` true, so overdue has to be checked earlier; a disabled board reads as disabled
 * whatever its record says.
 */
function statusOf({ isDisabled, isOverdue, isInWork, isKnown }: StatusPillProps): readonly [string, string] {
  if (isDisabled) return ['ОТКЛЮЧЁН', 'text.secondary'];
  if (isOverdue) return ['ПРОСРОЧЕНО', 'error.main'];
  if (isInWork) return ['НА СЕРВИСЕ', 'primary.main'];
  return ['В СТРОЮ', isKnown ? colours.lime : 'text.secondary'];
}

/**
 * `overdue` is taken from the record and not worked out from `dueAt`. Without a `dueAt` the line
 * says that no term was given, but an overdue record still colours it as an error.
 */
function Work({ record: { reason, note, dueAt, overdue } }: { record: RangeMaintenanceRecord }) {
  const due =
    dueAt === undefined ? 'Срок не указан' : `${overdue ? 'Просрочено' : 'План возврата'}: ${dayText(dueAt, 'phone')}`;
  return (
    <Box sx={{ mt: 1.5 }}>
      <Typography>{reason}</Typography>
      {note && (
        <Typography variant="body2" color="textSecondary" sx={twoLines}>
          {note}
        </Typography>
      )}
      <Typography variant="body2" sx={{ color: overdue ? 'error.main' : 'text.secondary' }}>
        {due}
      </Typography>
    </Box>
  );
}
