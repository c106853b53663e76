/*
 * These tests check when a person who leaves is told about targets still at work. Each one starts
 * from a signed-in console with a hub, and most set targets moving through the location's hub.
 * They then leave in some way and read the notices that the console has gathered in
 * `leavingNotices`. Refusing and agreeing are played by switching `leavesTargets`.
 */
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { defaultTargetDemoSettings } from '@/features/targets/hardware/domain';
import { WholeConsole } from '../whole-console';

let tablet: WholeConsole;

withFakeTime();

beforeEach(async () => {
  tablet = await WholeConsole.signedIn();
  await tablet.withHub();
});
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
});

/**
 * Functions, because `tablet` is assigned only in `beforeEach`, after this object is built.
 */
const movements = {
  'a demonstration': () =>
    tablet.location.targets.hub.demonstration.startSequentialTargetDemo([1, 2], defaultTargetDemoSettings),
  'test cycles': () => tablet.location.targets.hub.targets.commands.runTargetCycles(1, 50_000),
};

/** The hub goes to whoever needs it then. */
async function lookAtSomethingElse(): Promise<void> {
  tablet.showsEquipment = false;
  tablet.user.equipmentUse.set('look', false);
  await until(() => !tablet.location.targets.hub.link.session, 'a hub that was left');
}

const waysOut = {
  'signs out': () => tablet.user.logout(),
  'chooses another location': () => tablet.user.workspace.selectLocation('loc_north'),
  'deletes the account': () => tablet.user.deleteAccount(SEED_PASSWORD),
};

it.each(Object.entries(movements))('whoever leaves %s is asked before, each way out', async (_, begin) => {
  await done(begin());
  await passTime(2000);
  await lookAtSomethingElse();
  tablet.leavesTargets = false;
  // Every way out is refused with `targets_at_work` and the location stays `loc_arena`, so the
  // next one starts from the same state.
  for (const [way, leave] of Object.entries(waysOut)) {
    expect(await failureOf(leave()), way).toMatchObject({ code: 'targets_at_work' });
    // `splice(0)` empties the list while reading it, so each way has to bring exactly one notice
    // of its own. It also lets the last check expect a length of 1.
    expect(tablet.leavingNotices.splice(0), way).toEqual([expect.stringContaining('без планшета')]);
    expect(tablet.location.operations.scope.locationId).toBe('loc_arena');
  }
  await tablet.crash();
  await tablet.atLocation('loc_arena');
  expect(tablet.location.wasLeftInPlay).toBe(true);
  tablet.leavesTargets = true;
  await done(tablet.user.logout());
  expect(tablet.leavingNotices).toHaveLength(1);
});

it('whoever could not be asked reads of it afterwards', async () => {
  await done(movements['test cycles']());
  tablet.play({ session: 'revoke' });
  await until(() => tablet.screen === 'signIn', 'the sign-in screen');
  await passTime(5000);
  expect(tablet.leavingNotices).toEqual([expect.stringContaining('без планшета')]);
});

it('nobody is asked of targets that stand still, or have no power any more', async () => {
  await done(movements['test cycles']());
  const target = tablet.hub?.bus.targets.find(({ address }) => address === 1);
  // Address 1 is the target that was just given 50,000 cycles, so it loses power in the middle of
  // its work.
  target?.switchPower(false);
  await passTime(30_000);
  await lookAtSomethingElse();
  await done(tablet.user.logout());
  expect(tablet.leavingNotices).toEqual([]);
});
