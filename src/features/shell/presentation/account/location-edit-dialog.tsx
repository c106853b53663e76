import CheckIcon from '@mui/icons-material/Check';
import EditLocationIcon from '@mui/icons-material/EditLocationAlt';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useRef, useState } from 'react';
import { type Saving, SheetForm, useTextScale } from '@/core/ui';
import type { RangeLocation } from '@/features/workspace/domain';

/** Only what the person has changed. */
export interface LocationEditResult {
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
  const isLargeText = useTextScale() > 1.3;
  const nameField = useRef<HTMLInputElement>(null);
  const before = { name: location.name, address: location.address ?? '' };
  const [edits, setEdits] = useState<LocationEditResult>({});
  const texts = { ...before, ...edits };
  const [isNameMissing, setNameMissing] = useState(false);
  const name = texts.name.trim();
  const address = texts.address.trim();
  const changed = { ...(name !== before.name && { name }), ...(address !== before.address && { address }) };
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
      <TextField
        label="Название точки"
        placeholder="Например, Основной зал"
        value={texts.name}
        onChange={(event) => {
          setEdits({ ...edits, name: event.target.value });
          setNameMissing(false);
        }}
        error={isNameMissing}
        helperText={isNameMissing && 'Введите название'}
        inputRef={nameField}
        slotProps={{
          htmlInput: {
            'data-testid': 'location-edit-name',
            maxLength: 120,
            autoCapitalize: 'sentences',
            enterKeyHint: 'next',
          },
        }}
      />
      <SectionLabel text="АДРЕС · НЕОБЯЗАТЕЛЬНО" />
      <TextField
        label="Улица и помещение"
        placeholder="Улица, дом, зал"
        multiline
        maxRows={3}
        value={texts.address}
        onChange={(event) => setEdits({ ...edits, address: event.target.value })}
        slotProps={{
          htmlInput: {
            'data-testid': 'location-edit-address',
            maxLength: 255,
            autoCapitalize: 'sentences',
            autoComplete: 'street-address',
            enterKeyHint: 'done',
          },
        }}
      />
    </SheetForm>
  );
}

function SectionLabel({ text }: { text: string }) {
  return (
    <Typography variant="caption" color="textSecondary" sx={{ fontWeight: 700, mb: -0.5 }}>
      {text}
    </Typography>
  );
}
