/*
 * Checks what `HitStore` keeps across writes, failures, reopening and the move from an earlier
 * form of storage. In a `Tablet` the database and the preferences live as long as the test, while
 * each call of `store` opens a new store over them, if need be with another scope key or a failing
 * database. Results are read back with `load`, so the tests judge what is kept and not what was
 * called.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { completeTally } from '@/features/range/domain';
import { sourceShot } from '@/features/range/testing/shot-bench';
import type { SqliteFactory } from '@/platform/ports';
import { MemoryPreferences, MemorySqlite } from '@/platform/sim/memory';
import { weathers } from '@/platform/sim/weather';
import { withWeatheredStorage } from '@/platform/sim/weathered-storage';
import { KeptShot, type Letter, TimedTargetTransition } from '../../domain';
import { HitStore } from './hit-store';
import { ReleasedEvidence } from './released-evidence';

/**
 * Server time runs five seconds ahead of the running time, so a stored server time is brought over
 * by subtracting this.
 */
const serverAheadUs = 5_000_000;

class Tablet {
  readonly sqlite = new MemorySqlite();
  readonly preferences = new MemoryPreferences();

  store(scopeKey = 'user:org:loc', sqlite: SqliteFactory = this.sqlite): HitStore {
    const runningTimeOf = (serverUs: number) => serverUs - serverAheadUs;
    const released = new ReleasedEvidence({ openPreferences: this.preferences.open, scopeKey, runningTimeOf });
    // `place` is the same for any scope key, so another person at this location finds the same
    // records.
    return new HitStore({ sqlite, place: 'org_loc', released });
  }
}

const shot = (sequence: number) =>
  new KeptShot({
    event: sourceShot(sequence, { firedBetween: { earliestUs: 10.5, latestUs: 20.5 } }),
    gameId: 'game',
    gameLaneId: 'lane',
  });

const fall = new TimedTargetTransition({
  address: 3,
  sequence: 1,
  raised: false,
  actuatorDriven: false,
  timeUs: 1_700_000_000_000_000.5,
  uncertaintyUs: 52_000.5,
  hubSerial: 'KTH-0001',
  hubBootId: 7,
  hubTimeUs: 12_345,
  syncId: 7,
  targetLocalUs: 12,
  targetUid: 'AA',
  journalEpoch: 9,
});

const hit = {
  client_event_id: 'hit-1',
  target_id: 'tgt_1',
  game_lane_id: 'lane',
  event_at: '2025-01-15T09:00:01.000Z',
  payload: { source: 'kelo_target_hub' },
};

it('what is kept outlives the page and the person; what has served is forgotten', async () => {
  const tablet = new Tablet();
  const store = tablet.store();
  await Promise.all([store.write({ shots: [shot(1), shot(2)] }), store.write({ falls: [fall] })]);
  const letter: Letter = { kind: 'movement', event: { client_event_id: 'm', event_at: 'then', target_id: 't' } };
  const uncounted = { lane: 1 };
  const tallies = [{ gameId: 'duel', tally: { ...completeTally, untold: 2, inDoubt: 1, uncounted } }];
  const clearHits = [{ key: 'AA:9:1', targetUid: 'AA', delayUs: 28_000.5 }];
  // One write both adds records and removes shot 1, which is why only shot 2 is expected below.
  await store.write({ letters: [letter], done: ['shot a'], tallies, clearHits, without: { shots: [shot(1).key] } });
  await store.close();
  const next = tablet.store('another:org:loc');
  const kept = { shots: [shot(2)], falls: [fall], letters: [letter], done: ['shot a'], tallies, clearHits };
  expect(await next.load()).toEqual(kept);
});

it('a change that fails leaves everything as it was', async () => {
  const tablet = new Tablet();
  const store = tablet.store();
  await store.write({ shots: [shot(1)] });
  // The removal and the note in `done` are one change: after the error shot 1 is still there and
  // `done` is empty.
  tablet.sqlite.failNextStatement();
  await expect(store.write({ without: { shots: [shot(1).key] }, done: ['shot 1'] })).rejects.toThrow('disk I/O error');
  expect(await store.load()).toMatchObject({ shots: [shot(1)], done: [] });
});

it('what the disk refuses is on it before anybody may forget it', async () => {
  const tablet = new Tablet();
  const store = tablet.store();
  await store.write({ falls: [fall] });
  tablet.sqlite.failNextStatement();
  // Unlike `write` in the test above, `keep` does not pass the single failure on to its caller;
  // the shot is stored all the same.
  await store.keep({ shots: [shot(1)] });
  expect(await store.load()).toMatchObject({ shots: [shot(1)], falls: [fall] });
});

it('a disk that goes on refusing holds nobody up for long, and gets everything later', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tablet = new Tablet();
  let refusedWrites = 100;
  // The weather comes from a function, so setting `refusedWrites` to 0 later takes effect on this
  // same store.
  const { sqlite } = withWeatheredStorage({ sqlite: tablet.sqlite, openPreferences: tablet.preferences.open }, () => ({
    ...weathers.fair,
    refusedWrites,
  }));
  const store = tablet.store('user:org:loc', sqlite);
  // Not awaited yet, since time is faked and must be moved on first. Within 3 s `keep` returns
  // although the disk still refuses.
  const first = store.keep({ shots: [shot(1)] });
  await vi.advanceTimersByTimeAsync(3000);
  await first;
  await store.keep({ shots: [shot(2)] });
  refusedWrites = 0;
  // Once the disk accepts, this call also brings in the two shots that were held back.
  await store.keep({ shots: [shot(3)] });
  expect(await store.load()).toMatchObject({ shots: [shot(1), shot(2), shot(3)] });
});

it('a tablet of the first release goes on with what it has kept, once', async () => {
  const tablet = new Tablet();
  // Fields set to `undefined` vanish in `JSON.stringify`, so the stored shots have no firing
  // bounds.
  const released = (sequence: number) => ({
    ...shot(sequence).toJson(),
    fired_earliest_us: undefined,
    fired_latest_us: undefined,
    shot_ownership_key: 'user:org:loc',
    server_device_id: 'dev_1',
    saved_at_utc: '2025-01-15T09:00:00.000Z',
  });
  const { hubTimeUs, ...releasedFall } = fall;
  const values = {
    'kelo.target-source-evidence.v1.user:org:loc': {
      schema: 2,
      items: [released(1), released(2)],
      active_finalization: {
        id: 'plan',
        source_shot_keys: [shot(1).key],
        transition_provenance_keys: ['AA:9:0'],
        hits: [{ source_shot_key: shot(1).key, transition_provenance_key: 'AA:9:0', game_id: 'game', hit }],
      },
      finalized_source_shot_keys: ['old'],
      finalized_transition_keys: [],
    },
    'kelo.target-falls.v1.user:org:loc': [releasedFall],
  };
  for (const [key, value] of Object.entries(values)) await tablet.preferences.set(key, JSON.stringify(value));

  const store = tablet.store();
  const { shots, falls, letters, done } = await store.load();
  // The missing bounds are worked out: the server time less 5 s is the middle, and the uncertainty
  // goes to either side of it.
  const { occurredAt, clockUncertaintyUs } = shot(2).event;
  const middleUs = occurredAt - serverAheadUs;
  const firedBetween = { earliestUs: middleUs - clockUncertaintyUs, latestUs: middleUs + clockUncertaintyUs };
  // Shot 1 is not among them: the unfinished plan already pairs it, so it comes back as the letter
  // for `hit-1` below.
  expect(shots).toMatchObject([{ gameId: 'game', event: { sequence: 2, firedBetween } }]);
  expect(falls).toMatchObject([{ timeUs: fall.timeUs - serverAheadUs, provenanceKey: fall.provenanceKey }]);
  expect(letters).toMatchObject([{ kind: 'hit', gameId: 'game', hit: { clientEventId: 'hit-1' } }]);
  // The key that was already finalized comes first, then what the plan settles: its shot, its fall
  // and the movement of that fall.
  expect(done).toEqual(['shot old', `shot ${shot(1).key}`, 'fall AA:9:0', 'movement AA:9:0']);
  // The old entries are gone, so a later load cannot take them over a second time.
  expect(tablet.preferences.values.size).toBe(0);
  expect(hubTimeUs).toBe(12_345);
});
