/*
 * A console is driven through two server outages in faked time, and then the target layout it
 * holds is compared with the server's. Sign-in and the choice of a location happen while one
 * layout request is set to fail, so the first outage comes before the console has its hub. The
 * second follows a change made directly in the server's records.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { WholeConsole } from './whole-console';

let tablet: WholeConsole;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  tablet = new WholeConsole();
});
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
  vi.useRealTimers();
});

/** Long enough to be noticed. */
async function serverGoesAndComes(): Promise<void> {
  tablet.play({ outage: true });
  await passTime(60_000);
  tablet.play({ outage: false });
  await passTime(30_000);
}

it('a location whose targets the server could not name at first finds its hub later, and what others have changed', async () => {
  const failure = { status: 503, code: 'unavailable', message: 'Сервис временно недоступен.', times: 1 };
  tablet.play({ fail: { 'target.layout': failure } });
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await serverGoesAndComes();
  await tablet.withHub();

  const [cabinet] = tablet.wire.server.world.cabinets.values();
  const [before, after] = [cabinet?.shelves[0]?.targets[0], cabinet?.shelves[1]?.targets[2]];
  if (!before || !after) throw new Error('The range has no such places.');
  // The copy has to come before the clearing below, or both places would end up undefined. Writing
  // to the server's world bypasses the console, which can learn of the move only by asking.
  Object.assign(after, { hardwareUid: before.hardwareUid, busAddress: before.busAddress });
  Object.assign(before, { hardwareUid: undefined, busAddress: undefined });
  await serverGoesAndComes();
  const shown = tablet.location.targets.management.layout?.cabinets[0]?.shelves[1]?.targets[2];
  expect(shown?.hardwareUid).toBe(after.hardwareUid);
});
