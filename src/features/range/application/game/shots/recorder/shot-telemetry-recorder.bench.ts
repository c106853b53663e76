/*
 * Measures what recording costs over plain inserts, with 120 shots per round in each case. The
 * eight recorders write through the same `insert` as the raw case, once with fifteen shots per
 * board in flight together and once with one at a time. Sessions are bound while the module loads,
 * outside the measured time.
 */
import { bench, describe } from 'vitest';
import type { ShotEvent } from '@/features/range/domain';
import { newSession, playedGame, reading, ShotBench, sourceShot } from '@/features/range/testing/shot-bench';
import { MemorySqlite } from '@/platform/sim/memory';

const database = await new MemorySqlite().open('shots.sqlite', {
  version: 1,
  migrate: async (tx) => {
    await tx.run('CREATE TABLE shots (id INTEGER PRIMARY KEY, body TEXT)');
  },
});
const insert = (event: ShotEvent) =>
  database.run('INSERT INTO shots (body) VALUES (?)', [JSON.stringify(event.toJson())]);

const detail = playedGame();
const boards = await Promise.all(
  Array.from({ length: 8 }, async () => {
    const recorder = new ShotBench().recorder({
      sink: async ({ event }) => void (await insert(event)),
      retainTargetSourceShot: async () => undefined,
    });
    await recorder.prepareGame({ detail, readings: new Map([['d1', reading({ sourceRamAvailable: true })]]) });
    await recorder.bindSourceCapture({ capture: newSession, detail, serverDeviceId: 'd1' });
    // Counts on through all rounds, because a repeated sequence would be passed over as already
    // recorded and cost no insert.
    let fired = 0;
    return {
      fire: () => recorder.recordSourceShot({ detail, event: sourceShot(++fired), serverDeviceId: 'd1' }),
    };
  }),
);
const sample = await sampleShot();

async function sampleShot(): Promise<ShotEvent> {
  const one = new ShotBench();
  const recorder = one.recorder();
  // The first reading only sets the base; the second is one higher and gives the single shot.
  recorder.observe({ detail, elapsedMs: 0, readings: new Map([['d1', reading({ odometer: 1 })]]) });
  recorder.observe({ detail, elapsedMs: 0, readings: new Map([['d1', reading({ odometer: 2 })]]) });
  await recorder.drain();
  return one.shots[0] as ShotEvent;
}

describe('a second of eight boards with fifteen shots each', () => {
  bench('raw inserts', async () => {
    for (let shot = 0; shot < 120; shot += 1) await insert(sample);
  });

  bench('recorded as the boards are read, in groups', async () => {
    // No shot waits for the one before it, so a recorder can write several together.
    await Promise.all(boards.map(({ fire }) => Promise.all(Array.from({ length: 15 }, fire))));
  });

  bench('recorded one after another', async () => {
    // The next round begins only when all eight boards have stored their shot.
    for (let shot = 0; shot < 15; shot += 1) await Promise.all(boards.map(({ fire }) => fire()));
  });
});
