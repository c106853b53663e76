/*
 * A Vite plugin that turns a plain build into a release, and stays out of the development server.
 * It checks the settings first, then puts the security policy and the preload links into the page,
 * and finishes once the files are on disk. Only then can it take their digests, which go to the
 * head of the service worker together with a version drawn from them.
 */
import { createHash } from 'node:crypto';
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { HtmlTagDescriptor, Plugin, Rollup } from 'vite';

const serviceWorker = new URL('../src/platform/web/service-worker.js', import.meta.url);

/** The package's own entry brings the whole script once more, for a worker that the console does not use. */
export const sqliteScript = fileURLToPath(
  new URL('../node_modules/@sqlite.org/sqlite-wasm/sqlite-wasm/jswasm/sqlite3-bundler-friendly.mjs', import.meta.url),
);

/** The notices of all libraries in the release. */
export const licenseFile = 'licenses.md';

/** What only a release has: its servers' addresses, the rule whom it talks to, and the start without the internet. */
export function releaseBuild(environment: NodeJS.ProcessEnv): Plugin {
  return {
    name: 'release-build',
    apply: 'build',
    // Runs the checks for their errors alone, so a missing setting ends the build before any work
    // is done.
    configResolved: () => {
      serverOrigins(environment);
      requireBootWord(environment.KELO_TARGET_BOOT_WORD);
    },
    transformIndexHtml: (page, { bundle = {} }) => [
      {
        tag: 'meta',
        injectTo: 'head-prepend',
        attrs: { 'http-equiv': 'Content-Security-Policy', content: securityPolicy(serverOrigins(environment)) },
      },
      ...firstScreens(bundle)
        .filter((file) => !page.includes(file))
        .map(preload),
    ],
    writeBundle: ({ dir }) => {
      if (!dir) return;
      appendFileSync(join(dir, licenseFile), sqliteNotice());
      // The digests need the finished files. The worker is left out of its own list, as it could
      // not contain its own digest.
      writeFileSync(join(dir, 'service-worker.js'), withFiles(digests(dir)));
    },
  };
}

type Output = Rollup.OutputBundle;

/** What the first script asks for at once: the window, and what that needs. */
function firstScreens(bundle: Output): string[] {
  const files = new Set<string>();
  // Follows static imports only, so screens loaded later are not preloaded. Files already in the
  // set end the walk, which also keeps chunks that import each other from going round for ever.
  const add = (fileName: string) => {
    const chunk = bundle[fileName];
    if (chunk?.type !== 'chunk' || files.has(fileName)) return;
    files.add(fileName);
    for (const style of chunk.viteMetadata?.importedCss ?? []) files.add(style);
    for (const needed of chunk.imports) add(needed);
  };
  // Found by its chunk name, because the file name may carry a hash. Renaming the chunk stops the
  // build at the error below.
  const window = Object.values(bundle).find(({ name }) => name === 'window');
  if (!window) throw new Error('The build has no chunk with the window of the console.');
  add(window.fileName);
  return [...files];
}

function preload(file: string): HtmlTagDescriptor {
  const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
  return { tag: 'link', injectTo: 'head', attrs: { ...kind, crossorigin: true, href: `/${file}` } };
}

function serverOrigins(environment: NodeJS.ProcessEnv): string[] {
  return ['KELO_API_ORIGIN', 'KELO_UPDATE_ORIGIN'].map((name) => {
    const address = environment[name];
    if (!address)
      throw new Error(`A release needs its servers: set ${name} to an origin such as https://range.example.`);
    if (!URL.canParse(address) || new URL(address).origin !== address) {
      throw new Error(`${name} must be an origin without a path, such as https://range.example, not "${address}".`);
    }
    return address;
  });
}

/**
 * A missing word becomes an empty one and fails the same check. Four printable ASCII characters
 * pass, as "demo" does.
 */
function requireBootWord(word = ''): void {
  if (!/^[\x20-\x7e]{4}$/.test(word))
    throw new Error(
      'A release updates targets: set KELO_TARGET_BOOT_WORD to the four characters that open their bootloader.',
    );
}

/**
 * Starts from nothing and opens each kind of content by itself. Pages can connect to their own
 * host and the given servers; if both settings name the same origin, it is listed once.
 */
function securityPolicy(servers: readonly string[]): string {
  return [
    "default-src 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    `connect-src 'self' ${[...new Set(servers)].join(' ')}`,
    "manifest-src 'self'",
    "media-src 'self' blob:",
    "worker-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "object-src 'none'",
  ].join('; ');
}

/** It runs in a worker, which Vite leaves out. */
function sqliteNotice(): string {
  // Takes the comment only if it is the very start of the script, up to its first end mark; the s
  // flag lets it span several lines.
  const [comment] = /^\/\*.*?\*\//s.exec(readFileSync(sqliteScript, 'utf8')) ?? [];
  if (!comment) throw new Error('The script of SQLite does not begin with its licence any more.');
  return `\n---\n\n## SQLite\n\n${comment}\n`;
}

/** Every browser that runs the console reads woff2. */
const isLeftOnHost = new RegExp(`\\.woff$|^service-worker\\.js$|^${licenseFile}$`);

/** By path, the index as the page that the browser asks for. */
function digests(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !isLeftOnHost.test(entry.name))
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort();
  // Makes a web path with forward slashes on any system: assets/a.js becomes /assets/a.js, and
  // only the index at the top becomes /.
  const pathOf = (file: string) => `/${relative(folder, file).split(sep).join('/')}`.replace(/^\/index\.html$/, '/');
  return Object.fromEntries(files.map((file) => [pathOf(file), sha256(readFileSync(file))]));
}

function withFiles(files: Record<string, string>): string {
  // One changed, added or removed file gives another version. The files were sorted before, so
  // equal builds give the same one.
  const version = sha256(JSON.stringify(files)).slice(0, 16);
  // These property names become the constants at the top of the worker, so renaming one here
  // changes what its script can refer to.
  const constants = { version, files };
  const head = Object.entries(constants).map(([name, value]) => `const ${name} = ${JSON.stringify(value)};\n`);
  return head.join('') + readFileSync(serviceWorker, 'utf8');
}

function sha256(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}
