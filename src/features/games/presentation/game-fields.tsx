/*
 * Lays out the editor's text fields and switches without keeping any state. Values come from
 * `form`, and a change goes back through `onChange` as a whole new form, which the owner must pass
 * in again to make it visible. Text is filtered by `typeInto` on its way, while switches flip one
 * flag. Fields marked with `data-fault` can be found and scrolled to by the owner, and the
 * keyboard's action key is handled once for all of them on the surrounding box.
 */
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import InputAdornment from '@mui/material/InputAdornment';
import Switch from '@mui/material/Switch';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import type { KeyboardEvent, ReactNode } from 'react';
import type { GameFaults, GameField, GameForm } from './game-form';
import { typeInto } from './game-form';

interface GameFieldsProps {
  readonly form: GameForm;
  /**
   * Empty while nothing is to be shown. `limits` belongs to no single field, so it gets an alert
   * of its own, marked with `data-fault` like a faulty field.
   */
  readonly faults: GameFaults;
  readonly disabled: boolean;
  /** The keyboard comes up at once. */
  readonly focusesName: boolean;
  readonly onChange: (form: GameForm) => void;
  /** The keyboard's action key was pressed in the last field. */
  readonly onDone: () => void;
}

export function GameFields({ form, faults, disabled, focusesName, onChange, onDone }: GameFieldsProps) {
  // Gives a text field what depends on its name, so that value, fault and change handler cannot
  // come from different fields.
  const field = (name: GameField) => ({
    value: form[name],
    fault: faults[name],
    disabled,
    // `typeInto` may refuse the new text; the form then holds the former one, and the controlled
    // input goes back to it.
    onType: (text: string) => onChange(typeInto(form, name, text)),
  });
  // The names are limited to the form's boolean keys, since the handler negates the value.
  const flag = (name: 'isDuel' | 'shotsAreLimited' | 'timeIsLimited' | 'semiAutomaticOnly') => ({
    checked: form[name],
    disabled,
    // Only the flag changes. The field of a limit that is switched off disappears, but its text
    // stays in the form and is there again when the limit is switched on.
    onToggle: () => onChange({ ...form, [name]: !form[name] }),
  });
  return (
    <Box
      onKeyDown={(event) => leadThroughFields(event, onDone)}
      sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}
    >
      <GameTextField
        testId="game-name-field"
        label="Название игры"
        hint="Например, Тренировка"
        focused={focusesName}
        {...field('name')}
      />

      <SectionLabel text="ФОРМАТ ИГРЫ" />
      <OptionCard
        testId="game-duel-option-card"
        switchTestId="game-duel-switch"
        title="Дуэль"
        text={form.isDuel ? 'При запуске потребуется выбрать второй привод' : 'Обычная игра на одном приводе'}
        {...flag('isDuel')}
      >
        {form.isDuel && (
          <Typography data-testid="game-duel-explanation" variant="body2" color="textSecondary">
            Два привода играют одновременно по одной общей мишени. Сейчас выбирать мишень не требуется; победитель
            определяется по очкам.
          </Typography>
        )}
      </OptionCard>

      <SectionLabel text="УСЛОВИЯ ИГРЫ" />
      <Typography variant="body2" color="textSecondary">
        Игра завершится по первому достигнутому лимиту. Хотя бы один лимит должен быть включён.
      </Typography>
      <OptionCard
        switchRowTestId="game-shots-enabled-switch"
        switchTestId="game-shots-unlimited-switch"
        title="Лимит выстрелов"
        text={form.shotsAreLimited ? 'Игра завершится после указанного количества' : 'Без ограничения по выстрелам'}
        {...flag('shotsAreLimited')}
      >
        {form.shotsAreLimited && (
          <Box data-testid="limited-shots-field-wrapper">
            <GameTextField
              testId="game-shots-field"
              label="Количество"
              hint="1–254"
              unit="шт."
              keyboard="numeric"
              {...field('shots')}
            />
          </Box>
        )}
      </OptionCard>
      <OptionCard
        switchTestId="game-time-enabled-switch"
        title="Лимит времени"
        text={form.timeIsLimited ? 'Отсчёт начнётся с первого выстрела' : 'Без ограничения по времени'}
        {...flag('timeIsLimited')}
      >
        {form.timeIsLimited && (
          <Box data-testid="limited-time-field-wrapper">
            <GameTextField
              testId="game-time-field"
              label="Продолжительность"
              hint="1–254"
              unit="сек."
              help="Максимум 4:14"
              keyboard="numeric"
              {...field('timeSeconds')}
            />
          </Box>
        )}
      </OptionCard>
      {faults.limits && (
        <Alert data-testid="game-limits-combination-error" data-fault severity="error" variant="outlined">
          {faults.limits}
        </Alert>
      )}

      <SectionLabel text="РЕЖИМ ОГНЯ" />
      <OptionCard
        switchTestId="game-semi-automatic-only-switch"
        title="Только одиночка"
        text={
          form.semiAutomaticOnly
            ? 'AUTO и BURST будут заблокированы только на время игры'
            : 'Настройка селектора привода не изменится'
        }
        {...flag('semiAutomaticOnly')}
      />

      <SectionLabel text="СТОИМОСТЬ" />
      <Box sx={{ display: 'grid', gridTemplateColumns: '2fr 1fr', gap: 1.5 }}>
        <GameTextField
          testId="game-price-field"
          label="Цена игры"
          hint="Например, 1500,00"
          keyboard="decimal"
          {...field('price')}
        />
        <GameTextField testId="game-currency-field" label="Валюта" hint="RUB" isLast {...field('currency')} />
      </Box>
      <Typography variant="caption" color="textSecondary">
        0 — бесплатная игра. Валюта: RUB, USD, EUR или другой ISO-код.
      </Typography>
    </Box>
  );
}

/**
 * Looks like a caption but is an `h3` in the document, so screen readers can find the sections as
 * headings.
 */
function SectionLabel({ text }: { text: string }) {
  return (
    <Typography variant="caption" component="h3" color="primary" sx={{ fontWeight: 700, mt: 1 }}>
      {text}
    </Typography>
  );
}

interface GameTextFieldProps {
  readonly testId: string;
  readonly label: string;
  readonly hint: string;
  readonly unit?: string;
  /**
   * Stands below the field until a fault takes its place.
   */
  readonly help?: string;
  /**
   * Only chooses the on-screen keyboard. The input keeps the type `text`, by which
   * `leadThroughFields` finds it.
   */
  readonly keyboard?: 'numeric' | 'decimal';
  /**
   * Takes effect when the field is mounted, not on later changes.
   */
  readonly focused?: boolean;
  /**
   * Sets the key's label and the capital letters for a currency code. Whether the key really
   * finishes is decided by the field's place in the document, so this must stay on the last field.
   */
  readonly isLast?: boolean;
  readonly value: string;
  /**
   * Undefined means no fault; any string, even an empty one, marks the field.
   */
  readonly fault?: string;
  readonly disabled: boolean;
  readonly onType: (text: string) => void;
}

/**
 * The test id goes on the input itself, but `data-fault` goes on the outer element, so scrolling
 * to it brings the label and the message into view too.
 */
function GameTextField({
  testId,
  label,
  hint,
  unit,
  help,
  keyboard,
  focused,
  isLast,
  fault,
  ...props
}: GameTextFieldProps) {
  return (
    <TextField
      fullWidth
      label={label}
      placeholder={hint}
      value={props.value}
      disabled={props.disabled}
      autoFocus={focused}
      autoComplete="off"
      error={fault !== undefined}
      helperText={fault ?? help}
      onChange={(event) => props.onType(event.target.value)}
      {...(fault !== undefined && { 'data-fault': true })}
      slotProps={{
        inputLabel: { shrink: true },
        input: { endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment> },
        htmlInput: {
          'data-testid': testId,
          inputMode: keyboard,
          enterKeyHint: isLast ? 'done' : 'next',
          autoCapitalize: isLast ? 'characters' : 'sentences',
        },
      }}
    />
  );
}

interface OptionCardProps {
  readonly testId?: string;
  /**
   * On the row that can be tapped, whereas `testId` covers the whole card with its children and
   * `switchTestId` the input.
   */
  readonly switchRowTestId?: string;
  readonly switchTestId: string;
  readonly title: string;
  readonly text: string;
  readonly checked: boolean;
  readonly disabled: boolean;
  readonly onToggle: () => void;
  /**
   * Callers pass `false` while the option is off; the padded box below the row is then left out as
   * well.
   */
  readonly children?: ReactNode;
}

/** The whole row is the switch; what belongs to it stands below. */
function OptionCard({
  testId,
  switchRowTestId,
  switchTestId,
  title,
  text,
  checked,
  disabled,
  onToggle,
  children,
}: OptionCardProps) {
  // The row is a `label` around the switch, so the browser turns a tap on its text into a toggle.
  // The children stand outside the label; otherwise a tap into the shots field could switch the
  // limit off.
  return (
    <Box data-testid={testId} sx={{ borderRadius: 1, border: 1, borderColor: checked ? 'primary.main' : 'divider' }}>
      <Box
        component="label"
        data-testid={switchRowTestId}
        sx={{ display: 'flex', alignItems: 'center', gap: 1, minHeight: 64, pl: 2, pr: 1, cursor: 'pointer' }}
      >
        <Box sx={{ flex: 1, py: 1 }}>
          <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
          <Typography variant="body2" color="textSecondary">
            {text}
          </Typography>
        </Box>
        <Switch
          checked={checked}
          disabled={disabled}
          onChange={onToggle}
          slotProps={{ input: { 'data-testid': switchTestId, 'aria-label': title } as object }}
        />
      </Box>
      {children && <Box sx={{ px: 2, pt: 1, pb: 2 }}>{children}</Box>}
    </Box>
  );
}

/** The keyboard's action key leads to the next text field. */
function leadThroughFields(event: KeyboardEvent<HTMLElement>, onDone: () => void): void {
  // Read from the page on each key press, because the limit fields come and go. With both limits
  // on, the order is name, shots, time, price, currency; with the shots limit off, name leads
  // straight to time.
  const fields = [...event.currentTarget.querySelectorAll<HTMLElement>('input[type=text]')];
  const place = fields.indexOf(event.target as HTMLElement);
  // The switches are checkboxes and not in the list, so a key pressed on one gives -1 and keeps
  // its usual effect.
  if (event.key !== 'Enter' || place < 0) return;
  event.preventDefault();
  // Past the last field there is no element, which is the sign to finish.
  const next = fields[place + 1];
  if (next) next.focus();
  else onDone();
}
