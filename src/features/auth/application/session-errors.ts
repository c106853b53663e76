/*
 * Builds the refusals that session operations throw, with Russian messages for the operator, and
 * recognises the error codes that end a session. The codes are matched exactly, so an error of
 * another class or with another code answers false.
 */
import { RangeApiException, refusal } from '@/core/api';

/**
 * The last code is the one `sessionSuperseded` gives, so that refusal counts as invalidating too.
 */
const invalidatingCodes = ['invalid_session', 'invalid_refresh_token', 'session_superseded'];

/** The server no longer accepts the session. Ask only while the session that made the call still lives. */
export function invalidatesSession(error: unknown): boolean {
  return error instanceof RangeApiException && invalidatingCodes.includes(error.code);
}

export function authenticationRequired(message = 'Войдите в учётную запись.'): RangeApiException {
  return refusal('authentication_required', message, 401);
}

export function operationInProgress(): RangeApiException {
  return refusal('operation_in_progress', 'Дождитесь завершения текущей операции.');
}

export function invalidResponse(): RangeApiException {
  return refusal('invalid_response', 'Сервер вернул неполный ответ.');
}

export function sessionSuperseded(): RangeApiException {
  return refusal('session_superseded', 'Операция отменена из-за смены сессии.', 401);
}

export function notStored(): RangeApiException {
  return refusal('session_not_stored', 'Планшет не может сохранить вход: освободите на нём место и войдите ещё раз.');
}
