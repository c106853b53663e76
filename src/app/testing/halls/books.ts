/*
 * Holds the checks that compare a hall, with its guns and counters, against the server's records
 * and against what the bullets really did. They cover live guns and open games, firmware, sales
 * and shots, and the duel results each counter shows. Each check only reads or loads data and
 * fails by throwing, with messages that name the gun, game or counter concerned.
 */
import type { SimGame } from '@sim/server/games/game-records';
import { expect } from 'vitest';
import { resultOf } from '@/features/range/presentation/games/game-result';
import { done } from '@/features/range/testing/game-tablet';
import { requireWhatWasSold } from '@/features/range/testing/random-play';
import type { Counter } from './counter';
import { type Hall, numbers } from './hall';

interface Score {
  readonly lane: string;
  readonly hits: number;
}

/** Fails while a gun is live or a lane has a game that nobody could end. */
export function requireRest(hall: Hall): void {
  expect(
    numbers.filter((number) => hall.isLive(number)),
    'live guns',
  ).toEqual([]);
  const left = hall.counters.flatMap((counter) =>
    numbers.filter((number) => counter.hasGame(number)).map((number) => `${counter.name} ${number}`),
  );
  expect(left, 'games that nobody can end').toEqual([]);
}

/** Fails while a gun runs its firmware on trial, or a counter does not know what became of an update. */
export function requireTrueFirmware(hall: Hall): void {
  for (const number of numbers) {
    const { firmware, abilities } = hall.tablet.board(number);
    expect(firmware.images.confirmed, `firmware of gun ${number} confirmed`).toBe(true);
    for (const counter of hall.counters) {
      // A gun that the counter has no card or update state for counts as idle, and so passes.
      const { phase = 'idle', resultVersion } = counter.gun(number)?.firmwareUpdate ?? {};
      // A reported failure is believed only if the version it names differs from the one the gun
      // runs. If they are equal, the update did arrive and the counter is wrong about it.
      const hasFailed = phase === 'failed' && resultVersion !== abilities.firmwareVersion;
      const isKnown = hasFailed || ['idle', 'checking', 'available', 'success'].includes(phase);
      // Counter and gun number stand on both sides only so that a mismatch shows where it
      // happened.
      expect([counter.name, number, isKnown ? 'known' : phase]).toEqual([counter.name, number, 'known']);
    }
  }
}

/** Fails unless the server has each sale, each shot and each hit of the evening, once. */
export function requireTrueBooks(hall: Hall): void {
  const { games, shots } = hall.world;
  const sales = [...games.values()];
  expect(sales.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
  // A request id that occurs twice makes the set smaller than the list, which reveals a sale that
  // was booked twice.
  expect(new Set(sales.map(({ clientRequestId }) => clientRequestId)).size).toBe(sales.length);
  expect(sales.length, 'games on the server').toBeGreaterThanOrEqual(hall.sold);
  // Takes the gun number from the last character of the device id, so dev_3 gives 3. This holds
  // only while gun numbers have a single digit.
  const given = (serverDeviceId: string) => hall.corrected.get(Number(serverDeviceId.slice(-1))) ?? 0;
  // Infinity sets no bound on lost shots here; the limits for each gun follow below.
  requireWhatWasSold(sales, shots, { lost: () => Infinity, given });
  const seen = sales.filter(({ clientRequestId }) => !hall.endedUnseen.has(clientRequestId));
  // A cancelled game that has shots was played without being paid for, unless its end is listed in
  // endedUnseen, which was filtered out above.
  const free = seen.filter(({ id, status }) => status === 'cancelled' && shots.some(({ gameId }) => gameId === id));
  expect(
    free.map(({ id, endReason }) => `${id} ${endReason}`),
    'games that were played for nothing',
  ).toEqual([]);
  const deviceOf = new Map(sales.flatMap(({ lanes }) => lanes.map(({ id, deviceId }) => [id, deviceId])));
  for (const [number, { readable, owed }] of hall.weapons) {
    const counted = shots.filter(({ laneId }) => deviceOf.get(laneId) === `dev_${number}`).length;
    // The count must lie between the two bounds: with owed 7 and readable 9, the server may have
    // 7, 8 or 9 shots of this gun.
    expect(counted, `shots of gun ${number} on the server`).toBeLessThanOrEqual(readable);
    expect(counted, `shots of gun ${number} on the server`).toBeGreaterThanOrEqual(owed);
  }
  expect(hall.bullets.rows.size, 'shots that are on the server once').toBe(shots.length);
  // Which shots must be there was counted above.
  const faults = hall.bullets.faults({ mayBeLost: () => true, mayBeMissed: (bullet) => hall.isUnwatched(bullet) });
  if (faults.length > 0) throw new Error(`Not as it was hit: ${faults.join('; ')}`);
}

/** Fails when a counter says of a duel what was not so, or still counts its hits. */
export async function requireTrueResults(hall: Hall): Promise<void> {
  // Cancelled duels and games with one lane have no winner to compare, so they are left out.
  const duels = [...hall.world.games.values()].filter((game) => game.lanes.length === 2 && game.status === 'finished');
  // Collected over all duels and counters, so that one failure reports every wrong result
  // together.
  const wrong: string[] = [];
  for (const duel of duels) {
    for (const counter of hall.counters) {
      const text = await untruthOf(counter, duel, scoresOf(hall, duel));
      if (text) wrong.push(`${duel.id} at ${counter.name}: ${text}`);
    }
  }
  if (wrong.length > 0) throw new Error(`Wrong results. ${wrong.join('; ')}`);
}

/** What each lane has really hit; nothing when somebody else's bullets may have made the same targets fall. */
function scoresOf({ bullets }: Hall, duel: SimGame): readonly Score[] | undefined {
  const { rows } = bullets;
  const fired = bullets.all.filter(({ key = '' }) => rows.get(key)?.gameId === duel.id);
  // One doubtful bullet makes the score of the whole duel unknown, which undefined expresses; a
  // lane that hit nothing still gets a score of 0.
  if (fired.some((bullet) => bullets.isDoubtful(bullet))) return undefined;
  return duel.lanes.map(({ id }) => {
    const hits = fired.filter(({ key = '', fell }) => fell && rows.get(key)?.laneId === id);
    return { lane: id, hits: hits.length };
  });
}

async function untruthOf(
  { tablet: { location } }: Counter,
  duel: SimGame,
  scores: readonly Score[] | undefined,
): Promise<string | undefined> {
  const detail = await done(location.operations.loadGameDetailInBackground(duel.id));
  const { result } = resultOf(detail, location.hits);
  // Comes before the check for missing scores, because a result that is still counting is wrong
  // even when the true score is unknown.
  if (result.kind === 'counting') return 'its hits are still being counted';
  if (!scores) return undefined;
  // Sorts a copy with the most hits first. With 5 and 3 hits, only a win of the lane with 5 is
  // true; with 4 and 4, any win is false and a draw is right.
  const [first, second] = scores.toSorted((a, b) => b.hits - a.hits);
  const isEven = first?.hits === second?.hits;
  const truth = `in truth ${scores.map(({ lane, hits }) => `${lane} has ${hits}`).join(', ')}`;
  if (result.kind === 'drawn' && !isEven) return `drawn, ${truth}`;
  if (result.kind === 'won' && (isEven || result.winner.id !== first?.lane))
    return `won by ${result.winner.id}, ${truth}`;
  return undefined;
}
