import { FormatError } from '@/core/errors';
import { type HttpClient, HttpError, type HttpRequest } from '@/platform/ports';

/** The update server has no such file, or sends the console elsewhere. */
export class UpdateServerException extends Error {
  override readonly name = 'UpdateServerException';
  readonly url: string;
  readonly statusCode: number;

  constructor(url: string, statusCode: number) {
    super(`Сервер прошивок вернул HTTP ${statusCode} (${url})`);
    this.url = url;
    this.statusCode = statusCode;
  }
}

type UpdateLimits = Pick<HttpRequest, 'timeoutMs' | 'maxBytes' | 'onProgress'>;

/**
 * The server that publishes the console itself and the firmware of boards, hubs and targets: catalogs, and the files they
 * name. Nothing is loaded from anywhere else.
 */
export class UpdateServer {
  private readonly http: HttpClient;
  private readonly origin: string;

  constructor(http: HttpClient, origin: string) {
    this.http = http;
    this.origin = origin;
  }

  /** `path` begins at the root of the server. */
  address(path: string): URL {
    const url = new URL(path, this.origin);
    this.requireOwn(url);
    return url;
  }

  requireOwn(url: URL): void {
    if (url.protocol !== 'https:' || url.username || url.password || url.href.includes('#')) {
      throw new FormatError('Адрес прошивки должен использовать HTTPS без логина и фрагмента');
    }
    if (url.origin !== new URL(this.origin).origin) {
      throw new FormatError('Файл прошивки должен находиться на сервере каталога');
    }
  }

  catalog(url: URL, limits: UpdateLimits): Promise<Uint8Array> {
    return this.load(url, 'application/json', limits);
  }

  file(url: URL, limits: UpdateLimits): Promise<Uint8Array> {
    return this.load(url, 'application/octet-stream', limits);
  }

  private async load(url: URL, accept: string, limits: UpdateLimits): Promise<Uint8Array> {
    this.requireOwn(url);
    try {
      const { status, body } = await this.http.send({ method: 'GET', url: url.href, headers: { accept }, ...limits });
      if (status !== 200) throw new UpdateServerException(url.href, status);
      return body;
    } catch (error) {
      if (!(error instanceof HttpError && error.kind === 'tooLarge')) throw error;
      throw new FormatError('Файл превышает допустимый размер');
    }
  }
}
