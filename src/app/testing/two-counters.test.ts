/*
 * Runs two whole consoles, `first` and `second`, against one simulated server, one yard of guns
 * and one hub, and checks who may hold, stop, resume or sell a gun when both want it. Each test
 * starts with `first` signed in as operator and guns 1 and 2 ready; most then bring in `second`
 * with `openSecond`. Control passes between them when a radio is switched off, a console dies or
 * somebody logs out, and the tests read the outcome from card buttons, status lines, the guns' own
 * limits and the server's world. Time is simulated, so nothing moves on until a test passes time
 * or waits for a condition.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { targetCommands } from '@/platform/hub-wire';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from './whole-console';

/** Both stand in one hall, over the same boards and the same server. */
let first: WholeConsole;
/**
 * Outlives a test, as it is a module variable: a test either replaces it or leaves the console of
 * an earlier one here, and `afterEach` ends whatever it holds.
 */
let second: WholeConsole;

// The clock has to be faked before the first console exists, because its timers start in the
// constructor. The weather is set only after sign-in, so links that began earlier keep the one
// they had.
beforeEach(async () => {
  fakeTime();
  first = await WholeConsole.signedIn('operator');
  first.weather = weathers.ordinary;
  for (const number of [1, 2]) await first.seen(number);
});
afterEach(async () => {
  // A test may have killed either console already. `allSettled` keeps a failed end from skipping
  // the other one or the return to real timers below.
  await Promise.allSettled([first.end(), second.end()]);
  vi.useRealTimers();
});

async function openSecond({ isUsed = true } = {}): Promise<void> {
  // Passing `first` shares its server, yard and hubs. The radio, the storage and the names given
  // to devices stay separate, so the two compete for links as two tablets would.
  second = new WholeConsole(first);
  // Has to be set before sign-in: the console copies this flag into the user's equipment use
  // whenever the application reports a change. With false the second one is signed in but does not
  // look at the equipment.
  second.showsEquipment = isUsed;
  await second.signIn('admin');
  await second.atLocation('loc_arena');
}

function atSecond(number: number): KeloDeviceSnapshot | undefined {
  // Each console draws its own device ids, so a gun is found by its number through the names of
  // `second`; an id taken from `first` would match nothing here.
  return second.user.fleet.devices.find(({ id }) => id === second.idOf(number));
}

/** As the second counter sees it: its own console has no link to it now. */
async function playedAtFirst(number: number): Promise<KeloDeviceSnapshot> {
  // Take-overs need a snapshot that already carries this mark, so the wait comes first. Without it
  // the caller could get the gun as it looked before the other console's game was noticed.
  await until(() => atSecond(number)?.playedElsewhere === true, `gun ${number} of the first counter`);
  return atSecond(number) as KeloDeviceSnapshot;
}

/**
 * Picks the shots of the duel out of all those on the shared server. The request id is the one
 * given to `playDuel`, so this fits only tests that call their duel "duel-1".
 */
function isOfDuel({ gameId }: { readonly gameId: string }): boolean {
  return first.wire.server.world.games.get(gameId)?.clientRequestId === 'duel-1';
}

async function playDuel(tablet: WholeConsole, clientRequestId: string): Promise<void> {
  // Both guns must be ready here before the draft is sent. The limit of 10 differs from the 20
  // shots of the usual game, so a gun's own limit later tells which of the two it was opened for.
  for (const number of [1, 2]) await tablet.seen(number);
  const { orchestrator } = tablet.location;
  const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
  const draft = new RangeGameDraft({ clientRequestId, rules: new GameRuleOverrides({ shotLimit: 10 }), lanes });
  await done(orchestrator.createAndStart(draft, { allowAuthoritativeDeviceBusyCheck: true }));
}

/** One after the other, each with a gun of his own. */
async function playAtBoth(): Promise<void> {
  await first.playOn(1);
  await done(first.location.laneGames.stop(await first.seen(1)));
  // Ten minutes separate the two games, and `first` does not look at the equipment while `second`
  // plays. Gun 1 was thus last used at one counter and gun 2 at the other, while gun 3 was used at
  // neither.
  await passTime(600_000);
  first.user.equipmentUse.set('look', false);
  await openSecond();
  await second.playOn(2);
  await done(second.location.laneGames.stop(await second.seen(2)));
  first.user.equipmentUse.set('look', true);
  await passTime(60_000);
}

it('a stop of all stops every gun in reach, and names the lanes of which it knows nothing', async () => {
  for (const number of [1, 2]) await first.playOn(number);
  await openSecond();
  await second.seen(3);
  const { laneGames } = second.location;
  const linked = await done(laneGames.emergencyStopAll('operator_stop_all'));
  // Lanes 1 and 2 are linked to `first`, so the stop cannot reach them. It reports their numbers
  // and leaves both guns open, as the next check shows.
  expect(linked.map(({ laneNumber }) => laneNumber)).toEqual([1, 2]);
  expect([1, 2].map((number) => first.isBlocked(number))).toEqual([false, false]);
  laneGames.resumeCommands();

  // The death switches the radio of `first` off, which frees both guns. The same stop now reaches
  // all three, so it has no lane left to name.
  await first.die();
  for (const number of [1, 2]) await playedAtFirst(number);
  await second.playOn(3);
  await passTime(1000);
  expect(await done(laneGames.emergencyStopAll('operator_stop_all'))).toEqual([]);
  expect([1, 2, 3].map((number) => first.isBlocked(number))).toEqual([true, true, true]);
});

it('a stop of all at a counter that has been alone for a week warns of no gun that was put away', async () => {
  // No second console takes part, but `afterEach` ends `second` too. Both names then stand for one
  // console, which is asked to end twice.
  second = first;
  const play = async () => {
    await first.playOn(1);
    await done(first.location.laneGames.stop(await first.seen(1)));
  };
  await play();
  await done(first.user.logout());
  // Moves the clock by eight days, 691,200,000 ms, without running the timers in between. It is
  // done while nobody is signed in, so the next shift starts with records older than a week.
  vi.setSystemTime(Date.now() + 8 * 86_400_000);
  await first.signIn('operator');
  await first.atLocation('loc_arena');
  for (const number of [1, 3]) await first.seen(number);
  await play();
  await passTime(30_000);
  // Gun 1 has been played since the return and gun 3 only seen. Both are off for a minute before
  // the stop, and neither may appear among the lanes it names.
  for (const number of [1, 3]) first.board(number).switchPower(false);
  await passTime(60_000);
  await first.playOn(2);
  expect(await done(first.location.laneGames.emergencyStopAll('operator_stop_all'))).toEqual([]);
});

it('a stop of all names the lane of a free gun that somebody has just taken at the other counter', async () => {
  await playAtBoth();
  await second.playOn(1);
  // Read before the stop, to prove that the card still offered the gun as free. The stop must
  // therefore find out by itself that lane 1 is taken: it names the lane, and the gun stays open
  // because `second` holds its link.
  const isSeenFree = first.buttonOf(1)?.isEnabled;
  const unknown = await done(first.location.laneGames.emergencyStopAll('operator_stop_all'));
  expect([isSeenFree, unknown.map(({ laneNumber }) => laneNumber), first.isBlocked(1)]).toEqual([true, [1], false]);
});

it('a stop of all stops a live gun that looks free, since its counter has lost it right after the start', async () => {
  await openSecond();
  await first.seen(1);
  await passTime(20_000);
  await second.playOn(1);
  // Breaks the link just after the start, so the gun is live and nobody holds it. After half a
  // second the card at `first` still shows it as free, yet the stop has to reach it: no lane is
  // named and the gun is blocked.
  second.radio.switchAdapter('off');
  await passTime(500);
  const isSeenFree = first.buttonOf(1)?.isEnabled;
  const unknown = await done(first.location.laneGames.emergencyStopAll('operator_stop_all'));
  expect([isSeenFree, unknown.map(({ laneNumber }) => laneNumber), first.isBlocked(1)]).toEqual([true, [], true]);
});

it('a stop of all also stops a gun of the other counter for which a game waits here', async () => {
  await openSecond();
  await first.playOn(1);
  first.radio.switchAdapter('off');
  // The take-over stops the gun but leaves the game at `first` waiting for it. `second` then
  // starts a game of its own there, so the gun that is live later does not belong to the game that
  // waits.
  await done(second.location.laneGames.takeOver(await playedAtFirst(1)));
  await second.playOn(1);
  first.radio.switchAdapter('on');
  await passTime(10_000);
  await second.die();
  await until(() => first.cardOf(1)?.device.playedElsewhere === true, 'a look at the gun');
  const { laneGames } = first.location;
  // Not awaited at once, so that the gun can be checked after five seconds whether or not the call
  // has finished by then. `failureOf` turns a rejection into a value, and undefined at the end
  // means that the stop succeeded.
  const stopping = failureOf(laneGames.emergencyStopAll('operator_stop_all'));
  await passTime(5000);
  expect(first.isBlocked(1)).toBe(true);
  expect(await stopping).toBeUndefined();
});

it('a new tablet keeps the guns and the hub of one that is gone', async () => {
  await first.withHub();
  for (const number of [1, 2, 3]) {
    await first.playOn(number);
    await done(first.location.laneGames.stop(await first.seen(number)));
  }
  await first.die();
  await openSecond();
  await second.withHub();
  for (const number of [1, 2, 3]) await second.seen(number);
  // Evaluated anew at each step below. One missing gun or a hub that is not ready makes it false.
  const isThere = () =>
    [1, 2, 3].every((number) => atSecond(number)?.phase === 'ready') &&
    second.location.targets.hub.link.phase === 'ready';
  // Each step is a tenth of a minute, 6000 ms, over about four minutes. Looking at every step
  // catches a link that is lost and found again, which a single check at the end would miss.
  for (let minute = 0; minute < 4; minute += 0.1) {
    await passTime(6000);
    expect(isThere(), `after ${minute} minutes`).toBe(true);
  }
});

it('free guns are ready at both counters, also for a duel', async () => {
  await playAtBoth();
  for (const tablet of [first, second]) {
    const buttons = [1, 2, 3].map((number) => tablet.buttonOf(number));
    expect(buttons.map((button) => button?.isEnabled)).toEqual([true, true, true]);
  }
  await playDuel(first, 'duel-1');
  await second.playOn(3);
  // The duel gives guns 1 and 2 ten shots each, although `second` was the last to use gun 2. Gun
  // 3, sold at the other counter meanwhile, has the usual 20.
  expect([1, 2, 3].map((number) => first.board(number).limits.shots)).toEqual([10, 10, 20]);
});

it('a gun that unlocks itself when it is switched on can be stopped at both counters, and sold', async () => {
  await openSecond();
  await first.playOn(1);
  await done(first.location.laneGames.stop(await first.seen(1)));
  // From now on the gun allows five shots by itself whenever it is switched on, with no game
  // behind them.
  await done(first.user.fleet.setInitialShots((await first.seen(1)).id, 5));
  await second.seen(1);
  await passTime(40_000);
  const gun = first.board(1);
  const shownAt = () => [first, second].map((tablet) => tablet.cardOf(1)?.device.limits?.shots);
  // Runs the cycle both ways round, so each counter once stops a gun that unlocked itself and once
  // sells it after the other has stopped it.
  for (const [stopAt, playAt] of [
    [first, second],
    [second, first],
  ] as const) {
    gun.switchPower(false);
    await passTime(2000);
    gun.switchPower(true);
    await until(() => shownAt().every((shots) => shots === 5), 'both to show what it allows');
    await passTime(30_000);
    // Both cards show five shots while the gun has no link. The stop that follows must therefore
    // connect first, and only the gun's own limit of 0 proves that it arrived.
    expect([shownAt(), gun.limits.shots, gun.connected]).toEqual([[5, 5], 5, false]);
    await done(stopAt.location.laneGames.stop(await stopAt.seen(1)));
    expect(gun.limits.shots).toBe(0);
    await until(() => playAt.buttonOf(1)?.look === 'start' && playAt.buttonOf(1)?.isEnabled === true, 'a free gun');
    await playAt.playOn(1);
    await done(playAt.location.laneGames.stop(await playAt.seen(1)));
    await passTime(40_000);
  }
});

it('what the slower counter was told of a sold gun does not stay beside a Play that works again', async () => {
  await openSecond();
  await second.seen(1);
  await passTime(10_000);
  const { laneGames, gameProfiles } = second.location;
  const { defaultProfile } = gameProfiles;
  // Left running on purpose: half a second into this sale `second` tries to start the same gun, so
  // the two overlap. Awaiting it here would turn the race into two separate sales.
  const selling = first.playOn(1);
  await passTime(500);
  // Without a default profile this is undefined, and the match on the message below fails instead
  // of passing unnoticed.
  const refusal = defaultProfile && failureOf(laneGames.start(await second.seen(1), defaultProfile));
  await selling;
  expect(await done(Promise.resolve(refusal))).toMatchObject({ message: expect.stringContaining('планшет') });
  expect(laneGames.errorForDevice(atSecond(1) as KeloDeviceSnapshot)).toBeDefined();
  await first.shoot(1);
  await done(first.location.laneGames.stop(await first.seen(1)));
  await until(() => second.buttonOf(1)?.isEnabled === true, 'the free lane');
  // The error was tied to the gun's device, not to one attempt. It must be gone once the lane is
  // free, or the card would show a refusal beside a button that works.
  expect(laneGames.errorForDevice(atSecond(1) as KeloDeviceSnapshot)).toBeUndefined();
});

it('a gun whose battery is changed in mid-game goes back to its player, whoever else looks at the lanes', async () => {
  await openSecond();
  await passTime(10_000);
  await first.playOn(1);
  await until(() => second.buttonOf(1)?.isEnabled === false, 'a card that says so');
  for (const offMs of [4000, 8000, 15_000]) {
    first.board(1).switchPower(false);
    await passTime(offMs);
    first.board(1).switchPower(true);
    // Looks 40 times, every 250 ms, after each of the three outages. Even a short moment in which
    // `second` offers the gun fails the test, and the message gives the outage and the time.
    for (let time = 0; time < 10_000; time += 250) {
      await passTime(250);
      expect(second.buttonOf(1)?.isEnabled, `after ${offMs} ms without power and ${time} ms`).toBe(false);
    }
    await first.seen(1);
  }
});

it('a gun that was stopped at another counter goes back to its game, with the shots that are left', async () => {
  await first.playOn(1);
  first.board(1).fire(3, 300);
  await passTime(2000);
  await openSecond();
  first.radio.switchAdapter('off');
  const gun = await playedAtFirst(1);
  // Fired while `first` is out of reach, so it can learn of these two only from the gun later. Of
  // 20 shots, 3 were fired before and 2 now, which is why the resumed game must open the gun for
  // 15.
  first.board(1).fire(2, 300);
  await passTime(1000);
  await done(second.location.laneGames.takeOver(gun));
  expect(first.isBlocked(1)).toBe(true);
  first.radio.switchAdapter('on');

  const { laneGames } = first.location;
  const board = await first.seen(1);
  // The gun may be ready before the console has worked out that its game can go on, so being seen
  // is not enough to call `resume`.
  await until(() => laneGames.canResume(board), 'a game that may go on');
  await done(laneGames.resume(board));
  expect(first.board(1).limits.shots).toBe(15);
});

// The functions read `first` only when they are called, after `beforeEach` has set it. In the
// second case the guns and the hub restart as well, so no link or state in them survives the
// night.
it.each([
  ['after a change of shift', async () => done(first.user.logout())],
  [
    'in the morning',
    async () => {
      await done(first.user.logout());
      for (const number of [1, 2, 3]) first.board(number).powerCycle();
      first.hub?.restart();
    },
  ],
])('%s the counter has its guns and the hub, though a phone is signed in somewhere', async (_, leave) => {
  await first.withHub();
  await openSecond({ isUsed: false });
  await leave();
  await passTime(20_000);
  // `second` does not look at the equipment, so it must take no gun even though nobody else holds
  // one for 20 seconds.
  expect(second.user.fleet.devices.filter(({ phase }) => phase === 'ready')).toEqual([]);
  await first.signIn('operator');
  await first.atLocation('loc_arena');
  for (const number of [1, 2, 3]) await first.seen(number);
  await first.withHub();
  first.hub?.switchPower(false);
});

it('after a change of shift the counter plays with its guns and the hub, though somebody looks at them on a phone', async () => {
  await first.withHub();
  for (const number of [1, 2, 3]) {
    await first.playOn(number);
    await done(first.location.laneGames.stop(await first.seen(number)));
  }
  await openSecond();
  await passTime(15_000);
  await done(first.user.logout());
  // Here the phone does look, so it gets the guns and the hub once `first` logs out. Both waits
  // matter: only then does the next sign-in have to win them back instead of finding them free.
  await until(() => [1, 2, 3].every((number) => atSecond(number)?.phase === 'ready'), 'the guns on the phone');
  await until(() => second.location.targets.hub.link.phase === 'ready', 'the hub on the phone');
  await first.signIn('operator');
  await first.atLocation('loc_arena');
  for (const number of [1, 2, 3]) await first.seen(number);
  await first.playOn(1);
  await first.withHub();
  await done(first.location.laneGames.stop(await first.seen(1)));
  await passTime(120_000);
  expect(first.location.targets.hub.link.phase).toBe('ready');
  first.hub?.switchPower(false);
});

it('a console at which nobody plays keeps the hub while its target moves', async () => {
  const hub = await first.withHub();
  for (const number of [1, 2, 3]) {
    await first.playOn(number);
    await done(first.location.laneGames.stop(await first.seen(number)));
  }
  await openSecond();
  await done(first.user.logout());
  const { link, targets } = second.location.targets.hub;
  await until(() => link.phase === 'ready', 'the hub on the phone');
  await done(targets.commands.runTargetCycles(1, 500));
  for (let seconds = 0; seconds < 90; seconds += 1) {
    await passTime(1000);
    // Compares a pair, so that a failure also shows the second at which the console stopped
    // seeking the hub.
    expect([seconds, link.isSought]).toEqual([seconds, true]);
  }
  await done(targets.commands.runTargetCommand(1, targetCommands.stop));
  expect(hub.bus.targets[0]?.drive.busy).toBe(false);
  hub.switchPower(false);
});

it('a new gun is for whoever may add it, though an operator has heard it first', async () => {
  first.board(4).switchPower(false);
  const { devices } = first.wire.server.world;
  // Removes the server's record of gun 4 while the gun is off, which makes it a new one when it
  // comes back. Deleting the current entry while looping over a Map is allowed.
  for (const [id, { serialNumber }] of devices) if (serialNumber === 'PLX-0004') devices.delete(id);
  await done(first.user.resume());
  first.board(4).switchPower(true);
  await passTime(5000);
  second = await WholeConsole.signedIn('owner', first);
  await until(() => atSecond(4)?.phase === 'ready', 'the new gun');
  // `first` has had five seconds to hear the gun, yet the record is expected only once an owner is
  // signed in beside it.
  await until(() => [...devices.values()].some(({ serialNumber }) => serialNumber === 'PLX-0004'), 'its record');
});

it('the gun of a paused game waits for its player, whoever else finds it; once the game is over it is free', async () => {
  await openSecond();
  await first.playOn(1);
  first.board(1).fire(3, 300);
  await passTime(3000);
  // The link drops for 5, 25 and 70 seconds with `second` looking on. Each time the gun has to
  // come back to `first` before the next drop.
  for (const pauseMs of [5000, 25_000, 70_000]) {
    first.board(1).dropLink();
    await passTime(pauseMs);
    await first.seen(1);
  }
  const { laneGames } = first.location;
  expect(laneGames.isPaused(await first.seen(1))).toBe(true);
  first.radio.switchAdapter('off');
  await playedAtFirst(1);
  await passTime(60_000);
  // The text says that the game is paused on another tablet. A minute without its console does not
  // free the gun; only the stop further down does, after which `second` can sell it.
  expect(second.statusOf(1)).toMatchObject({ message: 'Игра на паузе на другом планшете' });
  first.radio.switchAdapter('on');
  await first.seen(1);

  await done(laneGames.stop(await first.seen(1)));
  await passTime(3000);
  first.radio.switchAdapter('off');
  await second.playOn(1);
});

it('a gun that was stopped while its console was away for long finds back to its game', async () => {
  await first.playOn(1);
  await openSecond();
  first.radio.switchAdapter('off');
  await done(second.location.laneGames.takeOver(await playedAtFirst(1)));
  await second.seen(1);
  first.radio.switchAdapter('on');
  // Three minutes in reach, during which `second` still runs and has had the gun. The game at
  // `first` must be one that can resume by then.
  await passTime(180_000);
  expect(first.location.laneGames.canResume(await first.seen(1))).toBe(true);
});

it.each(['in mid-game', 'in an outage', 'in a pause', 'in a pause, with its guns,'])(
  'a tablet that dies %s of a duel leaves both lanes to the others',
  async (when) => {
    await playDuel(first, 'duel-1');
    // Cut only after the duel has started, so the server knows the game but does not hear of the
    // shots that follow.
    first.wire.isCut = when === 'in an outage';
    for (const number of [1, 2]) first.board(number).fire(3, 300);
    await passTime(3000);
    if (when.startsWith('in a pause')) {
      await done(first.location.orchestrator.pause());
      await passTime(2000);
    }
    await first.die();
    const areGunsOff = when === 'in a pause, with its guns,';
    if (areGunsOff) for (const number of [1, 2]) first.board(number).powerCycle();
    await openSecond();
    const { laneGames } = second.location;
    if (!areGunsOff) await done(laneGames.takeOver(await playedAtFirst(1)));
    else {
      const gun = await second.seen(1);
      // Restarted guns are simply ready and show no mark of a game elsewhere, but the server still
      // counts them as busy with the first duel. A new one is refused until the old one is taken
      // over.
      expect(await failureOf(playDuel(second, 'duel-2'))).toMatchObject({ code: 'device_busy' });
      await done(laneGames.takeOver(gun));
    }
    const duel = [...second.wire.server.world.games.values()].find((game) => game.clientRequestId === 'duel-1');
    await until(() => duel?.status === 'finished', 'the end of the duel');
    // Only gun 1 was taken over. Ending the duel must block the gun of the other lane too, and
    // only then can both go into a new duel.
    expect([1, 2].map((number) => second.isBlocked(number))).toEqual([true, true]);
    await playDuel(second, 'duel-3');
    expect(second.board(1).limits.shots).toBe(10);
  },
);

it('offers no gun to the console that had it while a duel begins here, however slow the server is', async () => {
  for (const number of [1, 2]) {
    await first.playOn(number);
    await done(first.location.laneGames.stop(await first.seen(number)));
  }
  await openSecond();
  await first.die();
  await until(() => [1, 2].every((number) => atSecond(number)?.phase === 'ready'), 'the guns');
  await passTime(18_000);
  // Server answers now take 700 to 900 ms, which stretches the start of the duel. The guns must
  // stay with `second` for that whole time.
  second.weather = { ...weathers.ordinary, answerMs: [700, 900] };
  await playDuel(second, 'duel-1');
  expect(second.board(1).limits.shots).toBe(10);
});

// Each case pairs a way to leave with its way back. The last one has the server refuse writes for
// a minute after the return, so what `first` wants to report has to wait and be sent again.
it.each([
  ['was dead', () => first.die(), () => first.start()],
  ['was out of reach', async () => first.radio.switchAdapter('off'), () => first.radio.switchAdapter('on')],
  [
    'was out of reach, and is full for a while,',
    async () => first.radio.switchAdapter('off'),
    async () => {
      first.radio.switchAdapter('on');
      await passTime(30_000);
      first.weather = { ...weathers.ordinary, refusedWrites: 100 };
      await passTime(60_000);
      first.weather = weathers.ordinary;
    },
  ],
])(
  'a tablet that %s learns that its duel was ended elsewhere, though others play with both guns by now',
  async (_, leave, comeBack) => {
    await playDuel(first, 'duel-1');
    first.board(1).fire(3, 300);
    await passTime(3000);
    await leave();
    await openSecond();
    await done(second.location.laneGames.takeOver(await playedAtFirst(1)));
    for (const number of [1, 2]) await second.playOn(number);
    await comeBack();
    // After a death this is a new runtime over the same storage. Nobody signs in again, so the
    // wait also needs the stored session to be restored.
    await first.atLocation('loc_arena');
    await passTime(120_000);
    expect(first.location.laneGames.hasActiveGames).toBe(false);
    // The guns are in usual games of 20 shots by now. A late attempt by `first` to close its duel
    // must not touch them.
    expect(second.board(1).limits.shots).toBe(20);
  },
);

it('a game whose gun another console has used since says so, and no longer that its gun is to be stopped', async () => {
  await first.playOn(1);
  await openSecond();
  first.radio.switchAdapter('off');
  // The status may be an object with a message, a plain value or nothing; this reduces it to what
  // can be compared with a text.
  const says = () => {
    const status = first.statusOf(1);
    return typeof status === 'object' ? status.message : status;
  };
  // The gun is out of reach, so the stop cannot be confirmed and the lane says so. A rejection is
  // caught here because only that text matters.
  await failureOf(first.location.laneGames.emergencyStopAll('operator_stop_all'));
  expect(says()).toBe('Остановка не подтверждена · нет связи');
  await done(second.location.laneGames.takeOver(await playedAtFirst(1)));
  await second.playOn(1);
  first.radio.switchAdapter('on');
  await passTime(10_000);
  // While `second` holds the link, `first` cannot look at the gun. Dropping it for a moment lets
  // `first` see the foreign game, and from then on the lane no longer asks for a stop.
  second.radio.switchAdapter('off');
  await until(() => says() === 'Идёт игра на другом планшете', 'a look at the gun');
  second.radio.switchAdapter('on');
  await passTime(30_000);
  expect(says()).toBe('Плату взял другой планшет');
  await done(first.location.laneGames.endWithoutBoard(first.cardOf(1)?.device as KeloDeviceSnapshot));
  await passTime(30_000);
  expect(says()).toBe('Выключена или на другом планшете');
});

/**
 * Three ways for `first` to meet the gun again. In the last one a new game follows on the same
 * gun, and the shots of the old duel must still be recorded under that duel.
 */
const returns: Readonly<Record<string, () => Promise<void>>> = {
  'once it is back in reach': async () => first.radio.switchAdapter('on'),
  'after a restart': () => first.restart(),
  'after the next game on it': async () => {
    first.radio.switchAdapter('on');
    await first.playOn(1);
  },
};

it.each(Object.keys(returns))(
  'the last shots of a gun whose game was ended elsewhere are recorded %s',
  async (when) => {
    await playDuel(first, 'duel-1');
    first.radio.switchAdapter('off');
    // These three shots exist only in the gun, as its console is out of reach. They stay
    // unrecorded there until `first` returns, although its duel is closed in the meantime.
    first.board(1).fire(3, 300);
    await openSecond();
    await done(second.location.laneGames.takeOver(await playedAtFirst(1)));
    await passTime(120_000);
    expect(first.location.laneGames.hasActiveGames).toBe(false);
    await second.die();
    await returns[when]?.();
    // Waits for exactly three, so shots recorded twice would not satisfy it either.
    await until(() => first.wire.server.world.shots.filter(isOfDuel).length === 3, 'the shots on the server');
  },
);

it('a game that its operator ended without its gun gets its last shots when that is back', async () => {
  const { world } = first.wire.server;
  await first.playOn(1);
  await first.shoot(1);
  first.radio.switchAdapter('off');
  first.board(1).fire(3, 300);
  await passTime(5000);
  const { laneGames } = first.location;
  const gun = first.user.fleet.devices.find(({ id }) => id === first.idOf(1)) as KeloDeviceSnapshot;
  await done(laneGames.endWithoutBoard(gun));
  const sale = () => [...world.games.values()].find(({ endReason }) => endReason === 'manual');
  await until(() => sale() !== undefined, 'the game on the server');
  first.board(1).fire(2, 300);
  await passTime(5000);
  first.radio.switchAdapter('on');
  await first.seen(1);
  await passTime(20_000);
  // One shot was fired in reach and three out of reach before the operator ended the game, which
  // makes 4. The two fired after the end do not belong to it, though the gun reports back only
  // later.
  expect(world.shots.filter(({ gameId }) => gameId === sale()?.id)).toHaveLength(4);
});
