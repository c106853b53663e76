import { RangeApiException } from '@/core/api';

const invalidatingCodes = ['invalid_session', 'invalid_refresh_token', 'session_superseded'];

/** The server no longer accepts the session. Ask only while the session that made the call still lives. */
export function invalidatesSession(error: unknown): boolean {
  return error instanceof RangeApiException && invalidatingCodes.includes(error.code);
}

export function authenticationRequired(message = 'Войдите в учётную запись.'): RangeApiException {
  return new RangeApiException({ code: 'authentication_required', message, statusCode: 401 });
}

export function operationInProgress(): RangeApiException {
  return new RangeApiException({
    code: 'operation_in_progress',
    message: 'Дождитесь завершения текущей операции.',
  });
}

export function invalidResponse(): RangeApiException {
  return new RangeApiException({ code: 'invalid_response', message: 'Сервер вернул неполный ответ.' });
}

export function sessionSuperseded(): RangeApiException {
  return new RangeApiException({
    code: 'session_superseded',
    message: 'Операция отменена из-за смены сессии.',
    statusCode: 401,
  });
}
