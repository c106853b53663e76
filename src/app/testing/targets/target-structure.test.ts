/*
 * Checks that the places of targets agree between the boards, the console and the server, even
 * when the server is away, the page is killed or a location has no structure yet. Each test gets
 * its own console on simulated time, which is ended before its hub is switched off. Places are
 * changed through the hub controller or directly in the server's world, and then read back from
 * another side. `places.open` shows which changes the server has still to learn.
 */
import { newTarget } from '@sim/hub/seed-hub';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { TargetLayoutTemplate } from '@/features/range/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { placesOf } from '@/features/targets/domain/structure-binding';
import type { TargetHubController } from '@/features/targets/hardware/application/target-hub-controller';
import { TargetPlacement } from '@/features/targets/hardware/domain';
import { WholeConsole } from '../whole-console';

let tablet: WholeConsole;

withFakeTime();

beforeEach(() => {
  tablet = new WholeConsole();
});
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
});

/** Long enough to be noticed. */
async function serverGoesAndComes(): Promise<void> {
  tablet.play({ outage: true });
  await passTime(60_000);
  tablet.play({ outage: false });
  // Gives the console time to notice that the server is back and to ask it again.
  await passTime(30_000);
}

it('a location whose targets the server could not name at first finds its hub later, and what others have changed', async () => {
  // The failure is answered once, so the first request for the layout fails and a later one can
  // succeed.
  const failure = { status: 503, code: 'unavailable', message: 'Сервис временно недоступен.', times: 1 };
  tablet.play({ fail: { 'target.layout': failure } });
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await serverGoesAndComes();
  await tablet.withHub();

  const [cabinet] = tablet.wire.server.world.cabinets.values();
  const [before, after] = [cabinet?.shelves[0]?.targets[0], cabinet?.shelves[1]?.targets[2]];
  if (!before || !after) throw new Error('The range has no such places.');
  // The identifiers are copied before they are erased from the old place; the other way round they
  // would be lost. The change is made in the server's world, so the console can learn of it only
  // by loading the layout again.
  Object.assign(after, { hardwareUid: before.hardwareUid, busAddress: before.busAddress });
  Object.assign(before, { hardwareUid: undefined, busAddress: undefined });
  await serverGoesAndComes();
  const shown = tablet.location.targets.management.layout?.cabinets[0]?.shelves[1]?.targets[2];
  expect(shown?.hardwareUid).toBe(after.hardwareUid);
});

/** Each way of placing a board, for one that hangs in the first cabinet. */
const at = (shelf: number, position: number) => new TargetPlacement({ cabinet: 2, shelf, position });
/**
 * The keys serve both as test names and for looking up the action, and `'is taken into use'` is
 * compared literally below, so renaming it takes a change in both places. The first three ways act
 * on board 1, the last on a new board 7.
 */
const ways: Readonly<Record<string, (hub: TargetHubController) => Promise<unknown>>> = {
  'is hung elsewhere': (hub) => hub.places.setPlacement(1, at(1, 1)),
  'gets another address': (hub) => hub.places.addresses.changeTargetAddress(1, 9),
  'is numbered with its shelf': (hub) =>
    hub.places.applyAutoNumberingShelf({ cabinet: 2, shelf: 1, placements: new Map([[1, at(1, 2)]]) }),
  'is taken into use': (hub) => hub.places.provisioning.provisionFactoryTarget(7, at(2, 2)),
};

it.each(Object.keys(ways))(
  'the server learns of a target that %s without it, though the page is killed meanwhile',
  async (way) => {
    await tablet.signIn('tech');
    await tablet.atLocation('loc_arena');
    const { bus } = await tablet.withHub();
    // Board 7 is not on the bus yet and is connected below, while `targets[0]` already hangs
    // there.
    const board = way === 'is taken into use' ? newTarget(7) : bus.targets[0];
    if (!board) throw new Error('The hub has no targets.');
    if (!bus.targets.includes(board)) bus.connect(board);
    board.switchPower(true);
    // The server did not know yet where one of the others hangs.
    await passTime(3000);
    // The outage starts before the change, so exactly one change is left open for the server.
    tablet.play({ outage: true });
    await done(ways[way]?.(tablet.location.targets.hub) ?? expect.fail());
    await passTime(30_000);
    expect(tablet.location.targets.places.open).toHaveLength(1);

    // The page dies while the server is still away, so the open change has to survive the start of
    // a new page to be told at all.
    await tablet.crash();
    tablet.play({ outage: false });
    await tablet.atLocation('loc_arena');
    await tablet.withHub();
    await passTime(30_000);
    expect(tablet.location.targets.places.open).toEqual([]);
    const cabinet = [...tablet.wire.server.world.cabinets.values()].find(
      ({ number }) => number === board.location?.cabinet,
    );
    // Shelves and positions count from 1 and the lists from 0: shelf 2, position 2 is
    // `shelves[1].targets[1]`. A board without a location gives index -1, finds nothing and fails
    // the comparison below.
    const place = cabinet?.shelves[(board.location?.shelf ?? 0) - 1]?.targets[(board.location?.position ?? 0) - 1];
    // The server is compared with what the board itself holds now, so a changed address must have
    // arrived too.
    expect(place).toMatchObject({ hardwareUid: hexUpper(board.uid), busAddress: board.address });
  },
);

it('at a new location the structure comes first, and boards that hung before get their places in it', async () => {
  await tablet.signIn('tech');
  await tablet.atLocation('loc_arena');
  await done(tablet.user.workspace.selectLocation('loc_north'));
  await tablet.atLocation('loc_north');
  const { bus } = await tablet.withHub();
  const { hub, management, places } = tablet.location.targets;
  const place = (position: number) =>
    hub.places.setPlacement(1, new TargetPlacement({ cabinet: 1, shelf: 1, position }));
  // Before there is a structure, placing a board is refused with a request to create one.
  expect(await failureOf(place(4))).toMatchObject({ message: expect.stringMatching(/^Сначала создайте структуру/) });
  await done(
    management.createDefault(new TargetLayoutTemplate({ cabinetCount: 1, shelvesPerCabinet: 2, targetsPerShelf: 4 })),
  );
  // No board is placed by hand here: the five that hang already have to be bound to the new places
  // on their own.
  await until(
    () => placesOf(management.layout).filter(({ target }) => target.hardwareUid).length === 5,
    'known boards',
  );
  expect(places.open).toEqual([]);
  // The shelf was created with four places, so position 5 is refused by name, while position 4 is
  // accepted at the end.
  expect(await failureOf(place(5))).toMatchObject({ message: expect.stringContaining('нет места 1-1-5') });
  expect(bus.targets[0]?.location).toMatchObject({ shelf: 1, position: 1 });
  await done(place(4));
});

it('a shelf whose numbering was cut off by a killed page is named at the next start, and can be finished', async () => {
  await tablet.signIn('tech');
  await tablet.atLocation('loc_arena');
  const { bus, radio } = await tablet.withHub();
  // Slow answers stretch the numbering, so that the page can be killed in the middle of it.
  radio.faults.answerDelayMs = 60;
  // Pairs addresses with places in the order given: address 2 gets position 1, address 3 position
  // 2 and address 1 position 3.
  const placements = new Map([2, 3, 1].map((address, index) => [address, at(1, index + 1)]));
  const numbering = tablet.location.targets.hub.places.applyAutoNumberingShelf({ cabinet: 2, shelf: 1, placements });
  // The page is killed under this promise. Without a handler its rejection would go unhandled, and
  // the test run would report that as an error.
  numbering.catch(() => undefined);
  // A board without a place shows that the numbering has begun and is not finished, which is the
  // moment to kill the page.
  await until(() => bus.targets.some(({ location }) => location === undefined), 'a target without a place');
  await tablet.crash();
  radio.faults.answerDelayMs = 0;

  await tablet.atLocation('loc_arena');
  await tablet.withHub();
  const { hub } = tablet.location.targets;
  expect(hub.places.unfinishedShelf).toMatchObject({ cabinet: 2, shelf: 1 });
  await done(hub.places.finishShelf());
  expect(hub.places.unfinishedShelf).toBeUndefined();
  // The boards are looked up in the same order of addresses as above, so the positions must read
  // 1, 2, 3.
  const places = [2, 3, 1].map((address) => bus.targets.find((target) => target.address === address)?.location);
  expect(places).toEqual([1, 2, 3].map((position) => ({ cabinet: 2, shelf: 1, position })));
});
