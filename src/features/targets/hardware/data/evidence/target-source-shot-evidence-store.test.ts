/*
 * Runs the shot evidence store against preferences in memory, from taking in shots through closing
 * their capture to staging and completing a plan. A restart is played by a second store on the
 * same preferences, which knows only what the first has written. The tests lean on the order of
 * calls, since the store groups puts and works through one queue. Capacity, write pauses,
 * unreadable documents and refused writes are covered too.
 */
import { describe, expect, it, vi } from 'vitest';
import { instantFromMs, instantFromUs } from '@/core/time/instant';
import { KeloSourceShotEvent } from '@/features/devices/domain';
import { TargetHit } from '@/features/range/domain';
import { MemoryPreferences } from '@/platform/sim/memory';
import {
  TargetCorrelationFinalizationHit,
  TargetCorrelationFinalizationPlan,
  TargetSourceShotEvidence,
} from '../../domain';
import { SharedPreferencesTargetSourceShotEvidenceStore } from './target-source-shot-evidence-store';

const key = 'kelo.target-source-evidence.v1.u:o:l';
/**
 * Names the game and owner that shot() uses by default, so closing it ends every shot made without
 * other values for these.
 */
const closed = { gameId: '7', shotOwnershipKey: 'lane-1', closedAtUtc: instantFromMs(5_000_000) };

/**
 * A higher sequence also means a later savedAtUtc, so the sequences show the order by age. The
 * deviceTicks are 2^53 + 1, which a number cannot hold exactly: a round trip that went through one
 * would change them.
 */
const shot = (sequence: number, more: Partial<TargetSourceShotEvidence> & { anchored?: boolean } = {}) =>
  new TargetSourceShotEvidence({
    event: new KeloSourceShotEvent({
      transportDeviceId: 'AA:BB',
      deviceIdentity: 'KELO-1',
      bootId: '00000000000000AB',
      sessionId: 1,
      sequence,
      deviceTicks: 9_007_199_254_740_993n,
      tickHz: 1_000_000,
      odoTotal: sequence,
      source: 'gearSensor',
      occurredAt: instantFromUs(1_700_000_000_123_456),
      receivedAt: instantFromUs(1_700_000_000_200_000),
      clockUncertaintyUs: 900,
      clockModelId: 1,
      serverClockAnchored: more.anchored ?? true,
    }),
    gameId: '7',
    gameLaneId: '70',
    shotOwnershipKey: 'lane-1',
    serverDeviceId: 'd1',
    savedAtUtc: instantFromMs(sequence),
    ...more,
  });
/**
 * Must match the key that the domain builds for shot(sequence): identity, boot, session and
 * sequence, here ending in ":1:3" for 3.
 */
const keyOf = (sequence: number) => `KELO-1:00000000000000AB:1:${sequence}`;

/**
 * All sequences given are settled by the plan, but only the first has a hit.
 */
const plan = (id: string, ...sequences: number[]) =>
  new TargetCorrelationFinalizationPlan({
    id,
    sourceShotKeys: sequences.map(keyOf),
    transitionProvenanceKeys: ['T:1:1'],
    hits: [
      new TargetCorrelationFinalizationHit({
        sourceShotKey: keyOf(sequences[0] ?? 0),
        transitionProvenanceKey: 'T:1:1',
        gameId: '7',
        hit: new TargetHit({
          clientEventId: 'evt_1',
          targetId: '5',
          eventAt: instantFromMs(9),
          correlationMethod: 'nearestTime',
          correlationLatencyMs: 30,
          correlationConfidence: 0.5,
        }),
      }),
    ],
  });

/**
 * Each start() makes a store with empty memory on the same preferences, as after a restart.
 */
function tablet(preferences = new MemoryPreferences()) {
  const start = (mayHaveHub = true) =>
    new SharedPreferencesTargetSourceShotEvidenceStore({
      scopeKey: 'u:o:l',
      open: preferences.open,
      mayHaveHub: () => mayHaveHub,
    });
  return { preferences, start, store: start() };
}

const sequences = async (store: SharedPreferencesTargetSourceShotEvidenceStore) =>
  (await store.load()).map(({ event }) => event.sequence);

describe('the evidence of a location', () => {
  it('outlives a restart in the middle of being settled', async () => {
    const { store, start } = tablet();
    // The calls are not awaited one by one, yet their order counts. Shots 2 and 1 share a batch;
    // the closing ends that batch, so shot 3 lands in a later one and stays open.
    await Promise.all([
      store.put(shot(2)),
      store.put(shot(1)),
      store.markSourceCaptureClosed(closed),
      store.put(shot(3)),
    ]);
    await store.stageFinalizationPlan(plan('p1', 1, 2));

    const next = start();
    expect(await next.load()).toEqual(await store.load());
    expect(await sequences(next)).toEqual([1, 2, 3]);
    // sourceCaptureClosedAt answers from memory alone, so next must have loaded before.
    expect([1, 3].map((sequence) => next.sourceCaptureClosedAt(keyOf(sequence)))).toEqual([
      closed.closedAtUtc,
      undefined,
    ]);
    expect((await next.loadCorrelationState()).pendingPlan).toEqual(plan('p1', 1, 2));

    // Staging the same id again changes nothing, while another id is refused until the pending
    // plan is completed.
    await next.stageFinalizationPlan(plan('p1', 1, 2));
    await expect(next.stageFinalizationPlan(plan('p2', 3))).rejects.toThrow('Another Target correlation');
    await expect(next.completeFinalizationPlan('p2')).rejects.toThrow('finalization plan changed');
    await next.completeFinalizationPlan('p1');
    expect(await sequences(start())).toEqual([3]);
    expect(await start().loadCorrelationState()).toEqual({
      pendingPlan: undefined,
      finalizedSourceShotKeys: new Set([keyOf(1), keyOf(2)]),
      finalizedTransitionKeys: new Set(['T:1:1']),
    });
  });

  it('takes a settled shot no more, and an open one again with its end', async () => {
    const { store } = tablet();
    await Promise.all([1, 2].map((sequence) => store.put(shot(sequence))));
    await store.markSourceCaptureClosed(closed);
    await store.stageFinalizationPlan(plan('p1', 1));
    await store.completeFinalizationPlan('p1');
    // Both shots come back without a closing time. Shot 1 is dropped because its key is finalized;
    // shot 2 replaces the held one and takes over its closing time.
    await Promise.all([1, 2].map((sequence) => store.put(shot(sequence))));
    expect(await sequences(store)).toEqual([2]);
    expect(store.sourceCaptureClosedAt(keyOf(2))).toBe(closed.closedAtUtc);
  });

  it('writes the shots of a busy moment together', async () => {
    const { preferences, store } = tablet();
    const set = vi.spyOn(preferences, 'set');
    await Promise.all(Array.from({ length: 100 }, (_, index) => store.put(shot(index + 1))));
    expect(set).toHaveBeenCalledOnce();
  });

  it('writes the less often the more it holds', async () => {
    vi.useFakeTimers();
    try {
      const { preferences, store } = tablet();
      await Promise.all(Array.from({ length: 3200 }, (_, index) => store.put(shot(index + 1))));
      // Spied on only now, so the write of the first 3200 shots is not counted. That write imposes
      // a rest of 3200 / 16 = 200 ms. The puts below spread over 500 ms, so groups are written at
      // about 200, 400 and 600 ms.
      const set = vi.spyOn(preferences, 'set');
      for (let fired = 1; fired <= 50; fired += 1) {
        // Not awaited: the put settles only after the rest, and the clock moves only in the next
        // line.
        void store.put(shot(3200 + fired));
        await vi.advanceTimersByTimeAsync(10);
      }
      await vi.advanceTimersByTimeAsync(200);
      expect(set).toHaveBeenCalledTimes(3);
      expect(await sequences(store)).toHaveLength(3250);
    } finally {
      vi.useRealTimers();
    }
  });

  it('makes room for new shots from games that are over, which can still be settled', async () => {
    const { store } = tablet();
    // With the shot of game 8 this makes exactly 4096, all still open, so none may give way to
    // shot 5000.
    const many = Array.from({ length: 4095 }, (_, index) => shot(index + 1));
    await Promise.all([...many, shot(4096, { gameId: '8' })].map((one) => store.put(one)));
    await expect(store.put(shot(5000))).rejects.toThrow('Target source-shot evidence capacity (4096) is exhausted');
    // A shot whose key is already held replaces it and needs no room, even in a full store.
    await store.put(shot(4096, { gameId: '8' }));

    await store.markSourceCaptureClosed(closed);
    // Game 7 is closed now, but the plan protects shot 1. So shot 2, the oldest one free to go,
    // makes room for 5000.
    await store.stageFinalizationPlan(plan('p1', 1));
    await store.put(shot(5000));
    const held = await sequences(store);
    expect([held.length, held[0], held[1]]).toEqual([4096, 1, 3]);

    await store.completeFinalizationPlan('p1');
    // Shot 2 is no longer among the items; staging brings it back from those crowded out.
    await store.stageFinalizationPlan(plan('p2', 2, 3));
    await store.completeFinalizationPlan('p2');
    expect((await sequences(store))[0]).toBe(4);
  });

  it('keeps nothing where no hub can feel a hit', async () => {
    const { preferences, start } = tablet();
    await start(false).put(shot(1));
    expect(await preferences.get(key)).toBeUndefined();
  });

  it('refuses a shot whose time is not the server’s', async () => {
    await expect(tablet().store.put(shot(1, { anchored: false }))).rejects.toThrow('Only server-clock-anchored');
  });

  it('never writes over what it cannot read', async () => {
    const { preferences, store } = tablet();
    // Its plan names shots 1 and 2, but only shot 1 is among the items.
    const whole = JSON.stringify({
      schema: 2,
      items: [shot(1).toJson()],
      active_finalization: plan('p', 1, 2).toJson(),
    });
    for (const [stored, message] of [
      ['{', 'Malformed JSON'],
      ['{"schema":3,"items":[]}', 'Target source evidence store is corrupt'],
      ['{"schema":1,"items":[4]}', 'Target source evidence item is invalid'],
      [JSON.stringify({ schema: 1, items: [shot(1).toJson(), shot(1).toJson()] }), 'Duplicate target source evidence'],
      [whole, 'Target correlation plan references missing evidence'],
    ] as const) {
      await preferences.set(key, stored);
      // Decoding fails before anything is written. The failed document is not remembered either,
      // so the same store reads afresh on each pass and can use the valid text set at the end.
      await expect(store.put(shot(9))).rejects.toThrow(message);
      expect(await preferences.get(key)).toBe(stored);
    }
    await preferences.set(key, JSON.stringify({ schema: 1, items: [shot(1).toJson()] }));
    await store.put(shot(9));
    expect(await sequences(store)).toEqual([1, 9]);
  });

  it('says when it could not be stored, and holds what it held', async () => {
    const { preferences, store } = tablet();
    await store.put(shot(1));
    // Only this one write is refused. The store takes over a new document after a successful
    // write, so shot 2 leaves no trace in memory.
    vi.spyOn(preferences, 'set').mockResolvedValueOnce(false);
    await expect(store.put(shot(2))).rejects.toThrow('Could not persist Target source-shot evidence');
    expect(await sequences(store)).toEqual([1]);
  });
});
