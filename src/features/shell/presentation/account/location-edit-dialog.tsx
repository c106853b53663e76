/*
 * Shows the form for a location's name and address and hands over only what differs from the
 * stored values. What the person types is kept apart from the location itself, so a newer location
 * can arrive while the form is open and fill the fields that nobody has touched. The shared sheet
 * form runs the check, the save and the error text that are given to it.
 */
import CheckIcon from '@mui/icons-material/Check';
import EditLocationIcon from '@mui/icons-material/EditLocationAlt';
import { useRef, useState } from 'react';
import { FormField, type Saving, SectionLabel, SheetForm, useTextScale } from '@/core/ui';
import type { RangeLocation } from '@/features/workspace/domain';

/** Only what the person has changed. */
interface LocationEditResult {
  /**
   * Missing when the name is as it was. An empty one does not pass the check on saving.
   */
  readonly name?: string;
  /** Empty: the location has none. */
  readonly address?: string;
}

interface LocationEditDialogProps extends Pick<Saving, 'errorText'> {
  readonly location: RangeLocation;
  readonly onSave: (edit: LocationEditResult) => Promise<unknown>;
}

const keys = {
  close: 'location-edit-close',
  scroll: 'location-edit-scroll',
  footer: 'location-edit-footer',
  error: 'location-edit-submit-error',
  hideKeyboard: 'location-edit-keyboard-hide',
  save: 'location-edit-save',
  progress: 'location-edit-submit-progress',
  cancel: 'location-edit-cancel',
} as const;

export function LocationEditDialog({ location, onSave, errorText }: LocationEditDialogProps) {
  // Above 1.3 times the usual text size the sheet may take 0.9 of the height instead of 0.76, as
  // the same fields need more room.
  const isLargeText = useTextScale() > 1.3;
  const nameField = useRef<HTMLInputElement>(null);
  // A location without an address counts as an empty text, so an untouched field does not look
  // like a change.
  const before = { name: location.name, address: location.address ?? '' };
  // Holds touched fields only. Copying the whole location in here would freeze the old values and
  // hide what the reload brings.
  const [edits, setEdits] = useState<LocationEditResult>({});
  const texts = { ...before, ...edits };
  const [isNameMissing, setNameMissing] = useState(false);
  const name = texts.name.trim();
  const address = texts.address.trim();
  // With the name "Арена" stored, typing " Арена " gives an empty object and nothing to save.
  // Emptying an address gives an address of '', which is how its removal is told. A condition that
  // is false adds no key.
  const changed = { ...(name !== before.name && { name }), ...(address !== before.address && { address }) };
  // Marks the name as missing and moves the cursor there, then answers whether the save may go on.
  // The address is not checked, since it may be empty.
  const check = () => {
    setNameMissing(name === '');
    if (name === '') nameField.current?.focus();
    return name !== '';
  };
  return (
    <SheetForm
      testIds={{ ...keys, sheet: `location-edit-dialog-${location.id}` }}
      icon={<EditLocationIcon />}
      title="Изменить точку"
      subtitle="Название и адрес для сотрудников"
      maxHeight={isLargeText ? 0.9 : 0.76}
      save="Сохранить изменения"
      saveShort="Сохранить"
      busyLabel="Сохраняем…"
      saveIcon={<CheckIcon />}
      largeSave={64}
      cancel
      canSave={Object.keys(changed).length > 0}
      check={check}
      onSave={() => onSave(changed)}
      errorText={errorText}
    >
      <SectionLabel text="ОСНОВНОЕ" />
      <FormField
        testId="location-edit-name"
        label="Название точки"
        placeholder="Например, Основной зал"
        value={texts.name}
        onEdit={(text) => {
          // Keeps the other field's edit. The mark goes at the first keystroke and is not set
          // again before the next try to save.
          setEdits({ ...edits, name: text });
          setNameMissing(false);
        }}
        fault={isNameMissing && 'Введите название'}
        inputRef={nameField}
        input={{ maxLength: 120, autoCapitalize: 'sentences', enterKeyHint: 'next' }}
      />
      <SectionLabel text="АДРЕС · НЕОБЯЗАТЕЛЬНО" />
      <FormField
        testId="location-edit-address"
        label="Улица и помещение"
        placeholder="Улица, дом, зал"
        multiline
        maxRows={3}
        value={texts.address}
        onEdit={(text) => setEdits({ ...edits, address: text })}
        input={{ maxLength: 255, autoCapitalize: 'sentences', autoComplete: 'street-address', enterKeyHint: 'done' }}
      />
    </SheetForm>
  );
}
