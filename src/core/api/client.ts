/*
 * Sends actions to the range server over HTTPS and gives back a parsed answer or an error. The
 * public methods lead into one request path, which builds address and body once, adds headers,
 * measures the time of the exchange and leaves the answer to parseEnvelope. If the server reports
 * an expired session, the same request goes out a second time with a new token, but not a third
 * time. Malformed arguments surface as ArgumentError; size limits, transport faults and server
 * refusals surface as RangeApiException. The client keeps no token between calls.
 */
import { withTimeout } from '@/core/async/timing';
import { ArgumentError, TimeoutError } from '@/core/errors';
import { instantFromUs } from '@/core/time/instant';
import { type Clock, type HttpAnswer, type HttpClient, HttpError, type HttpRequest } from '@/platform/ports';
import type { JsonObject, QueryValue } from './calls';
import { RangeApiException, type RangeApiResponse, RangeApiTiming } from './envelope';
import { parseEnvelope } from './parse-envelope';

/**
 * Applies to each exchange and to the renewal separately, so a call that renews its token may take
 * up to three times as long.
 */
const timeoutMs = 20_000;
const maxRequestBytes = 2 << 20;
const maxResponseBytes = 8 << 20;
const maxBatchEvents = 500;
/**
 * Names joined by single dots, each beginning with a letter: "device.list" passes, "device..list"
 * and "device." do not.
 */
const actionPattern = /^[A-Za-z][A-Za-z0-9]*(?:\.[A-Za-z][A-Za-z0-9]*)*$/;

export const defaultEndpoint = `${__API_ORIGIN__}/wp-content/api/rangeV1.php`;

/** In whose name a call is made, and how to get a new token when the server no longer takes this one. */
export interface RangeApiCredential {
  readonly accessToken: string;
  /** Without it an expired token is the end of the call. */
  readonly renew?: () => Promise<string | undefined>;
}

interface Call {
  readonly method: HttpRequest['method'];
  readonly action: string;
  readonly query?: Readonly<Record<string, QueryValue>>;
  readonly body?: JsonObject;
  readonly credential?: RangeApiCredential;
}

/** The way to the range server: one address, an action for each operation, one envelope around every answer. */
export class RangeApiClient {
  readonly endpoint: URL;
  private readonly http: HttpClient;
  private readonly clock: Clock;

  constructor({ http, clock, endpoint = defaultEndpoint }: { http: HttpClient; clock: Clock; endpoint?: string }) {
    this.http = http;
    this.clock = clock;
    this.endpoint = checkedEndpoint(endpoint);
  }

  get(action: string, { query, credential }: Pick<Call, 'query' | 'credential'> = {}): Promise<RangeApiResponse> {
    return this.request({ method: 'GET', action, query, credential });
  }

  /**
   * The empty default still counts as a body, so a call without one sends "{}" with a JSON content
   * type.
   */
  post(action: string, { body = {}, credential }: Pick<Call, 'body' | 'credential'> = {}): Promise<RangeApiResponse> {
    return this.request({ method: 'POST', action, body, credential });
  }

  patch(action: string, { body = {}, credential }: Pick<Call, 'body' | 'credential'> = {}): Promise<RangeApiResponse> {
    return this.request({ method: 'PATCH', action, body, credential });
  }

  private async request(call: Call): Promise<RangeApiResponse> {
    const url = this.urlOf(call);
    // Address and body are made before the try block, so a call refused here never starts a
    // renewal, and both attempts send the same bytes.
    const body = encodeBody(call);
    const send = (accessToken?: string) => this.send({ method: call.method, url, body }, accessToken);
    try {
      // The await matters: without it a rejected promise would leave the try block and the renewal
      // would never run.
      return await send(call.credential?.accessToken);
    } catch (error) {
      // renewedToken throws unless it has a token, so this send runs only after a successful
      // renewal.
      return send(await renewedToken(error, call.credential));
    }
  }

  private urlOf({ action, query = {} }: Call): string {
    if (!actionPattern.test(action)) throw new ArgumentError('Invalid API action.', 'action', action);
    // append below would otherwise put a second action beside the one set here.
    if ('action' in query) throw new ArgumentError('The action query parameter is reserved.');
    // A copy, because the parameters set below would otherwise stay in the shared endpoint and
    // reach later calls.
    const url = new URL(this.endpoint);
    url.searchParams.set('action', action);
    for (const [key, value] of Object.entries(query)) {
      // Only null and undefined are left out; false, 0 and an empty string are sent.
      if (value === undefined || value === null) continue;
      if (typeof value === 'object') {
        throw new ArgumentError('Query values must be scalar.', `query[${key}]`, '<redacted>');
      }
      url.searchParams.append(key, String(value));
    }
    // A serialised URL is pure ASCII, so its length in characters is its length in bytes.
    if (url.href.length > maxRequestBytes) {
      throw localFailure('request_too_large', 'Адрес запроса превышает допустимый размер.');
    }
    return url.href;
  }

  private async send(request: Pick<HttpRequest, 'method' | 'url' | 'body'>, accessToken?: string) {
    const headers = {
      accept: 'application/json',
      ...(request.body && { 'content-type': 'application/json' }),
      ...(accessToken !== undefined && { 'X-Authorization': `Bearer ${checkedToken(accessToken)}` }),
    };
    // The wall clock is read once. Later instants are derived by adding the monotonic round trip,
    // so a clock correction during the exchange cannot distort them.
    const requestedAtUtc = instantFromUs(this.clock.wallUs());
    const sentUs = this.clock.monotonicUs();
    const answer = await this.exchange({ ...request, headers, timeoutMs, maxBytes: maxResponseBytes });
    // Read before parsing, so that decoding a large answer does not count as travel time.
    const receivedAtMonotonicUs = this.clock.monotonicUs();
    const timing = new RangeApiTiming({
      requestedAtUtc,
      roundTripUs: receivedAtMonotonicUs - sentUs,
      receivedAtMonotonicUs,
      monotonicNow: () => this.clock.monotonicUs(),
    });
    return parseEnvelope(answer, timing);
  }

  private async exchange(request: HttpRequest): Promise<HttpAnswer> {
    try {
      return await this.http.send(request);
    } catch (error) {
      throw transportFailure(error);
    }
  }
}

function localFailure(code: string, message: string): RangeApiException {
  return new RangeApiException({ code, message });
}

function transportFailure(error: unknown): RangeApiException {
  // An error that is no HttpError counts as a network fault, so callers of exchange see only
  // RangeApiException.
  const kind = error instanceof HttpError ? error.kind : 'network';
  if (kind === 'timeout') return localFailure('request_timeout', 'Сервер не ответил за отведенное время.');
  if (kind === 'tooLarge') return localFailure('response_too_large', 'Ответ сервера превышает допустимый размер.');
  return localFailure('transport_error', 'Не удалось выполнить запрос к серверу.');
}

/** A new token for one more attempt. Throws the failure itself when it is another one or cannot be cured. */
async function renewedToken(failure: unknown, credential: RangeApiCredential | undefined): Promise<string> {
  // The code in the envelope decides, not the HTTP status: a 401 with another code is not renewed.
  const isExpired = failure instanceof RangeApiException && failure.code === 'invalid_session';
  if (!isExpired || !credential?.renew) throw failure;
  // The time limit ends only the waiting; the renewal itself is already running and is not
  // cancelled.
  const token = await withTimeout(credential.renew(), timeoutMs).catch((error) => {
    // A refusal with a code of its own passes unchanged, so the caller can tell it from a
    // technical fault.
    if (error instanceof RangeApiException) throw error;
    throw error instanceof TimeoutError
      ? localFailure('session_refresh_timeout', 'Не удалось вовремя обновить сессию.')
      : localFailure('session_refresh_failed', 'Не удалось обновить сессию.');
  });
  // No token means that there is no session left to renew, so the caller gets the original
  // invalid_session.
  if (token === undefined) throw failure;
  return token;
}

function encodeBody({ action, body }: Call): Uint8Array | undefined {
  if (!body) return undefined;
  // Only actions ending in ".batch" with an `events` array are counted: 500 events pass, 501 are
  // refused before any serialising.
  if (action.endsWith('.batch') && Array.isArray(body.events) && body.events.length > maxBatchEvents) {
    throw localFailure('batch_too_large', `Пакет не может содержать более ${maxBatchEvents} событий.`);
  }
  const bytes = new TextEncoder().encode(JSON.stringify(body));
  if (bytes.length > maxRequestBytes) {
    throw localFailure('request_too_large', 'Тело запроса превышает допустимый размер.');
  }
  return bytes;
}

/** A line break would let a token add headers of its own. */
function checkedToken(accessToken: string): string {
  const token = accessToken.trim();
  // Throws ArgumentError, which renewedToken does not take for an expired session, so a malformed
  // token is not renewed.
  if (token === '' || /[\r\n]/.test(token)) throw new ArgumentError('Invalid credential.', 'accessToken', '<redacted>');
  return token;
}

function checkedEndpoint(text: string): URL {
  const refuse = (message: string) => new ArgumentError(message, 'endpoint', '<redacted endpoint>');
  // canParse comes first because the URL constructor throws its own TypeError on malformed text.
  if (!URL.canParse(text) || new URL(text).protocol !== 'https:') {
    throw refuse('Range API endpoints must use HTTPS.');
  }
  const url = new URL(text);
  // Other query parameters are allowed and go along with each request, since urlOf starts from
  // this address.
  if (url.username || url.password || url.hash || url.searchParams.has('action')) {
    throw refuse('Endpoint must not contain credentials, fragments, or an action.');
  }
  return url;
}
