import { RangeServer, type SimRequest, type SimResponse } from '@sim/server/range-server';
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { setSwitches } from '@sim/server/switches';
import { ServerWorld } from '@sim/server/world';
import { createMemoryPlatform, ServerHttp } from '@/platform/sim/memory';
import { RangeSessionController } from '../application/session-controller';

// biome-ignore lint/suspicious/noExplicitAny: what a test changes in an answer, the test itself proves
type Envelope = any;

/** The way between a tablet and its server, where answers can be held back and changed. */
export class Wire {
  readonly server: RangeServer;
  readonly sent: string[] = [];
  /** This tablet alone has no internet. */
  isCut = false;
  private readonly held = new Map<string, Promise<void>>();
  private readonly changes = new Map<string, (envelope: Envelope) => void>();

  /** `server`: another tablet's. */
  constructor(server = new RangeServer(new ServerWorld('auth'))) {
    this.server = server;
  }

  /** Keeps back the next answer to an action until the returned function is called. */
  hold(action: string): () => void {
    let release = () => {};
    this.held.set(action, new Promise((resolve) => (release = resolve)));
    return release;
  }

  change(action: string, change: (envelope: Envelope) => void): void {
    this.changes.set(action, change);
  }

  async handle(request: SimRequest): Promise<SimResponse | 'dropped'> {
    const action = new URL(request.url).searchParams.get('action') ?? '';
    if (this.isCut) return 'dropped';
    this.sent.push(action);
    const answer = await this.server.handle(request);
    const held = this.held.get(action);
    this.held.delete(action);
    await held;
    const change = this.changes.get(action);
    if (answer === 'dropped' || !change) return answer;
    const envelope = JSON.parse(new TextDecoder().decode(answer.body));
    change(envelope);
    return { ...answer, body: new TextEncoder().encode(JSON.stringify(envelope)) };
  }
}

/** A tablet whose server stands in the same process. It keeps its secure storage over restarts. */
export class Tablet {
  readonly wire = new Wire();
  readonly platform = createMemoryPlatform({ http: new ServerHttp(this.wire) });
  session = new RangeSessionController(this.platform);

  static async signedIn(name = 'owner'): Promise<Tablet> {
    const tablet = new Tablet();
    await tablet.session.initialize();
    await tablet.signIn(name);
    return tablet;
  }

  signIn(name: string, password = SEED_PASSWORD) {
    return this.session.login({ email: `${name}@range.test`, password });
  }

  play(switches: Parameters<typeof setSwitches>[1]): void {
    setSwitches(this.wire.server.world, switches);
  }

  /** The console is started again; gives the state in which it comes up. */
  async restart(prepare: (session: RangeSessionController) => void = () => {}) {
    this.session.dispose();
    this.session = new RangeSessionController(this.platform);
    prepare(this.session);
    await this.session.initialize();
    return this.session.state;
  }

  stored(): string {
    return [...this.platform.secure.entries.keys()].join();
  }
}
