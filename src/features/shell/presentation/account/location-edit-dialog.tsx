import CheckIcon from '@mui/icons-material/Check';
import EditLocationIcon from '@mui/icons-material/EditLocationAlt';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useRef, useState } from 'react';
import { type Saving, SheetForm, useTextScale } from '@/core/ui';
import type { RangeLocation } from '@/features/workspace/domain';

export interface LocationEditResult {
  readonly name: string;
  /** Empty: the location has none. */
  readonly address: string;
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
  const [name, setName] = useState(location.name);
  const [address, setAddress] = useState(location.address ?? '');
  const [isNameMissing, setNameMissing] = useState(false);
  const edit = { name: name.trim(), address: address.trim() };
  const isChanged = edit.name !== location.name || edit.address !== (location.address ?? '');
  const check = () => {
    setNameMissing(edit.name === '');
    if (edit.name === '') nameField.current?.focus();
    return edit.name !== '';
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
      canSave={isChanged}
      check={check}
      onSave={() => onSave(edit)}
      errorText={errorText}
    >
      <SectionLabel text="ОСНОВНОЕ" />
      <TextField
        label="Название точки"
        placeholder="Например, Основной зал"
        value={name}
        onChange={(event) => {
          setName(event.target.value);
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
        value={address}
        onChange={(event) => setAddress(event.target.value)}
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
