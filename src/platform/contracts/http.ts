/*
 * Registers the tests that an HTTP client must pass against the contract server: a whole answer,
 * the size limit, redirects and failures. Each request goes through `send`, which fills in
 * defaults.
 */
import { expect, it } from 'vitest';
import type { HttpClient, HttpRequest } from '@/platform/ports';
import { contractPath } from './http-server';

/** `client` reaches the contract server at https://range.invalid. */
export function httpContract(client: HttpClient): void {
  // What a test passes comes last and replaces the default, so an unchanged request may take 5 s
  // and 1000 bytes.
  const send = (path: string, request: Partial<HttpRequest> = {}) =>
    client.send({
      method: 'GET',
      url: `https://range.invalid${contractPath}${path}`,
      headers: {},
      timeoutMs: 5000,
      maxBytes: 1000,
      ...request,
    });

  it('sends method, headers and body and gives the whole answer', async () => {
    const answer = await send('echo', {
      method: 'PATCH',
      headers: { 'X-Authorization': 'Bearer t' },
      body: new TextEncoder().encode('{"а":1}'),
    });
    expect(answer.status).toBe(201);
    expect(answer.headers.get('x-answer')).toBe('yes');
    const heard = JSON.parse(new TextDecoder().decode(answer.body));
    expect(heard).toEqual({ method: 'PATCH', authorization: 'Bearer t', body: '{"а":1}' });
  });

  it('takes exactly as many bytes as allowed, and tells the status of what is larger', async () => {
    // The limit is inclusive: 1000 bytes pass and 1001 fail, and that error still carries the 503
    // of the answer.
    expect((await send('size?bytes=1000')).body).toHaveLength(1000);
    await expect(send('size?bytes=1001&status=503')).rejects.toMatchObject({ kind: 'tooLarge', status: 503 });
  });

  it('follows no redirect', async () => {
    const answer = await send('moved');
    // A redirect is given back as an empty answer with status 0 and no headers, so its target
    // stays hidden from the caller.
    expect(answer).toMatchObject({ status: 0, body: new Uint8Array() });
    expect(answer.headers.size).toBe(0);
  });

  // The slow path answers after 1000 ms, far beyond the 100 allowed. The dropped one has 5 s, so
  // that its failure is not taken for a timeout.
  it.each([
    ['timeout', 'slow', 100],
    ['network', 'dropped', 5000],
  ])('fails with "%s" when no answer comes', async (kind, path, timeoutMs) => {
    await expect(send(path, { timeoutMs })).rejects.toMatchObject({ name: 'HttpError', kind });
  });
}
