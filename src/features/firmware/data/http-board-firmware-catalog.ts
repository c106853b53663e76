/*
 * Fetches the catalog and the images of board firmware through the update server. `load` gives
 * releases with absolute links; `download` takes one of them, checks its folder, then the received
 * image.
 */
import { textOfUtf8 } from '@/core/bytes';
import { FormatError, parseJson } from '@/core/errors';
import type { UpdateServer } from '@/core/update/update-server';
import { type BoardFirmwareCatalog, type FirmwareRelease, requireBoardImage } from '@/features/firmware/domain';
import { readBoardCatalog } from './board-catalog-document';

const folder = '/programm_update/firmware/boards/';
const catalogLimits = { timeoutMs: 30_000, maxBytes: 1_048_576 };
const imageLimits = { timeoutMs: 120_000, maxBytes: 4_194_304 };

/** The board firmware on the update server. Nothing is loaded from another folder. */
export class HttpBoardFirmwareCatalog implements BoardFirmwareCatalog {
  private readonly server: UpdateServer;
  private readonly root: URL;

  constructor(server: UpdateServer) {
    this.server = server;
    // The folder ends in a slash, so "version.json" resolves inside it and does not replace its
    // last part.
    this.root = server.address(folder);
  }

  async load() {
    const url = new URL('version.json', this.root);
    // Gives each request its own address, so a cached older catalog does not answer it.
    url.searchParams.set('checked_at', String(Date.now()));
    return readBoardCatalog(parseJson(textOfUtf8(await this.server.catalog(url, catalogLimits))), this.root);
  }

  async download(release: FirmwareRelease, progress: (fraction: number) => void): Promise<Uint8Array> {
    const url = new URL(release.uri, this.root);
    // Checked after resolving, when ".." is already worked out: "boards/../x.bin" no longer starts
    // with the folder.
    if (!url.pathname.startsWith(folder)) throw new FormatError('The firmware link leads elsewhere.');
    const onProgress = (received: number, declared?: number) => {
      // Without a declared size no progress is reported.
      if (declared) progress(Math.min(received / declared, 1));
    };
    const image = await this.server.file(url, { ...imageLimits, onProgress });
    requireBoardImage(image);
    return image;
  }
}
