/*
 * Lets the user start, follow and stop a calibration that the target carries out by itself.
 * Pressing start awaits tuning.calibrateHall(), whose boolean becomes the outcome, while phase and
 * percentage arrive separately through tuning.hallProgress and are drawn by Progress. Footer and
 * body are both chosen from the same few values: a stop button while something moves, a start
 * button before the first run, a finish button after it. Since hallProgress does not live in this
 * component, a newly opened sheet can pick up a run that is already under way. When a run fails,
 * the last status also supplies the reason, through failureOf.
 */
import PlayIcon from '@mui/icons-material/PlayArrow';
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { Sheet, useAlive, useOverlay } from '@/core/ui';
import type {
  TargetHallAutoCalibrationError,
  TargetHallAutoCalibrationPhase,
  TargetHallAutoCalibrationStatus,
} from '../../../hardware/domain';
import { DialogStop } from '../settings/dialog-stop';
import { type TargetDetails, useDetails } from '../target-details';

/**
 * Typed as a Record over the phase union, so a phase added to the domain type does not compile
 * until it has a text here.
 */
const phases: Readonly<Record<TargetHallAutoCalibrationPhase, string>> = {
  idle: 'Подготовка',
  findingNeutral: 'Определяем нейтральное положение',
  findingFirstMagnet: 'Фиксируем первый проход магнита',
  findingSecondMagnet: 'Фиксируем второй проход магнита',
  confirmingLongNeutral: 'Сравниваем интервалы полного оборота',
  complete: 'Калибровка завершена',
};

/**
 * The `none` entry is also the fallback: failureOf uses it when there is no status at all, or when
 * the status names no error.
 */
const failures: Readonly<Record<TargetHallAutoCalibrationError, string>> = {
  none: 'Калибровка не завершена.',
  adcUnavailable: 'Нет сигнала датчика Холла.',
  searchLimit: 'Не удалось уверенно найти оба магнита.',
  invalidSignal: 'Сигналы магнитов недостаточно отличаются от нейтрали.',
  storage: 'Не удалось сохранить результат в памяти мишени.',
};

/**
 * Undefined stands for "nothing finished in this sheet yet", which is why a reopened sheet begins
 * without a result even if an earlier one showed it.
 */
type Outcome = 'done' | 'failed';

/** The target turns its mechanism once by itself. The sheet may be closed meanwhile and opened again. */
export function HallAutoCalibrationSheet({ details }: { details: TargetDetails }) {
  const { target, readings, tuning } = useDetails(details);
  const overlay = useOverlay();
  const alive = useAlive();
  const [isStarted, setStarted] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>();
  const { hallProgress } = tuning;
  // Both cases need target.isBusy, so a hallProgress left at 'running' stops counting once the
  // target is no longer busy. isStarted covers the gap between the press and the first status; the
  // 'running' state covers a reopened sheet, where isStarted is false again.
  const isRunning = target.isBusy && (isStarted || hallProgress?.state === 'running');
  const start = async () => {
    // Set before the await, so that progress can appear while the call is pending. It is not reset
    // afterwards: isBusy ends the running view.
    setStarted(true);
    const isDone = await tuning.calibrateHall();
    // The sheet may have been closed during the long await, so state is set only while the
    // component still lives.
    if (alive()) setOutcome(isDone ? 'done' : 'failed');
  };
  const testId = `target-${target.address}`;
  return (
    <Sheet
      title="Автокалибровка датчика Холла"
      subtitle="Один медленный оборот механизма"
      footer={
        isRunning || readings.isMoving ? (
          <Stack direction="row">
            <DialogStop label="Остановить" onStop={() => tuning.stopCalibration()} />
          </Stack>
        ) : (
          <Button
            data-testid={`${testId}-auto-start`}
            variant="contained"
            fullWidth
            startIcon={outcome ? undefined : <PlayIcon />}
            disabled={!outcome && !(tuning.canWrite && readings.sensors?.hall.valid)}
            onClick={() => (outcome ? overlay?.close() : void start())}
            sx={{ minHeight: 56 }}
          >
            {outcome ? 'Готово' : 'Запустить'}
          </Button>
        )
      }
    >
      <Stack spacing={2}>
        {isRunning && <Progress testId={testId} status={hallProgress} />}
        {!isRunning && outcome && (
          <Alert data-testid={`${testId}-auto-result`} severity={outcome === 'done' ? 'success' : 'error'}>
            {outcome === 'done' ? 'Калибровка выполнена' : failureOf(hallProgress)}
          </Alert>
        )}
        {!isRunning && !outcome && (
          <>
            <Typography sx={{ fontWeight: 700 }}>Перед запуском</Typography>
            <Typography>
              Убедитесь, что движению мишени ничего не мешает. Механизм начнёт медленно вращаться и остановится сам.
            </Typography>
          </>
        )}
        {!isRunning && !outcome && readings.isFresh && !readings.sensors?.hall.valid && (
          <Alert severity="warning">Датчик Холла не отвечает. Проверьте его питание и подключение.</Alert>
        )}
        {target.error && <Typography sx={{ color: 'error.main' }}>{target.error.text}</Typography>}
      </Stack>
    </Sheet>
  );
}

function failureOf(status: TargetHallAutoCalibrationStatus | undefined): string {
  // Tested before the error, because a run that was stopped has its own message whatever error
  // value the status carries.
  if (status?.state === 'aborted') return 'Калибровка остановлена. Настройки не изменены.';
  // A status with error 'storage' gives the text about the target's memory; an undefined status
  // becomes 'none' and gives the general text.
  return failures[status?.error ?? 'none'];
}

/**
 * Until the first status arrives the bar is indeterminate and has no value. After that
 * progressPercent feeds both bar and caption, so 40 fills the bar to 40 and reads "40%".
 */
function Progress({ testId, status }: { testId: string; status: TargetHallAutoCalibrationStatus | undefined }) {
  return (
    <>
      <Typography data-testid={`${testId}-auto-phase`} sx={{ fontWeight: 700 }}>
        {status ? phases[status.phase] : 'Запускаем калибровку'}
      </Typography>
      <LinearProgress
        data-testid={`${testId}-auto-progress`}
        variant={status ? 'determinate' : 'indeterminate'}
        value={status?.progressPercent}
        sx={{ height: 8, borderRadius: 4 }}
      />
      <Typography color="textSecondary">{status ? `${status.progressPercent}%` : 'Подождите…'}</Typography>
    </>
  );
}
