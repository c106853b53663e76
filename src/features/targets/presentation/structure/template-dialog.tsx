/*
 * Opens a modal sheet with number fields and resolves to a layout template, or to undefined when
 * the operator cancels. The entries stay strings in the dialog's state; submitting converts them
 * to numbers and leaves it to the template's constructor to accept or reject them. An accepted
 * template closes the sheet through `close`, while a rejected one keeps it open and shows an
 * alert.
 */
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { DialogFrame, openSheet } from '@/core/ui';
import { TargetLayoutTemplate } from '@/features/range/domain';

/**
 * Key, label and initial text of each field. `as const` keeps the keys literal so that `Size` can
 * be derived from them; a new row must also be passed on in `templateOf`.
 */
const fields = [
  ['cabinetCount', 'Шкафы', '4'],
  ['shelvesPerCabinet', 'Полки в шкафу', '4'],
  ['targetsPerShelf', 'Мишени на полке', '5'],
] as const;

type Size = Record<(typeof fields)[number][0], string>;

/** Asks for the size of a new structure. */
export function askTemplate(): Promise<TargetLayoutTemplate | undefined> {
  return openSheet<TargetLayoutTemplate>((close) => <TemplateDialog onChoose={close} onCancel={() => close()} />);
}

function TemplateDialog({ onChoose, onCancel }: { onChoose: (t: TargetLayoutTemplate) => void; onCancel: () => void }) {
  // `Object.fromEntries` forgets which keys it was given, hence the cast.
  const [size, setSize] = useState(() => Object.fromEntries(fields.map(([key, , usual]) => [key, usual])) as Size);
  const [isWrong, setWrong] = useState(false);
  const create = () => {
    const template = templateOf(size);
    if (template) onChoose(template);
    else setWrong(true);
  };
  return (
    <DialogFrame
      testId="target-template-dialog"
      title="Структура мишеней"
      onSubmit={create}
      actions={
        <>
          <Button color="inherit" onClick={onCancel}>
            Отмена
          </Button>
          <Button type="submit" variant="contained">
            Создать
          </Button>
        </>
      }
    >
      <Stack spacing={2}>
        <Typography variant="body2" color="textSecondary">
          Размер потом не меняется: возьмите с запасом. Пустые места ничему не мешают.
        </Typography>
        {fields.map(([key, label]) => (
          <TextField
            key={key}
            label={label}
            value={size[key]}
            onChange={({ target }) => setSize({ ...size, [key]: target.value.replace(/\D/g, '') })}
            slotProps={{ htmlInput: { inputMode: 'numeric' } }}
          />
        ))}
        {isWrong && (
          <Typography role="alert" color="error">
            Проверьте числа. Всего допускается до 4096 мишеней.
          </Typography>
        )}
      </Stack>
    </DialogFrame>
  );
}

/**
 * The fields drop everything but digits, so a typed "2.5" arrives as "25". An emptied field
 * becomes `Number('')`, which is 0, and is judged by the constructor like other numbers.
 */
function templateOf(size: Size): TargetLayoutTemplate | undefined {
  try {
    return new TargetLayoutTemplate({
      cabinetCount: Number(size.cabinetCount),
      shelvesPerCabinet: Number(size.shelvesPerCabinet),
      targetsPerShelf: Number(size.targetsPerShelf),
    });
  } catch {
    return undefined;
  }
}
