/*
 * Asks the operator for the reason, note and planned return day of a maintenance change, and
 * resolves with the answer. One sheet serves both opening and closing; the operation selects the
 * wording, the starting reason and whether the quick reasons and the day are shown. While being
 * edited, the day is plain date-field text, with an empty string for no term, and it becomes an
 * Instant only on submit. A refused answer can be passed back in to fill the fields again.
 */
import ClearIcon from '@mui/icons-material/Clear';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Tooltip from '@mui/material/Tooltip';
import { useState } from 'react';
import { type Instant, instantFromMs, toMs } from '@/core/time/instant';
import { FormField, openSheet, Sheet } from '@/core/ui';

/**
 * As the sheet builds it, `reason` is trimmed and not empty, and `note` and `dueAt` are left out
 * altogether when they were not filled in.
 */
export interface MaintenanceAnswer {
  readonly reason: string;
  readonly note?: string;
  readonly dueAt?: Instant;
}

/**
 * Opening starts with no reason, so the field takes the focus and the button waits for text.
 * Closing starts with a ready reason and can be submitted at once.
 */
const words = {
  open: { title: 'Принять в обслуживание', submit: 'Открыть обслуживание', reason: '' },
  close: { title: 'Вернуть в строй', submit: 'Завершить работы', reason: 'Работы завершены' },
} as const;

const quickReasons = ['Диагностика', 'Профилактика', 'Ремонт', 'Обновление'];
/**
 * 3 × 365 days, matching the three years named in the hint under the field.
 */
const furthestDays = 1095;

/**
 * Asks why a board leaves the lanes, or what was done to it; nothing when the question was put aside. `refused`: the
 * answer that the server did not take.
 */
export function askMaintenance(
  operation: keyof typeof words,
  device: string,
  refused?: MaintenanceAnswer,
): Promise<MaintenanceAnswer | undefined> {
  return openSheet<MaintenanceAnswer>((close) => (
    <MaintenanceEditorSheet operation={operation} device={device} refused={refused} onSubmit={close} />
  ));
}

interface MaintenanceEditorSheetProps {
  readonly operation: keyof typeof words;
  readonly device: string;
  readonly refused: MaintenanceAnswer | undefined;
  readonly onSubmit: (answer: MaintenanceAnswer) => void;
}

function MaintenanceEditorSheet({ operation, device, refused, onSubmit }: MaintenanceEditorSheetProps) {
  const { title, submit, reason: initialReason } = words[operation];
  const [reason, setReason] = useState<string>(refused?.reason ?? initialReason);
  const [note, setNote] = useState(refused?.note ?? '');
  // Only the calendar day is restored; `endOfWork` sets the hour anew when the answer is submitted
  // again.
  const [day, setDay] = useState(refused?.dueAt ? dayText(new Date(toMs(refused.dueAt))) : '');
  const isOpening = operation === 'open';
  // Spreading an empty string adds no keys, which is how a blank note or day stays out of the
  // answer.
  const answer = () =>
    onSubmit({
      reason: reason.trim(),
      ...(note.trim() && { note: note.trim() }),
      ...(day && { dueAt: endOfWork(day) }),
    });
  return (
    <Sheet
      testId="maintenance-editor-sheet"
      title={title}
      subtitle={device}
      footer={
        <Button variant="contained" fullWidth disabled={reason.trim() === '' || !isPossible(day)} onClick={answer}>
          {submit}
        </Button>
      }
    >
      <Stack spacing={2}>
        {isOpening && (
          <Stack direction="row" useFlexGap spacing={1} sx={{ flexWrap: 'wrap' }}>
            {quickReasons.map((quick) => (
              <Chip key={quick} label={quick} onClick={() => setReason(quick)} sx={{ height: 40 }} />
            ))}
          </Stack>
        )}
        <FormField
          testId="maintenance-reason"
          label="Причина / результат *"
          value={reason}
          autoFocus={initialReason === ''}
          onEdit={setReason}
          input={{ maxLength: 255, enterKeyHint: 'next' }}
        />
        <FormField
          testId="maintenance-note"
          label="Комментарий (необязательно)"
          multiline
          minRows={2}
          maxRows={4}
          value={note}
          onEdit={setNote}
          input={{ maxLength: 5000 }}
        />
        {isOpening && <ReturnDay day={day} onChange={setDay} />}
      </Stack>
    </Sheet>
  );
}

/**
 * The parent owns the day. A browser reports an empty string for a half-typed date, so that state
 * counts as no term.
 */
function ReturnDay({ day, onChange }: { day: string; onChange: (day: string) => void }) {
  return (
    <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
      <TextField
        type="date"
        fullWidth
        label="План возврата"
        error={!isPossible(day)}
        helperText={isPossible(day) ? !day && 'Без срока' : 'Выберите день с сегодняшнего, не дальше трёх лет'}
        value={day}
        onChange={({ target }) => onChange(target.value)}
        sx={{ colorScheme: 'dark' }}
        slotProps={{
          inputLabel: { shrink: true },
          htmlInput: { 'data-testid': 'maintenance-due', min: dayAfter(0), max: dayAfter(furthestDays) },
        }}
      />
      {day && (
        <Tooltip title="Очистить срок">
          <IconButton aria-label="Очистить срок" onClick={() => onChange('')}>
            <ClearIcon />
          </IconButton>
        </Tooltip>
      )}
    </Stack>
  );
}

/** The bounds of a date field hold only for its calendar, not for what is typed. */
function isPossible(day: string): boolean {
  // Comparing as text works because both sides are zero-padded from year to day: "2030-03-09"
  // sorts before "2030-03-10". Both bounds are allowed, today included. A year still being typed,
  // such as "0002", falls below today and shows the error.
  return day === '' || (day >= dayAfter(0) && day <= dayAfter(furthestDays));
}

/**
 * `setDate` carries over month ends, so 31 January plus 1 gives 1 February. Counting calendar days
 * also avoids the drift that adding 24-hour spans would bring when the clocks change.
 */
function dayAfter(days: number): string {
  const date = new Date();
  date.setDate(date.getDate() + days);
  return dayText(date);
}

/** As a date field writes it, by the tablet's own calendar. */
function dayText(date: Date): string {
  // Months count from zero in a Date, hence the + 1: `new Date(2030, 2, 9)` becomes "2030-03-09".
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-');
}

/** Works end at 18:00; what is planned for today after that, with the day. */
function endOfWork(day: string): Instant {
  // Expects a filled day, which the caller checks before the call. "2030-03-09" gives 2030, 3 and
  // 9, read as local time.
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number);
  const evening = new Date(year, month - 1, date, 18);
  // For today, submitting at 17:00 gives 18:00, and submitting at 19:00 gives 23:59; a later day
  // gets 18:00.
  return instantFromMs(
    evening.getTime() > Date.now() ? evening.getTime() : new Date(year, month - 1, date, 23, 59).getTime(),
  );
}
