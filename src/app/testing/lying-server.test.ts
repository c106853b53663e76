/*
 * Runs a console against a server whose JSON answers are randomly corrupted, then checks that it
 * recovers once they are honest again. The wire's handler is wrapped by lie, random deeds run one
 * after another under tried, and the function that lie returned puts the handler back. After that
 * backAtWork leads the console to its shell, and a last game on lane 1 must start, stop and leave
 * the gun blocked. The seed decides role, deeds and lies.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { WholeConsole } from './whole-console';

const steps = 25;
const lies = [
  ...[null, undefined, '', ' ', 'constructor', '__proto__', '<img src=x onerror=alert(1)>', 'x'.repeat(50_000)],
  ...[-1, 0, 1.5, 1e308, Number.MAX_SAFE_INTEGER + 1, true, false, [], {}, [[[[]]]]],
  ...['0001-01-01T00:00:00Z', '2999-01-01T00:00:00Z'],
];

withFakeTime();

/** Something in the answer is not what the server has said. */
function spoiled(random: SeedRandom, answer: unknown): unknown {
  const isNested = typeof answer === 'object' && answer !== null && Object.keys(answer).length > 0;
  // A leaf or an empty container is always replaced, which ends the recursion; a filled one is
  // replaced whole in a tenth of the calls. In {a: {b: 1}} the lie reaches b with a chance of 0.9
  // × 0.9 = 0.81.
  if (!isNested || random.next() < 0.1) return oneOf(random, lies);
  // Each level on the path is copied, so the parsed answer itself stays as it was.
  const copy = Array.isArray(answer) ? [...answer] : { ...answer };
  const key = oneOf(random, Object.keys(answer));
  Reflect.set(copy, key, spoiled(random, Reflect.get(answer, key)));
  return copy;
}

/** Gives the way to make the server honest again. */
function lie(random: SeedRandom, { wire }: WholeConsole): () => void {
  const { handle } = wire;
  wire.handle = async (request) => {
    // The handler was taken off its object, so it needs the wire as its this.
    const answer = await handle.call(wire, request);
    // Which locations there are nobody else can tell.
    if (answer === 'dropped' || request.url.includes('location.list') || random.next() < 0.6) return answer;
    const told = JSON.parse(new TextDecoder().decode(answer.body));
    // A lie of undefined drops a key from an object and becomes null in an array. At the top
    // JSON.stringify gives undefined, and the body is then empty.
    return { ...answer, body: new TextEncoder().encode(JSON.stringify(spoiled(random, told)) ?? '') };
  };
  return () => {
    wire.handle = handle;
  };
}

/** Whatever comes of it; nothing waits for ever. */
async function tried(work: () => unknown): Promise<void> {
  // The async wrapper turns a synchronous throw into a rejection, which is swallowed too. Work
  // that loses the race is not cancelled and may overlap the next deed.
  await Promise.race([(async () => work())().catch(() => undefined), passTime(20_000)]);
}

async function backAtWork(tablet: WholeConsole): Promise<void> {
  for (let minutes = 0; tablet.screen !== 'shell' && minutes < 5; minutes += 1) {
    // Not wrapped in tried: the server is honest by now, so a sign-in that rejects fails the test.
    if (tablet.screen === 'signIn') await tablet.signIn('owner');
    if (tablet.screen === 'workspace') {
      await tried(() => tablet.user.workspace.retry());
      await tried(() => tablet.user.workspace.selectLocation('loc_arena'));
    }
    if (tablet.screen === 'closedLocation') await tried(() => tablet.user.location.retry());
    await passTime(60_000);
  }
  expect(tablet.screen).toBe('shell');
}

it.each(seedsToPlay({ usual: 5 }))('an hour of lies from the server leaves nothing broken behind: %i', async (seed) => {
  const random = new SeedRandom(seed);
  const tablet = await WholeConsole.signedIn(oneOf(random, ['owner', 'operator', 'admin']));
  // Put in place after the sign-in, so the console always begins from a sound state.
  const beHonest = lie(random, tablet);
  const deeds: readonly (() => unknown)[] = [
    () => tablet.playOn(1),
    async () => tablet.location.laneGames.stop(await tablet.seen(1)),
    () => tablet.user.reconnect(),
    () => tablet.location.statistics.activate(),
    () => tablet.location.operations.listAudit(0),
    () => tablet.location.operations.listDeviceMaintenance(),
    () => tablet.location.targets.management.load(),
    () => tablet.crash(),
    () => passTime(60_000),
  ];
  for (let step = 0; step < steps; step += 1) await tried(oneOf(random, deeds));

  beHonest();
  await backAtWork(tablet);
  await done(tablet.user.reconnect());
  await passTime(30_000);
  const { laneGames } = tablet.location;
  // A game may be left over from the lies, and the lane has to be free before the next one is
  // played.
  if (laneGames.hasActiveGameForDevice(await tablet.seen(1))) await done(laneGames.stop(await tablet.seen(1)));
  await tablet.playOn(1);
  await done(laneGames.stop(await tablet.seen(1)));
  expect(tablet.isBlocked(1)).toBe(true);
  await tablet.end();
});
