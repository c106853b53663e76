/*
 * Puts several simulated consoles on one shared yard of boards and checks what each of them says
 * about a gun that is free, taken, switched off or out of reach. Before each test two consoles are
 * opened one after the other, and both must hold boards 1 to 3 before it begins. The tests then
 * move the clock by hand, so the order of calls and passed milliseconds is the timetable of the
 * hall. Further consoles join the same yard inside single tests, which dispose of them themselves;
 * only the first two are disposed of afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { weathers } from '@/platform/sim/weather';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passing, passTime, SimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();

const boards = [1, 2, 3];
let counter: SimulatedFleet;
let phone: SimulatedFleet;

beforeEach(async () => {
  counter = new SimulatedFleet({ weather: () => weathers.ordinary });
  // The yard is handed on so that both consoles deal with the same boards. With a yard of its own
  // the phone would have nobody to share with, and the tests would prove nothing.
  phone = new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary });
  for (const console_ of [counter, phone]) {
    await open(console_);
    await hasAll(console_);
  }
  await passTime(5000);
});
afterEach(() => {
  counter.fleet.dispose();
  phone.fleet.dispose();
});

async function open({ fleet }: SimulatedFleet): Promise<void> {
  void fleet.start();
  // Three empty sets: no game lays claim to a board, so all of them count as free here. This is
  // said right after the start was called, without waiting for it to complete.
  fleet.keepForGames({ all: new Set(), paused: new Set(), unread: new Set() });
  await passTime(500);
}

function held(console_: SimulatedFleet): readonly number[] {
  // Filtering keeps the order of `boards`, so the result can be compared with it directly, and
  // equal lengths already mean equal lists.
  return boards.filter((number) => console_.isReady(number));
}

function hasAll(console_: SimulatedFleet): Promise<void> {
  return until(() => held(console_).length === boards.length, 'all boards');
}

/** A game, which is over. */
async function playOn(console_: SimulatedFleet, number: number): Promise<void> {
  const deviceId = console_.id(number);
  const request = { deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 };
  // The capture encloses the game: it is prepared before the start and finished after the stop.
  // Tests that leave out the last two calls leave the gun in somebody's hands.
  await passing(console_.fleet.prepareSourceShotCapture({ deviceId }));
  await passing(console_.fleet.startGame(request));
  await passing(console_.fleet.stopGame(deviceId));
  await passing(console_.fleet.finishSourceShotCapture(deviceId));
}

/** All the time, as every card shows it. */
async function stayAtHand(consoles: readonly SimulatedFleet[], forMs: number): Promise<void> {
  // Looks once after each quarter of a second: 3500 ms make 14 looks, 300,000 ms make 1200. A card
  // that flickers between two looks goes unnoticed unless the change lasts until the next one.
  for (let time = 0; time < forMs; time += 250) {
    await passTime(250);
    // `time` stands on both sides and so cannot fail; it is there to show in the message when a
    // card has changed.
    expect([time, ...consoles.map(held)]).toEqual([time, ...consoles.map(() => boards)]);
  }
}

it('every console has the free guns at hand, whoever looks at them, and no card changes', async () => {
  await stayAtHand([counter, phone], 300_000);
  // The newcomer is left out of the steady check while it settles. What counts in that minute is
  // that its arrival, and later its leaving, disturbs no card of the other two.
  const third = new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary });
  await open(third);
  await stayAtHand([counter, phone], 60_000);
  expect(held(third)).toEqual(boards);
  third.fleet.dispose();
  await stayAtHand([counter, phone], 60_000);
});

it('whoever wants a free gun has it at once, and leaves it to the others soon afterwards', async () => {
  for (const console_ of [counter, phone, counter, phone]) {
    await playOn(console_, 1);
    // The next customer may stand at the same counter.
    await passTime(20_000);
    expect([counter, phone].map(held)).toEqual([boards, boards]);
  }
  // All three guns restart at the same moment. The cards may change during the next 15 s and must
  // stand still after that.
  for (const number of boards) counter.board(number).powerCycle();
  await passTime(15_000);
  await stayAtHand([counter, phone], 60_000);
});

it('a gun that somebody only thinks of choosing has its link ready, and no other counter misses it', async () => {
  await passTime(15_000);
  counter.fleet.reachAhead(counter.id(1));
  await passTime(1000);
  expect(counter.board(1).connected).toBe(true);
  // The link may go at any time within these 3.5 s, but must be gone at their end, 4.5 s after the
  // hint. The cards must not show that it goes.
  await stayAtHand([counter, phone], 3500);
  expect(counter.board(1).connected).toBe(false);
});

it('no card shows a gun as ready that was put away, also when no other one is heard', async () => {
  await passTime(15_000);
  // Starts out full, so the test also fails if the listener is not called at all.
  let onCards = boards;
  // Keeps what the last notification showed. A fleet that changed its mind without telling its
  // listeners would leave the old list here, as it would on a real card.
  counter.fleet.listen(() => {
    onCards = [...held(counter)];
  });
  // Number 4 is not among the boards compared. It is switched off too, so that it cannot be heard
  // while the others are silent.
  for (const number of [1, 2, 3, 4]) counter.board(number).switchPower(false);
  await passTime(10_000);
  expect(onCards).toEqual([]);
});

it('a gun that was live for two seconds when its counter died is found by the other one', async () => {
  const deviceId = phone.id(1);
  await passTime(15_000);
  await passing(phone.fleet.prepareSourceShotCapture({ deviceId }));
  await passing(phone.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
  await passTime(2000);
  phone.kill();
  await passTime(10_000);
  expect(counter.device(1).playedElsewhere).toBe(true);
  // Whoever looks at it again and again takes that for no new game of others.
  const seen = new Set<number>();
  counter.fleet.listen(() => seen.add(counter.fleet.gunsOfOthers));
  await passTime(60_000);
  expect([...seen]).toEqual([1]);
});

it('a gun at the far end of the hall, each of whose answers takes 1.5 s, is sold in time', async () => {
  // It was sold at the other counter before.
  await playOn(phone, 1);
  await passTime(20_000);
  // Set only after the phone's game, which therefore runs at the usual speed. The slow answers hit
  // the sale at this counter alone.
  counter.board(1).faults.answerDelayMs = 1500;
  const deviceId = counter.id(1);
  // Not awaited yet: the clock has to move on first. The 25 s below are the time within which the
  // sale must succeed.
  const outcomes = outcome(counter.fleet.prepareSourceShotCapture({ deviceId }));
  await passTime(25_000);
  expect(await outcomes).toBe('done');
});

it('of two people who want a gun at the same moment one gets it, and the other one learns why not', async () => {
  // `map` calls both consoles before any time passes, so neither has a head start.
  const outcomes = [counter, phone].map((console_) =>
    outcome(console_.fleet.prepareSourceShotCapture({ deviceId: console_.id(1) })),
  );
  await passTime(20_000);
  // Who wins is left open, hence the sorting. Latin letters sort before Cyrillic ones, so 'done'
  // comes first in either case.
  expect((await Promise.all(outcomes)).toSorted()).toEqual(['done', 'Плата выключена или на связи с другим планшетом']);
});

it('a counter that heard nobody for a while leaves the guns to the others again', async () => {
  const dark = new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary });
  // Read anew for each advertisement, so changing it later takes effect on the running scan
  // without wrapping it again.
  let isAssumed = true;
  // Bound before the spy replaces it; otherwise the replacement would call itself.
  const scan = dark.air.scan.bind(dark.air);
  vi.spyOn(dark.air, 'scan').mockImplementation((listener) => scan((heard) => listener({ ...heard, isAssumed })));
  await open(dark);
  // While all it hears is marked as assumed, this counter keeps links to all three guns. That is
  // the state from which it has to find its way back.
  await until(() => boards.every((number) => dark.board(number).connected), 'all guns at one counter');
  isAssumed = false;
  await passTime(60_000);
  for (const console_ of [counter, phone, dark]) await hasAll(console_);
  await stayAtHand([counter, phone, dark], 60_000);
  dark.fleet.dispose();
});

it('a free gun that falls silent was sold elsewhere, and one that loses its link here was switched off', async () => {
  await passing(counter.fleet.prepareSourceShotCapture({ deviceId: counter.id(2) }));
  counter.board(2).switchPower(false);
  await passTime(10_000);
  // The link to board 2 was held here when the power went, so its silence is not put down to
  // another console.
  expect(counter.fleet.gunsOfOthers).toBe(0);
  const deviceId = phone.id(1);
  // It was carried out of the hall for a minute before.
  phone.board(1).moveInRange(false);
  // The minute out of range comes first to show that an earlier absence does not spoil the later
  // verdict: the gun is back for 20 s before it is sold.
  await passTime(60_000);
  phone.board(1).moveInRange(true);
  await passTime(20_000);
  await passing(phone.fleet.prepareSourceShotCapture({ deviceId }));
  await passing(phone.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
  await passTime(5000);
  expect(counter.fleet.gunsOfOthers).toBe(1);
  await passing(phone.fleet.stopGame(deviceId));
  await passing(phone.fleet.finishSourceShotCapture(deviceId));
  await passTime(20_000);
  // Once the phone has finished with the gun it has to drop out of the count again; the count is
  // no running total.
  expect(counter.fleet.gunsOfOthers).toBe(0);
});

it('a gun that lost its link here with Bluetooth switched off may be sold elsewhere meanwhile', async () => {
  await passing(counter.fleet.prepareSourceShotCapture({ deviceId: counter.id(1) }));
  // The counter has finished with the gun before its radio goes off, so it has no claim left when
  // the phone sells it.
  await passing(counter.fleet.finishSourceShotCapture(counter.id(1)));
  counter.radio.switchAdapter('off');
  await passTime(20_000);
  const deviceId = phone.id(1);
  await passing(phone.fleet.prepareSourceShotCapture({ deviceId }));
  await passing(phone.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
  counter.radio.switchAdapter('on');
  await passTime(10_000);
  expect(counter.fleet.mayBeElsewhere('PLX-0001')).toBe(true);
});

it('a counter that opens has the free guns within two seconds', async () => {
  const late = new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary });
  await open(late);
  // Together with the 500 ms that `open` lets pass, these make the two seconds of the title.
  await passTime(1500);
  expect(held(late)).toEqual(boards);
  late.fleet.dispose();
});

it('what a gun allows that somebody has just taken nobody says at the other counter', async () => {
  await passTime(15_000);
  const deviceId = phone.id(1);
  await passing(phone.fleet.prepareSourceShotCapture({ deviceId }));
  await passing(phone.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
  await passTime(1000);
  // Board 2 is the control: it is still heard, so the silence of board 1 is not the counter's own
  // deafness.
  expect([1, 2].map((number) => counter.device(number).isSilent)).toEqual([true, false]);
  await passTime(5000);
  expect(counter.device(1)).toMatchObject({ limits: undefined });
});

it.each([1000, 10_000])(
  'a gun that has unlocked itself after %i ms without power never looks blocked',
  async (offMs) => {
    const gun = counter.board(1);
    await passing(counter.fleet.prepareSourceShotCapture({ deviceId: counter.id(1) }));
    await passing(counter.fleet.setInitialShots(counter.id(1), 5));
    await passing(counter.fleet.finishSourceShotCapture(counter.id(1)));
    await passTime(40_000);
    gun.switchPower(false);
    await passTime(offMs);
    gun.switchPower(true);
    await passTime(1000);
    // A silent card claims nothing, and limits that are not known are not 0, so neither counts as
    // looking blocked.
    const looksBlocked = ({ isSilent, limits }: KeloDeviceSnapshot) => !isSilent && limits?.shots === 0;
    for (let time = 0; time < 40_000; time += 250) {
      await passTime(250);
      const areBlocked = [counter, phone].map((console_) => looksBlocked(console_.device(1)));
      expect([time, ...areBlocked]).toEqual([time, false, false]);
    }
    // Cards that stayed silent throughout would pass the loop above. Here both consoles must
    // really have read the 5 shots that were set as the initial ones.
    expect([counter, phone].map((console_) => console_.device(1).limits?.shots)).toEqual([5, 5]);
  },
);

it('counters that look slowly at a gun that unlocks itself do not look in turns for ever', async () => {
  const gun = counter.board(1);
  gun.faults.answerDelayMs = 100;
  gun.initialShots = 5;
  gun.switchPower(false);
  await passTime(12_000);
  gun.switchPower(true);
  await passTime(60_000);
  let looks = 0;
  // Listens only after the gun has been back for a minute, so the looks just after switching on
  // are not counted. Only links that come up count, not those that go.
  gun.radio.linkChanged.listen((isLinked) => {
    if (isLinked) looks += 1;
  });
  await passTime(300_000);
  // The looks of both counters together: 20 in 300 s are one every 15 s on average.
  expect(looks).toBeLessThanOrEqual(20);
});

it('a gun without a memory is left to its player, though he fires while it is looked at', async () => {
  const gun = counter.board(1);
  gun.fit('countersOnly');
  await passTime(40_000);
  await passing(
    phone.fleet.startGame({ deviceId: phone.id(1), semiAutomaticOnly: false, shots: 250, timeSeconds: 255 }),
  );
  gun.fire(250, 50);
  await passTime(5000);
  phone.radio.switchAdapter('off');
  await passTime(8000);
  expect(counter.device(1).playedElsewhere).toBe(true);
});

it.each([0, 200, 400])(
  'no counter is sure of a free gun that somebody has taken at another one: %i ms later',
  async (ms) => {
    // The extra 0, 200 or 400 ms shift the sale against whatever the counter is doing at that
    // moment.
    await passTime(15_000 + ms);
    const deviceId = phone.id(1);
    await passing(phone.fleet.prepareSourceShotCapture({ deviceId }));
    await passing(phone.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 }));
    for (let time = 500; time < 10_000; time += 50) {
      // The first step is 500 ms long and the others 50 ms, so the first half second is not
      // judged. From 500 to 9950 that makes 190 looks.
      await passTime(time === 500 ? 500 : 50);
      // The card may go on saying ready as long as the fleet admits its doubt; only both together
      // would mislead somebody.
      const isSure = counter.isReady(1) && !counter.fleet.isInDoubt(counter.id(1));
      expect([time, isSure]).toEqual([time, false]);
    }
  },
);

it.each<[string, (console_: SimulatedFleet) => void]>([
  [
    'are hardly heard',
    ({ air }) => {
      const scan = air.scan.bind(air);
      let heard = 0;
      vi.spyOn(air, 'scan').mockImplementation((listener) =>
        scan((advertisement) => {
          heard += 1;
          // Lets the 7th, 14th, 21st advertisement through and swallows the six before each.
          if (heard % 7 === 0) listener(advertisement);
        }),
      );
    },
  ],
  [
    'answer slowly',
    (console_) => {
      for (const number of boards) console_.board(number).faults.answerDelayMs = 600;
    },
  ],
])('nobody links free guns again and again that %s', async (_, make) => {
  const consoles = [1, 2].map(() => new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary }));
  for (const console_ of consoles) {
    // Comes before `open`, so that the console meets the bad conditions from its start.
    make(console_);
    await open(console_);
    await passTime(30_000);
  }
  // All have met the newcomers.
  await passTime(180_000);
  const links = vi.fn();
  // Called for links that come up and for links that go, so 0 calls mean that no link changed in
  // 300 s, while the cards still show all boards.
  for (const number of boards) counter.board(number).radio.linkChanged.listen(links);
  await passTime(300_000);
  expect([links.mock.calls.length, ...consoles.map(held)]).toEqual([0, boards, boards]);
  for (const { fleet } of consoles) fleet.dispose();
});
