/*
 * Plays simulated evenings of duels on a virtual clock and checks how often the evidence names the
 * wrong winner, or none. Guns and targets run as planned pieces of work, ordered by time; a shot
 * and the fall it causes go separately into one `HitEvidence`, with slightly wrong times. While
 * time passes, the simulation itself counts who really brought a target down. Once a game is over
 * and its falls are in, the shots are paired with the falls, and the result is compared with that
 * count.
 */
import { FallTime } from '@sim/hub/target/fall-time';
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { completeTally, duelResult, RangeServerGameLane } from '@/features/range/domain';
import { seedsToPlay } from '@/features/range/testing/random-play';
import { playedGame, sourceShot } from '@/features/range/testing/shot-bench';
import type { Span } from '@/platform/sim/weather';
import { KeptShot, TimedTargetTransition } from '../../domain';
import { HitEvidence } from './evidence';
import { settlementOf } from './settlement';

const targets = 5;
const shotsOfGame = 10;
const paceMs: Span = [900, 2400];
const standsAgainMs = 1200;
/** By then everything is told that decides about a game. */
const toldMs = 500;
/** Either way, for a gun as for the hub. */
const clocksMs = 1.5;
const duelsOfEvening = 20;
/** What they teach is kept on disk: a range plays them once. */
const teaching = 2;
/** While little is known of the targets, nobody can do better. */
const mostWrong = 0.005;

interface Range {
  /** Lanes that play beside the duel. */
  readonly others: number;
  /** They shoot at something else. */
  readonly areElsewhere?: boolean;
  /** Both duellists shoot at one target, as soon as it stands. */
  readonly isCommon?: boolean;
  /** Without it each target has a time of its own. */
  readonly fallMs?: Span;
}

interface Target {
  readonly number: number;
  readonly fallTime: FallTime;
  stands: boolean;
}

/** Duels one after the other, with the truth about every bullet. At first nothing is known of the targets. */
class Evening {
  /**
   * One for the whole evening, so later duels profit from what earlier ones taught.
   */
  private readonly evidence = new HitEvidence();
  private readonly random: SeedRandom;
  private readonly range: Range;
  private readonly targets: readonly Target[];
  /**
   * In no order: `passUntil` looks for the earliest.
   */
  private plans: readonly { readonly at: number; readonly work: () => void }[] = [];
  /**
   * In milliseconds, while the evidence takes microseconds. Only `passUntil` moves it.
   */
  private now = 100_000;
  /**
   * Shared by shots, falls and game names, so no number comes twice.
   */
  private count = 0;

  constructor(random: SeedRandom, range: Range) {
    this.random = random;
    this.range = range;
    const fallTime = () => (range.fallMs ? new FallTime(range.fallMs, random) : FallTime.drawn(random));
    this.targets = Array.from({ length: targets }, (_, index) => ({
      number: index + 1,
      fallTime: fallTime(),
      stands: true,
    }));
    // Lanes 1 and 2 belong to the duellists. This draws from `random` and plans work, so it comes
    // after the fields are set.
    for (let lane = 3; lane < 3 + range.others; lane += 1) this.sell(lane);
  }

  duel() {
    const gameId = this.nextId('duel');
    const hits = [0, 0];
    const isOver = [1, 2].map((lane, player) => {
      const aim = this.between([0.3, 0.9]);
      // Runs when the target falls, not when the shot is fired, so `hits` still grows after the
      // last shot.
      const fire = () => this.shoot(lane, { gameId, aim, hit: () => (hits[player] = (hits[player] ?? 0) + 1) });
      return this.range.isCommon ? this.race(fire) : this.keepFiring(fire);
    });
    this.passUntil(() => isOver.every((isPlayerDone) => isPlayerDone()));
    const endedAt = this.now;
    // Time only jumps from plan to plan. This empty one makes sure there is a plan to stop at,
    // even when nobody else plays.
    this.after(toldMs, () => undefined);
    this.passUntil(() => this.now >= endedAt + toldMs);
    const { tally, lanes } = this.settle(gameId);
    // The score is the number of hits the evidence gave to the lane, not the true one.
    const scored = playedGame(['a', 'b']).lanes.map((lane) => {
      return new RangeServerGameLane({ ...lane, scoreTotal: lanes.filter((id) => id === lane.id).length });
    });
    const result = duelResult(scored, { isCounting: false, tally });
    const named = result.kind === 'won' ? result.winner.id : result.kind;
    const [first = 0, second = 0] = hits;
    return { named, truth: first === second ? 'drawn' : first > second ? 'l1' : 'l2' };
  }

  // --- The guns

  /** Another game begins when this one is over. */
  private sell(lane: number): void {
    const gameId = this.nextId('game');
    const isOver = this.keepFiring(() => this.shoot(lane, { gameId, aim: this.range.areElsewhere ? 0 : 0.5 }));
    const end = () => {
      // Looks again every `toldMs`; the game is settled only after its last shot has had time to
      // tell.
      if (!isOver()) return this.after(toldMs, end);
      this.settle(gameId);
      this.after(this.between([1000, 3000]), () => this.sell(lane));
    };
    this.after(toldMs, end);
  }

  private keepFiring(fire: () => void): () => boolean {
    let left = shotsOfGame;
    let lastAt = 0;
    const next = () => {
      fire();
      left -= 1;
      lastAt = this.now;
      if (left > 0) this.after(this.between(paceMs), next);
    };
    this.after(this.between(paceMs), next);
    // The last bullet may still be on its way to a fall, so the last shot alone does not end it.
    return () => left === 0 && this.now >= lastAt + toldMs;
  }

  /** Whoever sees the target rise fires as soon as he can. */
  private race(fire: () => void): () => boolean {
    let left = shotsOfGame;
    const [common] = this.targets;
    const look = (hasStood: boolean) => {
      if (left === 0) return;
      if (!common?.stands) return this.after(20, () => look(false));
      // Two draws added up favour the middle: 110 to 450 ms, mostly near 280.
      const reactionMs = 110 + this.between([0, 170]) + this.between([0, 170]);
      this.after(hasStood ? this.between([500, 1000]) : reactionMs, () => {
        // The other one may have brought it down during the wait. Then no shot is spent, and the
        // next look waits for it to rise.
        if (common.stands) {
          fire();
          left -= 1;
        }
        this.after(20, () => look(true));
      });
    };
    this.after(this.between(paceMs), () => look(true));
    return () => left === 0;
  }

  private shoot(
    lane: number,
    shot: { readonly gameId: string; readonly aim: number; readonly hit?: () => void },
  ): void {
    const seenUs = this.seenNow();
    // Wider than the clock's error, so the true moment lies inside: fired at 100000 ms and seen at
    // 100001.5, the span is 99999 to 100004.
    const firedBetween = { earliestUs: seenUs - 2500, latestUs: seenUs + 2500 };
    this.count += 1;
    const event = sourceShot(this.count, { deviceIdentity: `GUN-${lane}`, firedBetween });
    this.evidence.addShot(new KeptShot({ event, gameId: shot.gameId, gameLaneId: `l${lane}` }));
    // At a common target, lanes 1 and 2 have only target 1, and other lanes only the rest.
    const isOwn = ({ number }: Target) => !this.range.isCommon || (number === 1) === lane <= 2;
    const standing = this.targets.filter((target) => target.stands && isOwn(target));
    const target = this.random.next() < shot.aim ? standing[this.random.between(0, standing.length - 1)] : undefined;
    // Two bullets may be under way to one target. The hit belongs to the one whose fall time ends
    // first: fired at 0 with 100 ms, it loses to one fired at 10 with 70.
    if (target) this.after(target.fallTime.next(), () => this.fall(target) && shot.hit?.());
  }

  private fall(target: Target): boolean {
    if (!target.stands) return false;
    target.stands = false;
    this.after(standsAgainMs, () => {
      target.stands = true;
    });
    this.count += 1;
    this.evidence.addFall(
      new TimedTargetTransition({
        ...{ address: target.number, targetUid: `T${target.number}`, hubSerial: 'KTH-0001', hubBootId: 7, syncId: 7 },
        ...{ journalEpoch: 9, sequence: this.count, targetLocalUs: 1, raised: false, actuatorDriven: false },
        timeUs: this.seenNow(),
        uncertaintyUs: 54_000,
      }),
    );
    return true;
  }

  // --- The console

  private seenNow(): number {
    // Drawn anew for each call, so the errors of a shot and its fall are independent.
    return (this.now + this.between([-clocksMs, clocksMs])) * 1000;
  }

  /**
   * Learning comes before pairing, and forgetting last, when the game's hits are settled. The hub
   * counts as having told everything, so nothing waits for it.
   */
  private settle(gameId: string) {
    const open = this.evidence.openShotsOf(gameId);
    this.evidence.learn(this.now * 1000);
    const hub = { mayStillTell: false, hasToldOf: () => true };
    const settlement = settlementOf(open, this.evidence.pair(open), { known: completeTally, hub });
    this.evidence.settle(settlement);
    this.evidence.forgetUseless(this.now * 1000);
    // A hit names its shot only by key; the open shots lead back to the lane.
    const lanes = new Map(open.map(({ key, gameLaneId }) => [key, gameLaneId]));
    return { tally: settlement.tally, lanes: settlement.hits.map(({ shot }) => lanes.get(shot.captureKey)) };
  }

  // --- The time

  private after(ms: number, work: () => void): void {
    this.plans = [...this.plans, { at: this.now + ms, work }];
  }

  private passUntil(isOver: () => boolean): void {
    while (!isOver()) {
      // Of two plans for the same moment, the one made first runs first. Without any plan `reduce`
      // throws, so `isOver` must come true before they run out.
      const next = this.plans.reduce((first, plan) => (plan.at < first.at ? plan : first));
      this.plans = this.plans.filter((plan) => plan !== next);
      this.now = next.at;
      next.work();
    }
  }

  private between([least, most]: Span): number {
    return least + this.random.next() * (most - least);
  }

  private nextId(name: string): string {
    this.count += 1;
    return `${name} ${this.count}`;
  }
}

const late: Span = [70, 110];

it.each<[string, Range, number]>([
  ['beside six others', { others: 6 }, 0.1],
  ['beside six who shoot at something else', { others: 6, areElsewhere: true }, 0.1],
  ['at one common target', { others: 0, isCommon: true }, 0.1],
  ['beside six others, at targets that fall late', { others: 6, fallMs: late }, 0.33],
])('random duels name hardly ever a wrong winner, and seldom nobody: %s', (_, range, mostOpen) => {
  // The duels of one seed share an evening and are played in order, so `number` tells how much was
  // known before.
  const duels = seedsToPlay({ usual: 10 }).flatMap((seed) => {
    const evening = new Evening(new SeedRandom(seed), range);
    return Array.from({ length: duelsOfEvening }, (__, number) => ({ seed, number, ...evening.duel() }));
  });
  const isOpen = ({ named }: { readonly named: string }) => named === 'open';
  // Only here are the teaching duels and the truly drawn ones left out.
  const won = duels.filter(({ number, truth }) => number >= teaching && truth !== 'drawn');
  // Naming a winner of a drawn duel is wrong, too. With ten seeds there are 200 duels, and
  // `mostWrong` allows one.
  const wrong = duels.filter((duel) => !isOpen(duel) && duel.named !== duel.truth);
  expect(wrong.length / duels.length, JSON.stringify(wrong)).toBeLessThanOrEqual(mostWrong);
  expect(won.filter(isOpen).length / won.length).toBeLessThanOrEqual(mostOpen);
});
