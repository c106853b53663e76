import { RangeApiException } from '@/core/api';
import { isObject, readInt } from '@/core/json';

/** Why a location is closed, for the operator. */
export class LocationClosed extends Error {
  override readonly name = 'LocationClosed';
  /** So long the server wants to be left alone. */
  readonly retryAfterMs: number | undefined;

  constructor(message: string, cause?: unknown) {
    super(message, { cause });
    const seconds = rangeOfflineRetryDelay(cause);
    this.retryAfterMs = seconds && seconds * 1000;
  }
}

export const closedTexts = {
  noStorage: 'Не удалось открыть защищённое локальное хранилище. Перезапустите приложение и повторите.',
  unreadableStorage: 'Не удалось проверить локальное хранилище. Перезапустите приложение и повторите.',
  offline: 'Для первой подготовки этой точки один раз подключитесь к интернету.',
  notPrepared: 'Автономный доступ для этой точки ещё не подготовлен.',
  refused: 'Сервер не завершил подготовку этой точки. Проверьте интернет и повторите.',
} as const;

const waitSeconds = { least: 1, usual: 60, most: 3600 };

/** The seconds that a failure asks for before the next try; nothing when it asks for none. */
export function rangeOfflineRetryDelay(error: unknown): number | undefined {
  if (!(error instanceof RangeApiException) || error.code !== 'rate_limit_exceeded') return undefined;
  const asked = secondsOf(isObject(error.details) ? error.details.retry_after : undefined);
  return Math.min(Math.max(asked ?? waitSeconds.usual, waitSeconds.least), waitSeconds.most);
}

function secondsOf(value: unknown): number | undefined {
  if (typeof value === 'number') return Math.ceil(value);
  const seconds = readInt(value, { numberText: true });
  return typeof seconds === 'number' ? seconds : undefined;
}
