import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { outcome } from '../testing/connected-hub';
import { ConsoleHub } from '../testing/console-hub';

let console: ConsoleHub | undefined;
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(async () => {
  if (console) await outcome(console.end());
  console = undefined;
  vi.useRealTimers();
});

const online = ({ controller }: ConsoleHub) =>
  controller.orderedTargets.filter((target) => target.online).map(({ identity }) => identity.address);

it('finds the hub of the location and reads its targets', async () => {
  console = await ConsoleHub.open();
  const { controller } = console;
  expect(controller.hubFleetInfo?.serialNumber).toBe('KTH-0001');
  expect(online(console)).toEqual([1, 2, 3, 4, 5]);
  expect(controller.orderedTargets.map(({ placement }) => placement?.key)).toEqual([
    '1:1:1',
    '1:1:2',
    '1:1:3',
    '1:2:1',
    '1:2:2',
  ]);
  expect(controller.journalFence?.targetUids.size).toBe(5);
  expect(controller.lastError).toBeUndefined();
});

it('moves a target, records it, and refuses a second operation', async () => {
  console = await ConsoleHub.open();
  const { controller, audits } = console;
  const lowered = controller.runTargetCommand(2, 17);
  const refused = outcome(controller.runTargetCommand(3, 17));
  expect(await refused).toBe('Another target command is in progress');
  expect(await outcome(lowered)).toBeUndefined();
  await console.until(() => controller.nodes.get(2)?.status?.raised === false);
  expect(audits.map(({ kind, result, address }) => [kind, result, address])).toEqual([
    ['lower', 'failed', 3],
    ['lower', 'completed', 2],
  ]);
});
