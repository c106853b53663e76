/*
 * Eight lanes play at shared targets for an evening of faked time, and afterwards each hit must
 * belong to the bullet that made it. `play` sells a game to whichever lane is blocked, and each
 * sale starts a chain of timers that pulls that lane's trigger. `Bullets` keeps the truth about
 * the shots, and `check` compares it with the rows of the server and with the games collected in
 * `games`. It has to run after `play`, which waits for the last games and their hits.
 */
import { controlAnswer } from '@sim/server/control';
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { failureOf } from '@/features/range/testing/game-tablet';
import { drawWeather, hearLog, seedsToPlay } from '@/features/range/testing/random-play';
import { Bullets } from '../bullets';
import { WholeConsole } from '../whole-console';

const lanes = [1, 2, 3, 4, 5, 6, 7, 8];
const playedMs = 60_000;
const stepMs = 500;
/** Between two shots of a player. */
const paceMs = [500, 1800] as const;
/** So soon after its end a game has its hits. */
const countedWithinMs = 15_000;
/** The clocks of two guns may differ by so much. Which of two shots that are nearer has hit, nobody knows for sure. */
const clocksMs = 10;

withFakeTime();

/** All lanes sell one game after the other, and the targets stand up again at once. */
class Evening {
  readonly tablet = new WholeConsole();
  private readonly random: SeedRandom;
  private readonly bullets: Bullets;
  private readonly games = new Set<string>();

  constructor(random: SeedRandom) {
    this.random = random;
    const { tablet } = this;
    const answerMs = [100, random.between(100, 900)] as const;
    tablet.weather = { ...drawWeather(random), answerMs, silentMs: [0, 0], writeMs: [0, random.between(0, 50)] };
    hearLog();
    controlAnswer(tablet.wire.server.world, 'POST', 'equip', { location_id: 'loc_arena' });
    for (const lane of lanes) tablet.board(lane).switchPower(true);
    // The bullets draw from a generator of their own, so however many numbers they use, the draws
    // of this class stay in step. Its seed comes from `random`, so the same evening can be
    // repeated.
    const aim = new SeedRandom(random.between(1, 1_000_000));
    this.bullets = new Bullets({ tablet, boards: lanes, random: aim, note: () => undefined });
  }

  async play(): Promise<void> {
    const { tablet } = this;
    await tablet.signIn('owner');
    await tablet.atLocation('loc_arena');
    await tablet.withHub(this.random);
    const endsAt = performance.now() + playedMs;
    while (performance.now() < endsAt) {
      for (const lane of lanes) if (tablet.isBlocked(lane)) await this.sell(lane);
      await this.pass();
    }
    // Nothing more is sold from here on. The evening goes on until each lane is blocked again, and
    // then the late hits get their time to arrive.
    while (lanes.some((lane) => !tablet.isBlocked(lane))) await this.pass();
    await passTime(countedWithinMs);
  }

  private async pass(): Promise<void> {
    await passTime(stepMs);
    this.bullets.raiseTargets();
  }

  /** The last game may still be on its way to its end. */
  private async sell(lane: number): Promise<void> {
    const { tablet } = this;
    // A refused sale is simply dropped. The lane stays blocked, so the loop in `play` tries it
    // again on a later turn.
    if (await failureOf(tablet.playOn(lane))) return;
    const game = tablet.location.laneGames.gameForDevice(await tablet.seen(lane))?.activeGame?.game;
    this.games.add(game?.id ?? expect.fail('no game'));
    this.fireSoon(lane);
  }

  private fireSoon(lane: number): void {
    const fire = () => {
      // The chain renews itself only while the trigger still fires. The first pull that does
      // nothing ends it, and the next sale of the lane starts another.
      if (this.tablet.board(lane).pullTrigger()) this.fireSoon(lane);
    };
    setTimeout(fire, this.random.between(...paceMs));
  }

  check(): void {
    const { bullets, games, tablet } = this;
    const { hits } = tablet.location;
    expect([...games].filter((id) => hits.isCounting(id))).toEqual([]);
    expect(bullets.faults()).toEqual([]);
    const { rows } = bullets;
    // Looks for shots that felled nothing but have a target in their row. One that lies close to a
    // felling shot is excused: with a fall at 1000, a miss at 1006 is left out, while one at 1010
    // is counted, since 10 is not less than `clocksMs`.
    const credited = bullets.all.filter(
      ({ key = '', fell, at }) =>
        !fell &&
        rows.get(key)?.targetId !== undefined &&
        !bullets.all.some((other) => other.fell && Math.abs(other.at - at) < clocksMs),
    );
    expect(credited, 'players with the hit of somebody else').toEqual([]);
  }

  async end(): Promise<void> {
    await this.tablet.end();
    this.tablet.hub?.switchPower(false);
  }
}

it.each(seedsToPlay({ usual: 2 }))(
  'evening %i: eight lanes shoot at the same targets, and each hit counts for whoever has made it',
  async (seed) => {
    const evening = new Evening(new SeedRandom(seed));
    try {
      await evening.play();
      evening.check();
    } finally {
      await evening.end();
    }
  },
  60_000,
);
