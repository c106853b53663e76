/*
 * A technician's work on the places of targets is broken off at random moments, and then it must
 * be possible to finish it. In each of five rounds a deed is started, a trouble strikes while it
 * may still be running, and `finishWork` brings the console back and completes what is left. Then
 * the address and place of the boards on the bus are compared with the server's record. One
 * console and one range serve all rounds, so a round starts from whatever the earlier ones have
 * left.
 */
import { newTarget } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, expect, it } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { failureOf } from '@/features/range/testing/game-tablet';
import { drawWeather, hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { freePlace } from '@/features/targets/domain/structure-binding';
import type { TargetHubController } from '@/features/targets/hardware/application/target-hub-controller';
import { TargetPlacement } from '@/features/targets/hardware/domain';
import { WholeConsole } from '../whole-console';

let tablet: WholeConsole;
withFakeTime();
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
});

/**
 * Boards with address 0 are left out, so the deeds that draw from this list never pick one.
 */
const hung = () => (tablet.hub?.bus.targets ?? []).filter(({ address }) => address > 0);

function nextPlace() {
  const { hub, management } = tablet.location.targets;
  return freePlace(management.layout, hub.link.fleetInfo?.serialNumber, hub.targets.ordered) ?? expect.fail();
}

/** What a technician does to the places of targets. */
const deeds: Readonly<Record<string, (hub: TargetHubController, random: SeedRandom) => Promise<unknown>>> = {
  'hangs a target elsewhere': (hub, random) => hub.places.setPlacement(oneOf(random, hung()).address, nextPlace()),
  'gives a target another address': (hub, random) =>
    hub.places.addresses.changeTargetAddress(
      oneOf(random, hung()).address,
      hub.places.addresses.suggestFreeTargetAddress() ?? 0,
    ),
  'numbers a shelf': (hub, random) => {
    const onShelf = hub.targets.ordered.filter(({ placement }) => placement?.cabinet === 1 && placement.shelf === 1);
    // The random comparator shuffles the addresses, and `map` has made a new array, so the hub's
    // own list keeps its order. If the result is 3, 1, 2, target 3 gets position 1, target 1
    // position 2 and target 2 position 3.
    const order = onShelf.map(({ identity }) => identity.address).sort(() => random.next() - 0.5);
    if (order.length === 0) return Promise.resolve();
    const places = order.map(
      (address, index) => [address, new TargetPlacement({ cabinet: 1, shelf: 1, position: index + 1 })] as const,
    );
    return hub.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements: new Map(places) });
  },
  'takes a board into use': (hub) => {
    const { bus } = tablet.hub ?? expect.fail();
    const isNew = ({ location }: VirtualTarget) => location === undefined;
    // A new board is connected only when none without a location is left. One that an earlier
    // round failed to place is therefore used again, and the bus does not fill up with unplaced
    // boards.
    if (!bus.targets.some(isNew)) bus.connect(newTarget(bus.targets.length + 1));
    bus.targets.find(isNew)?.switchPower(true);
    return hub.places.provisioning.provisionFactoryTarget(
      hub.places.addresses.suggestFreeTargetAddress() ?? 0,
      nextPlace(),
    );
  },
};

const troubles: Readonly<Record<string, () => unknown>> = {
  'nothing happens': () => undefined,
  'the link breaks': () => tablet.hub?.radio.dropLink(),
  'the page is killed': () => tablet.crash(),
  'the technician signs out': () => failureOf(tablet.user.logout()),
  'the server is away': () => tablet.play({ outage: true }),
};

/** Whatever has happened: the technician comes back, and finishes what the console says is unfinished. */
async function finishWork(): Promise<void> {
  // The outage has to end first, because signing in and telling the places both need the server.
  // This also undoes the trouble that leaves the server away.
  tablet.play({ outage: false });
  await passTime(5000);
  if (tablet.screen === 'signIn') await tablet.signIn('tech');
  await tablet.atLocation('loc_arena');
  const { bus } = await tablet.withHub();
  const { hub, places } = tablet.location.targets;
  if (hub.places.unfinishedShelf) expect(await failureOf(hub.places.finishShelf())).toBeUndefined();
  // A board without a location is one whose provisioning did not get through, so it is done again
  // here, with an address and a place chosen afresh.
  if (bus.targets.some(({ location }) => location === undefined)) {
    const address = hub.places.addresses.suggestFreeTargetAddress() ?? 0;
    expect(await failureOf(hub.places.provisioning.provisionFactoryTarget(address, nextPlace()))).toBeUndefined();
  }
  // The hub may know a place before the server does, so the comparison in the test has to wait
  // until no board is untold.
  const isUntold = ({ uid }: VirtualTarget) => places.isUntold(hexUpper(uid));
  await until(() => !bus.targets.some(isUntold), 'a server that knows all places');
}

/**
 * Written in the same form as `real` in the test, such as `№3 1-2-1` for address 3 in cabinet 1,
 * shelf 2, position 1. A board that no place on the server holds gives undefined.
 */
function recordOf({ uid }: VirtualTarget): string | undefined {
  for (const cabinet of tablet.wire.server.world.cabinets.values()) {
    for (const shelf of cabinet.shelves) {
      const target = shelf.targets.find(({ hardwareUid }) => hardwareUid === hexUpper(uid));
      if (target) return `№${target.busAddress} ${cabinet.number}-${shelf.number}-${target.number}`;
    }
  }
  return undefined;
}

it.each(seedsToPlay({ usual: 3 }))(
  'evening %i: work on the places of targets that breaks off can be finished, and the server learns of it',
  async (seed) => {
    hearLog();
    const random = new SeedRandom(seed);
    tablet = await WholeConsole.signedIn('tech');
    tablet.weather = drawWeather(random);
    await tablet.withHub();
    const log: string[] = [];
    for (let round = 0; round < 5; round += 1) {
      const [deed, trouble] = [oneOf(random, Object.keys(deeds)), oneOf(random, Object.keys(troubles))];
      log.push(`${deed}, ${trouble}`);
      const work = deeds[deed]?.(tablet.location.targets.hub, random) ?? expect.fail();
      // The deed is not awaited yet and may fail while time passes. This handler keeps that from
      // being reported as an unhandled rejection, and `work` itself still rejects for `failureOf`
      // below.
      work.catch(() => undefined);
      await passTime(random.between(0, 2000));
      await troubles[trouble]?.();
      // After a crash the deed is not waited for, so the round does not depend on the killed page
      // ever settling it.
      if (trouble !== 'the page is killed') await failureOf(work);
      await finishWork().catch((error) => expect(error, log.join('; ')).toBeUndefined());
      const real = ({ address, location }: VirtualTarget) =>
        `№${address} ${location?.cabinet}-${location?.shelf}-${location?.position}`;
      // The fifth board of the range is no record of the server until somebody places it.
      const known = hung().filter((board) => recordOf(board) !== undefined || board.address !== 5);
      // A board at another address than 5 stays in the list even without a record, and then
      // undefined against its real place fails the test. The log names every deed and trouble so
      // far.
      expect(known.map(recordOf), log.join('; ')).toEqual(known.map(real));
    }
  },
);
