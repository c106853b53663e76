/*
 * Holds the explanatory dialogs for settings: a description of one field with its current value,
 * and the question asked before the search limit is switched off. Both use
 * DialogTitleWithSubtitle, so their headings look alike.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { confirmDialog, DialogFrame, InfoCard, InfoRow, openSheet } from '@/core/ui';
import { type TargetConfigField, type TargetConfiguration, targetConfigWords } from '../../../hardware/domain';
import { valueText } from './field-values';
import { fieldWords } from './field-words';

export function showFieldHelp(field: TargetConfigField, configuration: TargetConfiguration | undefined): void {
  const { label, group } = targetConfigWords[field];
  // Turned into text before the dialog opens, so the dialog keeps showing the value from the
  // moment of the press. Without a configuration it says so, and the description can still be
  // read.
  const value = configuration ? valueText(field, configuration.value(field)) : 'Не загружено';
  void openSheet((close) => (
    <DialogFrame
      title={<DialogTitleWithSubtitle title={label} subtitle={`${group} · описание параметра`} />}
      actions={
        <Button variant="contained" onClick={() => close()}>
          Понятно
        </Button>
      }
    >
      <Stack spacing={2}>
        <Alert severity="info" variant="outlined">
          {fieldWords[field].description}
        </Alert>
        <InfoCard>
          <InfoRow caption="Текущее значение" value={value} />
        </InfoCard>
      </Stack>
    </DialogFrame>
  ));
}

/**
 * Returns a fragment, so it fits into whatever title element the dialog provides; the div puts the
 * subtitle on its own line.
 */
export function DialogTitleWithSubtitle({ title, subtitle }: { title: string; subtitle: string }) {
  return (
    <>
      {title}
      <Typography variant="caption" component="div" color="textSecondary">
        {subtitle}
      </Typography>
    </>
  );
}

/** Without the limit a broken sensor lets the motor run on. */
export function confirmSearchWithoutLimit(): Promise<boolean> {
  // Resolves to true only if the user agrees to go without the limit; the caller has to wait for
  // that.
  return confirmDialog({
    testId: 'target-search-limit-question',
    title: <DialogTitleWithSubtitle title="Отключить защитный предел?" subtitle="Безопасность движения мишени" />,
    text: 'При значении 0 двигатель сможет искать датчик без ограничения числа шагов. Если датчик неисправен, механизм не остановится по этому пределу. Для обычной работы оставьте ненулевое значение.',
    confirm: 'Отключить предел',
    cancel: 'Оставить защиту',
    destructive: true,
  });
}
