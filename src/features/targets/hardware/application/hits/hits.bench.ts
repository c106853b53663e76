import { bench, describe } from 'vitest';
import { sourceShot } from '@/features/range/testing/shot-bench';
import { MemoryPreferences, MemorySqlite } from '@/platform/sim/memory';
import { HitStore } from '../../data/evidence/hit-store';
import { ReleasedEvidence } from '../../data/evidence/released-evidence';
import { KeptShot, TimedTargetTransition } from '../../domain';
import { HitEvidence } from './evidence';

const second = 1_000_000;
let sequence = 0;

function shot(atUs: number, gameId: string): KeptShot {
  sequence += 1;
  const event = sourceShot(sequence, { firedBetween: { earliestUs: atUs - 3000, latestUs: atUs + 3000 } });
  return new KeptShot({ event, gameId, gameLaneId: 'lane' });
}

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
  private nowUs = 0;

  private constructor() {
    const { open: openPreferences } = new MemoryPreferences();
    const released = new ReleasedEvidence({ openPreferences, scopeKey: 'a:b:c', runningTimeOf: (us) => us });
    this.store = new HitStore({ sqlite: new MemorySqlite(), place: 'here', released });
  }

  static async of(shots: number): Promise<Waiting> {
    const waiting = new Waiting();
    for (let count = 0; count < shots; count += 1) await waiting.play('paused');
    return waiting;
  }

  async play(gameId: string): Promise<void> {
    this.nowUs += second;
    const [one, other] = [shot(this.nowUs, gameId), fall(this.nowUs)];
    this.evidence.addShot(one);
    this.evidence.addFall(other);
    await this.store.keep({ shots: [one], falls: [other] });
  }

  async end(gameId: string): Promise<void> {
    const shots = this.evidence.openShotsOf(gameId);
    const { matches } = this.evidence.pair(shots);
    const keys = shots.map(({ key }) => key);
    const falls = matches.flatMap(({ transition }) => transition.provenanceKey ?? []);
    if (falls.length !== shots.length) throw new Error('Every shot is a hit.');
    await this.store.write({ done: keys, without: { shots: keys, falls } });
    this.evidence.settle(shots, matches);
    this.evidence.forgetUseless(this.nowUs);
  }
}

const evenings = await Promise.all([0, 400, 4000].map((shots) => Waiting.of(shots)));

describe('a game of ten hits, from its first shot to its end', () => {
  for (const waiting of evenings) {
    bench(`beside ${waiting.evidence.fallCount} shots and falls that wait`, async () => {
      for (let hit = 0; hit < 10; hit += 1) await waiting.play('game');
      await waiting.end('game');
    });
  }
});
