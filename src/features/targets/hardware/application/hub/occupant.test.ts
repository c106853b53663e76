import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { defaultTargetDemoSettings, type HubOccupation, hubOccupations, TargetPlacement } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';
import type { TargetHubController } from '../target-hub-controller';

let console: ConsoleHub;
beforeEach(async () => {
  vi.useFakeTimers();
  console = await ConsoleHub.open();
});
afterEach(async () => {
  await outcome(console.end());
  vi.useRealTimers();
});

const works: Readonly<Record<string, (hub: TargetHubController) => Promise<unknown>>> = {
  'a demonstration': ({ demonstration }) => demonstration.startSequentialTargetDemo([1, 2], defaultTargetDemoSettings),
  'a calibration': ({ targets }) => targets.hall.autoCalibrateTargetHall(2, () => {}),
  'a numbering': async ({ traffic }) => void traffic.begin('numbering'),
  'a batch of updates': async ({ traffic }) => void traffic.begin('update'),
};
const others: typeof works = {
  'a demonstration': works['a demonstration'] ?? vi.fn(),
  'a calibration': ({ targets }) => targets.speed.autoCalibrateTargetMotorSpeed(3, () => {}),
  'a new board': ({ places }) =>
    places.provisioning.provisionFactoryTarget(9, new TargetPlacement({ cabinet: 2, shelf: 1, position: 1 })),
  'a new look for targets': ({ targets }) => targets.refreshInventory(),
};

it.each(Object.keys(works))('%s has the hub for itself, also between its own operations', async (name) => {
  const { controller } = console;
  works[name]?.(controller).catch(() => undefined);
  await console.until(() => controller.traffic.occupant !== undefined && controller.targets.busyAddress === undefined);
  const by = controller.traffic.occupant as HubOccupation;
  for (const [other, begin] of Object.entries(others)) {
    if (other === name) continue;
    const refusal = await begin(controller).catch((error) => error);
    expect(refusal, other).toMatchObject({ by });
  }
  expect(hubOccupations[by].meanwhile).toMatch(/[А-я]/);
});
