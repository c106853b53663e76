/*
 * Checks that work made of several operations keeps the hub between them too. Each case starts one
 * entry of `works`, waits for a moment when the hub is occupied but no address is busy, then tries
 * the entries of `others` and expects each to be refused in the name of the occupant. Time is
 * faked, so waits pass only when the test advances them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { defaultTargetDemoSettings, type HubOccupation, hubOccupations, TargetPlacement } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';
import type { TargetHubController } from '../target-hub-controller';

/**
 * Recording an operation takes this long, which holds open a gap between two operations for the
 * test to step into.
 */
const storageMs = 50;
const shelf = { cabinet: 1, shelf: 1 };

let console: ConsoleHub;
withFakeTime();
beforeEach(async () => {
  console = await ConsoleHub.open({ recordTargetOperation: () => sleep(storageMs) });
});
afterEach(() => outcome(console.end()));

const works: Readonly<Record<string, (hub: TargetHubController) => Promise<unknown>>> = {
  'a demonstration': ({ demonstration }) => demonstration.startSequentialTargetDemo([1, 2], defaultTargetDemoSettings),
  'a calibration': ({ targets }) => targets.hall.autoCalibrateTargetHall(2, () => {}),
  'a numbering': async ({ traffic }) => void traffic.begin('numbering'),
  'the writing of a numbered shelf': ({ places }) =>
    places.applyAutoNumberingShelf({
      ...shelf,
      placements: new Map([[1, new TargetPlacement({ ...shelf, position: 2 })]]),
    }),
  'a batch of updates': async ({ traffic }) => void traffic.begin('update'),
};
const others: typeof works = {
  'a demonstration': works['a demonstration'] ?? vi.fn(),
  'a calibration': ({ targets }) => targets.speed.autoCalibrateTargetMotorSpeed(3, () => {}),
  'a new board': ({ places }) =>
    places.provisioning.provisionFactoryTarget(9, new TargetPlacement({ cabinet: 2, shelf: 1, position: 1 })),
  'a new look for targets': ({ targets }) => targets.refreshInventory(),
  'the rest of a shelf': ({ places }) => places.finishShelf(),
};

it.each(Object.keys(works))('%s has the hub for itself, also between its own operations', async (name) => {
  const { controller } = console;
  // Not awaited, as the others must come while it is under way; its own failure is of no interest
  // here.
  works[name]?.(controller).catch(() => undefined);
  await console.until(() => controller.traffic.occupant !== undefined && controller.targets.busyAddress === undefined);
  const by = controller.traffic.occupant as HubOccupation;
  const refused = Object.keys(others).filter((other) => other !== name);
  // The handler is attached before time advances, so no rejection goes unhandled. Work that was
  // let in yields its result instead of an error, and the match on `by` fails.
  const refusals = refused.map((other) => others[other]?.(controller).catch((error) => error));
  await vi.advanceTimersByTimeAsync(storageMs);
  for (const [index, refusal] of refusals.entries()) expect(await refusal, refused[index]).toMatchObject({ by });
  expect(hubOccupations[by].meanwhile).toMatch(/[А-я]/);
});
