/*
 * Plays eight random but repeatable days on a simulated console and checks that it ends each at
 * one location, ready to work. Spies on `LocationRuntime` keep the set of started and not yet
 * disposed runtimes, and its largest size. A day mixes overlapping deeds, outages and restarts,
 * then gives the server back; the test afterwards helps the console to its shell and compares the
 * counts.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { LocationRuntime } from './location-runtime';
import { WholeConsole } from './testing/whole-console';

const open = new Set<LocationRuntime>();
let mostOpen = 0;

beforeEach(() => {
  open.clear();
  mostOpen = 0;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  // The real methods are taken before the spies replace them, so that the spies can count and
  // still call through.
  const { start, dispose } = LocationRuntime.prototype;
  vi.spyOn(LocationRuntime.prototype, 'start').mockImplementation(function (this: LocationRuntime) {
    open.add(this);
    // Keeps the peak, since an overlap of two runtimes would be gone again by the end of the day.
    mostOpen = Math.max(mostOpen, open.size);
    return start.call(this);
  });
  vi.spyOn(LocationRuntime.prototype, 'dispose').mockImplementation(function (this: LocationRuntime) {
    open.delete(this);
    dispose.call(this);
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** People come, play and go, change their minds and lose the server, each at any moment of what the console is doing. */
async function randomDay(random: SeedRandom): Promise<WholeConsole> {
  const tablet = new WholeConsole();
  const oneOf = <T>(things: readonly T[]) => things[random.between(0, things.length - 1)] as T;
  // Whoever does something at the wrong moment is refused.
  const attempt = (work: Promise<unknown> | undefined) => work?.catch(() => undefined);
  // Asked anew by the deeds, because the user changes with sign-in and logout.
  const user = () => tablet.application.user;
  // Kept as functions, so that the random choices and the present user are read when a deed is
  // done, not when the list is made.
  const deeds: readonly (() => unknown)[] = [
    () => attempt(user()?.workspace.selectLocation(oneOf(['loc_arena', 'loc_north']))),
    () => attempt(user()?.logout()),
    () => attempt(tablet.application.session.logout()),
    () => tablet.screen === 'signIn' && attempt(tablet.signIn(oneOf(['owner', 'tech']))),
    () => attempt(user()?.location.goTo(undefined, 'scope_access_lost')),
    () => attempt(user()?.workspace.retry()),
    () => attempt(user()?.location.retry()),
    () => attempt(user()?.resume()),
    () => tablet.play({ outage: random.next() < 0.4 }),
    () => tablet.play({ delay: { '*': random.between(0, 800) } }),
  ];
  for (let scene = 0; scene < 6; scene += 1) {
    if (tablet.screen === 'signIn') await attempt(tablet.signIn('owner'));
    await passTime(3000);
    if (tablet.screen === 'shell') await attempt(tablet.playOn(oneOf([1, 2])));
    for (let deed = 0; deed < 6; deed += 1) {
      // Not awaited: the next deed may begin after 0, 5, 50 or 300 ms, in the middle of this one.
      // Six scenes of six deeds make 36 a day.
      void oneOf(deeds)();
      await passTime(oneOf([0, 5, 50, 300]));
    }
    if (random.next() < 0.3) await tablet.restart();
  }
  // With the server back and its delays gone, thirty seconds let unfinished work settle before the
  // day is judged.
  tablet.play({ outage: false, delay: {} });
  await passTime(30_000);
  return tablet;
}

it.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'ends day %s at one location, ready to work',
  async (seed) => {
    const tablet = await randomDay(new SeedRandom(seed));
    // A day may end signed out or without a location, so the test first brings the console to one.
    if (tablet.screen === 'signIn') await tablet.signIn('owner');
    if (tablet.screen === 'workspace') await tablet.user.workspace.retry();
    await until(() => ['shell', 'closedLocation'].includes(tablet.screen), 'a location');
    await tablet.user.location.retry();
    await until(() => tablet.screen === 'shell', 'the shell');
    expect(tablet.location.operations.scope.locationId).toBe(tablet.user.workspace.location?.id);
    // One runtime is open now, and there were never two at once, also while locations were
    // changed.
    expect([open.size, mostOpen]).toEqual([1, 1]);
    await tablet.end();
    expect(open.size).toBe(0);
    // Lists the numbers that are not blocked after the end, so a failure names them.
    expect([1, 2].filter((number) => !tablet.isBlocked(number))).toEqual([]);
  },
  60_000,
);
