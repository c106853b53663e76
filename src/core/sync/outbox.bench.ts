/*
 * Weighs the outbox against the same work done by hand: storing shots against plain inserts,
 * delivering them against directly built requests. Storage is the in-memory database, while
 * deliveries cross real HTTP to a server on this machine. Storing uses an outbox without a server;
 * delivering takes a freshly filled outbox for each run, since a delivered queue has nothing left
 * to send. The counters for shots and files are shared by the whole module.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { bench, describe } from 'vitest';
import { type JsonObject, RangeApiClient } from '@/core/api';
import { type Instant, instantFromMs } from '@/core/time/instant';
import type { HttpClient, SqlDatabase } from '@/platform/ports';
import { ManualClock, MemorySqlite } from '@/platform/sim/memory';
import { Outbox } from './outbox';

const now = instantFromMs(Date.UTC(2025, 0, 15, 9));
const sqlite = new MemorySqlite();
let files = 0;
/**
 * Never reset, so no id repeats between rounds; the raw table's UNIQUE column would refuse a
 * duplicate.
 */
let shots = 0;

/** About as long as a shot with its telemetry. */
function shotBody(): JsonObject {
  const telemetry = { trigger_ms: 12.5, motor_on_ms: 31.2, motor_off_ms: 80.1, cycle_ms: 141.9, gear_sensor_ms: 77.7 };
  const event = {
    client_event_id: `evt_${++shots}`,
    game_lane_id: 'lan_0123456789abcdef',
    device_id: 'dev_0123456789abcdef',
    shot_index: shots,
    shot_at: '2025-01-15T09:00:00.000Z',
    ...telemetry,
    payload: { source_device_identity: 'PLX-000123', session: 'f'.repeat(160), ticks: '184467440737095516' },
  };
  return { organization_id: 'org_demo', location_id: 'loc_arena', game_id: 'gam_0123456789abcdef', events: [event] };
}

/**
 * All shots fall into the one stream `game` and may be joined under `events`, up to 500 to a
 * request. Without a server the probe answers false and a post rejects.
 */
function openOutbox(server?: RangeApiClient): Promise<Outbox> {
  return Outbox.open({
    sqlite,
    file: `outbox_${++files}.sqlite`,
    server: {
      authorizedPost: (action, body) => server?.post(action, { body }) ?? Promise.reject(new Error('No server.')),
    },
    serverNow: () => now as Instant,
    availability: { listen: () => () => true },
    rules: { streamOf: () => 'game', listOf: () => 'events', isAwaited: () => false, isPremature: () => false },
    checkMayAdd: () => undefined,
    mayDeliver: () => server !== undefined,
    probe: async () => server !== undefined,
  });
}

/**
 * `clientId` is evaluated before `shotBody` raises the counter, hence the `+ 1`: with `shots` at
 * 7, both it and the event's own id become `evt_8`.
 */
const enqueue = (outbox: Outbox) =>
  outbox.add({ action: 'shots.batch', clientId: `evt_${shots + 1}`, eventAt: now, body: shotBody() });

const outbox = await openOutbox();
const raw = await sqlite.open('raw.sqlite', {
  version: 1,
  migrate: async (tx) => {
    await tx.run('CREATE TABLE shots (id INTEGER PRIMARY KEY, client_id TEXT UNIQUE, body TEXT)');
  },
});

describe('storing 100 shots', () => {
  const insert = 'INSERT INTO shots (client_id, body) VALUES (?, ?)';
  const insertRaw = (into: Pick<SqlDatabase, 'run'>) => {
    // Has to run before the insert, whose id reads the counter raised here.
    const body = JSON.stringify(shotBody());
    return into.run(insert, [`evt_${shots}`, body]);
  };

  bench('raw inserts, one after another', async () => {
    for (let shot = 0; shot < 100; shot += 1) await insertRaw(raw);
  });

  bench('the queue, one after another', async () => {
    for (let shot = 0; shot < 100; shot += 1) await enqueue(outbox);
  });

  bench('raw inserts in one transaction', async () => {
    await raw.transaction(async (tx) => {
      for (let shot = 0; shot < 100; shot += 1) await insertRaw(tx);
    });
  });

  bench('the queue, all at once', async () => {
    await Promise.all(Array.from({ length: 100 }, () => enqueue(outbox)));
  });
});

const server = new RangeApiClient({ http: clientOf(await startServer()), clock: new ManualClock() });

describe('delivering 10,000 shots', () => {
  const rounds = 5;
  // Five runs and no warm-up, because each run uses up one filled outbox; a sixth would find none
  // and throw.
  const options = { iterations: rounds, time: 0, warmupIterations: 0, warmupTime: 0 };
  const full: Outbox[] = [];
  bench(
    'the same requests, ready made',
    async () => {
      // Keeps only the event of each body: 20 requests of 500 make the same 10,000 shots.
      const events = Array.from({ length: 500 }, () => (shotBody().events as unknown[])[0]);
      for (let request = 0; request < 20; request += 1) {
        await server.post('shots.batch', { body: { ...shotBody(), events } });
      }
    },
    options,
  );

  bench(
    'the queue',
    async () => {
      const report = await full.pop()?.synchronize();
      if (report?.deliveredIds.size !== 10_000) throw new Error(`Delivered ${report?.deliveredIds.size} shots.`);
    },
    {
      ...options,
      async setup() {
        // Fills one at a time, because `fullOutbox` steps the shared file counter back and
        // overlapping calls would mix up names.
        while (full.length < rounds) full.push(await fullOutbox(server));
      },
    },
  );
});

async function fullOutbox(server: RangeApiClient): Promise<Outbox> {
  const away = await openOutbox();
  await Promise.all(Array.from({ length: 10_000 }, () => enqueue(away)));
  await away.close();
  // Makes the next open build the same name: with `files` at 1, filling uses `outbox_2.sqlite`,
  // and the outbox with a server then opens that file again.
  files -= 1;
  return openOutbox(server);
}

/** Reads each request as JSON and agrees to everything. */
async function startServer(): Promise<Server> {
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const { events } = JSON.parse(Buffer.concat(chunks).toString());
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ ok: true, data: { inserted: events.length, duplicate: false } }));
  });
  // Port 0 lets the system pick a free one. `clientOf` needs the server to be listening already,
  // since `address()` is null before that.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server.unref();
}

function clientOf(server: Server): HttpClient {
  const { port } = server.address() as AddressInfo;
  return {
    async send({ method, url, headers, body }) {
      // Only path and query survive; the host is replaced by the local server.
      const { pathname, search } = new URL(url);
      const content = body && new Uint8Array(body);
      const answer = await fetch(`http://127.0.0.1:${port}${pathname}${search}`, { method, headers, body: content });
      return {
        status: answer.status,
        headers: new Map(answer.headers),
        body: new Uint8Array(await answer.arrayBuffer()),
      };
    },
  };
}
