/*
 * Sets up a signed-in client for tests, with its HTTP handed directly to a simulated range server
 * object. `of` builds the platform and the session and signs in; `open` and `openReady` then make
 * controllers that share both. Tests steer the server with `play` and read what reached it with
 * `actionsDuring`, and both work on the world that belongs to the server.
 */
import { RangeServer } from '@sim/server/range-server';
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { type Switches, setSwitches } from '@sim/server/switches';
import { ServerWorld } from '@sim/server/world';
import { RangeSessionController } from '@/features/auth/application/session-controller';
import { createMemoryPlatform, ManualClock, ServerHttp } from '@/platform/sim/memory';
import { RangeOperationsController } from '../application/operations-controller';
import { RangeLocationScope } from '../domain';

export const arena = new RangeLocationScope({ organizationId: 'org_demo', locationId: 'loc_arena' });
export const north = new RangeLocationScope({ organizationId: 'org_demo', locationId: 'loc_north' });

/** A tablet with a person signed in, and the simulated range server in the same process. */
export class SignedInTablet {
  readonly server: RangeServer;
  readonly platform;
  readonly session: RangeSessionController;

  private constructor(server: RangeServer, clock: ManualClock) {
    this.server = server;
    this.platform = createMemoryPlatform({ http: new ServerHttp(server), clock });
    this.session = new RangeSessionController(this.platform);
  }

  /**
   * Two calls given the same server and clock make two tablets that see one world. Without these
   * arguments each call gets a fresh world and a clock of its own.
   */
  static async of(
    name: string,
    server = new RangeServer(new ServerWorld('test')),
    clock = new ManualClock(),
  ): Promise<SignedInTablet> {
    const tablet = new SignedInTablet(server, clock);
    await tablet.session.initialize();
    await tablet.session.login({ email: `${name}@range.test`, password: SEED_PASSWORD });
    return tablet;
  }

  get world(): ServerWorld {
    return this.server.world;
  }

  /** A controller as the console makes it at each start. */
  open(scope = arena): RangeOperationsController {
    return new RangeOperationsController({ ...this.platform, scope, session: this.session });
  }

  async openReady(scope = arena): Promise<RangeOperationsController> {
    const operations = this.open(scope);
    await operations.refresh();
    return operations;
  }

  play(switches: Switches): void {
    setSwitches(this.world, { ...switches });
  }

  /** The actions that the server was asked for since `run` began. */
  async actionsDuring(run: () => Promise<unknown>): Promise<string[]> {
    // The log is not cleared, only its new tail is read: with 5 requests before and 7 after, the
    // last 2 are returned. Requests that something else sends to the same world meanwhile are in
    // it too.
    const before = this.world.requests.length;
    await run();
    return this.world.requests.slice(before).map((request) => request.action);
  }
}
