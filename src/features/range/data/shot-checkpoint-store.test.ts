/*
 * Exercises the shot checkpoint store against preferences held in memory, in two directions. The
 * first group writes checkpoints through the store and looks at what load returns and which keys
 * remain. The second puts JSON under the key by hand, past the checks of replace, to see how load
 * reads older schemas and refuses damaged documents. Both build on one valid lane, from which a
 * case changes only the fields it is about. The preferences and the store are made anew before
 * each test, so no document passes from one test to the next.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { instantFromMs, instantFromUs } from '@/core/time/instant';
import { KeloSourceShotEvent } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import { MemoryPreferences } from '@/platform/sim/memory/stores';
import { RangeShotCheckpoint, RangeShotCheckpointCorruptException, RangeShotPendingBatch, ShotEvent } from '../domain';
import { SharedPreferencesRangeShotCheckpointStore } from './shot-checkpoint-store';

const owner = '1:2:3:lane:d1';
/**
 * Spelled out here, because documents already written are found only under this exact key: a
 * changed prefix or order of the parts must fail these tests.
 */
const key = `kelo.range.shot-checkpoints.v1.${owner}.7`;
const updatedAt = instantFromMs(Date.UTC(2025, 0, 2, 3, 4, 5, 678));

/**
 * Only the sequence differs between these shots. The ticks are 2^53 + 1, which a JavaScript number
 * cannot hold exactly, so a plain JSON number would change them. The time of the shot has 901
 * microseconds beyond its millisecond, which a Date would lose.
 */
const sourceShot = (sequence: number) =>
  new KeloSourceShotEvent({
    transportDeviceId: bleId('AA:BB'),
    deviceIdentity: 'CHIP-1',
    bootId: '00000000000000AB',
    sessionId: 4294967295,
    sequence,
    deviceTicks: 9007199254740993n,
    tickHz: 32_768,
    odoTotal: 4294967295,
    source: 'gearSensor',
    occurredAt: instantFromUs(1735787045678901),
    receivedAt: instantFromUs(1735787045700000),
    clockUncertaintyUs: 3_155_760_000_000_000,
    clockModelId: 3,
    serverClockAnchored: true,
  });
const shot = (shotIndex: number) =>
  new ShotEvent({ clientEventId: `evt_${shotIndex}`, gameLaneId: 'l1', deviceId: 'd1', shotIndex, shotAt: updatedAt });

/**
 * Identity, boot and session belong together, and a checkpoint with only some of them is refused.
 * The last sequence is left out, which is the state of a session that has had no shot yet.
 */
const session = {
  telemetryMode: 'sourceRamV2',
  lastSourceDeviceIdentity: 'CHIP-1',
  lastSourceBootId: '00000000000000AB',
  lastSourceSessionId: 4294967295,
} as const;
const lane = new RangeShotCheckpoint({
  gameId: '7',
  gameLaneId: 'l1',
  deviceId: 'd1',
  nextShotIndex: 5,
  lastTotalShots: 4294967295,
  lastRemainingShots: 255,
  lastEventAt: updatedAt,
  updatedAt,
  ...session,
});
/**
 * Shot indexes count up from the lane's next index 5, while the source sequences are given freely.
 * For pending(8, 9, 10) the events get indexes 5, 6 and 7, the next index becomes 8 and the last
 * sequence is 10.
 */
const pending = (...sequences: readonly number[]) =>
  new RangeShotPendingBatch({
    ...lane,
    events: sequences.map((_, index) => shot(5 + index)),
    sourceEvents: sequences.map(sourceShot),
    nextShotIndex: 5 + sequences.length,
    lastSourceSequence: sequences.at(-1),
  });

let preferences: MemoryPreferences;
let store: SharedPreferencesRangeShotCheckpointStore;

beforeEach(() => {
  preferences = new MemoryPreferences();
  store = new SharedPreferencesRangeShotCheckpointStore(preferences.open);
});

describe('the checkpoints of a game', () => {
  it.each([
    ['between shots', lane],
    ['with a shot on its way', lane.with({ pendingBatch: pending(8) })],
    ['with several shots on their way', lane.with({ lastSourceSequence: 7, pendingBatch: pending(8, 9, 10) })],
    ['of a counted lane', lane.with({ telemetryMode: 'legacyOdo', ...noSession(), lastEventAt: undefined })],
  ])('survive a restart %s, byte for byte', async (_, checkpoint) => {
    // Needs a device of its own, as a repeated one is refused. Its next shot index is the highest
    // one accepted.
    const other = lane.with({ gameLaneId: 'l2', deviceId: 'd2', nextShotIndex: 10_000_001 });
    await store.replace(` ${owner} `, '7', [checkpoint, other]);
    // Copied before the second replace, which writes under the same key.
    const written = new Map(preferences.values);
    const restored = await store.load(owner, '7');
    expect(restored).toEqual([checkpoint, other]);
    await store.replace(owner, '7', restored);
    expect(preferences.values).toEqual(written);
  });

  it('are deleted with their game', async () => {
    await store.replace(owner, '7', [lane]);
    await store.replace(owner, '8', [lane.with({ gameId: '8' })]);
    await store.delete(owner, '7');
    expect(await store.load(owner, '7')).toEqual([]);
    expect([...preferences.values.keys()]).toEqual([key.replace('.7', '.8')]);
  });

  it('are not overwritten by what is wrong, and a refused write is told', async () => {
    // The lane differs, but the device is still d1, and that alone makes it a duplicate.
    const twice = lane.with({ gameLaneId: 'l2' });
    const noIdentity = lane.with({ lastSourceDeviceIdentity: undefined });
    const otherShot = lane.with({ pendingBatch: new RangeShotPendingBatch({ ...pending(8), lastSourceSequence: 7 }) });
    await expect(store.replace(owner, '7', [lane, twice])).rejects.toThrow('Shot checkpoint identity is duplicated.');
    await expect(store.replace(owner, '8', [lane])).rejects.toThrow('Shot checkpoint game is invalid.');
    await expect(store.replace(owner, '7', [noIdentity])).rejects.toThrow('Palvex capture tuple is incomplete.');
    await expect(store.replace(owner, '7', [otherShot])).rejects.toThrow('Pending Palvex evidence does not match');
    await expect(store.replace('x'.repeat(181), '7', [lane])).rejects.toMatchObject({ argument: 'ownershipKey' });
    // The checks come before the write, so none of the five refusals left a document behind.
    expect(preferences.values.size).toBe(0);
    await store.replace('x'.repeat(180), '7', [lane]);
    preferences.refuseWrites = true;
    await expect(store.replace(owner, '7', [lane])).rejects.toThrow('Память планшета заполнена. Освободите место.');
  });
});

describe('a stored document', () => {
  const document = (changes: object, version = 3) => ({
    schema_version: version,
    checkpoints: [{ ...lane.toJson(), ...changes }],
  });
  const read = async (json: unknown) => {
    preferences.values.set(key, typeof json === 'string' ? json : JSON.stringify(json));
    return (await store.load(owner, '7'))[0];
  };
  // JSON.stringify drops keys whose value is undefined, so these are absent from the stored
  // document, whereas null would be written out.
  const noNewKeys = { telemetry_mode: undefined, last_source_device_identity: undefined };

  it.each([
    ['a whole number with a fraction of 0', document({ next_shot_index: 5.0 }), { nextShotIndex: 5 }],
    ['a sequence as text', document({ last_source_sequence: '17' }), { lastSourceSequence: 17 }],
    ['a session without a shot', document({}), { sourceCapture: expect.objectContaining({ nextSequence: 1 }) }],
    [
      'the first version, which knew no mode and no identity',
      document(noNewKeys, 1),
      { telemetryMode: 'sourceRamV2', lastSourceDeviceIdentity: undefined, sourceCapture: undefined },
    ],
    [
      'the second version, which kept no evidence',
      document({ pending_batch: pending(8).toJson() }, 2),
      { pendingBatch: expect.objectContaining({ sourceEvents: [] }) },
    ],
  ])('reads %s', async (_, json, expected) => {
    expect(await read(json)).toMatchObject(expected);
  });

  // Changes the pending batch only. The lane around it keeps next shot index 5, so a batch with
  // next index 4 would move it back.
  const batch = (changes: object) => document({ pending_batch: { ...pending(8).toJson(), ...changes } });
  // Several rows sit just past a limit: index 10,000,002 follows the accepted 10,000,001, and
  // 4294967296 is one more than the largest uint32. A mode has another spelling in JSON than in
  // memory, which is why sourceRamV2 is refused here.
  it.each([
    ['', 'Shot checkpoint payload is empty.'],
    ['[]', 'Shot checkpoint root is invalid.'],
    [document({}, 4), 'Shot checkpoint schema 4 is unsupported.'],
    [{ schema_version: 3, checkpoints: {} }, 'Shot checkpoint list is invalid.'],
    [{ schema_version: 3, checkpoints: Array(10_001).fill({}) }, 'Shot checkpoint list is invalid.'],
    [document({ game_id: '8' }), 'Shot checkpoint game is invalid.'],
    [document({ device_id: 'd'.repeat(21) }), 'device_id is invalid.'],
    [document({ next_shot_index: 0 }), 'next_shot_index is outside its range.'],
    [document({ next_shot_index: 10_000_002 }), 'next_shot_index is outside its range.'],
    [document({ next_shot_index: 5.5 }), 'next_shot_index is invalid.'],
    [document({ last_source_boot_id: '0000000000000000' }), 'Palvex boot ID is invalid.'],
    [document({ last_source_sequence: 4294967296 }), 'Source uint32 value is invalid.'],
    [document({ telemetry_mode: 'sourceRamV2' }), 'telemetry_mode is invalid.'],
    [document({ last_total_shots: '17' }), 'Counter is invalid.'],
    [document({ updated_at: null }), 'updated_at is invalid.'],
    [document({ telemetry_mode: 'legacy_odo' }), 'Legacy ODO checkpoint contains Palvex capture state.'],
    [document(noNewKeys, 2), 'Palvex capture state has no source_ram_v2 telemetry mode.'],
    [document({ last_source_device_identity: null }, 2), 'Palvex capture tuple is incomplete.'],
    [
      document({ ...noNewKeys, last_source_boot_id: null, last_source_session_id: null, last_source_sequence: 1 }, 1),
      'Palvex sequence has no complete boot/session tuple.',
    ],
    [document({ pending_batch: [] }), 'pending_batch is invalid.'],
    [batch({ events: [] }), 'pending events are invalid.'],
    [batch({ next_shot_index: 4 }), 'Pending shot batch moves the shot cursor backwards.'],
    [batch({ last_source_sequence: 7 }), 'Pending Palvex evidence does not match its source checkpoint.'],
    [batch({ source_event: { source: 1 } }), 'Pending Palvex source event has no trusted server clock.'],
  ])('is left as it is when it cannot be trusted (%#)', async (json, message) => {
    // Turns the rejection into a value, so that its class and its fields can both be checked. A
    // load that succeeded would yield no such exception and fail the next line.
    const failure = await read(json).catch((error) => error);
    expect(failure).toBeInstanceOf(RangeShotCheckpointCorruptException);
    expect(failure).toMatchObject({ gameId: '7', message: expect.stringContaining(message) });
    expect(preferences.values.has(key)).toBe(true);
  });
});

/**
 * Explicit undefined clears the values taken over from the lane; a legacyOdo checkpoint that kept
 * them would be refused.
 */
function noSession() {
  return { lastSourceDeviceIdentity: undefined, lastSourceBootId: undefined, lastSourceSessionId: undefined };
}
