import { readFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { RadioSocket } from './radio/radio-socket';
import { API_PATH, CONTROL_PATH, UPDATE_PATH } from './server/range-server';
import { SEED_ACCOUNTS, SEED_PASSWORD } from './server/seed/accounts';
import { rangeWorld } from './worlds';

// Loaded inside the development server's process, see vite-plugin.ts.

const MAX_BODY = 4 << 20;
const FLOOR_PATH = '/range/';
const FLOOR_PAGE = new URL('./floor/index.html', import.meta.url);

/** Answers a request to one of the range's servers; false when it is for somebody else. */
export async function serveRange(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
  const path = (request.url ?? '').split('?', 1)[0] ?? '';
  if (path === FLOOR_PATH || path === FLOOR_PATH.slice(0, -1)) return serveFloor(path, response);
  if (path !== API_PATH && !path.startsWith(UPDATE_PATH) && !path.startsWith(CONTROL_PATH)) return false;

  const world = rangeWorld(headerText(request, 'x-range-world'));
  const answer = await world.handle({
    method: request.method ?? 'GET',
    url: request.url ?? '',
    headers: Object.fromEntries(Object.keys(request.headers).map((name) => [name, headerText(request, name)])),
    body: await readBody(request),
  });
  if (answer === 'dropped') dropConnection(request);
  else response.writeHead(answer.status, { ...answer.headers, 'content-length': answer.body.length }).end(answer.body);
  return true;
}

function serveFloor(path: string, response: ServerResponse): true {
  if (path === FLOOR_PATH) response.setHeader('content-type', 'text/html; charset=utf-8').end(readFileSync(FLOOR_PAGE));
  else response.writeHead(302, { location: FLOOR_PATH }).end();
  return true;
}

const radio = new WebSocketServer({ noServer: true });

/** Connects a page to the radio of the world that its address names. */
export function serveRadio(request: IncomingMessage, socket: Duplex, head: Buffer): void {
  const world = new URL(request.url ?? '', 'http://range.invalid').searchParams.get('world') ?? undefined;
  radio.handleUpgrade(request, socket, head, (page) => new RadioSocket(page, rangeWorld(world).air));
}

/** What a developer needs to know to begin. */
export function welcome(origin: string): string {
  const accounts = SEED_ACCOUNTS.map(({ email, note }) => `    ${email.padEnd(22)}${note}`);
  return [
    '',
    `  Range floor:  ${origin}/range/`,
    `  Sign in with the password ${SEED_PASSWORD} as`,
    ...accounts,
    '',
  ].join('\n');
}

function headerText(request: IncomingMessage, name: string): string | undefined {
  const value = request.headers[name];
  return Array.isArray(value) ? value.join(', ') : value;
}

async function readBody(request: IncomingMessage): Promise<Uint8Array> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // What is far too large is refused as too large without being kept.
    if (size <= MAX_BODY) chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/**
 * Ends the exchange without an answer. A browser silently repeats a request whose connection just closes, and a test
 * of lost answers would see none: after bytes that are no answer it reports the failure instead.
 */
function dropConnection(request: IncomingMessage): void {
  request.socket.end('dropped\r\n\r\n');
}
