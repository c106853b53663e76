/*
 * Answers HTTP requests by calling a handler object directly. `send` takes the raw result from
 * `answer`, which applies the timeout and turns a missing server or a dropped request into an
 * `HttpError`; then it handles redirects, the size limit and progress. Header names are lowercased
 * in both directions.
 */
import type { SimRequest, SimResponse } from '@sim/server/range-server';
import { withTimeout } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { type HttpAnswer, type HttpClient, HttpError, type HttpErrorKind, type HttpRequest } from '@/platform/ports';

interface RequestHandler {
  handle(request: SimRequest): Promise<SimResponse | 'dropped'>;
}

const redirects = [301, 302, 303, 307, 308];

/** Asks a server object in the same process. Without one there is no network. */
export class ServerHttp implements HttpClient {
  server?: RequestHandler;

  constructor(server?: RequestHandler) {
    this.server = server;
  }

  async send(request: HttpRequest): Promise<HttpAnswer> {
    const { status, headers, body } = await this.answer(request);
    // A redirect is not followed: the caller sees status 0 without headers or body, as with a
    // browser's manual redirect mode.
    if (redirects.includes(status)) return { status: 0, headers: new Map(), body: new Uint8Array() };
    // The limit is inclusive: with `maxBytes` 10, 10 bytes pass and 11 fail. A refused body
    // reports no progress.
    if (body.length > request.maxBytes) throw failure(request, 'tooLarge', status);
    request.onProgress?.(body.length, body.length);
    const named = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value] as const);
    // A copy, so a caller that changes its bytes does not change the server's array.
    return { status, headers: new Map(named), body: body.slice() };
  }

  private async answer(request: HttpRequest): Promise<SimResponse> {
    if (!this.server) throw failure(request, 'network');
    const headers = Object.fromEntries(
      Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), value]),
    );
    const { method, url, body, timeoutMs } = request;
    const answer = await withTimeout(this.server.handle({ method, url, headers, body }), timeoutMs).catch((error) => {
      // Only the timeout is translated; other errors of the handler pass through unchanged.
      throw error instanceof TimeoutError ? failure(request, 'timeout') : error;
    });
    if (answer === 'dropped') throw failure(request, 'network');
    return answer;
  }
}

function failure({ method }: HttpRequest, kind: HttpErrorKind, status?: number): HttpError {
  return new HttpError(kind, `${method} request failed: ${kind}.`, status);
}
