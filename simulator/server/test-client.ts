/*
 * Lets tests drive a RangeServer in the same process by handing it request objects and decoding
 * the bytes it returns. An action passes through call to send, which picks the HTTP method from
 * the action's name and adds the stored access token. Signing in and renewing go the same way and
 * then replace both tokens, so later calls run as that account. Use send when the raw response
 * matters, and call when only the data or the refusal does.
 */
import { RangeServer, type SimResponse } from './range-server';
import { SEED_PASSWORD } from './seed/accounts';
import { ServerWorld } from './world';

type Json = Record<string, unknown>;

/** An answer's body; tests read it freely. */
// biome-ignore lint/suspicious/noExplicitAny: what a test reads from an answer, the test itself proves
export type Data = any;

/**
 * These patterns decide the method: "game.detail" and names ending in ".list" go as GET,
 * "device.update" as PATCH, and an action matching neither, such as "auth.login", as POST. A new
 * read action must match here or it is sent as POST.
 */
const READS = /^(me|health|invite\.info|game\.detail|target\.layout|stats\..*|.*\.(list|history))$/;
const PATCHES = /^(account\.profile|location|device)\.update$/;
const CLIENT = { device_name: 'Test tablet', platform: 'android', app_version: '1.0.0' };

/** Speaks to a server of its own as a console would, without a network. */
export class TestClient {
  readonly server: RangeServer;
  token?: string;
  refreshToken?: string;

  constructor(server = new RangeServer(new ServerWorld('test'))) {
    this.server = server;
  }

  /**
   * With no server given, the constructor's default makes a fresh one with its own world, so
   * clients share state only when a test passes the same server.
   */
  static async signedIn(email = 'owner@range.test', server?: RangeServer): Promise<TestClient> {
    const client = new TestClient(server);
    await client.signIn(email);
    return client;
  }

  async signIn(email: string, password = SEED_PASSWORD): Promise<Data> {
    return this.take(await this.call('auth.login', { email, password, ...CLIENT }));
  }

  async renew(): Promise<Data> {
    // Needs an earlier sign-in, since the refresh token comes from there.
    return this.take(await this.call('auth.refresh', { refresh_token: this.refreshToken, ...CLIENT }));
  }

  /**
   * Reached only after call has succeeded, so a refused sign-in leaves the previous tokens in
   * place.
   */
  private take(data: Data): Data {
    this.token = data.tokens.access_token;
    this.refreshToken = data.tokens.refresh_token;
    return data;
  }

  /** The answer's `data`; a refusal is thrown as its error object with the status. */
  async call(action: string, fields: Json = {}): Promise<Data> {
    const response = await this.send(action, fields);
    // A dropped request has no response, so the thrown object carries a code and no status. It is
    // a plain object, not an Error, so tests match on its fields.
    if (response === 'dropped') throw { code: 'dropped' };
    const answer = json(response);
    if (!answer.ok) throw { status: response.status, ...answer.error };
    return answer.data;
  }

  send(action: string, fields: Json = {}): Promise<SimResponse | 'dropped'> {
    const method = READS.test(action) ? 'GET' : PATCHES.test(action) ? 'PATCH' : 'POST';
    const query = new URLSearchParams({ action });
    // A GET has no body: its fields travel in the query as text, so 5 arrives as "5". Other
    // methods send them as JSON with their types kept.
    if (method === 'GET') for (const [name, value] of Object.entries(fields)) query.set(name, String(value));
    return this.server.handle({
      method,
      url: `/wp-content/api/rangeV1.php?${query}`,
      headers: {
        ...(this.token && { 'x-authorization': `Bearer ${this.token}` }),
        ...(method !== 'GET' && { 'content-type': 'application/json' }),
      },
      body: method === 'GET' ? undefined : new TextEncoder().encode(JSON.stringify(fields)),
    });
  }

  /** The test access under "/__range/". */
  async control(method: 'GET' | 'POST', name: string, body?: Json): Promise<Data> {
    const content = body && new TextEncoder().encode(JSON.stringify(body));
    const response = await this.server.handle({ method, url: `/__range/${name}`, headers: {}, body: content });
    // Unlike call, anything but status 200 becomes an Error here. No token is sent on this path.
    if (response === 'dropped' || response.status !== 200) throw new Error(`${method} ${name} was refused`);
    return json(response);
  }
}

function json(response: SimResponse): Data {
  return JSON.parse(new TextDecoder().decode(response.body));
}

export const ARENA = { organization_id: 'org_demo', location_id: 'loc_arena' };
export const NORTH = { organization_id: 'org_demo', location_id: 'loc_north' };
