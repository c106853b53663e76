/*
 * Answers requests to the simulated API, the update server and the control interface, as plain
 * objects without a socket. A request goes from handle to the method for its path; API calls are
 * then read, authorised and given to the handler of their action. The world is the shared state:
 * its switches can play failures, lose answers, delay them or cut everything off, and its log
 * keeps the latest API requests. Errors thrown on the way become answers at the edge, so handlers
 * simply throw to refuse.
 */
import { randomUUID } from 'node:crypto';
import { sleep } from '@/core/async';
import { drawn } from '@/platform/sim/weather';
import { holderOfAccessToken } from './accounts/sessions';
import { actions } from './actions';
import { controlAnswer } from './control';
import { Fields, isJsonObject } from './fields';
import type { Call } from './kernel';
import type { SimUser } from './records';
import { refuse, ServerError } from './server-error';
import type { PlayedFailure } from './switches';
import { serveUpdate, updateActionOf } from './updates/update-server';
import type { ServerWorld } from './world';

export interface SimRequest {
  readonly method: string;
  /** Only path and query count. */
  readonly url: string;
  readonly headers: Readonly<Record<string, string | undefined>>;
  readonly body?: Uint8Array;
}

export interface SimResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
}

/**
 * This path must match in full; the other two are prefixes.
 */
export const API_PATH = '/wp-content/api/rangeV1.php';
export const UPDATE_PATH = '/programm_update/';
export const CONTROL_PATH = '/__range/';

/** The host that builds of the console trust for their updates; links name it. */
const UPDATE_HOST = new URL(process.env.KELO_UPDATE_ORIGIN ?? 'https://update.invalid').host;

/**
 * 1 shifted left by 20 bits is 1048576.
 */
const MEBIBYTE = 1 << 20;
const MAX_BATCH = 500;
/**
 * Beyond this number the oldest entry goes, so the log cannot grow without end in a long run.
 */
const LOGGED_REQUESTS = 500;

/**
 * An action missing both here and among the PATCH actions must come by POST. A new reading action
 * has to be entered here, or its GET is refused with 405.
 */
const GET_ACTIONS: ReadonlySet<string> = new Set([
  'me',
  'health',
  'invite.info',
  'organization.list',
  'location.list',
  'member.list',
  'device.list',
  'device.ownership.history',
  'device.maintenance.list',
  'audit.list',
  'game.list',
  'game.detail',
  'gameMode.list',
  'player.list',
  'gameProfile.list',
  'stats.summary',
  'stats.shots',
  'target.layout',
]);
const PATCH_ACTIONS: ReadonlySet<string> = new Set(['account.profile.update', 'location.update', 'device.update']);

/** These look at a token themselves, or need none. */
const OPEN_ACTIONS: ReadonlySet<string> = new Set([
  'auth.login',
  'auth.refresh',
  'auth.register',
  'auth.resendVerification',
  'auth.passwordRequest',
  'auth.passwordReset',
  'auth.logout',
  'invite.info',
  'health',
]);

/** The range server and the update server at their interface: requests in, answers out, no network. */
export class RangeServer {
  readonly world: ServerWorld;
  private readonly controlAnswer: typeof controlAnswer;

  /** `control` answers what tests and the range floor ask outside the protocol. */
  constructor(world: ServerWorld, control = controlAnswer) {
    this.world = world;
    this.controlAnswer = control;
  }

  /**
   * Resolves to 'dropped' where the connection would break without an answer; callers must tell
   * that apart from a response with an error status.
   */
  async handle(request: SimRequest): Promise<SimResponse | 'dropped'> {
    const url = new URL(request.url, 'https://range.invalid');
    // Comes before the outage and the weather, so that control calls work at once in any state of
    // the world.
    if (url.pathname.startsWith(CONTROL_PATH)) return this.control(request, url);
    if (this.world.switches.outage) return 'dropped';
    const { weather } = this.world;
    const ms = drawn(weather, weather.answerMs);
    // Splits the drawn time into a way there and a way back. Of 300 ms, 120 may pass before the
    // request is served and the remaining 180 after it, so the world can change while a request is
    // under way.
    const thereMs = drawn(weather, [0, ms]);
    await pass(thereMs);
    const answer = await this.serve(request, url);
    await pass(ms - thereMs);
    return answer;
  }

  private async serve(request: SimRequest, url: URL): Promise<SimResponse | 'dropped'> {
    if (url.pathname === API_PATH) return this.api(request, url);
    if (url.pathname.startsWith(UPDATE_PATH)) return this.update(request, url);
    return htmlPage(404);
  }

  private control(request: SimRequest, url: URL): SimResponse {
    try {
      // A missing or empty body counts as no fields, so a GET needs none.
      const body = request.body?.length ? parseBody(request.body) : {};
      return json(200, this.controlAnswer(this.world, request.method, url.pathname.slice(CONTROL_PATH.length), body));
    } catch (error) {
      // Control answers have no envelope: the error's fields stand at the top level.
      const { status, code, message, details } = asServerError(error);
      return json(status, { code, message, details });
    }
  }

  private async update(request: SimRequest, url: URL): Promise<SimResponse | 'dropped'> {
    // A path without an action gets the empty name, which a failure or delay set for '*' still
    // reaches.
    const action = updateActionOf(url.pathname) ?? '';
    const failure = this.playedFailure(action);
    if (failure) return htmlPage(failure.status);
    const newer = this.world.switches.releases;
    // The file is chosen before the delay, so releases switched on during the wait do not change
    // this answer.
    const file = request.method === 'GET' ? serveUpdate({ path: url.pathname, host: UPDATE_HOST, newer }) : undefined;
    await this.playedDelay(action);
    if (this.loses(action)) return 'dropped';
    return file ? response(200, file.contentType, file.body) : htmlPage(404);
  }

  private async api(request: SimRequest, url: URL): Promise<SimResponse | 'dropped'> {
    const action = url.searchParams.get('action') ?? '';
    const requestId = `r-${randomUUID()}`;
    // Comes before the handler, so a played failure leaves the handler's data untouched and the
    // client can repeat the call.
    const failure = this.playedFailure(action);
    const { fields, answer } = failure ? playFailure(failure) : this.answer(request, url, action, requestId);
    // The handler has already run by now: a lost answer still has its effect. A played failure
    // does not use up one of the counted losses.
    const lost = !failure && this.loses(action);

    // Logged before the delay, so a request shows in the log while its client is still waiting.
    this.log({ action, method: request.method, fields, status: lost ? 'dropped' : answer.status, code: answer.code });
    const meta = { request_id: requestId, server_time: new Date(this.world.now()).toISOString(), api_version: '1' };
    await this.playedDelay(action);
    if (lost) return 'dropped';
    return answer.content ? json(answer.status, { ...answer.content, meta }) : htmlPage(answer.status);
  }

  /**
   * The order of the steps decides which refusal wins: the form of the request, then the session,
   * then whether the action exists. An unknown action without a valid token therefore gets 401,
   * not 404.
   */
  private answer(request: SimRequest, url: URL, action: string, requestId: string): Handled {
    // Declared outside the try so that a refusal after reading can still log the fields. It stays
    // undefined when reading itself fails.
    let fields: Fields | undefined;
    try {
      fields = readFields(request, url, action);
      const user = this.signedInUser(request, action);
      // The name comes from the request; a plain lookup would also find inherited members such as
      // 'toString'.
      const handler = Object.hasOwn(actions, action) ? actions[action] : undefined;
      if (!handler) return refuse(404, 'unknown_action', 'Неизвестное действие.');
      const call: Call = {
        action,
        fields,
        world: this.world,
        user,
        bearer: bearerToken(request),
        requestId,
        now: this.world.now(),
      };
      // Handlers must answer synchronously. A promise would not be awaited, its rejection would
      // miss the catch, and JSON would show it as an empty object.
      return { fields: fields.raw, answer: { status: 200, content: { ok: true, data: handler(call) } } };
    } catch (error) {
      return { fields: fields?.raw, answer: refusal(asServerError(error)) };
    }
  }

  private signedInUser(request: SimRequest, action: string): SimUser | null {
    const token = bearerToken(request);
    // An invitation can be accepted without an account, but a token that is sent along must be
    // valid.
    const isOpen = OPEN_ACTIONS.has(action) || (action === 'invite.accept' && token === undefined);
    if (isOpen) return null;
    const holder = holderOfAccessToken(this.world, token);
    return holder?.user ?? refuse(401, 'invalid_session', 'Сессия завершена. Войдите снова.');
  }

  private playedFailure(action: string): PlayedFailure | undefined {
    const { fail } = this.world.switches;
    // An entry for the action itself goes before the one for '*'.
    const key = fail?.[action] ? action : '*';
    const failure = fail?.[key];
    if (!fail || !failure) return undefined;
    // Counts down in the switches themselves. With times at 2, the first call leaves 1, the second
    // removes the entry and the third is served normally; without times the failure stays until it
    // is switched off.
    if (failure.times !== undefined && --failure.times <= 0) delete fail[key];
    return failure;
  }

  private loses(action: string): boolean {
    const { lose } = this.world.switches;
    // Zero counts as unset, so a count of 1 loses exactly one answer. There is no '*' here.
    if (!lose?.[action]) return false;
    lose[action] -= 1;
    return true;
  }

  private async playedDelay(action: string): Promise<void> {
    const { delay } = this.world.switches;
    // A delay of 0 set for one action exempts it from the delay for '*'.
    await pass(delay?.[action] ?? delay?.['*'] ?? 0);
  }

  private log(entry: { action: string; method: string; fields: unknown; status: number | 'dropped'; code?: string }) {
    const { requests } = this.world;
    // The cleaned fields come after the spread and so replace the raw ones.
    requests.push({ at: new Date(this.world.now()).toISOString(), ...entry, fields: withoutSecrets(entry.fields) });
    if (requests.length > LOGGED_REQUESTS) requests.shift();
  }
}

async function pass(ms: number): Promise<void> {
  // Without a delay no timer is started, so such calls also finish under fake timers that nobody
  // advances.
  if (ms > 0) await sleep(ms);
}

interface Answer {
  readonly status: number;
  readonly code?: string;
  /** Absent: a page of HTML, as a broken web server sends it. */
  readonly content?: object;
}

interface Handled {
  readonly fields: unknown;
  readonly answer: Answer;
}

function refusal({ status, code, message, details }: Omit<ServerError, 'name' | 'stack'>): Answer {
  return { status, code, content: { ok: false, error: { code, message, details } } };
}

function playFailure({ status, code, message = 'Сервер временно недоступен.', details = {} }: PlayedFailure): Handled {
  // A code makes a regular refusal in the envelope; without one only the status is left, which
  // becomes a page of HTML.
  return { fields: undefined, answer: code ? refusal(new ServerError(status, code, message, details)) : { status } };
}

/**
 * Refusals pass through unchanged. Anything else is an error in the simulator: its details go to
 * the console and the client sees only a plain 500.
 */
function asServerError(error: unknown): ServerError {
  if (error instanceof ServerError) return error;
  console.error('The simulated range server failed:', error);
  return new ServerError(500, 'internal_error', 'Внутренняя ошибка сервера.');
}

function readFields(request: SimRequest, url: URL, action: string): Fields {
  // The address is measured in characters and the body in bytes; exactly 2097152 still passes.
  if (url.href.length > 2 * MEBIBYTE || (request.body?.length ?? 0) > 2 * MEBIBYTE)
    refuse(413, 'request_too_large', 'Слишком большой запрос.');
  const method = GET_ACTIONS.has(action) ? 'GET' : PATCH_ACTIONS.has(action) ? 'PATCH' : 'POST';
  // Checked for known actions only, so that an unknown one goes on to its 404.
  if (Object.hasOwn(actions, action) && request.method !== method)
    refuse(405, 'method_not_allowed', 'Метод запроса не поддерживается.');
  if (request.method === 'GET') return Fields.fromQuery(url.searchParams);
  if (!header(request, 'content-type')?.startsWith('application/json'))
    refuse(415, 'unsupported_media_type', 'Ожидается JSON.');
  const body = parseBody(request.body);
  // The two names under which batches send their entries. A list of 500 passes, 501 is refused as
  // a whole.
  for (const list of [body.events, body.commands])
    if (Array.isArray(list) && list.length > MAX_BATCH)
      refuse(413, 'batch_too_large', 'Слишком много записей в одном запросе.');
  return new Fields(body);
}

/** A request's JSON object. */
function parseBody(body: Uint8Array | undefined): Readonly<Record<string, unknown>> {
  let value: unknown;
  try {
    // Fatal decoding throws on broken UTF-8 instead of putting in replacement characters. A
    // missing body decodes to empty text, which is no JSON either.
    value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body));
  } catch {
    // Answered below like every other body that is no object.
  }
  return isJsonObject(value) ? value : refuse(400, 'bad_request', 'Некорректный запрос.', { field: 'body' });
}

/**
 * Header names are compared without regard to case; the name asked for must be in lower case.
 */
function header(request: SimRequest, name: string): string | undefined {
  return Object.entries(request.headers).find(([key]) => key.toLowerCase() === name)?.[1];
}

function bearerToken(request: SimRequest): string | undefined {
  // Another scheme, or a token with blanks in it, counts as no token.
  return header(request, 'x-authorization')?.match(/^Bearer (\S+)$/)?.[1];
}

/**
 * Not anchored, so names that merely contain one of the words match too, such as new_password.
 */
const SECRET_FIELD = /password|token|claim_code/;

/** Requests are shown to whoever opens the log. */
function withoutSecrets(fields: unknown): unknown {
  if (!isJsonObject(fields)) return fields;
  return Object.fromEntries(
    Object.entries(fields).map(([key, value]) => [key, SECRET_FIELD.test(key) ? '<redacted>' : value]),
  );
}

function json(status: number, content: object): SimResponse {
  return response(status, 'application/json', JSON.stringify(content));
}

function htmlPage(status: number): SimResponse {
  return response(status, 'text/html; charset=utf-8', `<!doctype html><title>${status}</title><h1>${status}</h1>`);
}

function response(status: number, contentType: string, content: string | Uint8Array): SimResponse {
  // Nothing may be kept by a cache, or a client could read a state of the world that has passed.
  return {
    status,
    headers: { 'content-type': contentType, 'cache-control': 'no-store' },
    body: typeof content === 'string' ? new TextEncoder().encode(content) : content,
  };
}
