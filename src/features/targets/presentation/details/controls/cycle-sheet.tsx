/*
 * Asks for the number of test cycles in a sheet and hands it to the caller as a promise. The text
 * field and the chips write into the same text, which stays a string until it is submitted. Only
 * submitting checks the range; a valid count closes the sheet with it, an invalid one leaves the
 * sheet open with an error. Cancelling closes it without a count.
 */
import PlayIcon from '@mui/icons-material/PlayArrow';
import RepeatIcon from '@mui/icons-material/Repeat';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import InputAdornment from '@mui/material/InputAdornment';
import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { hideKeyboard, openSheet, Sheet } from '@/core/ui';

/**
 * The error text under the field spells this limit out, so the two have to change together.
 */
const most = 50_000;
const usual = [10, 100, 1000, 10_000, most];

/** Asks how often the target shall go up and down. */
export function showTargetCycleSheet(address: number, initialCount: number): Promise<number | undefined> {
  // Brings the proposed count into the accepted range, so that the sheet opens with a number that
  // can be submitted as it is: 0 becomes 1, and 60 000 becomes 50 000.
  const count = Math.min(Math.max(initialCount, 1), most);
  return openSheet<number>((close) => <TargetCycleSheet address={address} initialCount={count} onClose={close} />);
}

interface TargetCycleSheetProps {
  readonly address: number;
  readonly initialCount: number;
  readonly onClose: (count?: number) => void;
}

function TargetCycleSheet({ address, initialCount, onClose }: TargetCycleSheetProps) {
  const [text, setText] = useState(String(initialCount));
  const [hasError, setError] = useState(false);
  const write = (next: string) => {
    // Drops whatever is not a digit, so a pasted "1 000" becomes "1000" and a minus sign cannot be
    // entered. The field may become empty, which is left for submitting to judge.
    setText(next.replace(/\D/g, ''));
    // The error belongs to the text that was submitted, so it goes with the first change, be it
    // typed or chosen from a chip.
    setError(false);
  };
  const submit = () => {
    // An empty text becomes 0 here and fails the lower bound, so it needs no check of its own.
    const count = Number(text);
    if (count >= 1 && count <= most) onClose(count);
    else setError(true);
  };
  return (
    <Sheet
      testId={`target-${address}-cycle-sheet`}
      icon={<RepeatIcon />}
      title="Тестовые циклы"
      subtitle="Автоматический подъём и опускание"
      footer={
        <Stack direction="row" spacing={1}>
          <Button color="inherit" onClick={() => onClose()}>
            Отмена
          </Button>
          <Button
            data-testid={`target-${address}-cycle-start`}
            variant="contained"
            startIcon={<PlayIcon />}
            onClick={submit}
            sx={{ flex: 1 }}
          >
            Запустить
          </Button>
        </Stack>
      }
    >
      <Stack spacing={2}>
        <TextField
          autoFocus
          label="Количество циклов"
          placeholder="Например, 10"
          value={text}
          error={hasError}
          helperText={hasError && 'Введите число от 1 до 50 000'}
          onChange={({ target }) => write(target.value)}
          onFocus={({ target }) => target.select()}
          onKeyDown={({ key }) => key === 'Enter' && hideKeyboard()}
          slotProps={{
            htmlInput: { inputMode: 'numeric' },
            input: { endAdornment: <InputAdornment position="end">циклов</InputAdornment> },
          }}
        />
        <Stack direction="row" useFlexGap spacing={1} sx={{ flexWrap: 'wrap' }}>
          {usual.map((count) => (
            <Chip
              key={count}
              label={count}
              color={text === String(count) ? 'primary' : 'default'}
              onClick={() => write(String(count))}
              sx={{ height: 44, minWidth: 56, borderRadius: 22 }}
            />
          ))}
        </Stack>
        <Typography variant="body2" color="textSecondary">
          Серия выполняется мишенью автономно: приложение можно закрыть. После повторного подключения текущий прогресс
          будет считан с мишени. Остановить тест можно кнопкой ■.
        </Typography>
      </Stack>
    </Sheet>
  );
}
