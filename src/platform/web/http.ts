import { type HttpAnswer, type HttpClient, HttpError, type HttpErrorKind, type HttpRequest } from '@/platform/ports';

/** Replaces an origin by another: the development build finds its simulated servers this way. */
export type OriginMap = Readonly<Record<string, string>>;

const redirected: HttpAnswer = { status: 0, headers: new Map(), body: new Uint8Array() };

export function createFetchClient(origins: OriginMap = {}): HttpClient {
  return { send: (request) => new Exchange(request).run(reachableUrl(request.url, origins)) };
}

function reachableUrl(url: string, origins: OriginMap): string {
  const { origin, pathname, search } = new URL(url);
  const replacement = origins[origin];
  return replacement ? replacement + pathname + search : url;
}

/** One request and its answer. Whatever ends it also ends its connection. */
class Exchange {
  private readonly request: HttpRequest;
  private readonly abort = new AbortController();
  private timedOut = false;

  constructor(request: HttpRequest) {
    this.request = request;
  }

  async run(url: string): Promise<HttpAnswer> {
    const timer = setTimeout(() => {
      this.timedOut = true;
      this.abort.abort();
    }, this.request.timeoutMs);
    try {
      const response = await this.transfer(fetch(url, this.options()));
      // The browser hides where a redirect leads, and nobody here follows one.
      if (response.type === 'opaqueredirect') return redirected;
      const headers = new Map(response.headers);
      return { status: response.status, headers, body: await this.readBody(response) };
    } finally {
      clearTimeout(timer);
      this.abort.abort();
    }
  }

  private options(): RequestInit {
    const { method, headers, body } = this.request;
    return {
      method,
      headers,
      body: method === 'GET' ? undefined : (body as BodyInit | undefined),
      signal: this.abort.signal,
      redirect: 'manual',
      credentials: 'omit',
      cache: 'no-store',
      referrerPolicy: 'no-referrer',
    };
  }

  private async readBody(response: Response): Promise<Uint8Array> {
    const declared = declaredLength(response);
    this.checkSize(declared, response.status);
    const reader = response.body?.getReader();
    const chunks: Uint8Array[] = [];
    let received = 0;
    while (reader) {
      const { done, value } = await this.transfer(reader.read());
      if (done) break;
      received += value.length;
      this.checkSize(received, response.status);
      chunks.push(value);
      this.request.onProgress?.(received, declared || undefined);
    }
    return joined(chunks, received);
  }

  private checkSize(size: number, status: number): void {
    if (size > this.request.maxBytes) throw this.failure('tooLarge', status);
  }

  /** An abort looks the same from every side: only we know why it happened. */
  private async transfer<T>(step: Promise<T>): Promise<T> {
    try {
      return await step;
    } catch {
      throw this.failure(this.timedOut ? 'timeout' : 'network');
    }
  }

  private failure(kind: HttpErrorKind, status?: number): HttpError {
    return new HttpError(kind, `${this.request.method} request failed: ${kind}.`, status);
  }
}

/** The declared length counts the compressed bytes, so it says nothing about an encoded body. */
function declaredLength(response: Response): number {
  if (response.headers.has('content-encoding')) return 0;
  return Number(response.headers.get('content-length') ?? 0);
}

function joined(chunks: readonly Uint8Array[], length: number): Uint8Array {
  const body = new Uint8Array(length);
  let offset = 0;
  for (const chunk of chunks) {
    body.set(chunk, offset);
    offset += chunk.length;
  }
  return body;
}
