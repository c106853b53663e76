/*
 * Measures whether a short game gets slower when many shots and falls of paused games wait beside
 * it. `Waiting` drives the evidence in memory and the store together, as one running evening with
 * its own clock. It is filled once, and then each measured round plays ten shots and ends their
 * game, which leaves the paused ones waiting for the next round.
 */
import { bench, describe } from 'vitest';
import { sourceShot } from '@/features/range/testing/shot-bench';
import { MemoryPreferences, MemorySqlite } from '@/platform/sim/memory';
import { HitStore } from '../../data/evidence/hit-store';
import { ReleasedEvidence } from '../../data/evidence/released-evidence';
import { KeptShot, TimedTargetTransition } from '../../domain';
import { HitEvidence } from './evidence';

const second = 1_000_000;
/**
 * Shots and falls draw from the same counter, across all evenings, so no key comes twice and
 * nothing is dropped as already known.
 */
let sequence = 0;

function shot(atUs: number, gameId: string): KeptShot {
  sequence += 1;
  const event = sourceShot(sequence, { firedBetween: { earliestUs: atUs - 3000, latestUs: atUs + 3000 } });
  return new KeptShot({ event, gameId, gameLaneId: 'lane' });
}

/**
 * `atUs` is the time of the shot; the target falls 30 ms later, known to within 55 ms.
 */
function fall(atUs: number): TimedTargetTransition {
  sequence += 1;
  const movement = { address: 1, sequence, raised: false, actuatorDriven: false, syncId: 7, targetLocalUs: 1 };
  const origin = { hubSerial: 'KTH-0001', hubBootId: 7, targetUid: 'AA', journalEpoch: 9 };
  return new TimedTargetTransition({ ...movement, ...origin, timeUs: atUs + 30_000, uncertaintyUs: 55_000 });
}

/** Of games that somebody has paused: one after the other, a second apart. */
class Waiting {
  readonly evidence = new HitEvidence();
  readonly store: HitStore;
  private readonly isHubOn: boolean;
  private nowUs = 0;

  private constructor(isHubOn: boolean) {
    this.isHubOn = isHubOn;
    const { open: openPreferences } = new MemoryPreferences();
    const released = new ReleasedEvidence({ openPreferences, scopeKey: 'a:b:c', runningTimeOf: (us) => us });
    this.store = new HitStore({ sqlite: new MemorySqlite(), place: 'here', released });
  }

  /**
   * The paused game is never ended, so its shots stay open and cannot be forgotten.
   */
  static async of(shots: number, isHubOn = true): Promise<Waiting> {
    const waiting = new Waiting(isHubOn);
    for (let count = 0; count < shots; count += 1) await waiting.play('paused');
    return waiting;
  }

  async play(gameId: string): Promise<void> {
    // A second between shots keeps each fall nearest to its own shot.
    this.nowUs += second;
    const one = shot(this.nowUs, gameId);
    const falls = this.isHubOn ? [fall(this.nowUs)] : [];
    this.evidence.addShot(one);
    for (const other of falls) this.evidence.addFall(other);
    await this.store.keep({ shots: [one], falls });
  }

  /**
   * Evidence is settled only after the store has written, and the keys are gathered before that,
   * because settling takes the hits away.
   */
  async end(gameId: string): Promise<void> {
    const shots = this.evidence.openShotsOf(gameId);
    const { matches } = this.evidence.pair(shots);
    const keys = shots.map(({ key }) => key);
    const falls = matches.flatMap(({ transition }) => transition.provenanceKey ?? []);
    // Without this check a round that pairs too little would do less work and look fast. Without
    // the hub there are no falls, and the shots are settled as neither hit nor missed.
    if (this.isHubOn && falls.length !== shots.length) throw new Error('Every shot is a hit.');
    await this.store.write({ done: keys, without: { shots: keys, falls } });
    this.evidence.settle({ settled: shots, hits: matches, misses: [] });
    // The last shot was fired at `nowUs` itself, so if it has hit nothing it stays until a later
    // round.
    this.evidence.forgetUseless(this.nowUs);
  }
}

/**
 * Awaited while the module loads, so the filling is not part of any measurement.
 */
const evenings = {
  'beside nothing': await Waiting.of(0),
  'beside 400 shots and falls that wait': await Waiting.of(400),
  'beside 4000 of them': await Waiting.of(4000),
  'beside 4000 shots, without the hub': await Waiting.of(4000, false),
};

describe('a game of ten hits, from its first shot to its end', () => {
  for (const [name, waiting] of Object.entries(evenings)) {
    bench(name, async () => {
      // The id can be used again each round, because settling its last open shot removes the game.
      for (let hit = 0; hit < 10; hit += 1) await waiting.play('game');
      await waiting.end('game');
    });
  }
});
