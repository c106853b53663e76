/*
 * Shows the ownership history of one board in a sheet, with a tile for each event in the order
 * given, or a short text when there are none. The words and the sign of a tile come from
 * ownershipEntry, and the sign is turned into an icon here.
 */
import AddLinkIcon from '@mui/icons-material/AddLink';
import HistoryIcon from '@mui/icons-material/History';
import LinkOffIcon from '@mui/icons-material/LinkOff';
import MoveDownIcon from '@mui/icons-material/MoveDown';
import ShareIcon from '@mui/icons-material/Share';
import VerifiedIcon from '@mui/icons-material/Verified';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { Sheet } from '@/core/ui';
import type { RangeDeviceOwnershipEvent, RangeDeviceRecord } from '@/features/range/domain';
import { type OwnershipEntry, ownershipEntry } from './ownership-event';

interface OwnershipHistorySheetProps {
  readonly device: RangeDeviceRecord;
  /** In the server's order. */
  readonly events: readonly RangeDeviceOwnershipEvent[];
}

/**
 * Has no state for loading or failure, so the events must be at hand before the sheet opens. Time
 * and type together make the key of a tile, which keeps apart two events of different types at the
 * same moment.
 */
export function OwnershipHistorySheet({ device, events }: OwnershipHistorySheetProps) {
  return (
    <Sheet
      testId="device-ownership-history-sheet"
      height={0.82}
      icon={<HistoryIcon />}
      title="История владения"
      subtitle={`${device.displayName} · ${device.serialNumber}`}
    >
      {events.length === 0 && (
        <Typography color="textSecondary" align="center" sx={{ py: 6 }}>
          История пока пуста
        </Typography>
      )}
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
        {events.map((event) => (
          <EventTile key={`${event.createdAt} ${event.eventType}`} {...ownershipEntry(event)} />
        ))}
      </Box>
    </Sheet>
  );
}

/**
 * Must cover every OwnershipSign, as EventTile looks its icon up here without a fallback.
 */
const signs = {
  bound: AddLinkIcon,
  moved: MoveDownIcon,
  offered: ShareIcon,
  cancelled: LinkOffIcon,
  accepted: VerifiedIcon,
  other: HistoryIcon,
} as const;

/**
 * Takes the fields of an entry directly as props. The zero minimum width and the free wrapping let
 * a long label break inside the tile instead of stretching it.
 */
function EventTile({ title, sign, lines }: OwnershipEntry) {
  const Icon = signs[sign];
  return (
    <Box sx={{ display: 'flex', gap: 1.5, p: 1.5, borderRadius: 1, border: 1, borderColor: 'divider' }}>
      <Icon color="primary" />
      <Box sx={{ minWidth: 0, overflowWrap: 'anywhere' }}>
        <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
        {lines.map((line) => (
          <Typography key={line} variant="body2" color="textSecondary">
            {line}
          </Typography>
        ))}
      </Box>
    </Box>
  );
}
