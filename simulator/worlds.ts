import { BoardYard } from './boards/board-yard';
import { controlBoards } from './boards/control';
import { RangeAir } from './radio/range-air';
import { controlAnswer } from './server/control';
import { RangeServer, type SimRequest, type SimResponse } from './server/range-server';
import { ServerWorld } from './server/world';

/** One range with everything that stands there. Worlds know nothing of each other. */
export class RangeWorld {
  readonly name: string;
  readonly server: RangeServer;
  readonly boards = new BoardYard();
  readonly air = new RangeAir(this.boards);

  constructor(name: string) {
    this.name = name;
    this.server = new RangeServer(new ServerWorld(name), (...control) => this.control(...control));
  }

  handle(request: SimRequest): Promise<SimResponse | 'dropped'> {
    return this.server.handle(request);
  }

  private control(...[world, method, name, body]: Parameters<typeof controlAnswer>): object {
    if (method === 'POST' && name === 'reset') this.boards.reset();
    return controlBoards(this.boards, method, name, body) ?? controlAnswer(world, method, name, body);
  }
}

// The range outlives a reload of this module: the development server keeps running while its code is edited.
const registry = globalThis as { rangeWorlds?: Map<string, RangeWorld> };
registry.rangeWorlds ??= new Map();
const worlds = registry.rangeWorlds;

/** The world that the request header "x-range-world" names; made when it is first asked for. */
export function rangeWorld(name = 'dev'): RangeWorld {
  const world = worlds.get(name) ?? new RangeWorld(name);
  worlds.set(name, world);
  return world;
}
