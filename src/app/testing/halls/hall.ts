import type { VirtualHub } from '@sim/hub/virtual-hub';
import { SeedRandom } from '@sim/server/seed/random';
import { until } from '@/features/devices/testing/simulated-fleet';
import { drawWeather, hearLog, oneOf, WatchedWeapon } from '@/features/range/testing/random-play';
import { type Bullet, Bullets } from '../bullets';
import { WholeConsole } from '../whole-console';
import { Counter } from './counter';

export const numbers = [1, 2, 3];
/** Around the end of the hub's link: what it told shortly before may have reached nobody, and nobody notices it at once. */
const linkEndsMs = { before: 3000, after: 5000 };

/** Consoles over the same boards, the same hub and the same server, and what really happens between them. */
export class Hall {
  readonly history: string[] = [];
  readonly counters: readonly [Counter, ...Counter[]];
  readonly weapons: ReadonlyMap<number, WatchedWeapon>;
  readonly bullets: Bullets;
  /** Who has armed the gun last, and when somebody has asked for its stop. */
  readonly players = new Map<number, Counter>();
  readonly stopAsked = new Map<number, number>();
  /** Shots that were added to games, by gun. */
  readonly corrected = new Map<number, number>();
  /** By the ids of their requests: games of which nobody knew whether they were played when they ended without a gun. */
  readonly endedUnseen = new Set<string | undefined>();
  /** Guns whose game was ended while they were away: nobody has to answer for what they fire from then on. */
  readonly ownerless = new Set<number>();
  sold = 0;
  /** In a game of this counter. */
  private readonly firedAt = new Map<Bullet, Counter | undefined>();
  /** The counter of their game had no hub at that moment. */
  private readonly unwatched = new Set<Bullet>();
  private readonly hubLinkEnds: number[] = [];

  /** `others`: beside the first one. */
  constructor(random: SeedRandom, others: readonly string[]) {
    const tablet = new WholeConsole();
    this.counters = [new Counter('A', tablet), ...others.map((name) => new Counter(name, new WholeConsole(tablet)))];
    tablet.weather = drawWeather(random);
    tablet.play({ releases: ['boards'] });
    // It unlocks itself when it gets another battery.
    tablet.board(oneOf(random, numbers)).initialShots = 5;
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
      const isOver = game && this.world.games.get(game.id)?.endedAt !== undefined;
      if (isOver || this.ownerless.has(bullet.board)) this.weapons.get(bullet.board)?.excuse();
    });
    hearLog((line) => this.note(`  ! ${line}`));
  }

  /** The first one comes to work, and somebody switches the hub on. The others open with him, or in the middle of the evening. */
  async open(anybody: () => string, opensLater: () => number): Promise<void> {
    for (const counter of this.counters) {
      const step = counter === this.counters[0] ? 0 : opensLater();
      if (step === 0) await counter.comeToWork(anybody());
      else await counter.stayClosedUntil(step);
    }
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

  /** Shots that only the gun remembers, for all that the server knows: its next game and its next start forget them. */
  holdsUntold(number: number): boolean {
    const { clock, ring } = this.tablet.board(number);
    const session = `${clock.bootId} ${ring.state.sessionId} `;
    const { rows } = this.bullets;
    return this.bullets.all.some(({ board, key }) => board === number && key?.startsWith(session) && !rows.has(key));
  }

  /**
   * Before a counter stops the guns of others, and ends their games when nobody comes back for them. Shots that neither
   * the server has nor a gun remembers are known to the game's own tablet alone.
   */
  noteUnseen(counter: Counter): void {
    const { games, shots } = this.world;
    const { rows, all } = this.bullets;
    const untold = new Set(all.flatMap(({ board, key }) => (key && !rows.has(key) ? [board] : [])));
    for (const { id, status, lanes, clientRequestId } of games.values()) {
      const guns = numbers.filter((number) => lanes.some(({ deviceId }) => deviceId === `dev_${number}`));
      const isOthers = ['running', 'paused'].includes(status) && guns.every((gun) => counter.gameOn(gun)?.id !== id);
      const isTold = shots.some(({ gameId }) => gameId === id) || guns.some((gun) => this.holdsUntold(gun));
      if (isOthers && !isTold && guns.some((gun) => untold.has(gun))) this.endedUnseen.add(clientRequestId);
    }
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
