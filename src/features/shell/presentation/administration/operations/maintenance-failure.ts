/*
 * Turns a failed load of the maintenance records into a title, a text and whether trying again
 * makes sense. The checks run from the most specific to the most general, and the first match
 * wins, ending in a general message.
 */
import { looksOffline, RangeApiException } from '@/core/api';
import { operatorText } from '@/core/ui/operator-text';

interface MaintenanceFailure {
  readonly title: string;
  readonly text: string;
  readonly mayRetry: boolean;
}

/** Why the works of the location cannot be shown. */
export function maintenanceFailure(error: unknown): MaintenanceFailure {
  // Any other kind of error gets an empty code and status 0, as does a missing status. It
  // therefore passes the code and status checks and can match only the offline test or the last
  // answer.
  const { code, statusCode = 0 } = error instanceof RangeApiException ? error : { code: '' };
  if (code === 'unknown_action') {
    return {
      title: 'Сервис обслуживания пока не подключён',
      text: 'На сервере ещё нет журнала обслуживания. Управление приводами и играми продолжает работать.',
      mayRetry: false,
    };
  }
  if (statusCode === 401 || statusCode === 403) {
    return {
      title: 'Нет доступа',
      text: 'Обслуживание доступно владельцу, администратору или технику этой точки.',
      mayRetry: false,
    };
  }
  if (looksOffline(error)) {
    return {
      title: 'Нет связи с сервером',
      text: 'Приводы остаются доступны, а история обслуживания загрузится после восстановления интернета.',
      mayRetry: true,
    };
  }
  if (statusCode >= 500) {
    return {
      title: 'Сервер временно недоступен',
      text: 'Показываем текущий список приводов. Повторите загрузку чуть позже.',
      mayRetry: true,
    };
  }
  const text = operatorText(error, 'Попробуйте ещё раз.', { any: true });
  return { title: 'Не удалось загрузить обслуживание', text, mayRetry: true };
}
