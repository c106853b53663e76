/*
 * Lists the target's settings by section and lets each be changed in the way that suits it. Switch
 * fields are saved straight from their row, the others open a NumberDialog, and some have an extra
 * button that opens a calibration or tuning dialog. FieldRow decides once whether a field may be
 * edited, and passes that on to its FieldAction, so both obey the same rule. Fields set by Hall
 * calibration become read-only as soon as a calibration has begun.
 */
import InfoIcon from '@mui/icons-material/InfoOutlined';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Switch from '@mui/material/Switch';
import Typography from '@mui/material/Typography';
import { type ReactNode, useState } from 'react';
import { fonts, smallPrint } from '@/core/theme/app-theme';
import { InfoCard, openSheet, SectionTitle, useAlive } from '@/core/ui';
import { hallStage, targetCapabilities } from '@/platform/hub-wire';
import { type TargetConfigField, type TargetConfiguration, targetConfigWords } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';
import { showFieldHelp } from './field-help';
import { hallFields, isSwitch, tunedFields, valueText } from './field-values';
import { fieldSections, fieldWords } from './field-words';
import { NumberDialog } from './number-dialog';
import { SpeedCalibrationDialog } from './speed-calibration-dialog';
import { StepTuningDialog } from './step-tuning-dialog';

/** The settings that the target keeps for its motor, its sensors and its cycle. */
export function ConfigurationEditor({ details }: { details: TargetDetails }) {
  const alive = useAlive();
  // Names the switch being saved, so that the progress bar appears in its row alone.
  const [savingField, setSavingField] = useState<TargetConfigField>();
  const { readings, tuning } = details;
  const { configuration } = readings;
  // Must stay below the hooks: returning before them would change their number between renders,
  // which React does not allow.
  if (!configuration) return <Typography color="textSecondary">Настройки не загружены</Typography>;
  const toggle = async (field: TargetConfigField) => {
    setSavingField(field);
    // Turns 0 into 1 and 1 into 0, which suits switch fields only; FieldRow uses onToggle for no
    // others. The bar is removed whether save resolves to success or not.
    await tuning.save(field, 1 - configuration.value(field));
    if (alive()) setSavingField(undefined);
  };
  return (
    <Stack spacing={1.5}>
      {fieldSections.map(([title, fields]) => (
        <Stack key={title} spacing={1}>
          <SectionTitle text={title} />
          <InfoCard>
            {fields.map((field) => (
              <FieldRow
                key={field}
                field={field}
                details={details}
                configuration={configuration}
                isSaving={field === savingField}
                onToggle={() => void toggle(field)}
              />
            ))}
          </InfoCard>
        </Stack>
      ))}
    </Stack>
  );
}

interface FieldRowProps {
  readonly field: TargetConfigField;
  readonly details: TargetDetails;
  readonly configuration: TargetConfiguration;
  readonly isSaving: boolean;
  /**
   * Passed to every row, but used only where isSwitch holds.
   */
  readonly onToggle: () => void;
}

function FieldRow({ field, details, configuration, isSaving, onToggle }: FieldRowProps) {
  const { readings, tuning } = details;
  const { title, summary } = fieldWords[field];
  const { label } = targetConfigWords[field];
  const value = configuration.value(field);
  // The neutral flag is enough, and it is the first to be captured, so Hall fields are closed
  // during a half-done calibration too.
  const isCalibrated = ((readings.hallCalibration?.stageFlags ?? 0) & hallStage.neutral) !== 0;
  // Only the lowering speed depends on the loaded configuration; every other field counts as
  // offered.
  const isOffered = field !== 'motorLowerSpeedSps' || configuration.hasLoweringSpeed;
  // All three must hold: writing is possible, the configuration has the field, and calibration
  // does not own it. A Hall field is thus editable by hand only while no neutral position has been
  // captured.
  const isEditable = tuning.canWrite && isOffered && !(isCalibrated && hallFields.has(field));
  const hint = hintOf(field, value, isCalibrated);
  // A switch acts at once. Other fields open a dialog that starts from the value of this render.
  const edit = isSwitch(field)
    ? onToggle
    : () => void openSheet(() => <NumberDialog field={field} details={details} initialValue={value} />);
  // The whole row is the control. The Switch inside it only shows the state: it is inert and out
  // of the tab order, so that a press or the keyboard meets one button, not two nested ones.
  return (
    <Box data-testid={`target-setting-${field}`} sx={{ px: 1.5, py: 1 }}>
      <Box sx={{ display: 'flex', alignItems: 'center' }}>
        <ButtonBase
          aria-label={`${label}: ${valueText(field, value)}`}
          disabled={!isEditable}
          onClick={edit}
          sx={{ flex: 1, minWidth: 0, minHeight: 56, gap: 1, textAlign: 'left', justifyContent: 'space-between' }}
        >
          <Box sx={{ minWidth: 0, flex: '1 1 auto' }}>
            <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
            <Typography variant="caption" component="div" color="textSecondary">
              {summary}
            </Typography>
          </Box>
          <Typography
            sx={{
              flex: 'none',
              maxWidth: '45%',
              textAlign: 'right',
              fontFamily: fonts.title,
              fontSize: smallPrint(14),
              color: isEditable ? 'primary.main' : 'text.secondary',
            }}
          >
            {valueText(field, value)}
          </Typography>
          {isSwitch(field) && <Switch checked={value === 1} disabled={!isEditable} tabIndex={-1} inert />}
        </ButtonBase>
        <IconButton
          aria-label={`Что означает «${label}»`}
          edge="end"
          onClick={() => showFieldHelp(field, readings.configuration)}
        >
          <InfoIcon fontSize="small" />
        </IconButton>
      </Box>
      <FieldAction field={field} details={details} isEditable={isEditable} value={value} />
      {isSaving && <LinearProgress />}
      {hint && (
        <Typography variant="caption" component="div" sx={{ color: 'warning.main' }}>
          {hint}
        </Typography>
      )}
    </Box>
  );
}

/**
 * Hall fields get a hint in either state, telling whether calibration has set them or would be the
 * better way. Of the rest only the search limit has one.
 */
function hintOf(field: TargetConfigField, value: number, isCalibrated: boolean): string | undefined {
  if (hallFields.has(field)) return isCalibrated ? 'Задаётся калибровкой Hall' : 'Лучше задать калибровкой Hall';
  if (field !== 'sensorSearchMaxSteps') return undefined;
  // Zero means no limit here, not zero steps, so the hint warns before 0 is entered and states the
  // effect once it is set.
  return value === 0 ? 'Защитный предел отключён' : '0 отключает защиту';
}

interface FieldActionProps {
  readonly field: TargetConfigField;
  readonly details: TargetDetails;
  readonly isEditable: boolean;
  readonly value: number;
}

/** Some values are better found by the target itself, or by watching it. */
function FieldAction({ field, details, isEditable, value }: FieldActionProps) {
  const capabilities = details.target.node?.identity.capabilities ?? 0;
  // Tests one capability bit. If the target lacks it, the button stays visible but disabled and
  // says that newer firmware is needed; if the field is merely not editable, it keeps its label.
  // The dialog is passed as a function, so it is built only on opening.
  const action = (label: string, capability: number, dialog: () => ReactNode) => {
    const isOffered = (capabilities & capability) !== 0;
    return (
      <Button
        size="small"
        variant="outlined"
        disabled={!isEditable || !isOffered}
        onClick={() => void openSheet(dialog)}
        sx={{ my: 0.5 }}
      >
        {isOffered ? label : 'Нужна новая прошивка'}
      </Button>
    );
  };
  // Decided before tunedFields is consulted, so this field gets the speed calibration even if that
  // set were to contain it.
  if (field === 'motorMaxSpeedSps') {
    return action('Калибровать', targetCapabilities.motorSpeedCalibration, () => (
      <SpeedCalibrationDialog details={details} />
    ));
  }
  // Fields outside the set have no action, and their row shows nothing extra.
  if (!tunedFields.has(field)) return null;
  return action('Проверить и довести', targetCapabilities.motorTuning, () => (
    <StepTuningDialog field={field} details={details} initialValue={value} />
  ));
}
