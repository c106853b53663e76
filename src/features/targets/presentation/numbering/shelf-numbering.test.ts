/*
 * Runs ShelfNumbering against a simulated hub and its targets under fake time. Before each case a
 * console is opened and the numbering of cabinet 2, shelf 1 is started, so the cases begin with
 * the targets raised and the polling active. They then lower targets, break the link or the power,
 * and check the order of the captures, the error text and the places written.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { TargetHubException } from '../../hardware/domain';
import { outcome } from '../../hardware/testing/connected-hub';
import { ConsoleHub } from '../../hardware/testing/console-hub';
import { ShelfNumbering } from './shelf-numbering';

let console: ConsoleHub;
let numbering: ShelfNumbering;

withFakeTime();
beforeEach(async () => {
  console = await ConsoleHub.open();
  numbering = new ShelfNumbering(console.controller);
  await outcome(numbering.start({ cabinet: 2, shelf: 1 }));
});
afterEach(async () => {
  numbering.dispose();
  await outcome(console.end());
});

const counted = () => numbering.captures.map(({ address }) => address);
/**
 * Waits until the polling has counted the target. Without this, two targets could be down within
 * one look and the order would no longer be that of the calls.
 */
const lower = async (address: number) => {
  console.range.target(address).drive.hit();
  await console.until(() => counted().includes(address));
};

it.each([
  ['the link breaks', () => leave(), /^Связь с Target Hub прервалась/],
  ['a target has no power for a moment', () => restart(5), /^Не отвечает и пока не считается: RS-485 №5\./],
])('counts on after %s', async (_, happen, text) => {
  await lower(3);
  happen();
  // First the message must appear, then it must go by itself; nothing restarts the numbering in
  // between.
  await console.until(() => text.test(numbering.errorText ?? ''));
  await console.until(() => numbering.errorText === undefined);
  await lower(1);
  expect(counted()).toEqual([3, 1]);
  expect(await outcome(numbering.finish())).toEqual([]);
  // Target 3 was lowered first and gets position 1, target 1 gets position 2: the order of
  // lowering counts, not the address.
  expect([3, 1].map((address) => console.range.target(address).location?.position)).toEqual([1, 2]);
});

it('never guesses in which order targets were lowered while nobody saw them', async () => {
  const { hub } = console.range;
  hub.radio.moveInRange(false);
  await console.until(() => numbering.errorText !== undefined);
  // Both fall while the link is down, so the first look afterwards finds two and must count
  // neither.
  for (const address of [4, 2]) console.range.target(address).drive.hit();
  hub.radio.moveInRange(true);
  await console.until(() => /несколько мишеней: RS-485 №2, №4/.test(numbering.errorText ?? ''));
  expect(counted()).toEqual([]);
  // With target 2 raised again, only target 4 is still down, and the next look can count it
  // without guessing.
  const { drive } = console.range.target(2);
  drive.raised = true;
  drive.changed.emit();
  await console.until(() => counted().length === 1);
  await lower(2);
  expect([counted(), numbering.errorText]).toEqual([[4, 2], undefined]);
});

it('says at once where the structure ends, and raises nothing for a shelf that it does not have', async () => {
  const { drive } = console.range.target(3);
  // Allows cabinets up to 2 and a single position, so the second capture on the shelf is the one
  // that is refused.
  vi.spyOn(console.controller.places, 'requireInStructure').mockImplementation(({ cabinet, position }) => {
    if (cabinet > 2 || position > 1) throw new TargetHubException('Нет места');
  });
  await lower(3);
  console.range.target(1).drive.hit();
  await console.until(() => numbering.errorText === 'Нет места');
  expect(counted()).toEqual([3]);
  // Target 1 is down but uncounted, which is enough to keep the shelf from being written.
  expect(await outcome(numbering.finish())).toBeUndefined();
  numbering.dispose();

  numbering = new ShelfNumbering(console.controller);
  await outcome(numbering.start({ cabinet: 3, shelf: 1 }));
  // Target 3 is still down from the first numbering. That it was not raised shows that the
  // structure is checked before anything moves.
  expect([numbering.plan, numbering.errorText, drive.raised]).toEqual([undefined, 'Нет места', false]);
});

function leave(): void {
  const { radio } = console.range.hub;
  radio.moveInRange(false);
  setTimeout(() => radio.moveInRange(true), 5000);
}

function restart(address: number): void {
  const board = console.range.target(address);
  board.switchPower(false);
  setTimeout(() => board.switchPower(true), 5000);
}
