/*
 * Tunes a setting that counts motor steps by trying it on the target itself. The shown value is
 * the initial one plus a correction; the target is first sent to the position that value gives,
 * after which each increase is also driven as one real step, and only then can the value be saved.
 * Commands go through one runner that holds the busy flag and the error text. A decrease ends the
 * positioned state, so the new value has to be tried again before saving.
 */
import AddIcon from '@mui/icons-material/Add';
import CheckIcon from '@mui/icons-material/Check';
import PlayIcon from '@mui/icons-material/PlayArrow';
import RemoveIcon from '@mui/icons-material/Remove';
import SearchIcon from '@mui/icons-material/Search';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { fonts, surfaces } from '@/core/theme/app-theme';
import { DialogFrame, useAlive, useOverlay } from '@/core/ui';
import { type TargetConfigField, targetConfigBounds, targetConfigWords } from '../../../hardware/domain';
import { type TargetDetails, useDetails } from '../target-details';
import { DialogStop } from './dialog-stop';
import { DialogTitleWithSubtitle } from './field-help';
import { withUnit } from './field-values';

/**
 * The title names the dialog, and the search text tells what the target will do when it is sent to
 * its position.
 */
interface TuningWords {
  readonly title: string;
  readonly search: string;
}

/**
 * Partial, because only the fields tuned by movement have words here; the dialog falls back to the
 * general label for another field.
 */
const words: Partial<Record<TargetConfigField, TuningWords>> = {
  hallExtraStepsAfterFirst: {
    title: 'После первого Hall',
    search: 'Мишень найдёт первый магнит и выполнит сохранённую доводку.',
  },
  hallExtraStepsAfterSecond: {
    title: 'После второго Hall',
    search: 'Мишень найдёт второй магнит и выполнит сохранённую доводку.',
  },
  lowerBatchSteps: {
    title: 'Шаги опускания',
    search: 'Механизм найдёт второе Hall-положение и выполнит сохранённые шаги опускания.',
  },
};

interface StepTuningDialogProps {
  readonly field: TargetConfigField;
  readonly details: TargetDetails;
  readonly initialValue: number;
}

/** The technician watches the target go to where a number of steps brings it, and corrects it step by step. */
export function StepTuningDialog({ field, details, initialValue }: StepTuningDialogProps) {
  const { tuning, target, readings } = useDetails(details);
  const { title, search } = words[field] ?? { title: targetConfigWords[field].label, search: '' };
  const { min, max } = targetConfigBounds(field);
  const overlay = useOverlay();
  const alive = useAlive();
  // Kept apart from the initial value so that the correction can be shown by itself.
  const [delta, setDelta] = useState(0);
  // True only while the target is taken to stand where the shown value brings it. It decides
  // between the buttons for checking and for saving, and whether an increase moves the motor.
  const [isPositioned, setPositioned] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  // With an initial value of 40 and a correction of 2, the value that is shown, tried and saved is
  // 42.
  const value = initialValue + delta;

  // Carries one command from start to end: it sets busy, clears the old error, waits, and then
  // either calls done or shows the failure text. The buttons for changing, checking and saving are
  // disabled while busy, so the value and correction captured by the callbacks are still current
  // when done runs.
  const run = async (work: () => Promise<boolean>, failure: string, done: () => void) => {
    setBusy(true);
    setError(undefined);
    const isDone = await work();
    // The dialog may have been closed during the wait; then neither its state nor the overlay may
    // be touched.
    if (!alive()) return;
    setBusy(false);
    if (isDone) done();
    else setError(failure);
  };
  const position = () => {
    // Cleared before the command goes out, so a failed attempt leaves the dialog asking for a new
    // check and not offering to save.
    setPositioned(false);
    const failure = 'Не удалось установить исходное положение.';
    void run(
      () => tuning.position(field, value),
      failure,
      () => setPositioned(true),
    );
  };
  // Closes the dialog only after a successful write; on a failure it stays open with the
  // correction kept, so the save can be repeated.
  const save = () =>
    void run(
      () => tuning.save(field, value),
      'Не удалось сохранить значение.',
      () => overlay?.close(),
    );
  const increase = () => {
    setError(undefined);
    // Before the target is positioned an increase changes just the number, and the next check
    // drives the whole way.
    if (!isPositioned) return setDelta(delta + 1);
    const failure = 'Шаг не выполнен. Проверьте связь и положение мишени.';
    void run(
      () => tuning.stepFurther(field),
      failure,
      () => setDelta(delta + 1),
    );
  };
  // Sends no command, since the motor is not driven backwards from here.
  const decrease = () => {
    setError(undefined);
    // The target now stands further than the smaller value would bring it: after going from 42 to
    // 41 it is still at 42, so the position has to be found anew.
    setPositioned(false);
    setDelta(delta - 1);
  };

  return (
    <DialogFrame
      testId="target-step-tuning"
      title={<DialogTitleWithSubtitle title={title} subtitle="Точная настройка положения" />}
      closesOutside={false}
      locked={isBusy}
      actions={
        <>
          {isBusy || readings.isMoving ? (
            <DialogStop onStop={() => target.stop()} />
          ) : (
            <Button color="inherit" onClick={() => overlay?.close()} sx={{ px: 1 }}>
              Закрыть
            </Button>
          )}
          {isPositioned ? (
            <Button variant="contained" disabled={isBusy || !tuning.canWrite} onClick={save}>
              Сохранить
            </Button>
          ) : (
            <Button
              variant="contained"
              startIcon={<PlayIcon />}
              disabled={isBusy || !target.canConfigure}
              onClick={position}
            >
              {`Проверить ${withUnit(field, String(value))}`}
            </Button>
          )}
        </>
      }
    >
      <Stack spacing={2}>
        <Alert severity="info" variant="outlined" icon={isPositioned ? <CheckIcon /> : <SearchIcon />}>
          {isPositioned ? 'Положение проверено. «+» двигает мотор вперёд, «−» только уменьшает значение.' : search}
        </Alert>
        <Box sx={{ p: 2, borderRadius: 1, bgcolor: surfaces.faint, textAlign: 'center' }}>
          <Typography variant="caption" color="textSecondary">
            ИТОГОВОЕ ЗНАЧЕНИЕ
          </Typography>
          <Typography sx={{ fontFamily: fonts.title, fontSize: 24, color: 'primary.main' }}>
            {withUnit(field, String(value))}
          </Typography>
          <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', mt: 1 }}>
            <IconButton
              aria-label="Уменьшить значение на один шаг"
              disabled={isBusy || value <= min}
              onClick={decrease}
              sx={stepButton}
            >
              <RemoveIcon />
            </IconButton>
            <Typography variant="body2">{correctionText(delta)}</Typography>
            <IconButton
              aria-label={
                isPositioned ? 'Добавить и выполнить один шаг вперёд' : 'Увеличить проверяемое значение на один шаг'
              }
              disabled={isBusy || value >= max || (isPositioned && !target.canConfigure)}
              onClick={increase}
              sx={stepButton}
            >
              <AddIcon />
            </IconButton>
          </Stack>
        </Box>
        {isBusy && <LinearProgress />}
        {error && <Alert severity="error">{error}</Alert>}
      </Stack>
    </DialogFrame>
  );
}

/**
 * Shared by the minus and plus buttons, so that both keep the same size and border.
 */
const stepButton = { width: 56, height: 56, border: 1, borderColor: 'divider' } as const;

function correctionText(delta: number): string {
  if (delta === 0) return 'без поправки';
  // A plus sign has to be added by hand, while a negative number brings its own minus: 3 gives
  // "+3" and -2 gives "-2".
  return `поправка ${delta > 0 ? '+' : ''}${delta}`;
}
