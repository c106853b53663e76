/*
 * Checks how RangeApiClient builds requests, turns answers into results or errors, and renews an
 * expired token. clientFor puts a scripted HTTP port under the client: it records each request in
 * `sent` and hands out the prepared answers in order, while a manual clock moves by a fixed step.
 * An empty `sent` shows that a call was refused locally, and its length shows whether a call was
 * repeated.
 */
import { describe, expect, it } from 'vitest';
import { type HttpAnswer, HttpError, type HttpRequest } from '@/platform/ports';
import { ManualClock } from '@/platform/sim/memory';
import { RangeApiClient, type RangeApiCredential } from './client';
import { RangeApiException } from './envelope';

const json = { 'content-type': 'application/json' };

function answer(status: number, body: unknown, headers: Record<string, string> = json): HttpAnswer {
  // A string goes into the body as it is, so that a test can send HTML or broken JSON.
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  return { status, headers: new Map(Object.entries(headers)), body: new TextEncoder().encode(text) };
}

const fine = answer(200, { ok: true, data: { n: 1 } });
const expired = answer(401, { ok: false, error: { code: 'invalid_session', message: 'Сессия истекла.' } });

/** A client whose server gives these answers, one after another; an error is a failed exchange. */
function clientFor(...answers: (HttpAnswer | Error)[]) {
  const sent: HttpRequest[] = [];
  const clock = new ManualClock();
  const http = {
    async send(request: HttpRequest) {
      sent.push(request);
      // Each exchange takes exactly three microseconds. The timing test relies on it: a round trip
      // of 3 gives an uncertainty of floor((3 + 1) / 2) = 2.
      clock.advance(3);
      // Once the script is used up, further calls succeed.
      const next = answers.shift() ?? fine;
      if (next instanceof Error) throw next;
      return next;
    },
  };
  return { client: new RangeApiClient({ http, clock }), sent };
}

/**
 * Other failures come back whole, so that a wrong kind of error shows up in the comparison.
 */
const codeOf = (failure: unknown) => (failure instanceof RangeApiException ? failure.code : failure);

describe('a call', () => {
  it('names its action and sends what there is to send', async () => {
    const { client, sent } = clientFor();
    // The undefined value must vanish from the address, the boolean becomes text and the space
    // becomes a plus sign.
    const query = { location_id: 'Тир 1', flag: true, nothing: undefined };
    await client.get('device.list', { query, credential: { accessToken: ' token ' } });
    await client.post('game.start');
    const [get, post] = sent.map(({ url, headers, body }) => ({
      query: new URL(url).search,
      headers,
      body: body && new TextDecoder().decode(body),
    }));
    expect(get).toEqual({
      query: '?action=device.list&location_id=%D0%A2%D0%B8%D1%80+1&flag=true',
      headers: { accept: 'application/json', 'X-Authorization': 'Bearer token' },
      body: undefined,
    });
    expect(post).toEqual({ query: '?action=game.start', headers: { accept: 'application/json', ...json }, body: '{}' });
  });

  it('is refused before anything is sent when it cannot be right', async () => {
    const { client, sent } = clientFor();
    // One event above the limit of 500. The last call of this test drops one and must go through.
    const many = { events: Array(501).fill({}) };
    await expect(client.get('device..list')).rejects.toThrow('Invalid API action.');
    await expect(client.get('a', { query: { action: 'b' } })).rejects.toThrow('reserved');
    // The token is checked later than the other input, when the headers are built, but still
    // before the HTTP port is called.
    await expect(client.get('a', { credential: { accessToken: 'x\r\ny: z' } })).rejects.toThrow('Invalid credential.');
    await expect(client.post('shots.batch', { body: many })).rejects.toMatchObject({ code: 'batch_too_large' });
    // The letter takes two bytes in UTF-8, so the text alone fills the 2 MiB and the JSON around
    // it goes over. A limit that counted characters would let it pass.
    await expect(client.post('a', { body: { text: 'я'.repeat(1 << 20) } })).rejects.toMatchObject({
      code: 'request_too_large',
    });
    expect(sent).toEqual([]);
    await client.post('shots.batch', { body: { events: many.events.slice(1) } });
    expect(sent).toHaveLength(1);
  });

  it('goes only to a safe address', () => {
    const { http, clock } = { http: { send: async () => fine }, clock: new ManualClock() };
    // In order: no HTTPS, a user with a password, a fragment, an action already in the query, and
    // text that is no absolute URL.
    for (const endpoint of ['http://a/x', 'https://u:p@a/x', 'https://a/x#y', 'https://a/x?action=me', 'a']) {
      expect(() => new RangeApiClient({ http, clock, endpoint })).toThrow(/HTTPS|must not contain/);
    }
  });
});

describe('an answer', () => {
  it('gives data, time stamp and timing', async () => {
    const meta = { request_id: 'r-1', server_time: '2025-01-15T12:00:00.123Z' };
    const { client } = clientFor(
      answer(200, { ok: true, data: [1], meta }, { 'content-type': 'application/x+json; a=b' }),
    );
    const response = await client.get('me');
    expect(response.data).toEqual([1]);
    expect(response.meta).toMatchObject({ requestId: 'r-1', serverTimeResolutionUs: 1000 });
    expect(response.timing).toMatchObject({ roundTripUs: 3, oneWayUncertaintyUs: 2 });
  });

  // Where an answer has several faults, the order of the checks in parseEnvelope decides: the HTML
  // page with status 502 is reported for its content type. The last three cases got no answer at
  // all, so they carry no status code.
  it.each([
    ['an HTML page', answer(502, '<html>', { 'content-type': 'text/html' }), 'invalid_content_type', 502],
    ['a hidden redirect', answer(0, '', {}), 'http_error', 0],
    ['an empty success', answer(204, '', {}), 'invalid_response', 204],
    ['broken JSON', answer(500, '{'), 'http_error', 500],
    ['no envelope', answer(200, { data: 1 }), 'invalid_response', 200],
    ['success with an error status', answer(500, { ok: true }), 'unexpected_http_status', 500],
    ['an error with status 200', answer(200, { ok: false, error: { code: 'forbidden' } }), 'forbidden', 200],
    ['an error without a code', answer(400, { ok: false, error: {} }), 'invalid_response', 400],
    ['no answer', new HttpError('network', ''), 'transport_error', undefined],
    ['no answer in time', new HttpError('timeout', ''), 'request_timeout', undefined],
    ['too much', new HttpError('tooLarge', ''), 'response_too_large', undefined],
  ])('%s fails', async (_, reply, code, statusCode) => {
    const failure = await clientFor(reply)
      .client.get('me')
      .catch((error) => error);
    expect(failure).toMatchObject({ code, statusCode });
    // The message is for the operator, so there must be Russian text even where the server sent
    // none.
    expect(failure.message).toMatch(/[а-я]/i);
  });

  it('shows nothing of its content in a log', async () => {
    const secret = answer(403, { ok: false, error: { code: 'forbidden', message: 'Иван Петров', details: 'x' } });
    const failure = await clientFor(secret)
      .client.get('me')
      .catch((error) => error);
    expect(`${failure} ${failure.stack}`).not.toContain('Петров');
  });
});

describe('an expired token', () => {
  const renewing = (renew?: RangeApiCredential['renew']) => ({ credential: { accessToken: 'old', renew } });
  // Cuts off "Bearer " with its seven characters and leaves the bare token.
  const tokens = (sent: HttpRequest[]) => sent.map(({ headers }) => headers['X-Authorization']?.slice(7));

  it('is renewed and the call repeated, once', async () => {
    const cured = clientFor(expired, fine);
    await cured.client.get(
      'me',
      renewing(async () => 'new'),
    );
    expect(tokens(cured.sent)).toEqual(['old', 'new']);

    // The repeated request runs outside the client's try block, so its failure reaches the caller
    // without another renewal.
    const incurable = clientFor(expired, expired);
    const failure = await incurable.client
      .get(
        'me',
        renewing(async () => 'new'),
      )
      .catch(codeOf);
    expect(failure).toBe('invalid_session');
    expect(incurable.sent).toHaveLength(2);
  });

  // None of these cases yields a token, so the first request stays the only one. A
  // RangeApiException thrown by `renew` keeps its own code, while a plain Error becomes
  // session_refresh_failed.
  it.each([
    ['cannot be renewed', undefined, 'invalid_session'],
    ['belongs to a session that is gone', async () => undefined, 'invalid_session'],
    ['meets a refusal', () => Promise.reject(new RangeApiException({ code: 'no', message: '' })), 'no'],
    ['meets a fault', () => Promise.reject(new Error()), 'session_refresh_failed'],
  ])('that %s ends the call', async (_, renew, code) => {
    const { client, sent } = clientFor(expired);
    expect(await client.get('me', renewing(renew)).catch(codeOf)).toBe(code);
    expect(sent).toHaveLength(1);
  });
});
