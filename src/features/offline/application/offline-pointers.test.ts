/*
 * Checks how local games that still run are handed back to their owners when a location opens.
 * `restore` runs the real function over a store in memory, and the tests then read the pointer,
 * snapshot and draft under a lane's key or the location's key. What is saved beforehand stands for
 * what an earlier session left behind.
 */
import { beforeEach, expect, it } from 'vitest';
import { SharedPreferencesRangeActiveGameStore } from '@/features/range/data/active-game-store';
import {
  GameRuleOverrides,
  type GameStatus,
  RangeGameDetail,
  RangeGameDraft,
  RangeGameFinance,
  RangeGameLaneDraft,
  RangeServerGame,
  RangeServerGameLane,
} from '@/features/range/domain';
import { MemoryPreferences } from '@/platform/sim/memory';
import { restoreOfflineActivePointers } from './offline-pointers';

const locationKey = 'usr:org:loc';
const lane1 = `${locationKey}:lane:dev_1`;

let preferences: MemoryPreferences;
let store: SharedPreferencesRangeActiveGameStore;
beforeEach(() => {
  preferences = new MemoryPreferences();
  // The store writes through these preferences, so a test can make its writes fail by setting
  // `refuseWrites`.
  store = new SharedPreferencesRangeActiveGameStore(preferences.open);
});

/**
 * `more` is spread last and can override the defaults, even with undefined: a game can lose its
 * own shot limit while its lanes keep 20.
 */
function game(id: string, deviceIds: readonly string[], more: { status?: GameStatus; shotLimit?: number } = {}) {
  const price = { currency: 'RUB', priceAmountMinor: 50_000, paidAmountMinor: 50_000, refundedAmountMinor: 0 };
  return new RangeGameDetail({
    game: new RangeServerGame({
      id,
      clientRequestId: `order-${id}`,
      status: 'running',
      finishRule: 'firstLimit',
      shotLimit: 20,
      finance: new RangeGameFinance(price),
      ...more,
    }),
    lanes: deviceIds.map(
      (deviceId, index) =>
        new RangeServerGameLane({
          id: `cln_${index}`,
          deviceId,
          serialNumber: `PLX-${index}`,
          deviceDisplayName: `Board ${index}`,
          laneNumber: index + 1,
          shotLimit: 20,
          status: 'running',
        }),
    ),
  });
}

function restore(games: readonly RangeGameDetail[], known: readonly RangeGameDetail[] = []): Promise<void> {
  // Plays the offline store's part: an id missing from `known` is a game that it does not have.
  const offline = { loadLocalGame: async (id: string) => known.find((detail) => detail.game.id === id) };
  return restoreOfflineActivePointers({ games, deviceIds: ['dev_1', 'dev_2'], offline, store, locationKey });
}

it('gives each running game to the lane or the location that played it', async () => {
  await restore([
    game('cgm_one', ['dev_1']),
    game('cgm_duel', ['dev_1', 'dev_2']),
    game('cgm_over', ['dev_2'], { status: 'finished' }),
  ]);
  // One lane puts a game under that lane's key, two put it under the location's. Only the draft of
  // the game with several lanes carries the price, and the finished game leaves no pointer for
  // `dev_2`.
  expect(await store.load(lane1)).toBe('cgm_one');
  expect((await store.loadSnapshot(lane1))?.game.id).toBe('cgm_one');
  expect((await store.loadDraft(lane1))?.finance).toBeUndefined();
  expect(await store.load(locationKey)).toBe('cgm_duel');
  expect((await store.loadDraft(locationKey))?.finance?.priceAmountMinor).toBe(50_000);
  expect(await store.load(`${locationKey}:lane:dev_2`)).toBeUndefined();
});

it('keeps the draft that the operator started, unless it belongs to another game', async () => {
  const draft = (clientRequestId: string) =>
    new RangeGameDraft({
      clientRequestId,
      title: 'Двадцать',
      rules: new GameRuleOverrides({ shotLimit: 20 }),
      lanes: [new RangeGameLaneDraft({ deviceId: 'dev_1' })],
    });
  await store.saveDraft(lane1, draft('order-cgm_one'));
  await restore([game('cgm_one', ['dev_1'])]);
  // `game` sets no title, so a title that is still there proves that the stored draft was not
  // rebuilt. With another request id the draft is replaced, and the title goes.
  expect((await store.loadDraft(lane1))?.title).toBe('Двадцать');
  await store.saveDraft(lane1, draft('order-another'));
  await restore([game('cgm_one', ['dev_1'])]);
  expect(await store.loadDraft(lane1)).toMatchObject({ clientRequestId: 'order-cgm_one', title: undefined });
});

it('forgets local games that ended or are unknown, and leaves those of the server alone', async () => {
  await store.save(lane1, 'cgm_gone');
  await store.save(locationKey, 'gam_server');
  await store.save(`${locationKey}:lane:dev_2`, 'cgm_paused');
  // No game is passed as running, so the saved pointers alone decide. `cgm_gone` is unknown and is
  // cleared, `gam_server` lacks the local prefix and is never looked up, and `cgm_paused` is known
  // and has not ended, so it stays.
  await restore([], [game('cgm_paused', ['dev_2'], { status: 'paused' })]);
  expect(await store.load(lane1)).toBeUndefined();
  expect(await store.load(locationKey)).toBe('gam_server');
  expect(await store.load(`${locationKey}:lane:dev_2`)).toBe('cgm_paused');
});

it('leaves a lane the game that it has played last, though an earlier one was never ended', async () => {
  // The stored game stands between two others, so neither the first nor the last of the list may
  // win. Both others are passed over because the lane's pointer names a game that is running too.
  const games = [game('cgm_failed', ['dev_1']), game('cgm_sold', ['dev_1']), game('cgm_failed_too', ['dev_1'])];
  await store.save(lane1, 'cgm_sold');
  await restore(games);
  expect(await store.load(lane1)).toBe('cgm_sold');
});

it('opens the location of a tablet without room: its guns may be live', async () => {
  preferences.refuseWrites = true;
  // The failed write is caught for each game and logged, so the promise still resolves.
  await expect(restore([game('cgm_one', ['dev_1'])])).resolves.toBeUndefined();
});

it('takes a game back whose rules stand only in its lanes', async () => {
  await restore([game('cgm_one', ['dev_1'], { shotLimit: undefined })]);
  // The pointer is saved before the draft is built, so the game returns to its lane whatever
  // becomes of the draft.
  expect(await store.load(lane1)).toBe('cgm_one');
});
