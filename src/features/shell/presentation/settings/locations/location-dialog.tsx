/*
 * Draws one form sheet that serves both for creating a location and for editing one, depending on
 * whether `location` is given. The starting texts are worked out anew at each render, and the
 * person's edits are laid over them. The merged texts go to the fields as typed; their trimmed
 * copy feeds the fault messages, the list of changes and the save. Faults stay hidden until the
 * form's check has run, and the time zone field stays folded until it is asked for or found at
 * fault.
 */
import AddLocationIcon from '@mui/icons-material/AddLocationAlt';
import CheckIcon from '@mui/icons-material/Check';
import EditLocationIcon from '@mui/icons-material/EditLocationAlt';
import ExpandMoreIcon from '@mui/icons-material/ExpandMore';
import ScheduleIcon from '@mui/icons-material/Schedule';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { type RefObject, useRef, useState } from 'react';
import { isValidRangeTimeZone, tabletTimeZone, timeZoneHint } from '@/core/time/zones';
import { exactInput, FormField, type Saving, SectionLabel, SheetForm, StatusBanner } from '@/core/ui';
import type { RangeLocation } from '@/features/workspace/domain';

/**
 * Every value is a string, with '' for a missing one, so that it can be trimmed, compared and put
 * into a text field without further checks.
 */
export interface LocationDetails {
  readonly name: string;
  readonly timezone: string;
  readonly city: string;
  readonly address: string;
}

interface LocationDialogProps extends Pick<Saving, 'errorText'> {
  /** Missing: a new one is created. */
  readonly location?: RangeLocation;
  /** Of the organisation, for a new location. */
  readonly usualTimezone?: string;
  /** `changed`: only what the person has changed. */
  readonly onSave: (details: LocationDetails, changed: Partial<LocationDetails>) => Promise<unknown>;
}

/**
 * Common to both forms; only the `sheet` id, added below, tells a test which of the two is open.
 */
const keys = {
  scroll: 'settings-location-dialog-scroll',
  footer: 'settings-location-dialog-footer',
  error: 'settings-location-submit-error',
  hideKeyboard: 'settings-location-keyboard-hide',
  save: 'settings-location-dialog-save',
  progress: 'settings-location-submit-progress',
  cancel: 'settings-location-dialog-cancel',
} as const;

/**
 * Spread whole into SheetForm, so these names have to match its props. The form for a known
 * location has the same set of names, and a text added to one usually needs its twin in the other.
 */
const newLocation = {
  testIds: { ...keys, sheet: 'settings-location-create-dialog' },
  icon: <AddLocationIcon />,
  title: 'Новая точка',
  subtitle: 'Добавьте точку и сразу начните с ней работать',
  save: 'Создать точку',
  saveShort: 'Создать',
  busyLabel: 'Создаём точку…',
  saveIcon: <AddLocationIcon />,
} as const;

const knownLocation = {
  testIds: { ...keys, sheet: 'settings-location-edit-dialog' },
  icon: <EditLocationIcon />,
  title: 'Изменить точку',
  subtitle: 'Название, адрес и часовой пояс точки',
  save: 'Сохранить изменения',
  saveShort: 'Сохранить',
  busyLabel: 'Сохраняем…',
  saveIcon: <CheckIcon />,
} as const;

/** All details of a location, where the account screen changes only its name and address. */
export function LocationDialog({ location, usualTimezone = tabletTimeZone(), onSave, errorText }: LocationDialogProps) {
  // Trimmed like the edited details are, so that a stored name with a space at its end does not
  // count as a change by itself.
  const before = trimmed(detailsOf(location, usualTimezone));
  // What the person has not touched follows the location, which somebody else may be changing, too.
  const [edits, setEdits] = useState<Partial<LocationDetails>>({});
  // Edits win even when empty: a cleared city is '' in `edits` and does not fall back to the
  // stored one. A field without an edit has no key there and shows the latest stored value.
  const texts = { ...before, ...edits };
  // The fields whose faults may be shown. It starts empty, so a new form does not greet the person
  // with "Введите название".
  const [checked, setChecked] = useState<readonly (keyof LocationDetails)[]>([]);
  const [isZoneShown, setZoneShown] = useState(false);
  const nameField = useRef<HTMLInputElement>(null);
  const zoneField = useRef<HTMLInputElement>(null);

  // Only this copy is trimmed, not what the fields show; otherwise the space typed between two
  // words would vanish at once.
  const details = trimmed(texts);
  // Tested after trimming, so a name of nothing but spaces is refused, too.
  const nameFault = details.name === '' ? 'Введите название' : undefined;
  const zoneFault = faultOfZone(details.timezone);
  // Compared with the starting text, not with what was touched: "Зал" changed to "Зал 2" and back
  // leaves this list empty, and a known location cannot be saved then.
  const changes = Object.entries(details).filter(([name, text]) => text !== before[name as keyof LocationDetails]);
  // Handed to SheetForm. It reveals the faults of both fields that can have one and returns
  // whether the details may be saved.
  const check = () => {
    setChecked(['name', 'timezone']);
    // The message is drawn inside the field, so a folded field has to be opened for the person to
    // see it.
    if (zoneFault) setZoneShown(true);
    // The upper field comes first: with both at fault the zone opens as well, but the focus goes
    // to the name.
    if (nameFault) focusSoon(nameField);
    else if (zoneFault) focusSoon(zoneField);
    return !nameFault && !zoneFault;
  };
  // What a field needs to show and change one detail, spread into each FormField.
  const field = (name: keyof LocationDetails) => ({
    value: texts[name],
    // Keeps the text as typed and hides this field's fault until the next check; the fault of
    // another field stays.
    onEdit: (text: string) => {
      setEdits({ ...edits, [name]: text });
      setChecked(checked.filter((other) => other !== name));
    },
  });
  // A new location may be submitted untouched, and the check then points at the empty name; a
  // known one needs at least one change. The zone row adds "от организации" only while a new
  // location still has the usual zone.
  return (
    <SheetForm
      {...(location ? knownLocation : newLocation)}
      maxHeight={0.92}
      cancel
      canSave={!location || changes.length > 0}
      check={check}
      onSave={() => onSave(details, Object.fromEntries(changes))}
      errorText={errorText}
    >
      {!location && (
        <StatusBanner
          testId="settings-location-create-notice"
          text="После создания эта точка станет рабочей."
          error={false}
        />
      )}
      <SectionLabel text="ОСНОВНОЕ" />
      <FormField
        testId="settings-location-name-field"
        label="Название точки"
        placeholder="Например, Основной зал"
        autoFocus={!location}
        {...field('name')}
        fault={checked.includes('name') && nameFault}
        inputRef={nameField}
        input={{ maxLength: 120, autoCapitalize: 'sentences', enterKeyHint: 'next' }}
      />
      <SectionLabel text="АДРЕС · НЕОБЯЗАТЕЛЬНО" />
      <FormField
        testId="settings-location-city-field"
        label="Город"
        placeholder="Тбилиси"
        {...field('city')}
        input={{ maxLength: 120, autoCapitalize: 'words', enterKeyHint: 'next' }}
      />
      <FormField
        testId="settings-location-address-field"
        label="Улица и помещение"
        placeholder="Улица, дом, зал"
        multiline
        maxRows={3}
        {...field('address')}
        input={{ maxLength: 255, autoCapitalize: 'sentences', enterKeyHint: 'done' }}
      />
      <SectionLabel text="ЧАСОВОЙ ПОЯС" />
      <ZoneRow
        text={location || details.timezone !== usualTimezone ? texts.timezone : `${usualTimezone} · от организации`}
        isOpen={isZoneShown}
        onToggle={() => {
          // Both lines read the value from before the click, so the focus moves to the field on
          // opening and not on folding.
          setZoneShown(!isZoneShown);
          if (!isZoneShown) focusSoon(zoneField);
        }}
      />
      {isZoneShown && (
        <FormField
          testId="settings-location-timezone-field"
          label="Часовой пояс IANA"
          {...field('timezone')}
          fault={checked.includes('timezone') && zoneFault}
          hint={timeZoneHint}
          inputRef={zoneField}
          input={{ ...exactInput, enterKeyHint: 'done' }}
        />
      )}
    </SheetForm>
  );
}

function detailsOf(location: RangeLocation | undefined, usualTimezone: string): LocationDetails {
  // These defaults replace only undefined. Without a location all four apply, giving empty texts
  // and the usual zone; a stored empty text stays as it is.
  const { name = '', timezone = usualTimezone, city = '', address = '' } = location ?? {};
  return { name, timezone, city, address };
}

/**
 * Used on both sides of the comparison above; trimming only one of them would turn stray spaces
 * into changes.
 */
function trimmed({ name, timezone, city, address }: LocationDetails): LocationDetails {
  return { name: name.trim(), timezone: timezone.trim(), city: city.trim(), address: address.trim() };
}

/**
 * Returns the message to show, or undefined for a usable zone. Expects trimmed text, since a lone
 * space would otherwise miss the first case.
 */
function faultOfZone(timezone: string): string | undefined {
  if (timezone === '') return 'Укажите часовой пояс';
  return isValidRangeTimeZone(timezone) ? undefined : 'Такого часового пояса нет в базе IANA';
}

/** The field may not be drawn yet. */
function focusSoon(field: RefObject<HTMLInputElement | null>): void {
  // By the next frame a field opened in the same handler can be mounted and its ref filled. If it
  // is still absent, nothing happens.
  requestAnimationFrame(() => field.current?.focus());
}

/**
 * The aria-label replaces the button's content for screen readers, so the zone text is repeated in
 * it. The row keeps no state: the dialog owns `isOpen`, because its check has to open the field,
 * too.
 */
function ZoneRow({ text, isOpen, onToggle }: { text: string; isOpen: boolean; onToggle: () => void }) {
  return (
    <ButtonBase
      data-testid="settings-location-timezone-toggle"
      aria-label={`Другой часовой пояс, ${text}`}
      aria-expanded={isOpen}
      aria-description={isOpen ? 'Скрыть поле часового пояса' : 'Открыть поле часового пояса'}
      onClick={onToggle}
      sx={{
        minHeight: 56,
        px: 1.5,
        py: 1,
        gap: 1.5,
        textAlign: 'left',
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
      }}
    >
      <ScheduleIcon color="primary" />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography>Часовой пояс</Typography>
        <Typography variant="body2" color="textSecondary" noWrap>
          {text}
        </Typography>
      </Box>
      <ExpandMoreIcon sx={{ transition: 'transform 180ms', transform: isOpen ? 'rotate(180deg)' : 'none' }} />
    </ButtonBase>
  );
}
