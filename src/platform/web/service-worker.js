// Keeps the whole console on the tablet, so that it starts without the internet.
// The release build puts two constants in front: `version`, and `files`, the digest of each file by its path.
/* global version, files */

const ownCache = `console-${version}`;

// Nothing is taken over before every file is here. An open console goes on with its own version until it is closed.
addEventListener('install', (event) => {
  event.waitUntil(keepEverything());
  event.waitUntil(readWithoutWorker(event));
});
addEventListener('activate', (event) => event.waitUntil(takeOver()));
addEventListener('fetch', (event) => {
  const path = keptPath(event.request);
  if (path) event.respondWith(kept(path, event.request));
});

async function keepEverything() {
  const cache = await caches.open(ownCache);
  try {
    await Promise.all(Object.keys(files).map(async (path) => cache.put(path, await whole(path))));
  } catch (error) {
    await caches.delete(ownCache);
    throw error;
  }
}

/** A start need not wait for this worker: the browser itself finds every file where it is kept. */
async function readWithoutWorker(event) {
  const condition = { or: Object.keys(files).map((pathname) => ({ urlPattern: { pathname, search: '' } })) };
  await event.addRoutes?.({ condition, source: { cacheName: ownCache } });
}

/** The file as it was built: from the last version when it has not changed, else from the server. */
async function whole(path) {
  const known = await caches.match(path);
  if (known && (await digest(known)) === files[path]) return contentOf(known);
  const loaded = await fetch(path, { cache: 'reload' });
  if (!loaded.ok || (await digest(loaded)) !== files[path]) throw new Error(`${path} is not of version ${version}.`);
  return contentOf(loaded);
}

/**
 * Of an answer as it came the browser keeps the compiled code, too. But by most "vary" headers it would not find the file
 * again, and it refuses to open a page from an answer that was redirected.
 */
async function contentOf(answer) {
  const isFound = /^(accept-encoding)?$/i.test(answer.headers.get('vary') ?? '');
  return isFound && !answer.redirected ? answer : new Response(await answer.blob());
}

async function digest(response) {
  const bytes = await crypto.subtle.digest('SHA-256', await response.clone().arrayBuffer());
  return Array.from(new Uint8Array(bytes), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

async function takeOver() {
  const names = await caches.keys();
  await Promise.all(names.filter((name) => name !== ownCache).map((name) => caches.delete(name)));
  // The page of the first start has loaded only what it needed so far.
  await clients.claim();
}

function keptPath({ method, mode, url }) {
  const { origin, pathname } = new URL(url);
  if (method !== 'GET' || origin !== location.origin) return undefined;
  const path = mode === 'navigate' && pathname === '/index.html' ? '/' : pathname;
  return path in files ? path : undefined;
}

async function kept(path, request) {
  const cache = await caches.open(ownCache);
  return (await cache.match(path)) ?? fetch(request);
}
