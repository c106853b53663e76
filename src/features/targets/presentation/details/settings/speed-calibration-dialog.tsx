/*
 * Runs the calibration of the motor speed and shows how far it has come. Pressing start hands a
 * progress callback to the tuning; each report becomes the status, from which the stage text, the
 * cycle figures and the progress bar are drawn, and the final result replaces it. While a run is
 * awaited, or the readings see a movement, the only action offered is the stop; otherwise there
 * are buttons to close and to start.
 */
import PlayIcon from '@mui/icons-material/PlayArrow';
import SyncIcon from '@mui/icons-material/Sync';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { surfaces } from '@/core/theme/app-theme';
import { DialogFrame, useAlive, useOverlay } from '@/core/ui';
import type { TargetMotorSpeedCalibrationStatus } from '../../../hardware/domain';
import { type TargetDetails, useDetails } from '../target-details';
import { DialogStop } from './dialog-stop';
import { DialogTitleWithSubtitle } from './field-help';
import { speedCalibrationStage } from './speed-calibration-stage';

/** The target finds its fastest safe speed and its shortest rest by itself; the technician watches and may stop it. */
export function SpeedCalibrationDialog({ details }: { details: TargetDetails }) {
  // Subscribes to the details, so the dialog also redraws when readings.isMoving, target.error or
  // target.canConfigure change without any state of its own changing.
  const { tuning, target, readings } = useDetails(details);
  const overlay = useOverlay();
  const alive = useAlive();
  const [status, setStatus] = useState<TargetMotorSpeedCalibrationStatus>();
  // True only for a run started from this dialog, and it locks the frame. A movement begun
  // elsewhere does not set it, but still brings up the stop button through readings.isMoving.
  const [isRunning, setRunning] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  // Turns the main button from one that starts into one that closes, and drops the separate close
  // button, so a finished calibration is not started again by the same press.
  const isComplete = status?.state === 'complete';
  const start = async () => {
    // The status is left as it was, so the stage of an earlier attempt stays on screen until the
    // first progress report replaces it.
    setRunning(true);
    setFailed(false);
    // Reports can arrive after the dialog has gone, so each one is let through only while the
    // component is alive.
    const result = await tuning.calibrateSpeed((progress) => alive() && setStatus(progress));
    // The same holds for the end of the run: the dialog may have been closed during the wait.
    if (!alive()) return;
    setRunning(false);
    // Without a result the last reported status is kept beside the error, so the technician still
    // sees the stage at which the run ended.
    if (result) setStatus(result);
    else setFailed(true);
  };
  return (
    <DialogFrame
      testId="target-speed-calibration"
      title={<DialogTitleWithSubtitle title="Привод мишени" subtitle="Скорость и стабилизация" />}
      closesOutside={false}
      locked={isRunning}
      actions={
        isRunning || readings.isMoving ? (
          <DialogStop onStop={() => tuning.stopCalibration()} onStopped={() => overlay?.close()} />
        ) : (
          <>
            {!isComplete && (
              <Button color="inherit" onClick={() => overlay?.close()}>
                Закрыть
              </Button>
            )}
            <Button
              data-testid="target-speed-calibration-start"
              variant="contained"
              startIcon={isComplete ? undefined : <PlayIcon />}
              disabled={!isComplete && !target.canConfigure}
              onClick={() => (isComplete ? overlay?.close() : void start())}
            >
              {isComplete ? 'Готово' : 'Начать'}
            </Button>
          </>
        )
      }
    >
      <Stack spacing={2}>
        <Box data-testid="target-speed-calibration-status" sx={{ p: 2, borderRadius: 1, bgcolor: surfaces.soft }}>
          <Typography sx={{ fontWeight: 700, color: isComplete ? 'primary.main' : undefined }}>
            {speedCalibrationStage(status)}
          </Typography>
          {isRunning && <Progress status={status} />}
          {status && status.lastCycleSteps > 0 && (
            <Typography variant="body2" color="textSecondary">
              {`Последний цикл: ${status.lastCycleSteps} шагов · эталон: ${status.referenceSteps}`}
            </Typography>
          )}
          {status && status.testStabilizationMs >= 50 && (
            <Typography variant="body2" color="textSecondary">
              {`Проверяемая стабилизация: ${status.testStabilizationMs} мс`}
            </Typography>
          )}
        </Box>
        {hasFailed && <Alert severity="error">Калибровка не завершена. Проверьте сообщение в окне мишени.</Alert>}
        {target.error && <Alert severity="error">{target.error.text}</Alert>}
        <Alert severity="info" variant="outlined" icon={<SyncIcon />}>
          Сначала мишень найдёт безопасную скорость полными циклами и подтвердит её 5 раз. Если датчик не сработает в
          пределах эталона, двигатель сразу остановится, отдохнёт и продолжит на меньшей скорости. Затем время
          стабилизации уменьшится с 300 до 50 мс; после каждого подъёма мишень проверяется одну секунду, а итог
          подтверждается ещё 5 циклами.
        </Alert>
      </Stack>
    </DialogFrame>
  );
}

/**
 * Shows a measured bar only where there is something to count; in the other states of a run the
 * bar just moves.
 */
function Progress({ status }: { status: TargetMotorSpeedCalibrationStatus | undefined }) {
  // The test for more than zero also guards the division below: 2 of 5 confirmed cycles give 40,
  // while 0 of 0 would give NaN.
  const isCounted = status?.state === 'verifying' && status.requiredCycles > 0;
  return (
    <LinearProgress
      variant={isCounted ? 'determinate' : 'indeterminate'}
      value={isCounted ? (status.confirmedCycles / status.requiredCycles) * 100 : undefined}
      sx={{ my: 1 }}
    />
  );
}
