import { isAccessRefused, isForeignAnswer, isUnreachable, RangeApiException } from '@/core/api';
import { isObject, readReal } from '@/core/json';

/**
 * - `unreachable`: no answer arrived; nothing else will get one now.
 * - `sessionOver`: the server wants another sign-in; it said nothing of the entries.
 * - `later`: the server cannot take them at present.
 * - `mayNot`: the person has no right to send them. Rights come back; what was fired meanwhile would not.
 * - `refused`: it has read them and does not want them.
 */
type Verdict = 'unreachable' | 'sessionOver' | 'later' | 'mayNot' | 'refused';

const sessionOver = ['authentication_required', 'invalid_session', 'invalid_refresh_token', 'session_superseded'];
const laterCodes = ['rate_limit_exceeded', 'session_refresh_failed'];
/** The server looked no further than at the action, the place and the game, which all entries of a request share. */
const aboutAllEntries = ['unknown_action', 'game_not_found'];

export function verdictOf(error: unknown): Verdict {
  if (isUnreachable(error)) return 'unreachable';
  if (!(error instanceof RangeApiException)) return 'later';
  if (sessionOver.includes(error.code)) return 'sessionOver';
  if (isAccessRefused(error)) return 'mayNot';
  const { statusCode = 0 } = error;
  const isTemporary =
    isForeignAnswer(error) ||
    laterCodes.includes(error.code) ||
    statusCode === 408 ||
    statusCode === 429 ||
    statusCode >= 500;
  return isTemporary ? 'later' : 'refused';
}

/** A question that failed so is worth asking again soon; an answer that cannot be read would only come again. */
export function mayAnswerLater(error: unknown): boolean {
  return error instanceof RangeApiException && ['unreachable', 'later'].includes(verdictOf(error));
}

export function concernsAllEntries(errorCode: string): boolean {
  return aboutAllEntries.includes(errorCode);
}

/** How long the server wants to be left alone; nothing when it did not say. */
export function retryAfterMs(error: unknown): number | undefined {
  if (!(error instanceof RangeApiException) || !isObject(error.details)) return undefined;
  const seconds = readReal(error.details.retry_after, { numberText: true });
  return typeof seconds === 'number' ? Math.min(Math.max(Math.ceil(seconds), 1), 3600) * 1000 : undefined;
}
