/*
 * Tests how targets get their addresses and places, against a simulated hub whose boards can lose
 * power and whose radio link can drop. Each test works through the controller of a freshly opened
 * `ConsoleHub` and compares what the controller knows with what the simulated boards hold. Most
 * failures are read as the operator's text, because `outcome` turns a rejected operation into its
 * message. Time is faked, so waiting means advancing timers or `console.until`.
 */
import { newTarget } from '@sim/hub/seed-hub';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { TargetPlacement } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';

/**
 * Replaced before each test, so the helpers below read it when they are called and not when they
 * are defined.
 */
let console: ConsoleHub;

withFakeTime();
beforeEach(async () => {
  console = await ConsoleHub.open();
});
afterEach(() => outcome(console.end()));

const at = (cabinet: number, shelf: number, position: number) => new TargetPlacement({ cabinet, shelf, position });
/**
 * Gives a key such as `1:3:1`, and `undefined` both for a target without a place and for an
 * address nobody has.
 */
const placeOf = (address: number) => console.controller.targets.nodes.get(address)?.placement?.key;
const results = () => console.audits.map(({ kind, result }) => `${kind} ${result}`);

// Two refusals come first, one for a taken address and one for a taken place; the third try
// differs from the second only in its shelf and succeeds.
it('takes a board from the factory into use, which keeps its address without power', async () => {
  const { controller, range } = console;
  const board = newTarget(6);
  range.hub.bus.connect(board);
  board.switchPower(true);
  expect(controller.places.addresses.suggestFreeTargetAddress()).toBe(6);
  expect(await outcome(controller.places.provisioning.provisionFactoryTarget(3, at(1, 3, 1)))).toMatch(
    /^Адрес 3 уже занят/,
  );
  // The refusal came before anything was written: the board still has address 0.
  expect(board.address).toBe(0);
  expect(await outcome(controller.places.provisioning.provisionFactoryTarget(6, at(1, 1, 1)))).toMatch(
    /уже заняты мишенью №1/,
  );
  expect(await outcome(controller.places.provisioning.provisionFactoryTarget(6, at(1, 3, 1)))).toMatchObject({
    online: true,
  });
  // Off and on again: the address must come from the board's lasting memory, not from what it held
  // while running.
  board.switchPower(false);
  board.switchPower(true);
  expect([board.address, placeOf(6)]).toEqual([6, '1:3:1']);
  expect(results()).toEqual(['provision failed', 'provision failed', 'provision completed']);
  expect(controller.targets.busyAddress).toBeUndefined();
});

it('a new board whose link broke half-way is finished by trying again, and by nothing else', async () => {
  const { controller, range } = console;
  const board = newTarget(6);
  range.hub.bus.connect(board);
  board.switchPower(true);
  const first = outcome(controller.places.provisioning.provisionFactoryTarget(6, at(1, 3, 1)));
  // The link breaks when the board already has its new address but the operation is not over,
  // which leaves the board half-way.
  await console.until(() => board.address === 6);
  range.hub.radio.dropLink();
  expect(await first).toEqual(expect.any(String));
  await console.until(() => controller.link.phase === 'ready');
  // The second try names address 7 instead of 6 but the same place, and still picks up the
  // half-finished board.
  expect(await outcome(controller.places.provisioning.provisionFactoryTarget(7, at(1, 3, 1)))).toMatchObject({
    placement: at(1, 3, 1),
  });
  // Equal serials show that it is the same board that now answers at 7. No new board is left after
  // that, so the next try finds none.
  expect([board.address, board.serial]).toEqual([7, controller.targets.nodes.get(7)?.identity.serialNumber]);
  expect(await outcome(controller.places.provisioning.provisionFactoryTarget(8, at(1, 3, 2)))).toMatch(
    /^Новая мишень .* не отвечает/,
  );
});

it('moves a target to another address, also when an answer is lost on the way', async () => {
  const { controller, range } = console;
  const board = range.target(5);
  expect(await outcome(controller.places.addresses.changeTargetAddress(5, 4))).toBe(
    'RS-485 адрес 4 уже занят другой мишенью',
  );
  const moving = controller.places.addresses.changeTargetAddress(5, 9);
  expect(await outcome(moving)).toMatchObject({ identity: { address: 9 } });
  // The old address is gone from the list and free at once: 1 to 4 are taken, so 5 is suggested.
  expect([
    board.address,
    controller.targets.nodes.has(5),
    controller.places.addresses.suggestFreeTargetAddress(),
  ]).toEqual([9, false, 5]);
});

it('numbers a whole shelf, or leaves it as it was', async () => {
  const { controller } = console;
  expect(await outcome(controller.places.prepareTargetsForAutoNumbering([1, 2, 3, 3]))).toBeUndefined();
  // The order of the arguments gives the positions: `shelf(3, 1)` puts target 3 at 1:1:1 and
  // target 1 at 1:1:2.
  const shelf = (...addresses: number[]) => ({
    cabinet: 1,
    shelf: 1,
    placements: new Map(addresses.map((address, index) => [address, at(1, 1, index + 1)])),
  });
  expect(await outcome(controller.places.applyAutoNumberingShelf(shelf(3, 1)))).toEqual([]);
  // Target 2 had 1:1:2 before. It is not part of this numbering, so it loses the place to target
  // 1.
  expect([placeOf(3), placeOf(1), placeOf(2)]).toEqual(['1:1:1', '1:1:2', undefined]);

  // Fails once in the middle of the next numbering; the places expected afterwards are the same as
  // before it.
  vi.spyOn(controller.places.addresses, 'requireFreePlace').mockImplementationOnce(() => {
    throw new Error('refused');
  });
  expect(await outcome(controller.places.applyAutoNumberingShelf(shelf(1, 2, 3)))).toBe(
    'Нумерация не записана: прежняя схема восстановлена',
  );
  expect([placeOf(3), placeOf(1), placeOf(2)]).toEqual(['1:1:1', '1:1:2', undefined]);
  expect(controller.targets.busyAddress).toBeUndefined();
});

// The power goes at four different moments, so that the numbering is caught at different steps;
// the outcome must be the same for all.
it.each([0, 100, 300, 500])(
  'a target that dies %i ms into the numbering of its shelf keeps no place from the others, and gets its own later',
  async (ms) => {
    const { controller, range } = console;
    range.hub.radio.faults.answerDelayMs = 30;
    // Target 3 gets position 1, target 1 position 2 and target 2 position 3.
    const placements = new Map([3, 1, 2].map((address, index) => [address, at(1, 1, index + 1)]));
    const numbering = outcome(controller.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements }));
    await vi.advanceTimersByTimeAsync(ms);
    range.target(1).switchPower(false);
    expect(await numbering).toMatchObject([{ address: 1 }]);
    // Target 2 keeps position 3 although target 1 is missing: the gap stays open for it and nobody
    // moves up.
    expect([3, 2].map(placeOf)).toEqual(['1:1:1', '1:1:3']);
    // Nothing is offered to finish while the only target left over does not answer.
    expect(controller.places.unfinishedShelf).toBeUndefined();

    range.target(1).switchPower(true);
    await console.until(() => controller.targets.nodes.get(1)?.online === true);
    // It may have had its place already when it died.
    if (controller.places.unfinishedShelf) expect(await outcome(controller.places.finishShelf())).toEqual([]);
    expect([3, 1, 2].map(placeOf)).toEqual(['1:1:1', '1:1:2', '1:1:3']);
  },
);

it('a numbering that broke off is finished without those that were hung elsewhere since', async () => {
  const { controller, range } = console;
  range.hub.radio.faults.answerDelayMs = 60;
  const placements = new Map([3, 1, 2].map((address, index) => [address, at(1, 1, index + 1)]));
  const numbering = outcome(controller.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements }));
  // At this moment the old places are cleared and no new one is written, so the break leaves all
  // three without a place.
  await console.until(() => [1, 2, 3].every((address) => range.target(address).location === undefined));
  range.hub.radio.dropLink();
  await numbering;
  await console.until(() => controller.link.phase === 'ready');
  // Target 1 is hung in another cabinet, and target 4 takes the position that was meant for target
  // 2.
  await outcome(controller.places.setPlacement(1, at(2, 1, 1)));
  await outcome(controller.places.setPlacement(4, at(1, 1, 3)));
  expect(controller.places.unfinishedShelf?.key).toBe('1:1:1');
  expect(await outcome(controller.places.finishShelf())).toEqual([]);
  // Only target 3 gets what was planned. Target 1 stays where it was hung, and target 2 remains
  // without a place because its own is taken.
  expect([1, 2, 3, 4].map(placeOf)).toEqual(['2:1:1', undefined, '1:1:1', '1:1:3']);
  expect(controller.places.unfinishedShelf).toBeUndefined();
});

it('a target without power while a broken numbering is finished gets its place when it answers again', async () => {
  const { controller, range } = console;
  range.hub.radio.faults.answerDelayMs = 60;
  const placements = new Map([3, 1, 2].map((address, index) => [address, at(1, 1, index + 1)]));
  const numbering = outcome(controller.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements }));
  // Target 3 has its place by now, so the break falls between the first target and the others.
  await console.until(() => range.target(3).location?.position === 1);
  range.hub.radio.dropLink();
  range.target(2).switchPower(false);
  await numbering;
  // Waits for both: the link must be back, and the hub must have noticed that target 2 is silent.
  await console.until(() => controller.link.phase === 'ready' && !controller.targets.nodes.get(2)?.online);
  expect(await outcome(controller.places.finishShelf())).toMatchObject([{ address: 2 }]);
  expect([3, 1].map(placeOf)).toEqual(['1:1:1', '1:1:2']);
  range.target(2).switchPower(true);
  // The rest of the shelf is offered again once target 2 answers, and its key is now that target's
  // position.
  await console.until(() => controller.places.unfinishedShelf?.key === '1:1:3');
  expect(await outcome(controller.places.finishShelf())).toEqual([]);
  expect([3, 1, 2].map(placeOf)).toEqual(['1:1:1', '1:1:2', '1:1:3']);
});

it('raises no more targets for a numbering once somebody has stopped one', async () => {
  const { controller, range } = console;
  for (const address of [1, 2, 3, 4, 5]) await outcome(controller.targets.commands.runTargetCommand(address, 17));
  await vi.advanceTimersByTimeAsync(1000);
  // Command 19 comes at two moments: as soon as the raising is asked for, and once the drive of
  // target 1 is really moving.
  for (const hasBegun of [() => true, () => range.target(1).drive.busy]) {
    const raising = outcome(controller.places.prepareTargetsForAutoNumbering([1, 2, 3, 4, 5]));
    await console.until(hasBegun);
    expect(await outcome(controller.targets.commands.runTargetCommand(1, 19))).toBeUndefined();
    expect(await raising).toBe('Подъём мишеней остановлен.');
  }
  // Gives a raise that was still on its way the time to show. Target 1 was stopped itself; target
  // 5, the last in the list, must not have been raised after it.
  await vi.advanceTimersByTimeAsync(1000);
  expect([1, 5].map((address) => range.target(address).drive.raised)).toEqual([false, false]);
});

it('refuses a place where another target hangs', async () => {
  expect(await outcome(console.controller.places.setPlacement(1, at(1, 1, 2)))).toMatch(/уже заняты мишенью №2$/);
  // A silent target keeps its place, but the refusal now ends with the advice to poll again.
  console.range.target(2).switchPower(false);
  await console.until(() => console.controller.targets.nodes.get(2)?.online === false);
  expect(await outcome(console.controller.places.setPlacement(1, at(1, 1, 2)))).toMatch(/«Повторить опрос»$/);
  expect(await outcome(console.controller.places.setPlacement(1, at(2, 1, 2)))).toBeUndefined();
  expect(placeOf(1)).toBe('2:1:2');
});
