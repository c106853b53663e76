import type { VirtualHub } from '@sim/hub/virtual-hub';
import { SeedRandom } from '@sim/server/seed/random';
import { until } from '@/features/devices/testing/simulated-fleet';
import { drawWeather, hearLog, WatchedWeapon } from '@/features/range/testing/random-play';
import { type Bullet, Bullets } from '../bullets';
import { WholeConsole } from '../whole-console';
import { Counter } from './counter';

export const numbers = [1, 2, 3];
/** Around the end of the hub's link: what it told shortly before may have reached nobody, and nobody notices it at once. */
const linkEndsMs = { before: 3000, after: 5000 };

/** Two counters over the same boards, the same hub and the same server, and what really happens between them. */
export class Hall {
  readonly history: string[] = [];
  readonly counters: readonly [Counter, Counter];
  readonly weapons: ReadonlyMap<number, WatchedWeapon>;
  readonly bullets: Bullets;
  /** Who has armed the gun last, and when somebody has asked for its stop. */
  readonly players = new Map<number, Counter>();
  readonly stopAsked = new Map<number, number>();
  sold = 0;
  /** In a game of this counter. */
  private readonly firedAt = new Map<Bullet, Counter | undefined>();
  /** The counter of their game had no hub at that moment. */
  private readonly unwatched = new Set<Bullet>();
  private readonly hubLinkEnds: number[] = [];

  constructor(random: SeedRandom) {
    const tablet = new WholeConsole();
    this.counters = [new Counter('A', tablet), new Counter('B', new WholeConsole(tablet))];
    tablet.weather = drawWeather(random);
    this.world.games.clear();
    this.world.shots.length = 0;
    this.weapons = new Map(numbers.map((number) => [number, new WatchedWeapon(tablet.board(number))]));
    const aim = new SeedRandom(random.between(1, 1_000_000));
    this.bullets = new Bullets({
      tablet,
      boards: numbers,
      random: aim,
      note: (text) => this.note(`  ${text}`),
      isUnheard: (bullet, other) => !other.key || this.firedAt.get(other) !== this.firedAt.get(bullet),
    });
    this.bullets.fired.listen((bullet) => {
      const counter = this.players.get(bullet.board);
      this.firedAt.set(bullet, counter);
      if (!counter?.hasHub) this.unwatched.add(bullet);
      // The other counter has ended the game while this one had no internet. The server takes no shot that comes later.
      const game = counter?.gameOn(bullet.board);
      if (game && this.world.games.get(game.id)?.endedAt !== undefined) this.weapons.get(bullet.board)?.excuse();
    });
    hearLog((line) => this.note(`  ! ${line}`));
  }

  /** Both come to work, and somebody switches the hub on. */
  async open(people: readonly [string, string]): Promise<void> {
    for (const [index, counter] of this.counters.entries()) await counter.comeToWork(people[index] ?? 'owner');
    this.tablet.switchHubOn().radio.linkChanged.listen((isLinked) => {
      if (!isLinked) this.hubLinkEnds.push(performance.now());
    });
    await until(() => this.counters.some(({ hasHub }) => hasHub), 'the hub at one of the counters');
  }

  async close(): Promise<void> {
    for (const { tablet } of this.counters) await tablet.end();
    this.hub.switchPower(false);
  }

  /** Anybody's: the equipment and the server are the same for both. */
  get tablet(): WholeConsole {
    return this.counters[0].tablet;
  }

  get world() {
    return this.tablet.wire.server.world;
  }

  get hub(): VirtualHub {
    if (!this.tablet.hub) throw new Error('The hub is not in use yet.');
    return this.tablet.hub;
  }

  /** A bullet would leave it. */
  isLive(number: number): boolean {
    const { shots, timeSeconds } = this.tablet.board(number).limits;
    return shots > 0 && timeSeconds > 0;
  }

  /** What it hit nobody could tell the counter of its game. */
  isUnwatched(bullet: Bullet): boolean {
    const { before, after } = linkEndsMs;
    const isUntold = this.hubLinkEnds.some((end) => bullet.at > end - before && bullet.at < end + after);
    return this.unwatched.has(bullet) || isUntold;
  }

  note(text: string): void {
    const guns = numbers.map((number) => Object.values(this.tablet.board(number).limits).join('/'));
    const withHub = this.counters.find(({ hasHub }) => hasHub)?.name ?? 'nobody';
    this.history.push(`${`${Math.round(performance.now())} ${text}`.padEnd(80)} ${guns} hub: ${withHub}`);
  }

  /** What each counter says of each lane, and of the hub. */
  get cards(): readonly string[] {
    return this.counters.flatMap((counter) => [
      ...numbers.map((number) => {
        const { phase, limits } = counter.gun(number) ?? {};
        const status = counter.isOpen && counter.tablet.statusOf(number);
        return `${counter.name} ${number}: ${phase} ${JSON.stringify(limits)} ${JSON.stringify(status)}`;
      }),
      `${counter.name} hub: ${counter.isOpen && counter.hub.link.phase}`,
    ]);
  }
}
