/*
 * Leads the technician through three captures in a fixed order: neutral, locked, free. The current
 * step is not counted here but derived from the stage flags in the readings, so a sheet opened
 * over an unfinished calibration goes on where it stopped. Each press sends the command of the
 * current step, and the flags that come back move the sheet forward. Local state holds only what
 * the flags cannot tell: a wish to start over, and whether the last capture happened in this
 * sheet. While a calibration is half done, closing needs a confirmation.
 */
import CheckIcon from '@mui/icons-material/CheckCircle';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { colours, surfaces } from '@/core/theme/app-theme';
import { confirmDialog, ProgressButton, Sheet, useAlive, useOverlay, useOverlayLock } from '@/core/ui';
import { targetCapabilities, targetCommands } from '@/platform/hub-wire';
import { type TargetDetails, useDetails } from '../target-details';
import { captureObstacle, captureSteps, isHallHalfDone, isHallStored, nextCaptureStep } from './hall-capture';

/** The technician turns the mechanism by hand and has the target remember what the sensor feels there. */
export function HallCalibrationSheet({ details }: { details: TargetDetails }) {
  const { target, readings, tuning } = useDetails(details);
  const overlay = useOverlay();
  const alive = useAlive();
  // Needed because a finished calibration keeps its flags: from those alone the sheet would report
  // success as soon as it was opened over an old calibration.
  const [hasCapturedLast, setCapturedLast] = useState(false);
  // Starting over sends nothing to the target. The flags still point at a later step until neutral
  // is captured again, so this overrides them.
  const [isStartingOver, setStartingOver] = useState(false);
  const { hallCalibration, sensorError } = readings;
  // With only the neutral flag set this gives 1, with neutral and raisedLocked 2. A full set, or
  // no calibration, matches no step and gives 0.
  const at = isStartingOver ? 0 : nextCaptureStep(hallCalibration);
  // The index stays within 0 to 2; the fallback is there for the type, since `at` is a plain
  // number to the compiler.
  const step = captureSteps[at] ?? captureSteps[0];
  // Both halves are needed: the last command succeeded here, and the readings show the result as
  // captured and stored.
  const isDone = hasCapturedLast && isHallStored(hallCalibration);
  // An absent node counts as having no capabilities, which captureObstacle then reports as
  // calibration being unavailable.
  const capabilities = target.node?.identity.capabilities ?? 0;
  const obstacle = captureObstacle(details, step, (capabilities & targetCapabilities.hallCalibration) !== 0);
  const error = target.error?.text ?? sensorError;
  // `step` belongs to the render in which the button was pressed, so the comparison after the
  // await still concerns the command that was sent, even if newer readings have moved the sheet
  // on.
  const capture = async () => {
    const isCaptured = await tuning.captureHall(step.command);
    // A failed capture changes no local state, so the same step stays open for another try.
    if (!alive() || !isCaptured) return;
    setStartingOver(false);
    // Any earlier step sets this back to false, so a repeated calibration has to reach its own
    // last capture before success shows.
    setCapturedLast(step.command === targetCommands.captureHallFree);
  };
  const testId = `target-${target.address}`;
  const isHalfDone = isHallHalfDone(hallCalibration);
  // Follows the flags, not the presses made here, so it applies from the first render when the
  // sheet opens over a half-done calibration.
  useOverlayLock(isHalfDone);
  // Asks only between the neutral and the free capture. Before the first and after the last the
  // sheet closes at once.
  const leave = async () => {
    if (!isHalfDone || (await confirmDialog(leavingQuestion))) overlay?.close();
  };
  return (
    <Sheet
      testId={`${testId}-calibration-sheet`}
      title="Калибровка датчика Холла"
      subtitle="Три положения механизма"
      onClose={() => void leave()}
      footer={
        isDone ? (
          <Button
            data-testid={`${testId}-calibration-done`}
            variant="contained"
            fullWidth
            onClick={() => overlay?.close()}
          >
            Готово
          </Button>
        ) : (
          <Stack direction="row" spacing={1}>
            {at > 0 && (
              <Button color="inherit" disabled={target.isBusy} onClick={() => setStartingOver(true)}>
                Начать заново
              </Button>
            )}
            <ProgressButton
              testId={`${testId}-capture-${step.name}`}
              label="OK"
              busy={target.isBusy}
              disabled={obstacle !== undefined || !target.canConfigure || !hallCalibration}
              onClick={() => void capture()}
              sx={{ flex: 1, minHeight: 56 }}
            />
          </Stack>
        )
      }
    >
      <Stack spacing={2}>
        {isDone ? (
          <Alert data-testid={`${testId}-calibration-success`} severity="success" icon={<CheckIcon />}>
            Калибровка выполнена
          </Alert>
        ) : (
          <>
            <Steps at={at} />
            <Box sx={{ p: 2, borderRadius: 1, bgcolor: surfaces.soft }}>
              <Typography variant="body2" color="primary">{`Шаг ${at + 1} из 3`}</Typography>
              <Typography data-testid={`${testId}-calibration-instruction`}>{step.instruction}</Typography>
            </Box>
          </>
        )}
        {error && <Alert severity="error">{error}</Alert>}
        {!isDone && obstacle && (
          <Typography data-testid={`${testId}-calibration-obstacle`} sx={{ color: 'primary.main' }}>
            {obstacle}
          </Typography>
        )}
      </Stack>
    </Sheet>
  );
}

/**
 * Read only when leave runs, after the module has loaded, so it can stand below the component.
 */
const leavingQuestion = {
  testId: 'target-calibration-leaving',
  title: 'Прервать калибровку?',
  text: 'Прежняя калибровка уже стёрта. Пока не пройдены все три шага, мишень не знает своих положений.',
  cancel: 'Продолжить',
  confirm: 'Прервать',
  destructive: true,
};

function Steps({ at }: { at: number }) {
  // With `at` 1 the bars are lime, accent and soft: done, current and still to come.
  const colourOf = (index: number) => {
    if (index < at) return colours.lime;
    return index === at ? colours.accent : surfaces.soft;
  };
  return (
    <Stack direction="row" spacing={1} aria-hidden>
      {captureSteps.map(({ name }, index) => (
        <Box key={name} sx={{ flex: 1, height: 6, borderRadius: 3, bgcolor: colourOf(index) }} />
      ))}
    </Stack>
  );
}
