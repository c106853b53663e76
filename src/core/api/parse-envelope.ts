/*
 * Turns a raw HTTP answer into a RangeApiResponse or throws a RangeApiException that carries
 * status and timing. The checks run from the outside in: content type, JSON text, envelope shape,
 * the server's own verdict and last the status. The first one that fails names the error, so their
 * order is part of the behaviour.
 */
import { FormatError, parseJson } from '@/core/errors';
import { isObject } from '@/core/json/values';
import { parseIso } from '@/core/time/instant';
import type { HttpAnswer } from '@/platform/ports';
import { emptyMeta, RangeApiException, type RangeApiMeta, RangeApiResponse, type RangeApiTiming } from './envelope';

/** Takes the envelope off an answer: gives its data, or throws what the server or the parser complains of. */
export function parseEnvelope(answer: HttpAnswer, timing: RangeApiTiming): RangeApiResponse {
  const { status: statusCode } = answer;
  const isSuccess = statusCode >= 200 && statusCode <= 299;
  const refuse = (code: string, message: string, meta = emptyMeta, details?: unknown) =>
    new RangeApiException({ code, message, details, statusCode, meta, timing });

  if (!claimsJson(answer)) throw refuse('invalid_content_type', 'Сервер вернул ответ не в формате JSON.');
  const envelope = decode(answer.body);
  if (envelope === undefined) {
    // An unreadable body with an error status is blamed on the status; with a 2xx status the body
    // itself is the fault.
    throw refuse(isSuccess ? 'invalid_response' : 'http_error', 'Сервер вернул некорректный ответ.');
  }
  if (!isObject(envelope) || typeof envelope.ok !== 'boolean') {
    throw refuse('invalid_response', 'Сервер вернул некорректный формат ответа.');
  }
  // Parsed before the verdict is looked at, so that errors carry the request id too.
  const meta = parseMeta(envelope.meta);
  // The envelope outranks the status: `ok: false` with status 200 still throws the server's code.
  if (!envelope.ok) {
    const error = isObject(envelope.error) ? envelope.error : {};
    const code = filledText(error.code);
    if (!code) throw refuse('invalid_response', 'Сервер вернул ошибку без машинного кода.', meta);
    throw refuse(code, filledText(error.message) ?? 'Ошибка API.', meta, error.details);
  }
  if (!isSuccess) throw refuse('unexpected_http_status', 'HTTP-статус не соответствует успешному ответу.', meta);
  return new RangeApiResponse({ data: envelope.data, meta, statusCode, timing });
}

function claimsJson({ headers }: HttpAnswer): boolean {
  const type = headers.get('content-type')?.split(';', 1)[0]?.trim().toLowerCase();
  // A missing content type passes and leaves the decision to the decoder. "application/x+json;
  // a=b" passes by its suffix once the parameters are cut off.
  return type === undefined || type === 'application/json' || type.endsWith('+json');
}

/** Nothing for a body that is no JSON text: JSON itself has no such value. */
function decode(body: Uint8Array): unknown {
  try {
    // With `fatal`, malformed UTF-8 throws a TypeError instead of slipping replacement characters
    // into the data.
    return parseJson(new TextDecoder('utf-8', { fatal: true }).decode(body));
  } catch (error) {
    if (error instanceof FormatError || error instanceof TypeError) return undefined;
    throw error;
  }
}

function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

function parseMeta(json: unknown): RangeApiMeta {
  // Bad meta never fails an answer: a field of the wrong type is simply left out.
  if (!isObject(json)) return emptyMeta;
  const text = (key: string) => (typeof json[key] === 'string' ? json[key] : undefined);
  const stamp = text('server_time');
  const serverTime = stamp === undefined ? null : parseIso(stamp, 'local');
  return {
    requestId: text('request_id'),
    apiVersion: text('api_version'),
    ...(stamp !== undefined && serverTime !== null && { serverTime, serverTimeResolutionUs: resolutionUs(stamp) }),
  };
}

/** How finely a time stamp is written: that much it may be off. */
function resolutionUs(stamp: string): number {
  // ".123" has three digits and gives 10 ** 3 = 1000 microseconds; six or more give 1. Without a
  // fraction, or in a form the pattern does not match, the result is a full second.
  const fraction = /T\d{2}:\d{2}:\d{2}(?:\.(\d+))?(?:Z|[+-]\d{2}:?\d{2})$/i.exec(stamp.trim())?.[1] ?? '';
  return 10 ** Math.max(0, 6 - fraction.length);
}
