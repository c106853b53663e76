/*
 * Fetches the firmware catalog from the update server and downloads single releases named in it.
 * Fetching bounds the size of the catalog, parses it and requires each file address to belong to
 * the same server. A download then passes through length, digest and the version embedded in the
 * file, in that order, and the bytes are returned only after the last of these.
 */
import { hex, textOfUtf8 } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { FormatError } from '@/core/errors';
import type { UpdateServer } from '@/core/update/update-server';
import {
  maxCatalogBytes,
  parseTargetFirmwareCatalog,
  type TargetFirmwareCatalog,
  TargetFirmwarePackage,
  type TargetFirmwareRelease,
  validateTargetFirmwareRelease,
  validateTargetHubImage,
} from '../../domain';

const catalogPath = '/programm_update/firmware/targets/version.json';
const timeoutMs = 30_000;

/** The firmware for hubs and targets on the update server. A file is handed out only when it is what the catalog says. */
export class TargetFirmwareCatalogClient {
  private readonly server: UpdateServer;
  private readonly catalogUrl: URL;

  constructor(server: UpdateServer) {
    this.server = server;
    this.catalogUrl = server.address(catalogPath);
  }

  async fetch(): Promise<TargetFirmwareCatalog> {
    const body = await this.server.catalog(this.catalogUrl, { timeoutMs, maxBytes: maxCatalogBytes });
    const catalog = parseTargetFirmwareCatalog(textOfUtf8(body), this.catalogUrl);
    // A catalog may hold absolute addresses, so one entry that leads elsewhere rejects the whole
    // fetch, before a caller can pick it.
    for (const { url } of catalog.releases) this.server.requireOwn(new URL(url));
    return catalog;
  }

  async download(release: TargetFirmwareRelease, progress?: (fraction: number) => void): Promise<Uint8Array> {
    // The release comes from the caller and need not stem from fetch, so its fields are checked
    // before its size serves as download limit and as divisor for the progress.
    validateTargetFirmwareRelease(release);
    const { sizeBytes } = release;
    const file = await this.server.file(new URL(release.url), {
      timeoutMs,
      maxBytes: sizeBytes,
      // The fraction is capped at 1, so a caller's progress bar cannot run over if more bytes are
      // reported than the catalog states.
      onProgress: (received) => progress?.(Math.min(received / sizeBytes, 1)),
    });
    if (file.length !== sizeBytes) throw new FormatError('Размер файла прошивки не совпадает с каталогом');
    if (hex(sha256(file)) !== release.sha256) throw new FormatError('SHA-256 файла прошивки не совпадает с каталогом');
    requireVersion(file, release);
    return file;
  }
}

/**
 * A hub image must carry the full version text. A target package holds three numbers only, so a
 * catalog version 1.3.0-rc.1 is compared as 1.3.0. A version that could not be parsed gives
 * undefined, which equals no text and is therefore refused.
 */
function requireVersion(file: Uint8Array, { kind, hardware, version, parsedVersion }: TargetFirmwareRelease): void {
  if (kind === 'hub') {
    validateTargetHubImage(file, { hardware, expectedVersion: version });
  } else if (TargetFirmwarePackage.decode(file).version.toString() !== parsedVersion?.numbers.join('.')) {
    throw new FormatError('Версия пакета STM32 не совпадает с каталогом');
  }
}
