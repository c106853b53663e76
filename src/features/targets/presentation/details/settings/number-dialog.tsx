/*
 * Takes a new whole number for one setting of a target and stores it. The typed text stays a
 * string until it is checked or saved; the check tries the number on the configuration last read
 * and yields a refusal text or nothing, while the save compares, in one case asks for
 * confirmation, and then writes through the tuning. A save that does not succeed throws, and
 * messageOf makes the dialog's text from that error.
 */
import Alert from '@mui/material/Alert';
import { useState } from 'react';
import { ArgumentRangeError, FormatError, messageOf } from '@/core/errors';
import { FormField, InfoCard, InfoRow, SavingDialog } from '@/core/ui';
import { type TargetConfigField, targetConfigBounds, targetConfigWords } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';
import { confirmSearchWithoutLimit, DialogTitleWithSubtitle } from './field-help';
import { withUnit } from './field-values';
import { fieldWords } from './field-words';

interface NumberDialogProps {
  readonly field: TargetConfigField;
  readonly details: TargetDetails;
  readonly initialValue: number;
}

export function NumberDialog({ field, details, initialValue }: NumberDialogProps) {
  const { min, max } = targetConfigBounds(field);
  const { label, group, unit } = targetConfigWords[field];
  const [text, setText] = useState(String(initialValue));
  const [error, setError] = useState<string>();
  const check = () => {
    // An empty text is caught first because Number('') is 0, which would otherwise be tried as if
    // the operator had typed a zero.
    const refusal = text === '' ? rangeText(field) : refusalOf(details, field, Number(text));
    setError(refusal);
    return refusal === undefined;
  };
  return (
    <SavingDialog
      testId="target-number-dialog"
      title={<DialogTitleWithSubtitle title={label} subtitle={`${group} · ${unit ?? 'числовое значение'}`} />}
      save="Сохранить"
      saveTestId="target-number-save"
      errorTestId="target-number-error"
      closesOutside={false}
      check={check}
      onSave={() => save(details, field, Number(text))}
      errorText={messageOf}
    >
      <Alert severity="info" variant="outlined">
        {fieldWords[field].description}
      </Alert>
      <InfoCard>
        <InfoRow caption="Текущее значение" value={withUnit(field, String(initialValue))} />
      </InfoCard>
      <FormField
        testId="target-number-field"
        autoFocus
        label="Новое значение"
        value={text}
        fault={error}
        hint={`Допустимый диапазон: ${withUnit(field, `${min}…${max}`)}`}
        onFocus={({ target }) => target.select()}
        onEdit={(digits) => {
          setText(digits);
          // The old refusal spoke of the former text, so it goes with the first edit; the new text
          // is judged at the next check.
          setError(undefined);
        }}
        digitsOnly
        after={unit}
      />
    </SavingDialog>
  );
}

function rangeText(field: TargetConfigField): string {
  const { min, max } = targetConfigBounds(field);
  return `Допустимо ${min}…${max}`;
}

/** Why the target could not keep this value beside its others. */
function refusalOf({ readings }: TargetDetails, field: TargetConfigField, value: number): string | undefined {
  try {
    // The result is dropped: the call is made only for the errors it throws. While no
    // configuration has been read it is skipped and nothing is refused here.
    readings.configuration?.updating(field, value);
    return undefined;
  } catch (error) {
    if (error instanceof ArgumentRangeError) return rangeText(field);
    if (error instanceof FormatError) return 'Нижний порог Hall должен быть меньше верхнего';
    return messageOf(error);
  }
}

/** Fails with what the operator reads: nothing when it was the operator who thought better of it. */
async function save({ readings, tuning }: TargetDetails, field: TargetConfigField, value: number): Promise<void> {
  // An unchanged value ends as a success with no write and no question.
  if (readings.configuration?.value(field) === value) return;
  // Only a zero in this one field needs the confirmation, and it comes after the comparison above,
  // so a zero that is already stored is not asked about again.
  if (field === 'sensorSearchMaxSteps' && value === 0 && !(await confirmSearchWithoutLimit())) throw new Error('');
  if (!(await tuning.save(field, value))) throw new Error('Не удалось сохранить значение.');
}
