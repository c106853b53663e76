/*
 * Checks the store of running games against preferences held in memory: saved games come back
 * unchanged, clearing covers one owner completely, bad input is refused and broken documents are
 * removed alone. The fixtures at the top are shared, while `beforeEach` gives each test an empty
 * memory and a new store. `saveAll` writes four entries for an owner, and the expected sizes are
 * counted from that. Some tests put text straight into `preferences.values`, to see how loading
 * deals with content that saving would not produce.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { parseIso } from '@/core/time/instant';
import {
  GameRuleOverrides,
  LaneLimitOverrides,
  RangeActiveGameDeviceRuntimeState,
  RangeActiveGameRuntimeState,
  RangeGameDetail,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
  RangeLimitAllowanceAdjustment,
  RangeServerGame,
  RangeServerGameLane,
} from '@/features/range/domain';
import { MemoryPreferences } from '@/platform/sim/memory/stores';
import { SharedPreferencesRangeActiveGameStore } from './active-game-store';

const owner = '1:2:3';
/**
 * The keys are spelled out instead of being taken from the store, so a changed prefix or suffix,
 * which would leave stored games unfound, fails here.
 */
const key = `kelo.range.active-game.v1.${owner}`;
const draftKey = `${key}.draft.v1`;
const runtimeKey = `${key}.runtime.v1`;
const snapshotKey = `${key}.snapshot.v1`;

/**
 * The lanes are not in the order of their numbers, and only one has limits of its own. Sorting
 * them or filling in defaults on the way would break the comparison after a restart.
 */
const draft = new RangeGameDraft({
  clientRequestId: 'req_1',
  title: 'Дуэль',
  rules: new GameRuleOverrides({ shotLimit: 20, finishRule: 'bothLimits', countdownMs: 0 }),
  finance: new RangeGameFinanceDraft({ priceAmountMinor: 150_050, currency: 'RUB' }),
  semiAutomaticOnly: true,
  lanes: [
    new RangeGameLaneDraft({ deviceId: 'd2', playerLabel: 'Аня', laneNumber: 2 }),
    new RangeGameLaneDraft({ deviceId: 'd1', playerId: '5', limits: new LaneLimitOverrides({ timeLimitMs: 30_000 }) }),
  ],
});

const board = (remainingShots: number, remainingTimeSeconds: number) =>
  new RangeActiveGameDeviceRuntimeState({ remainingShots, remainingTimeSeconds });
const runtime = new RangeActiveGameRuntimeState({
  gameId: '7',
  shotLimitCorrectionDeadlineUtc: parseIso('2025-01-02T03:04:05.678901Z', 'utc') ?? undefined,
  shotExhaustionProofInvalidated: true,
  devices: new Map([
    ['d2', board(255, 0)],
    ['d1', board(0, 255)],
  ]),
});

const lane = (number: number) =>
  RangeServerGameLane.fromJson({
    id: `l${number}`,
    lane_number: number,
    status: 'running',
    device_id: `d${number}`,
    serial_number: `S${number}`,
    display_name: `Рубеж ${number}`,
    started_at: '2025-01-02T03:04:05.678Z',
    effective_shot_limit: 23,
  });
/**
 * `created_by` and `finance` are set although the snapshot leaves them out; the restart test
 * expects exactly these two to be gone.
 */
const game = RangeServerGame.fromJson({
  id: '7',
  status: 'running',
  finish_rule: 'manual',
  started_at: '2025-01-02T03:04:05.678Z',
  score_total: 1.5,
  is_modified: true,
  created_by: { id: '1', display_name: 'Анна' },
  finance: { price_amount_minor: 100 },
});
const allowance = RangeLimitAllowanceAdjustment.fromJson({
  id: 'evt_1',
  game_lane_id: 'l1',
  shots_amount: 3,
  remaining_shots_before: 10,
  remaining_shots_after: 13,
  reason: 'operator',
  event_at: '2025-01-02T03:04:05Z',
  actor: { id: '1', display_name: 'Анна' },
});
const detail = new RangeGameDetail({ game, lanes: [lane(1), lane(2)], limitAllowanceAdjustments: [allowance] });

let preferences: MemoryPreferences;
let store: SharedPreferencesRangeActiveGameStore;

beforeEach(() => {
  preferences = new MemoryPreferences();
  // The store gets the function that opens the memory, not the memory itself, which lets a later
  // test hold back one opening.
  store = new SharedPreferencesRangeActiveGameStore(preferences.open);
});

async function saveAll(ownershipKey = owner) {
  // The blanks around the id are there to be trimmed: the restart test expects `7`, and it also
  // loads with blanks around the owner.
  await store.save(ownershipKey, ' 7 ');
  await store.saveDraft(ownershipKey, draft);
  await store.saveRuntimeState(ownershipKey, runtime);
  await store.saveSnapshot(ownershipKey, detail);
}

describe('an active game', () => {
  it('survives a restart, byte for byte', async () => {
    await saveAll();
    // Copied, because the saves further down write to the live map, which would then be compared
    // with itself.
    const written = new Map(preferences.values);
    const restarted = new SharedPreferencesRangeActiveGameStore(preferences.open);

    expect(await restarted.load(` ${owner} `)).toBe('7');
    expect(await restarted.loadDraft(owner)).toEqual(draft);
    expect(await restarted.loadRuntimeState(owner)).toEqual(runtime);
    const snapshot = await restarted.loadSnapshot(owner);
    expect(snapshot).toEqual(
      new RangeGameDetail({
        ...detail,
        game: new RangeServerGame({ ...game, createdBy: undefined, finance: undefined }),
      }),
    );

    // Saving what was loaded must give the same texts. That also covers the order of keys and
    // lanes and the form of the times.
    await restarted.saveDraft(owner, (await restarted.loadDraft(owner)) ?? draft);
    await restarted.saveRuntimeState(owner, (await restarted.loadRuntimeState(owner)) ?? runtime);
    await restarted.saveSnapshot(owner, snapshot ?? detail);
    expect(preferences.values).toEqual(written);
  });

  it('is forgotten as a whole, and only that of its owner', async () => {
    await saveAll();
    await saveAll('other');
    await store.clearRuntimeState(owner);
    // Two owners with four entries each make 8, and one runtime state less leaves 7. Clearing the
    // first owner takes its other three, so 4 remain.
    expect(preferences.values.size).toBe(7);
    await store.clear(owner);
    expect([...preferences.values.keys()].every((name) => name.includes('other'))).toBe(true);
    expect(preferences.values.size).toBe(4);
  });

  it('does not come back when a slow save ends after it was cleared', async () => {
    // The executor of the promise runs at once, so the real resolver is in place before
    // `openFirst` is called.
    let openFirst = () => {};
    const slow = new Promise<void>((resolve) => {
      openFirst = resolve;
    });
    let calls = 0;
    store = new SharedPreferencesRangeActiveGameStore(async () => {
      calls += 1;
      // Only the first opening is held back, so the save of the runtime state hangs while later
      // calls can open the memory.
      if (calls === 1) await slow;
      return preferences;
    });
    const saved = store.saveRuntimeState(owner, runtime);
    const cleared = store.clear(owner);
    const elsewhere = store.save('other', '8');
    // Ends while the first save is still held, which shows that one owner does not wait for
    // another. If it did, the test would hang here, as `openFirst` comes later.
    await elsewhere;
    openFirst();
    await Promise.all([saved, cleared]);
    expect(preferences.values).toEqual(new Map([['kelo.range.active-game.v1.other', '8']]));
  });
});

describe('what cannot be stored', () => {
  it('is refused before anything is touched', async () => {
    await expect(store.load(' ')).rejects.toMatchObject({ argument: 'ownershipKey' });
    // A key of 161 characters is refused. With 160, on the next line, the complaint is about the
    // game id of 21 characters instead.
    await expect(store.clear('x'.repeat(161))).rejects.toMatchObject({ argument: 'ownershipKey' });
    await expect(store.save('x'.repeat(160), 'x'.repeat(21))).rejects.toMatchObject({ argument: 'gameId' });
    // JSON writes this character as six, so a title of 190 takes 1140 in the text, and the limit
    // counts the text.
    const long = new RangeServerGame({ ...game, title: '\u0001'.repeat(190) });
    // With 1100 lanes, an average of 239 characters for each is enough to pass 262144. The number
    // of lanes is checked only on reading, so here it is the size that refuses.
    const lanes = Array.from({ length: 1100 }, () => lane(1));
    await expect(store.saveSnapshot(owner, new RangeGameDetail({ game: long, lanes }))).rejects.toThrow(
      'Снимок активной игры слишком большой.',
    );
    expect(preferences.values.size).toBe(0);
  });

  it('is told when the device refuses it', async () => {
    preferences.refuseWrites = true;
    await expect(store.save(owner, '7')).rejects.toThrow('Память планшета заполнена. Освободите место.');
    await expect(store.saveDraft(owner, draft)).rejects.toThrow('Память планшета заполнена. Освободите место.');
    await expect(store.saveRuntimeState(owner, runtime)).rejects.toThrow(
      'Память планшета заполнена. Освободите место.',
    );
  });
});

describe('a stored document', () => {
  // `game_id` is required, so it is given here and the added field remains the only reason to
  // refuse the document.
  const runtimeWith = (more: object) => ({ runtime: { game_id: '7', ...more } });
  // `toJson` does not contain the launch policy, which `draftDocument` adds when it writes. A
  // draft built here therefore has none unless a test passes it.
  const draftWith = (more: object) => ({ draft: { ...draft.toJson(), ...more } });
  const boardJson = { remaining_shots: 1, remaining_time_seconds: 1 };
  // The boards `d0` to `d8` are valid one by one, so only their number can be refused.
  const nineBoards = Object.fromEntries(Array.from({ length: 9 }, (_, index) => [`d${index}`, boardJson]));

  it.each([
    ['without lanes', snapshotKey, { lanes: [] }],
    ['without a game', snapshotKey, { game: null }],
    ['of a board with 256 shots', runtimeKey, runtimeWith({ devices: { d1: { ...boardJson, remaining_shots: 256 } } })],
    ['of a board without its time', runtimeKey, runtimeWith({ devices: { d1: { remaining_shots: 1 } } })],
    ['of a board with a blank in its id', runtimeKey, runtimeWith({ devices: { ' d1': boardJson } })],
    ['of nine boards', runtimeKey, runtimeWith({ devices: nineBoards })],
    ['with a flag as text', runtimeKey, runtimeWith({ shot_exhaustion_proof_invalidated: 'true' })],
    ['with a deadline that is no date', runtimeKey, runtimeWith({ shot_limit_correction_deadline_utc: 'soon' })],
    ['with a limit as text', draftKey, draftWith({ shot_limit: '20' })],
    ['with a flag as number', draftKey, draftWith({ local_launch_policy: { semi_automatic_only: 1 } })],
    ['with a broken price', draftKey, draftWith({ finance: { price_amount_minor: 1.5, currency: 'RUB' } })],
  ])('%s is removed, and the others stay', async (_, entry, content) => {
    await saveAll();
    // The content of the row comes last and replaces the matching part of a whole snapshot: `{
    // lanes: [] }` leaves the game intact. `detailJson` is declared further down, which works
    // because the tests run after the body of `describe` has finished.
    preferences.values.set(entry, JSON.stringify({ schema_version: 1, ...detailJson(), ...content }));
    const loaded = [await store.loadSnapshot(owner), await store.loadRuntimeState(owner), await store.loadDraft(owner)];
    // Loading is what removes the entry. One of the three results is missing, and of four entries
    // three stay: the game id and the two intact documents.
    expect(loaded.filter((document) => document === undefined)).toHaveLength(1);
    expect(preferences.values.has(entry)).toBe(false);
    expect(preferences.values.size).toBe(3);
  });

  /** The content of the stored snapshot; other documents ignore its keys. */
  const detailJson = () => JSON.parse(String(preferences.values.get(snapshotKey)));

  it('that is no JSON is removed; one of another version, shape or size stays', async () => {
    preferences.values.set(draftKey, '{');
    expect(await store.loadDraft(owner)).toBeUndefined();
    expect(preferences.values.size).toBe(0);
    // The last text is one character over the draft's limit of 131072. Blanks alone are no JSON
    // either, so it stays only if the size is checked before parsing.
    for (const text of ['{"schema_version":2}', '{"schema_version":"1"}', '[]', ' '.repeat(131_073)]) {
      preferences.values.set(draftKey, text);
      expect(await store.loadDraft(owner)).toBeUndefined();
      expect(preferences.values.get(draftKey)).toBe(text);
    }
  });

  it('may hold whole numbers with a fraction of zero, and no launch policy', async () => {
    const text = JSON.stringify({ schema_version: 1, ...draftWith({ shot_limit: 20 }) });
    // Replaced in the text, because `JSON.stringify` would write the number 20.0 as `20`.
    preferences.values.set(draftKey, text.replace('"shot_limit":20', '"shot_limit":20.0'));
    expect(await store.loadDraft(owner)).toMatchObject({ rules: { shotLimit: 20 }, semiAutomaticOnly: false });
  });
});
