/*
 * Presents the optical and the Hall sensor as two cards and opens the sheets that calibrate the
 * latter. opticalReading and hallReading turn raw readings into an icon, a colour and a text,
 * which ReadingLine draws without knowing the sensor. Both give a muted "unknown" form when data
 * is stale or missing, so an old position is not shown as the present one. The captured
 * calibration values come from hallValues and stay visible independently of how fresh the live
 * reading is.
 */
import DownIcon from '@mui/icons-material/ArrowDownward';
import UpIcon from '@mui/icons-material/ArrowUpward';
import AutoIcon from '@mui/icons-material/AutoMode';
import QuestionIcon from '@mui/icons-material/QuestionMark';
import NeutralIcon from '@mui/icons-material/Remove';
import SensorsIcon from '@mui/icons-material/Sensors';
import EyeIcon from '@mui/icons-material/Visibility';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { colours, fonts, surfaces } from '@/core/theme/app-theme';
import { openSheet } from '@/core/ui';
import { targetCapabilities } from '@/platform/hub-wire';
import { hallStage, type TargetHallCalibration } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';
import { HallAutoCalibrationSheet } from './hall-auto-calibration-sheet';
import { HallCalibrationSheet } from './hall-calibration-sheet';
import { hallValues } from './hall-values';

/**
 * The common form of both sensors' results, so that choosing what to say stays apart from drawing
 * it.
 */
interface Reading {
  readonly icon: ReactElement;
  readonly colour: string;
  readonly text: string;
}

/** What the target feels of its own position, and the calibrations of the sensor that finds it. */
export function TargetSensorsPanel({ details }: { details: TargetDetails }) {
  const { target, readings } = details;
  const { address } = target;
  const { sensors, isFresh, hallCalibration, sensorError } = readings;
  // Undefined when the readings are stale or the sensor reports no valid signal; the card then
  // shows a dash instead of the last number.
  const hall = isFresh && sensors?.hall.valid ? sensors.hall : undefined;
  // Used twice: its icon and colour go beside the ADC number, which replaces the text, and the
  // text itself stands on the line below.
  const presented = hallReading(details);
  const capabilities = target.node?.identity.capabilities ?? 0;
  // Without a node the capabilities are 0 and the automatic button is disabled. The manual button
  // has no such condition, because its sheet opens anyway and names the obstacle there.
  const canCalibrateAlone = target.hasConfigureRight && (capabilities & targetCapabilities.hallAutoCalibration) !== 0;
  return (
    <Stack spacing={1.5}>
      <SensorCard
        testId={`target-${address}-optical-card`}
        icon={<EyeIcon />}
        title="Оптический датчик"
        subtitle="Положение мишени"
      >
        <ReadingLine label="Состояние" reading={opticalReading(details)} />
        {isFresh && sensors && (
          <Typography variant="caption" color="textSecondary">
            {`Вход датчика PA0: ${sensors.status.opticalInput ? 'HIGH' : 'LOW'}; излучатель: ${
              sensors.status.opticalEmitterOn ? 'включён' : 'выключен'
            }`}
          </Typography>
        )}
      </SensorCard>
      <SensorCard
        testId={`target-${address}-hall-card`}
        icon={<SensorsIcon />}
        title="Датчик Холла"
        subtitle="Положение кривой подъёма"
      >
        <ReadingLine label="Показание ADC" reading={{ ...presented, text: hall ? String(hall.adc) : '—' }} />
        <Typography variant="body2" sx={{ color: presented.colour, textAlign: 'right' }}>
          {presented.text}
        </Typography>
        <HallCalibrationValues address={address} calibration={hallCalibration} />
        <Stack direction="row" useFlexGap spacing={1} sx={{ flexWrap: 'wrap' }}>
          <Button
            data-testid={`target-${address}-auto-calibrate`}
            variant="contained"
            startIcon={<AutoIcon />}
            disabled={!canCalibrateAlone}
            onClick={() => void openSheet(() => <HallAutoCalibrationSheet details={details} />)}
            sx={{ flex: 1 }}
          >
            Авто
          </Button>
          <Button
            data-testid={`target-${address}-calibrate`}
            variant="outlined"
            onClick={() => void openSheet(() => <HallCalibrationSheet details={details} />)}
            sx={{ flex: 1 }}
          >
            Калибровать
          </Button>
        </Stack>
      </SensorCard>
      {sensorError && <Alert severity="error">{`Показания не обновлены: ${sensorError}`}</Alert>}
    </Stack>
  );
}

/**
 * Absence is checked first, so that a missing status does not read as "lowered", the branch for a
 * false `raised`.
 */
function opticalReading({ readings: { isFresh, status } }: TargetDetails): Reading {
  if (!isFresh || !status) return { icon: <QuestionIcon />, colour: colours.muted, text: 'Нет данных' };
  return status.raised
    ? { icon: <UpIcon />, colour: colours.lime, text: 'Поднята' }
    : { icon: <DownIcon />, colour: colours.failure, text: 'Опущена' };
}

/**
 * The order of the checks matters: each one rules out a case in which the next value would mean
 * nothing. Stale readings come first, then an invalid signal, then neutral, then a missing
 * calibration, and only then the side of the magnet.
 */
function hallReading({ readings }: TargetDetails): Reading {
  const { isFresh, sensors, hallCalibration } = readings;
  const unknown = (text: string) => ({ icon: <QuestionIcon />, colour: colours.muted, text });
  if (!isFresh || !sensors) return unknown('Показания устарели');
  if (!sensors.hall.valid) return unknown('Нет данных');
  const { state } = sensors.hall;
  // Comes before the calibration check, so neutral is reported even when no magnet positions have
  // been captured.
  if (state === 1) return { icon: <NeutralIcon />, colour: colours.muted, text: 'Нейтраль' };
  // raisedFree belongs to the last capture. Without it the target's two magnet sides are not yet
  // told apart, so lockedState is not consulted.
  if (!hallCalibration || !(hallCalibration.stageFlags & hallStage.raisedFree)) return unknown('Не откалиброван');
  // Which side means locked depends on the calibration, so it is compared and not fixed here. With
  // lockedState 2, a state of 2 reads as P1 and any remaining state as P2; neutral has already
  // been handled above.
  return state === hallCalibration.lockedState
    ? { icon: <UpIcon />, colour: colours.lime, text: 'Зафиксирована · P1' }
    : { icon: <DownIcon />, colour: colours.failure, text: 'Свободна · P2' };
}

interface SensorCardProps {
  readonly testId: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
  readonly children: ReactNode;
}

/**
 * Only the frame and heading are shared; each card passes its own lines as children, which follow
 * the heading with the same spacing.
 */
function SensorCard({ testId, icon, title, subtitle, children }: SensorCardProps) {
  return (
    <Stack
      data-testid={testId}
      spacing={1}
      sx={{ p: 2, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: surfaces.faint }}
    >
      <Box sx={{ display: 'flex', gap: 1.5, alignItems: 'center' }}>
        <Box sx={{ display: 'flex', color: 'primary.main' }}>{icon}</Box>
        <Box>
          <Typography component="h3" sx={{ fontWeight: 700 }}>
            {title}
          </Typography>
          <Typography variant="caption" color="textSecondary">
            {subtitle}
          </Typography>
        </Box>
      </Box>
      {children}
    </Stack>
  );
}

/**
 * The colour is set on the box around icon and text, and the icon inherits it, so the two cannot
 * differ.
 */
function ReadingLine({ label, reading: { icon, colour, text } }: { label: string; reading: Reading }) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
      <Typography variant="body2" color="textSecondary" sx={{ flex: 1 }}>
        {label}
      </Typography>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, color: colour, fontWeight: 700 }}>
        {icon}
        {text}
      </Box>
    </Box>
  );
}

interface HallCalibrationValuesProps {
  readonly address: number;
  /**
   * Required but possibly undefined: the caller has to pass it, and the cells then show dashes
   * when nothing is known.
   */
  readonly calibration: TargetHallCalibration | undefined;
}

function HallCalibrationValues({ address, calibration }: HallCalibrationValuesProps) {
  // Sides follow the size of the values: locked 3100 and free 900 give down 900 and up 3100. After
  // the neutral and locked captures only one side is filled, the other stays undefined.
  const { down, neutral, up } = hallValues(calibration);
  // `??` replaces only a missing value, so a reading of 0 is still spoken as a number; the visible
  // cells do the same.
  const spoken = (value: number | undefined) => value ?? 'нет';
  // `as const` keeps every row a tuple, so name, label and value retain their own types when
  // destructured below.
  const cells = [
    ['down', <DownIcon key="down" fontSize="small" />, down],
    ['neutral', 'Нейтраль', neutral],
    ['up', <UpIcon key="up" fontSize="small" />, up],
  ] as const;
  // Two of the three columns are headed by arrows without text, so the group's label speaks the
  // sides and values in words.
  return (
    <Box
      data-testid={`target-${address}-hall-calibration-values`}
      role="group"
      aria-label={`Калибровка Hall: вниз ${spoken(down)}, нейтраль ${spoken(neutral)}, вверх ${spoken(up)}`}
      sx={{
        display: 'grid',
        gridTemplateColumns: 'repeat(3, 1fr)',
        py: 1,
        borderRadius: 1,
        bgcolor: 'rgba(0,0,0,0.2)',
      }}
    >
      {cells.map(([name, label, value]) => (
        <Box key={name} data-testid={`target-${address}-hall-calibration-${name}`} sx={{ textAlign: 'center' }}>
          <Typography
            variant="caption"
            component="div"
            color={name === 'neutral' ? 'primary' : 'textSecondary'}
            sx={{ display: 'grid', placeItems: 'center', height: 24 }}
          >
            {label}
          </Typography>
          <Typography sx={{ fontFamily: fonts.title, fontSize: 14 }}>{value ?? '—'}</Typography>
        </Box>
      ))}
    </Box>
  );
}
