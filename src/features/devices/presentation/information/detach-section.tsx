/*
 * Offers to detach a device from its location: a click asks for confirmation, calls the given
 * detach and reports either success through onDetached or the failure as text under the button.
 * The one line below the button serves three purposes: an error comes first, then the reason for a
 * block, then the note on what stays.
 */
import LinkOffIcon from '@mui/icons-material/LinkOff';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { logFailure } from '@/core/log';
import { byCode, confirmDialog, operatorText, ProgressButton, useAlive } from '@/core/ui';
import type { RangeDeviceRecord } from '@/features/range/domain';

interface DetachSectionProps {
  readonly record: RangeDeviceRecord;
  /**
   * Undefined enables the button. Any string disables it, and an empty one leaves the usual note
   * in place of a reason.
   */
  readonly blockedReason: string | undefined;
  readonly detach: (record: RangeDeviceRecord) => Promise<void>;
  readonly onDetached: () => void;
}

export function DetachSection({ record, blockedReason, detach, onDetached }: DetachSectionProps) {
  const alive = useAlive();
  const [isDetaching, setDetaching] = useState(false);
  const [error, setError] = useState<string>();
  const confirmAndDetach = async () => {
    // The section may vanish while the question is open, so a yes given after that detaches
    // nothing.
    if (!(await confirmDetach(record)) || !alive()) return;
    setDetaching(true);
    // An old error would hide the helper line during the new attempt.
    setError(undefined);
    try {
      await detach(record);
      // By now the device is detached whether or not the section is still alive; just the callback
      // and the state updates depend on that.
      if (alive()) onDetached();
    } catch (failure) {
      logFailure(`detach ${record.id}`, failure);
      if (alive()) setError(detachErrorText(failure));
    } finally {
      if (alive()) setDetaching(false);
    }
  };
  // The running detachment blocks another one, which needs no explanation.
  const helper = (!isDetaching && blockedReason) || whatStays;
  return (
    <Box
      data-testid="detach-device-section"
      sx={{
        mt: 1,
        p: 1.5,
        borderRadius: 1,
        color: 'error.main',
        border: '1px solid color-mix(in srgb, currentColor 35%, transparent)',
        bgcolor: 'color-mix(in srgb, currentColor 6%, transparent)',
      }}
    >
      <ProgressButton
        testId="detach-device-from-location"
        label="Отвязать от точки"
        busyLabel="Отвязываем…"
        icon={<LinkOffIcon />}
        busy={isDetaching}
        disabled={blockedReason !== undefined}
        variant="outlined"
        color="error"
        fullWidth
        onClick={() => void confirmAndDetach()}
      />
      <Typography
        data-testid={error ? 'detach-device-error' : 'detach-device-helper'}
        aria-live="polite"
        variant="body2"
        align="center"
        sx={{ mt: 1, color: error ? 'error.main' : 'text.secondary' }}
      >
        {error ?? helper}
      </Typography>
    </Box>
  );
}

/**
 * Shown when nothing blocks the button, and also while a detachment runs.
 */
const whatStays =
  'Привод останется в вашей организации, история игр сохранится, а повторная привязка будет только вручную.';

function confirmDetach({ displayName }: RangeDeviceRecord): Promise<boolean> {
  return confirmDialog({
    testId: 'detach-device-confirmation',
    title: 'Отвязать привод от точки?',
    text: `«${displayName}» исчезнет с экрана управления, а номер рубежа будет сброшен.

Устройство останется в вашей организации, история игр сохранится. Автоматически обратно оно не привяжется. Добавить его снова можно только вручную через «Привода» в карточке точки на экране «Аккаунт».`,
    confirm: 'Отвязать',
    confirmIcon: <LinkOffIcon />,
    confirmTestId: 'confirm-device-detach',
    destructive: true,
    barrier: 0.72,
  });
}

/**
 * Codes listed together share one text, so forbidden and device_detach_forbidden read alike.
 */
const refusals: Parameters<typeof byCode>[1] = [
  [['device_busy'], 'Сначала завершите активную игру на этом приводе.'],
  [['device_handover_pending'], 'Сначала отмените начатую передачу устройства.'],
  [['forbidden', 'device_detach_forbidden'], 'У вашей учётной записи нет прав на отвязку устройства.'],
];

/**
 * With device_busy the operator reads the first text of refusals; an error that byCode finds no
 * text for gets its wording from operatorText, which is given the fallback.
 */
function detachErrorText(error: unknown): string {
  const fallback = 'Не удалось отвязать устройство. Проверьте интернет и повторите.';
  return byCode(error, refusals) ?? operatorText(error, fallback);
}
