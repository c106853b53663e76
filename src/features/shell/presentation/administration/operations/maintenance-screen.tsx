/*
 * Shows the location's boards with their open maintenance, a summary of counts and the latest
 * finished works. `useMaintenance` supplies the records, the devices and the actions; each render
 * splits the records into open ones, matched to boards by device id, and closed ones for the
 * history. Whether the records can be relied on is decided once and passed down, so that the
 * counts show a dash and the card buttons are blocked together. A failed load adds a message but
 * leaves the boards in place.
 */
import BuildIcon from '@mui/icons-material/Build';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import DevicesIcon from '@mui/icons-material/DevicesOther';
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { unawaited } from '@/core/log';
import { dayAndTimeText } from '@/core/text';
import { colours } from '@/core/theme/app-theme';
import { EmptyCard, ErrorCard, Page, PullToRefresh } from '@/core/ui';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceRecord, RangeMaintenanceRecord } from '@/features/range/domain';
import { MaintenanceDeviceCard } from './maintenance-device-card';
import { maintenanceFailure } from './maintenance-failure';
import { deviceLine, useMaintenance } from './use-maintenance';

/** The location's boards, in use or out of it, and the latest works. */
export function RangeMaintenanceScreen({ operations: controller }: { operations: RangeOperationsController }) {
  const { operations, records, isLoading, error, isChanging, isUnsure, load, open, close } = useMaintenance(controller);
  // Keyed by device for the lookup from each card. Should a device have two open records, the
  // later one in the list wins, and the board is counted once.
  const opened = new Map(records.filter(({ status }) => status === 'open').map((record) => [record.deviceId, record]));
  // Takes the first eight in the order in which the records come; nothing is sorted here.
  const closed = records.filter(({ status }) => status === 'closed').slice(0, 8);
  // An error does not spoil records that are already there: with an error and 5 records the state
  // stays known, with an error and 0 records it is unknown. Without an error an empty list counts
  // as known, unless `isUnsure` says otherwise.
  const isKnown = !isUnsure && (error === undefined || records.length > 0);
  // `sort` works in place, so the copy keeps the controller's own list in its order.
  const devices = [...operations.devices].sort(byLane);
  return (
    <Page title="Обслуживание">
      <PullToRefresh testId="maintenance-screen" onRefresh={load}>
        <Stack spacing={1.25} sx={{ p: 2, maxWidth: 1040, mx: 'auto' }}>
          <Summary
            boards={devices.length}
            inWork={isKnown ? opened.size : undefined}
            overdue={isKnown ? [...opened.values()].filter(({ overdue }) => overdue).length : undefined}
          />
          {isLoading && records.length === 0 && <LinearProgress />}
          {error !== undefined && <Failure error={error} onRetry={() => unawaited(load(), 'load the maintenance')} />}
          <Caption text="ПРИВОДЫ" />
          {devices.length === 0 && (
            <EmptyCard icon={<DevicesIcon />} title="Нет оборудования" text="Сначала привяжите привод к этой точке." />
          )}
          <Box sx={besideEachOther}>
            {devices.map((device) => (
              <MaintenanceDeviceCard
                key={device.id}
                device={device}
                record={opened.get(device.id)}
                isKnown={isKnown}
                isBusy={operations.isMutating || isChanging}
                onOpen={() => unawaited(open(device), 'open maintenance')}
                onClose={(record) => unawaited(close(record), 'close maintenance')}
              />
            ))}
          </Box>
          {closed.length > 0 && <Caption text="ПОСЛЕДНИЕ РАБОТЫ" />}
          {closed.map((record) => (
            <HistoryRow key={record.id} record={record} />
          ))}
        </Stack>
      </PullToRefresh>
    </Page>
  );
}

/** A tablet shows all eight boards at once. */
const besideEachOther = {
  display: 'grid',
  gap: 1.25,
  gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 320px), 1fr))',
} as const;

function byLane(a: RangeDeviceRecord, b: RangeDeviceRecord): number {
  const lanes = (a.laneNumber ?? Number.MAX_SAFE_INTEGER) - (b.laneNumber ?? Number.MAX_SAFE_INTEGER);
  // A zero difference is falsy and hands over to the names. These are compared by character code,
  // so "Board 10" comes before "Board 2".
  return lanes || (a.displayName < b.displayName ? -1 : Number(a.displayName > b.displayName));
}

/**
 * Looks like a caption but is an `h2` in the page's outline, which lets assistive technology move
 * between the sections.
 */
function Caption({ text }: { text: string }) {
  return (
    <Typography variant="caption" component="h2" color="textSecondary" sx={{ fontWeight: 700 }}>
      {text}
    </Typography>
  );
}

interface SummaryProps {
  readonly boards: number;
  /** Not known while the server has not told. */
  readonly inWork: number | undefined;
  /**
   * Counted among the open works only, so it never exceeds `inWork`; both are undefined at the
   * same time.
   */
  readonly overdue: number | undefined;
}

/**
 * Zero and undefined both fail the colour tests here. It is Value that tells them apart.
 */
function Summary({ boards, inWork, overdue }: SummaryProps) {
  return (
    <Box sx={{ p: 2, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' }}>
      <Stack direction="row" spacing={1.5}>
        <BuildIcon color="primary" />
        <div>
          <Typography sx={{ fontWeight: 700 }}>Состояние приводов</Typography>
          <Typography variant="body2" color="textSecondary">
            Привод в обслуживании автоматически исключён из новых игр.
          </Typography>
        </div>
      </Stack>
      <Stack direction="row" spacing={1.5} sx={{ mt: 1.5, '& > *': { flex: 'auto' } }}>
        <Value value={boards} caption="всего" colour="text.primary" />
        <Value value={inWork} caption="на обслуживании" colour={inWork ? 'primary.main' : colours.lime} />
        <Value value={overdue} caption="просрочено" colour={overdue ? 'error.main' : 'text.primary'} />
      </Stack>
    </Box>
  );
}

/**
 * Checks for undefined and not for a falsy value: 0 is printed as a number in its given colour,
 * while an unknown count becomes a grey dash.
 */
function Value({ value, caption, colour }: { value: number | undefined; caption: string; colour: string }) {
  return (
    <div>
      <Typography variant="h2" component="p" sx={{ color: value === undefined ? 'text.secondary' : colour }}>
        {value ?? '—'}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        {caption}
      </Typography>
    </div>
  );
}

/**
 * When another attempt would not help, such as after a refusal of access, the card is given no
 * retry handler.
 */
function Failure({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const { title, text, mayRetry } = maintenanceFailure(error);
  const retry = mayRetry ? onRetry : undefined;
  return <ErrorCard severity="warning" icon={<CloudOffIcon />} title={title} text={text} retry={retry} />;
}

/**
 * Falls back to the reason and time of opening when a closed record lacks its own closing reason
 * or time, so the row has both parts.
 */
function HistoryRow({ record }: { record: RangeMaintenanceRecord }) {
  const { laneNumber, deviceName, closeReason, reason, closedAt, openedAt } = record;
  return (
    <Stack direction="row" spacing={1.5} sx={{ alignItems: 'center', py: 0.5 }}>
      <CheckCircleIcon sx={{ color: colours.lime }} />
      <Box sx={{ minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }}>{deviceLine(laneNumber, deviceName)}</Typography>
        <Typography variant="body2" color="textSecondary">
          {`${closeReason ?? reason} · ${dayAndTimeText(closedAt ?? openedAt, 'phone')}`}
        </Typography>
      </Box>
    </Stack>
  );
}
