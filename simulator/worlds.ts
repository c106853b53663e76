import { weathers } from '@/platform/sim/weather';
import { BoardYard } from './boards/board-yard';
import { controlBoards } from './boards/control';
import { controlHubs } from './hub/control';
import { seedHub } from './hub/seed-hub';
import { RangeAir } from './radio/range-air';
import { controlAnswer } from './server/control';
import { RangeServer, type SimRequest, type SimResponse } from './server/range-server';
import { ServerWorld } from './server/world';

const evening = { next: Math.random };

/** One range with everything that stands there. Worlds know nothing of each other. */
export class RangeWorld {
  readonly name: string;
  readonly server: RangeServer;
  readonly boards = new BoardYard();
  readonly air = new RangeAir(
    this.boards,
    () => [this.hub.radio],
    () => this.server.world.weather,
  );
  hub = seedHub(evening);

  constructor(name: string) {
    this.name = name;
    const server = new ServerWorld(name);
    server.usualWeather = weathers.ordinary;
    this.server = new RangeServer(server, (...control) => this.control(...control));
  }

  handle(request: SimRequest): Promise<SimResponse | 'dropped'> {
    return this.server.handle(request);
  }

  private control(...[world, method, name, body]: Parameters<typeof controlAnswer>): object {
    if (method === 'POST' && name === 'reset') this.reset();
    const before = world.weather;
    const answer =
      controlBoards(this.boards, (address) => this.shootAt(address), method, name, body) ??
      controlHubs([this.hub], method, name, body) ??
      controlAnswer(world, method, name, body);
    // A link keeps the interval with which it began.
    if (world.weather !== before) this.air.dropLinks();
    return answer;
  }

  private reset(): void {
    this.boards.reset();
    this.hub.switchPower(false);
    this.hub = seedHub(evening);
  }

  /** Only a bullet that leaves the barrel hits something. */
  private shootAt(address: number): void {
    this.hub.bus.targets.find((each) => each.address === address)?.shootAt();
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
