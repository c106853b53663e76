import { textOfUtf8 } from '@/core/bytes';
import { FormatError, parseJson, UnsupportedError } from '@/core/errors';
import { type BoardFirmwareCatalog, type FirmwareRelease, requireBoardImage } from '@/features/firmware/domain';
import type { HttpAnswer, HttpClient } from '@/platform/ports';
import { readBoardCatalog } from './board-catalog-document';

const folder = '/programm_update/firmware/boards/';
const catalogLimits = { timeoutMs: 30_000, maxBytes: 1_048_576 };
const imageLimits = { timeoutMs: 120_000, maxBytes: 4_194_304 };

/** The board firmware on the update server. Nothing is loaded from anywhere else. */
export class HttpBoardFirmwareCatalog implements BoardFirmwareCatalog {
  private readonly http: HttpClient;
  private readonly root: URL;

  constructor(http: HttpClient, updateOrigin: string) {
    this.http = http;
    this.root = new URL(folder, updateOrigin);
  }

  async load() {
    const url = new URL('version.json', this.root);
    url.searchParams.set('checked_at', String(Date.now()));
    const { body } = await this.get(url, catalogLimits);
    return readBoardCatalog(parseJson(textOfUtf8(body)), this.root);
  }

  async download(release: FirmwareRelease, progress: (fraction: number) => void): Promise<Uint8Array> {
    const url = new URL(release.uri, this.root);
    if (!isTrusted(url, this.root)) throw new FormatError('The firmware link leads elsewhere.');
    const onProgress = (received: number, declared?: number) => {
      if (declared) progress(Math.min(received / declared, 1));
    };
    const { body } = await this.get(url, { ...imageLimits, onProgress });
    requireBoardImage(body);
    return body;
  }

  private async get(
    url: URL,
    limits: { timeoutMs: number; maxBytes: number; onProgress?: (received: number, declared?: number) => void },
  ): Promise<HttpAnswer> {
    if (url.protocol !== 'https:') throw new UnsupportedError('Firmware is loaded over HTTPS only.');
    const answer = await this.http.send({ method: 'GET', url: url.href, headers: {}, ...limits });
    if (answer.status !== 200) throw new FormatError(`The update server answered ${answer.status}.`);
    return answer;
  }
}

export function isTrusted(link: URL, root: URL): boolean {
  const isPlain = link.username === '' && link.password === '' && link.hash === '';
  return isPlain && link.origin === root.origin && link.pathname.startsWith(root.pathname);
}
