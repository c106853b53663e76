/*
 * Plays a technician who sets up a simulated range while things go wrong, and checks that nothing
 * reported as done is lost. A round picks a deed and a trouble at random, waits for the deed to
 * end, cuts the power of all boards and looks at what they still remember. Then the trouble is
 * ended, and the boards are compared with the console's nodes and with a map that stands for the
 * server. The boards themselves are the truth in these comparisons.
 */
import { newTarget } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { refusal } from '@/core/api';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { weathers } from '@/platform/sim/weather';
import type { UntoldPlaces } from '../../../application/untold-places';
import { placesOf } from '../../../testing/told-places';
import { TargetPlacement } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';
import { endTroubles, hubTroubles } from '../../testing/hub-troubles';

const at = (cabinet: number, position: number) => new TargetPlacement({ cabinet, shelf: 1, position });
const placeOf = ({ location }: VirtualTarget) => location && new TargetPlacement(location).key;

/**
 * A deed has begun when it is returned; isDone is asked later, after the loss of power, and
 * therefore reads the board anew.
 */
interface Deed {
  readonly work: Promise<unknown>;
  /** What the boards remember when the console says that it is done. */
  readonly isDone: () => boolean;
}

/** What a technician does who sets up a range. */
const deeds: Readonly<Record<string, (console: ConsoleHub, random: SeedRandom) => Deed>> = {
  new: ({ controller, range }) => {
    const { bus } = range.hub;
    // A board still at address 0, perhaps left by a deed that failed, is used again before a new
    // one is connected. So failed rounds do not pile up unaddressed boards.
    const board = bus.targets.find(({ address }) => address === 0) ?? newTarget(bus.targets.length + 1);
    if (!bus.targets.includes(board)) bus.connect(board);
    board.switchPower(true);
    const address = controller.places.addresses.suggestFreeTargetAddress() ?? 0;
    const work = controller.places.provisioning.provisionFactoryTarget(address, at(2, address));
    return { work, isDone: () => board.address === address && placeOf(board) === at(2, address).key };
  },
  move: ({ controller, range }, random) => {
    const board = oneOf(random, hung(range.hub.bus.targets));
    const address = controller.places.addresses.suggestFreeTargetAddress() ?? 0;
    return {
      work: controller.places.addresses.changeTargetAddress(board.address, address),
      isDone: () => board.address === address,
    };
  },
  number: ({ controller, range }, random) => {
    // Boards drop out at random, and the rest are numbered without gaps: if those at 2, 5 and 6
    // are chosen, they get positions 1, 2 and 3 of shelf 1.
    const boards = hung(range.hub.bus.targets).filter(() => random.next() < 0.6);
    const placements = new Map(boards.map(({ address }, index) => [address, at(1, index + 1)]));
    const work = controller.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements }).then((silent) => {
      // Boards that stayed silent make the deed a failure. Otherwise isDone would be demanded of
      // boards that were never reached.
      if (silent.length > 0) throw new Error('Not all of them answer.');
    });
    return { work, isDone: () => boards.every((board, index) => placeOf(board) === at(1, index + 1).key) };
  },
};

const hung = (boards: readonly VirtualTarget[]) => boards.filter(({ address }) => address > 0);

withFakeTime();

it.each(seedsToPlay({ usual: 4 }))(
  'range %i: what is said to be done outlives a loss of power, and console and server know where every board hangs',
  async (seed) => {
    hearLog();
    const random = new SeedRandom(seed);
    const server = new Map<string, string>();
    // Must read like the text that the server map gets below: board 7 in cabinet 2, shelf 1,
    // position 7 is "№7 2:1:7". The comparison thus rests on the placement key having that form.
    const record = (board: VirtualTarget) => `№${board.address} ${placeOf(board)}`;
    // Declared ahead of the console because the placing callback needs it, while placesOf needs
    // the console's controller. Until it is set, the callback notes nothing.
    let places: UntoldPlaces | undefined;
    const console = await ConsoleHub.open({
      weather: weathers.ordinary,
      placing: async (board) => places?.note(board),
    });
    const { controller, range } = console;
    places = await placesOf(controller, async (place) => {
      // About one report in five fails, so a place has to stay noted until the server has really
      // taken it.
      if (random.next() < 0.2) throw refusal('transport_error', 'Нет связи с сервером.');
      const { cabinetNumber, shelfNumber, targetNumber, rs485Address, hardwareUid } = place;
      server.set(hardwareUid, `№${rs485Address} ${cabinetNumber}:${shelfNumber}:${targetNumber}`);
    });
    const { bus } = range.hub;
    for (const board of bus.targets) server.set(hexUpper(board.uid), record(board));
    const log: string[] = [];
    for (let round = 0; round < 6; round += 1) {
      range.hub.radio.faults.answerDelayMs = 25;
      const trouble = oneOf(random, Object.keys(hubTroubles));
      // The trouble strikes up to 900 ms after the deed begins, so it can hit any step of it. If
      // the deed ends earlier, the timer is cleared and the round passes without it.
      const timer = setTimeout(() => hubTroubles[trouble]?.(range, random), random.between(0, 900));
      const name = oneOf(random, Object.keys(deeds));
      const { work, isDone } = deeds[name]?.(console, random) ?? expect.fail();
      const end = await outcome(work, 300_000);
      clearTimeout(timer);
      log.push(`${name} (${trouble}): ${typeof end === 'string' ? end : 'done'}`);
      // All boards are off together before the first comes on again, so what isDone sees has
      // outlived the loss of power.
      for (const on of [false, true]) for (const board of bus.targets) board.switchPower(on);
      // A text as outcome means that the deed was refused or failed. Then nothing is demanded of
      // the board, but console and server must still agree with it below.
      if (typeof end !== 'string') expect(isDone(), log.join(', ')).toBe(true);

      endTroubles(range);
      const shown = () =>
        [...controller.targets.nodes].map(([address, { online, placement }]) => [address, online, placement?.key]);
      const real = () => hung(bus.targets).map((board) => [board.address, true, placeOf(board)]);
      const isShown = () => controller.link.phase === 'ready' && `${shown().sort()}` === `${real().sort()}`;
      // When the wait runs out, the lists are compared once more so that the failure shows the
      // differing boards and the log of rounds.
      await console.until(isShown, 120_000).catch(() => expect(shown().sort(), log.join(', ')).toEqual(real().sort()));
      // Telling may fail by chance, so it is tried up to 50 times; what is still open after that
      // counts as stuck and is printed in full.
      for (let i = 0; places.open.length > 0 && i < 50; i++) await outcome(places.tell());
      if (places.open.length > 0)
        throw new Error(
          log.join(', ') +
            JSON.stringify([
              places.open,
              shown(),
              controller.targets.busyAddress,
              bus.targets.map((b) => [hexUpper(b.uid), b.address, b.location]),
            ]),
        );
      for (const board of hung(bus.targets)) {
        if (placeOf(board)) expect(server.get(hexUpper(board.uid)), log.join(', ')).toBe(record(board));
      }
    }
    await console.until(() => controller.targets.busyAddress === undefined);
    await outcome(console.end());
  },
);
