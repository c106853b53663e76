/*
 * Wraps the saving of a setting for a dialog and words its failures for the operator. Codes with a
 * text of their own come first, then the kind of error decides.
 */
import { RangeApiException } from '@/core/api';
import { ArgumentError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { byCode, operatorText, type Saving } from '@/core/ui';

/** How every dialog of a board's settings saves: a failure goes to the log and is explained in the dialog. */
export function savingSetting(save: () => Promise<unknown>): Saving {
  const onSave = async () => {
    try {
      await save();
    } catch (error) {
      logFailure('save device setting', error);
      // Thrown on after logging; swallowed here, the failure would look like a successful save to
      // the dialog.
      throw error;
    }
  };
  return { onSave, errorText: settingErrorText };
}

const refusals: Parameters<typeof byCode>[1] = [
  [['lane_already_used', 'lane_in_use'], 'Этот номер рубежа уже занят другим приводом.'],
  [['device_handover_pending'], 'Нельзя изменить рубеж, пока привод ожидает передачи.'],
  [
    ['forbidden', 'device_update_forbidden', 'device_bind_forbidden'],
    'У вашей учётной записи нет прав на изменение рубежа.',
  ],
  [
    ['network_required', 'network_unavailable', 'request_timeout', 'transport_error'],
    'Для сохранения подключитесь к интернету и повторите попытку.',
  ],
];

export function settingErrorText(error: unknown): string {
  const known = byCode(error, refusals);
  if (known !== undefined) return known;
  if (error instanceof RangeApiException) return operatorText(error, 'Не удалось сохранить. Попробуйте ещё раз.');
  // `||` and not `??`: an error with an empty message must also get the general text.
  if (error instanceof ArgumentError) return error.message || 'Проверьте введённое значение';
  return operatorText(error, 'Не удалось сохранить. Проверьте соединение и попробуйте ещё раз.', { state: true });
}
