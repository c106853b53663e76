/*
 * Plays the update server: it answers paths under one root with catalogs, a privacy page and
 * generated firmware or application files. Catalogs are built for each request, because they
 * depend on the host and on which groups should show a newer release. Files are generated once on
 * first need and kept for the life of the module. The application and target catalogs take size
 * and digest from those same stored bytes, so what they state matches what a download returns.
 */
import { hex, utf8 } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { boardImage } from './board-image';
import { hubImage } from './hub-image';
import { targetPackage } from './target-package';

/** What is installed on the simulated equipment, and what the catalogs name as newer when asked to. */
export const publishedVersions = {
  app: { installed: '1.0.0', newer: '1.1.0' },
  boards: { installed: '10.7.0', newer: '10.8.0' },
  hub: { installed: '2.1.26', newer: '2.2.0' },
  targets: { installed: '1.17.0', newer: '1.18.0' },
} as const;

/**
 * Follows the keys above, so a new group there becomes a valid value of `newer` too.
 */
export type ReleaseGroup = keyof typeof publishedVersions;
type UpdateAction = 'update.app' | 'update.boards' | 'update.targets';

interface UpdateRequest {
  /** Path without the query. */
  readonly path: string;
  /** Host written into absolute links: the one that the console's build trusts. */
  readonly host: string;
  /** Groups whose catalog names a newer release. */
  readonly newer?: readonly ReleaseGroup[];
}

interface UpdateFile {
  readonly contentType: string;
  readonly body: Uint8Array;
}

const root = '/programm_update/';
const boardModels = ['Palvex v3', 'Palvex v2'];
const publishedAt = '2025-01-02T03:04:05Z';

/** Which switch of the stand-in a path answers to; nothing for a path that is not served. */
export function updateActionOf(path: string): UpdateAction | undefined {
  // Only the folder decides: a path below app/ gives 'update.app' whether or not a file stands
  // there.
  if (path.startsWith(`${root}app/`)) return 'update.app';
  if (path.startsWith(`${root}firmware/boards/`)) return 'update.boards';
  return path.startsWith(`${root}firmware/targets/`) ? 'update.targets' : undefined;
}

export function serveUpdate(request: UpdateRequest): UpdateFile | undefined {
  if (!request.path.startsWith(root)) return undefined;
  // The keys of both the catalog table and the file map are relative to the root, so the prefix is
  // cut once here.
  const path = request.path.slice(root.length);
  const catalog = catalogs[path];
  if (catalog) return json(catalog(request));
  if (path === 'app/range/privacy.html') return { contentType: 'text/html; charset=utf-8', body: utf8(privacyPage) };
  // Files are looked up without regard to request.newer, so a newer version can be loaded even
  // while no catalog names it. An unknown path gives undefined.
  const file = files().get(path);
  return file && { contentType: 'application/octet-stream', body: file };
}

const catalogs: Readonly<Record<string, (request: UpdateRequest) => unknown>> = {
  'app/range/version.json': applicationCatalog,
  'firmware/boards/version.json': boardCatalog,
  'firmware/targets/version.json': targetCatalog,
};

/** The installed release first, then the newer one when the catalog is to name it. */
function offered(request: UpdateRequest, group: ReleaseGroup): string[] {
  const { installed, newer } = publishedVersions[group];
  // The order matters: the catalogs take the last element as the latest version, and the
  // application's build numbers follow the position.
  return request.newer?.includes(group) ? [installed, newer] : [installed];
}

function applicationCatalog(request: UpdateRequest): unknown {
  // The build number is the position plus one: 1.0.0 is build 1 and 1.1.0 is build 2. This holds
  // because the installed version always comes first.
  const versions = offered(request, 'app').map((version, index) => {
    const path = applicationPath(version);
    const file = fileAt(path);
    return {
      version,
      build_number: index + 1,
      link: `https://${request.host}${root}${path}`,
      description: index === 0 ? 'Первый выпуск.' : 'Улучшена работа без интернета.',
      sha256: hex(sha256(file)),
      released_at: publishedAt,
      size_bytes: file.length,
    };
  });
  // offered returns at least the installed version, so the list is never empty; the optional
  // chaining below only satisfies the type of at().
  const last = versions.at(-1);
  const application = {
    app_id: 'kelo_range',
    platform: 'android',
    last_version: last?.version,
    last_build_number: last?.build_number,
    versions,
  };
  return { applications: [application] };
}

function boardCatalog(request: UpdateRequest): unknown {
  const versions = offered(request, 'boards');
  // Every model gets the same versions. The links are bare file names in the catalog's own folder,
  // and no size or digest is given.
  return boardModels.map((model) => ({
    model,
    last_version: versions.at(-1),
    versions: versions.map((version) => ({
      version,
      link: boardFileName(model, version),
      description: version === publishedVersions.boards.newer ? 'Точнее считает быстрые серии.' : '',
    })),
  }));
}

function targetCatalog(request: UpdateRequest): unknown {
  const release = (kind: 'target' | 'hub', hardware: string, version: string) => {
    // The name is relative to the catalog's folder, so the folder is added again to find the file
    // whose size and digest are stated.
    const url = kind === 'hub' ? hubFileName(version) : targetFileName(version);
    const file = fileAt(`firmware/targets/${url}`);
    return {
      kind,
      hardware,
      version,
      url,
      size_bytes: file.length,
      sha256: hex(sha256(file)),
      channel: 'stable',
      description: 'Стабильный выпуск.',
      published_at: publishedAt,
    };
  };
  const targets = offered(request, 'targets').map((version) => release('target', 'stm32g031-stepper-v1.1', version));
  const hubs = offered(request, 'hub').map((version) => release('hub', 'esp32s3-n16r8', version));
  // With nothing newer there are two releases, one target and one hub; with both groups named
  // there are four, targets first.
  return { schema_version: 1, releases: [...targets, ...hubs] };
}

/**
 * These name builders serve both the catalogs and the file map. Changing a name anywhere else
 * would leave links that lead to nothing.
 */
const applicationPath = (version: string) => `app/range/kelo-${version}.apk`;
/**
 * Lower-cases the model and turns its spaces into hyphens, so the link needs no escaping.
 */
const boardFileName = (model: string, version: string) => `${model.toLowerCase().replaceAll(' ', '-')}-${version}.bin`;
const targetFileName = (version: string) => `t-${version}.fwpkg`;
const hubFileName = (version: string) => `h-${version}.bin`;

/**
 * Shared by all requests in the process. The stored arrays themselves are handed out, so whoever
 * receives one must not write into it.
 */
let made: ReadonlyMap<string, Uint8Array> | undefined;

/** Every file of every version, made once. Whoever holds a link may load it, whatever the catalog now names. */
function files(): ReadonlyMap<string, Uint8Array> {
  if (made) return made;
  const all = new Map<string, Uint8Array>();
  for (const which of ['installed', 'newer'] as const) {
    const { app, boards, hub, targets } = publishedVersions;
    all.set(applicationPath(app[which]), emptyArchive(app[which]));
    for (const model of boardModels) {
      all.set(`firmware/boards/${boardFileName(model, boards[which])}`, boardImage(model, boards[which]));
    }
    all.set(`firmware/targets/${targetFileName(targets[which])}`, targetPackage(targets[which]));
    all.set(`firmware/targets/${hubFileName(hub[which])}`, hubImage(hub[which]));
  }
  // Set only once the map is complete, so an error while building leaves no half-filled cache and
  // the next call starts again.
  made = all;
  return all;
}

function fileAt(path: string): Uint8Array {
  const file = files().get(path);
  // A catalog that names a file nobody built is a mistake in this module, so it throws here,
  // whereas serveUpdate answers an unknown path with undefined.
  if (!file) throw new Error(`The update server has no file "${path}".`);
  return file;
}

/** A valid archive without entries, its version in the comment: the console links to it and never opens it. */
function emptyArchive(version: string): Uint8Array {
  const comment = utf8(`range console ${version}`);
  // This is the end record of a ZIP, 22 bytes with zero counts and offsets, followed by the
  // comment. The comment's length is a two-byte little-endian field whose high byte is fixed at 0,
  // so the text must stay below 256 bytes; for 1.0.0 it is 19, making a file of 41 bytes.
  return Uint8Array.of(0x50, 0x4b, 5, 6, ...new Uint8Array(16), comment.length, 0, ...comment);
}

function json(value: unknown): UpdateFile {
  return { contentType: 'application/json', body: utf8(JSON.stringify(value)) };
}

const privacyPage = `<!doctype html>
<html lang="ru">
  <meta charset="utf-8" />
  <title>Политика конфиденциальности</title>
  <h1>Политика конфиденциальности</h1>
  <p>Учебный стенд: данные хранятся только в памяти этого сервера и исчезают вместе с ним.</p>
</html>
`;
