/*
 * Checks how consoles share three guns when the browser of one hears no advertisements and knows
 * only the guns somebody chose. `open` starts a simulated console and `openDeaf` also makes the
 * choices; handing the `yard` of one console to another puts both among the same boards. Time is
 * fake, so links come and go only while a test lets it pass.
 */
import { afterEach, expect, it } from 'vitest';
import { DeafCentral } from '@/platform/sim/testing/deaf-central';
import { weathers } from '@/platform/sim/weather';
import { withFakeTime } from '../testing/fake-time';
import { passing, passTime, SimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();

const guns = [1, 2, 3];
const ordinary = { weather: () => weathers.ordinary };
const consoles: SimulatedFleet[] = [];
// `splice(0)` empties the list while handing out its consoles, so the next test does not dispose
// them again.
afterEach(() => {
  for (const { fleet } of consoles.splice(0)) fleet.dispose();
});

/**
 * Options come after the ordinary weather, so a test can replace it. The start is not awaited: the
 * caller moves the clock on itself.
 */
function open(options: ConstructorParameters<typeof SimulatedFleet>[0]): SimulatedFleet {
  const console_ = new SimulatedFleet({ ...ordinary, ...options });
  consoles.push(console_);
  void console_.fleet.start();
  console_.fleet.keepForGames({ all: new Set(), paused: new Set(), unread: new Set() });
  return console_;
}

/** Its browser hears nobody: it knows only which guns somebody has chosen. */
async function openDeaf(options: ConstructorParameters<typeof SimulatedFleet>[0] = {}): Promise<SimulatedFleet> {
  const deaf = open({ Radio: DeafCentral, ...options });
  // The guns are chosen one after another, at 1, 2 and 3 seconds. It returns right after the last
  // choice, so a test that needs the links must wait for them.
  for (const number of guns) {
    await passTime(1000);
    (deaf.radio as DeafCentral).choose(deaf.id(number));
  }
  return deaf;
}

function readyAt(console_: SimulatedFleet): readonly number[] {
  return guns.filter((number) => console_.isReady(number));
}

/** The browser listens, and hears nobody all the same. */
class DeafNow extends DeafCentral {
  override readonly hears = true;
}

it.each([
  ['has', DeafCentral],
  ['has for now', DeafNow],
])('%s its guns as long as somebody works there, and the others know that', async (_, Radio) => {
  const deaf = await openDeaf({ Radio });
  const other = open({ yard: deaf.yard });
  await until(() => readyAt(deaf).length === guns.length, 'all guns');
  await passTime(5000);
  // Sixty checks, one a second. The time is part of the compared value, so a failure shows in
  // which second a gun changed hands.
  for (let time = 0; time < 60_000; time += 1000) {
    await passTime(1000);
    expect([time, readyAt(deaf), readyAt(other)]).toEqual([time, guns, []]);
  }
  // The other console is never told to stop, yet it gets the guns only while this one does not
  // serve, and loses them when it serves again.
  deaf.fleet.serve(false);
  await until(() => readyAt(other).length === guns.length, 'all guns at the other console');
  deaf.fleet.serve(true);
  await until(() => readyAt(deaf).length === guns.length, 'all guns again');
});

it('finds out with its first gun whether it hears: all may have had a link when it was opened', async () => {
  const deaf = open({ Radio: DeafNow });
  await passTime(1000);
  const links: boolean[] = [];
  // Listening starts before the choice, or the first link would be missed. The expected order is a
  // link, its loss, and a second link that stays.
  deaf.board(1).radio.linkChanged.listen((isLinked) => links.push(isLinked));
  (deaf.radio as DeafCentral).choose(deaf.id(1));
  await passTime(10_000);
  expect(links).toEqual([true, false, true]);
});

it('leaves guns to the others that are none of its location', async () => {
  const deaf = await openDeaf();
  // Only gun 1 has this serial number, so 2 and 3 must be let go although they were chosen here.
  // The 20 seconds further on show that they are not taken back.
  deaf.fleet.welcomeOnly(new Set(['PLX-0001']));
  const other = open({ yard: deaf.yard });
  await until(() => [2, 3].every((number) => other.isReady(number)), 'the free guns');
  await passTime(20_000);
  expect(guns.filter((number) => deaf.board(number).connected)).toEqual([1]);
});

it('has its gun in the morning though others were left switched off', async () => {
  const deaf = open({ Radio: DeafCentral });
  await passTime(1000);
  // The two absent guns are also chosen first, so gun 3 gets its link within 15 seconds only if
  // calling them does not block it.
  for (const number of [1, 2]) deaf.board(number).moveInRange(false);
  for (const number of guns) (deaf.radio as DeafCentral).choose(deaf.id(number));
  await passTime(15_000);
  expect(deaf.isReady(3)).toBe(true);
});

it('calls guns that are off without keeping the others', async () => {
  const deaf = await openDeaf();
  await until(() => readyAt(deaf).length === guns.length, 'all guns');
  for (const number of [1, 2]) deaf.board(number).moveInRange(false);
  // At first they may have lost their links only for a moment.
  await passTime(10_000);
  // A round takes 4.7 + 7 = 11.7 seconds, so twenty cover almost four minutes of calls to the
  // absent guns. Gun 3 loses its link in each and has seven seconds to return.
  for (let round = 0; round < 20; round += 1) {
    await passTime(4700);
    deaf.board(3).dropLink();
    await passTime(7000);
    expect([round, deaf.board(3).connected]).toEqual([round, true]);
  }
});

it('calls a live gun that is away without keeping the others', async () => {
  const deaf = await openDeaf();
  await until(() => readyAt(deaf).length === guns.length, 'all guns');
  for (const number of [1, 2]) {
    const deviceId = deaf.id(number);
    await passing(deaf.fleet.prepareSourceShotCapture({ deviceId }));
    await passing(deaf.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
  }
  // Gun 2 leaves with its game started, which makes it one worth calling. Guns 1, in a game, and
  // 3, idle, must still be back five seconds after each loss.
  deaf.board(2).moveInRange(false);
  for (let round = 0; round < 20; round += 1) {
    await passTime(4700);
    for (const number of [1, 3]) deaf.board(number).dropLink();
    await passTime(5000);
    expect([round, ...[1, 3].map((number) => deaf.board(number).connected)]).toEqual([round, true, true]);
  }
});
