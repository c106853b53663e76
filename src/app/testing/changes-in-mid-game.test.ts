/*
 * Plays through what may change around a running game: the player's role, the place of a board, or
 * an answer of the server that is no answer at all. The changes are made on the simulated server,
 * either straight in its world or through a second client, so the console has to learn of them by
 * itself or through a resume. What is checked afterwards is the button of the lane, the lock of
 * the gun and the state of the game. The tablet is shared by the helpers, and each test has to set
 * it before it calls them.
 */
import { TestClient } from '@sim/server/test-client';
import { afterEach, describe, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
afterEach(() => tablet.end());

const arena = { organization_id: 'org_demo', location_id: 'loc_arena' };
/**
 * Both are functions because the tablet is set within the tests and its runtimes may be others
 * after a crash; a value kept from before would be out of date.
 */
const lanes = () => tablet.location.laneGames;
const gamesOnServer = () => [...tablet.wire.server.world.games.values()];

/**
 * The gun is awaited first, since the button is read only once. A lane without a button gives
 * false, as does one whose Stop is disabled.
 */
async function offersStop(number: number): Promise<boolean> {
  await tablet.seen(number);
  const { testId, isEnabled } = tablet.buttonOf(number) ?? {};
  return testId === 'stop-game-button' && isEnabled === true;
}

describe('whoever loses the right to play in the middle of a game', () => {
  // The games have to start before the role changes: with the new role canOperateGames is false.
  async function becomeTechnician(): Promise<void> {
    tablet = await WholeConsole.signedIn('operator');
    await tablet.playOn(1);
    await tablet.playOn(2);
    await give('technician');
  }

  // Changes the role in the server's world, has the console resume and waits until it has noticed:
  // 'technician' waits for canOperateGames to be false, 'operator' for true.
  async function give(role: string): Promise<void> {
    Object.assign(tablet.wire.server.world.members.get('mem_operator') ?? {}, { role });
    await done(tablet.user.resume());
    await until(() => tablet.location.operations.canOperateGames === (role === 'operator'), 'the new role');
  }

  it.each([
    ['its Stop', async () => done(lanes().stop(await tablet.seen(1)))],
    ['the stop of all', async () => done(lanes().emergencyStopAll('operator_stop_all'))],
  ])('blocks the gun with %s, and the game waits with its rest for somebody who may end it', async (_, stop) => {
    await becomeTechnician();
    // A game has 20 shots. Three are spent here, so the resumed game at the end must leave 17, not
    // a fresh 20.
    tablet.board(1).fire(3, 200);
    await passTime(1000);
    expect(await offersStop(1)).toBe(true);
    await stop();
    expect(tablet.isBlocked(1)).toBe(true);
    expect(lanes().isPaused(await tablet.seen(1))).toBe(true);

    // The rest of the game has to outlast the page too, so the console is started anew between the
    // stop and the resume.
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    await tablet.seen(1);
    await give('operator');
    // Done only where commands are halted, so that the same steps serve both ways of stopping.
    if (lanes().commandsHalted) lanes().resumeCommands();
    await until(() => lanes().canResume(tablet.user.fleet.devices[0] ?? expect.fail()), 'a game that may go on');
    await done(lanes().resume(await tablet.seen(1)));
    expect(tablet.board(1).limits.shots).toBe(17);
  });

  it('may play again soon after the right is given back, and need not ask for it', async () => {
    await becomeTechnician();
    // Set without `give`, so there is no resume: within the 32 seconds that follow the console has
    // to find out by itself.
    Object.assign(tablet.wire.server.world.members.get('mem_operator') ?? {}, { role: 'operator' });
    await passTime(32_000);
    await done(lanes().stop(await tablet.seen(1)));
    await tablet.playOn(1);
  });

  it('finds its guns again after a restart, and a game that runs out ends by itself', async () => {
    await becomeTechnician();
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    expect(await offersStop(1)).toBe(true);
    // These are all 20 shots of the second gun. Nobody stops its game, and a minute later it must
    // be over, while gun 1 still waits for its Stop.
    tablet.board(2).fire(20, 200);
    await passTime(60_000);
    expect(lanes().hasActiveGameForDevice(await tablet.seen(2))).toBe(false);
    await done(lanes().stop(await tablet.seen(1)));
    expect(tablet.isBlocked(1)).toBe(true);
  });
});

describe('a board that is taken off the location in the middle of its game', () => {
  // Acts as a second client beside the tablet. The version of the binding is read just before,
  // because the detach names the one it expects.
  async function takeOffOnAnotherDevice(serialNumber: string): Promise<void> {
    const technician = await TestClient.signedIn('owner@range.test', tablet.wire.server);
    const { devices } = await technician.call('device.list', arena);
    const device = devices.find((one: { serial_number: string }) => one.serial_number === serialNumber);
    const change = { device_id: device.id, expected_binding_version: device.binding_version };
    await technician.call('device.detach', { ...arena, ...change, reason: 'Ремонт', client_request_id: 'detach-1' });
  }

  it('stays when somebody tries it here', async () => {
    tablet = await WholeConsole.signedIn('owner');
    await tablet.playOn(1);
    const { operations } = tablet.location;
    const device = operations.devices.find(({ id }) => id === 'dev_1') ?? expect.fail();
    // The refusal belongs to the running game, not to the person: after the stop the same call
    // with the same device succeeds.
    expect(await failureOf(operations.detachDevice(device))).toMatchObject({ code: 'device_busy' });
    await done(lanes().stop(await tablet.seen(1)));
    await done(operations.detachDevice(device));
  });

  it.each([
    ['done elsewhere', async () => done(tablet.user.resume())],
    [
      'done elsewhere and the page killed',
      async () => {
        await tablet.crash();
        await tablet.atLocation('loc_arena');
      },
    ],
  ])('keeps card and Stop until its game is over, when that is %s', async (_, learnOfIt) => {
    tablet = await WholeConsole.signedIn('operator');
    await tablet.playOn(1);
    await takeOffOnAnotherDevice('PLX-0001');
    // The board is already off the location on the server; this is the moment at which the console
    // gets to know it, by a resume or by a new start.
    await learnOfIt();
    await passTime(5000);
    expect(await offersStop(1)).toBe(true);
    await done(lanes().stop(await tablet.seen(1)));
    // Read in this order after the stop: the gun is locked, and only then is the Stop gone from
    // its lane.
    expect([tablet.isBlocked(1), await offersStop(1)]).toEqual([true, false]);
    await until(() => gamesOnServer().at(-1)?.status === 'finished' || gamesOnServer().at(-1)?.status === 'cancelled');
  });
});

it('a page of HTML in place of one answer takes no boards away, and the location is read again by itself', async () => {
  tablet = await WholeConsole.signedIn('operator');
  await passTime(60_000);
  for (const lane of [1, 2]) await tablet.playOn(lane);
  // One request for the devices fails with 403 and the next is answered again. Were that status
  // taken for a lost right, the boards would vanish from the lanes.
  tablet.play({ fail: { 'device.list': { status: 403, times: 1 } } });
  await done(lanes().stop(await tablet.seen(2)));
  await passTime(10_000);
  // Lane 1 was not stopped, so it must keep its Stop and its gun must stay live through the failed
  // reading.
  expect([await offersStop(1), tablet.isBlocked(1)]).toEqual([true, false]);
  await until(() => tablet.location.operations.state === 'ready', 'the next reading');
  expect(lanes().gameStartBlockedReason(await tablet.seen(2))).toBeUndefined();
});
