import { RangeApiException } from '@/core/api';
import { messageOf, StateError } from '@/core/errors';

interface OperatorTextOptions {
  /** Also the text of a refused local operation. */
  readonly state?: boolean;
  /** The text of every error. */
  readonly any?: boolean;
}

/** What the operator reads of a failure: its own text where that was written for people, else `fallback`. */
export function operatorText(error: unknown, fallback: string, { state, any }: OperatorTextOptions = {}): string {
  const readable = any || error instanceof RangeApiException || (state && error instanceof StateError);
  if (!readable) return fallback;
  const text = messageOf(error).replace(/^(Bad state|StateError|Invalid argument):\s*/, '');
  return isForPeople(text) ? text : fallback;
}

/** Disks and databases speak English, and nobody here could do anything about what they say. */
function isForPeople(text: string): boolean {
  return /[а-яё]/i.test(text);
}

function attemptsLeft(error: RangeApiException): string {
  const details = error.details as { remaining_attempts?: unknown } | null | undefined;
  const left = details?.remaining_attempts;
  return error.code === 'handover_code_invalid' && typeof left === 'number' ? ` Осталось попыток: ${left}.` : '';
}

/** The text that a screen has for an error code, or nothing. */
export function byCode(
  error: unknown,
  table: readonly (readonly [codes: readonly string[], text: string])[],
): string | undefined {
  if (!(error instanceof RangeApiException)) return undefined;
  const text = table.find(([codes]) => codes.includes(error.code))?.[1];
  return text === undefined ? undefined : text + attemptsLeft(error);
}
