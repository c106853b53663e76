/*
 * Shows the location's audit log as a filterable list that grows page by page. One AuditLog lives
 * as long as the mounted screen and holds the entries, the paging offset and the loading flags;
 * each change reaches the view through its notifications. Picking a category only narrows what has
 * been loaded and sends no request. Pulling down and retrying both start again from the latest
 * page, while the button at the bottom appends earlier entries. Loading and errors take over the
 * list area when it is empty, and otherwise appear beside the entries, which stay on screen.
 */
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import HistoryIcon from '@mui/icons-material/History';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Chip from '@mui/material/Chip';
import CircularProgress from '@mui/material/CircularProgress';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { type ReactNode, useCallback, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { dayAndTimeText } from '@/core/text';
import { EmptyCard, ErrorCard, Page, ProgressButton, PullToRefresh } from '@/core/ui';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeAuditEvent } from '@/features/range/domain';
import { rangeAuditEventPresentation } from '@/features/range/presentation/audit/audit-event';
import {
  AuditEventIcon,
  showRangeAuditEventDetails,
} from '@/features/range/presentation/audit/audit-event-details-sheet';
import { AuditLog } from './audit-log';
import { useServerList } from './use-server-list';

/**
 * Each pattern is tested against an event's action, and the order of the keys is the order of the
 * chips. The lookahead keeps money out of the games: an action beginning with "game.finance."
 * fails `games` and matches `finance`, while any other "game." action does the opposite. `/^/`
 * matches every string, so an action that no other pattern covers is still found under `all`. Keep
 * the patterns free of the `g` flag, since `test` would then remember its position from one event
 * to the next.
 */
const categories = {
  all: ['Все', /^/],
  games: ['Игры', /^game\.(?!finance\.)|^game_profile\./],
  equipment: ['Оборудование', /^device\./],
  targets: ['Мишени', /^target\./],
  team: ['Сотрудники', /^(member|invite)\./],
  finance: ['Выручка', /^game\.finance\./],
} as const satisfies Readonly<Record<string, readonly [label: string, actions: RegExp]>>;

/**
 * Taken from the table, so a new entry there extends both this type and the row of chips.
 */
type Category = keyof typeof categories;

/** Who did what at the location. */
export function RangeAuditLogScreen({ operations }: { operations: RangeOperationsController }) {
  // The initialiser form keeps one AuditLog across renders; building it directly in the body would
  // lose the loaded pages at every render.
  const [controller] = useState(() => new AuditLog(operations));
  const log = useNotifier(controller);
  const [category, setCategory] = useState<Category>('all');
  // Keeps one identity while the controller stays the same, because it is handed to a hook that
  // takes it as an argument.
  const load = useCallback(() => controller.load(), [controller]);
  // `isWaiting` becomes true only when loading the latest page failed and the error looks offline.
  // A failed request for earlier entries leaves it false, because `isLoading` is false by then.
  useServerList(useNotifier(operations), load, log.isWaiting);
  return (
    <Page title="Журнал действий">
      <PullToRefresh testId="audit-log-screen" onRefresh={load}>
        <Stack spacing={1.25} sx={{ p: 2, maxWidth: 720, mx: 'auto' }}>
          <Stack direction="row" spacing={1.5} sx={card}>
            <HistoryIcon color="primary" />
            <div>
              <Typography sx={{ fontWeight: 700 }}>Что происходило в тире</Typography>
              <Typography variant="body2" color="textSecondary">
                Игры, стоимость, оборудование, мишени и доступ сотрудников — с автором и точным временем.
              </Typography>
            </div>
          </Stack>
          <Stack direction="row" spacing={1} role="group" aria-label="Категория" sx={{ overflowX: 'auto', pb: 0.5 }}>
            {(Object.keys(categories) as Category[]).map((key) => (
              <Chip
                key={key}
                label={categories[key][0]}
                color={key === category ? 'primary' : 'default'}
                aria-pressed={key === category}
                onClick={() => setCategory(key)}
                sx={{ height: 40, flex: 'none' }}
              />
            ))}
          </Stack>
          {log.isLoading && log.events.length > 0 && <LinearProgress />}
          <Events log={log} category={category} onRetry={() => unawaited(load(), 'load the audit log')} />
          {log.error && log.events.length > 0 && <Alert severity="warning">{log.error}</Alert>}
          {log.hasMore && (
            <ProgressButton
              variant="outlined"
              label="Показать более ранние"
              busyLabel="Показать более ранние"
              busy={log.isLoadingMore}
              disabled={log.isLoading}
              onClick={() => unawaited(controller.loadMore(), 'load earlier entries')}
            />
          )}
        </Stack>
      </PullToRefresh>
    </Page>
  );
}

/**
 * Shared by the introduction at the top and by each event card, so that both keep the same frame.
 */
const card = { p: 1.5, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' } as const;

/**
 * Chooses one of four views, and the order of the checks matters: loading, failure, nothing in
 * this category, then the cards.
 */
function Events({ log, category, onRetry }: { log: AuditLog; category: Category; onRetry: () => void }): ReactNode {
  // Comes before the error check because a retry keeps the old error until it succeeds, and the
  // spinner should replace the error card meanwhile. `isLoading` starts as true, so the very first
  // render lands here too.
  if (log.events.length === 0 && log.isLoading) return <CircularProgress sx={{ alignSelf: 'center', m: 6 }} />;
  if (log.events.length === 0 && log.error) {
    return <ErrorCard icon={<CloudOffIcon />} title="Не удалось загрузить данные" text={log.error} retry={onRetry} />;
  }
  // Works on the loaded entries only. With 30 entries loaded and none about devices, `equipment`
  // shows the empty card, yet earlier pages may still hold some; the button for them depends on
  // `hasMore`, not on this result.
  const events = log.events.filter(({ action }) => categories[category][1].test(action));
  if (events.length === 0) {
    const text = 'В выбранной категории пока ничего не происходило.';
    return <EmptyCard icon={<HistoryIcon />} title="Нет событий" text={text} />;
  }
  // The ids are unique here because AuditLog merges its pages through a Map keyed by id, even when
  // an entry arrives twice.
  return events.map((event) => <EventCard key={event.id} event={event} />);
}

/**
 * The whole card is one button that opens the details. `minWidth: 0` on the text column lets a
 * long subject shrink to an ellipsis instead of pushing the chevron out.
 */
function EventCard({ event }: { event: RangeAuditEvent }) {
  const { title, tone, subject } = rangeAuditEventPresentation(event);
  return (
    <ButtonBase
      data-testid={`audit-event-${event.id}`}
      onClick={() => unawaited(showRangeAuditEventDetails(event), 'show an audit event')}
      sx={{ ...card, width: '100%', gap: 1.5, textAlign: 'left', '&:active': { filter: 'brightness(1.3)' } }}
    >
      <AuditEventIcon action={event.action} tone={tone} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
        <Typography variant="body2" color="textSecondary">
          {event.actorName} ·{' '}
          <Box component="span" sx={{ whiteSpace: 'nowrap' }}>
            {dayAndTimeText(event.createdAt, 'phone')}
          </Box>
        </Typography>
        {subject && (
          <Typography variant="body2" noWrap>
            {subject}
          </Typography>
        )}
      </Box>
      <ChevronRightIcon sx={{ color: 'text.secondary' }} />
    </ButtonBase>
  );
}
