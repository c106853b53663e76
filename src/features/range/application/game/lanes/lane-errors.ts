import { RangeApiException, refusal } from '@/core/api';
import { StateError } from '@/core/errors';

export const commandInProgress = 'Дождитесь завершения текущей команды.';

export function operationInProgress(): RangeApiException {
  return refusal('operation_in_progress', commandInProgress);
}

export function lanesEnded(): StateError {
  return new StateError('Управление рубежами уже остановлено.');
}

/** What the operator reads on the board. */
export function laneErrorText(error: unknown): string {
  if (error instanceof RangeApiException || error instanceof StateError) return error.message;
  return 'Не удалось выполнить игровую команду на рубеже.';
}
