import { BoardYard } from '@sim/boards/board-yard';
import { seedHub } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import type { VirtualHub } from '@sim/hub/virtual-hub';
import type { Peripheral } from '@sim/radio/peripheral';
import { RangeAir } from '@sim/radio/range-air';
import { vi } from 'vitest';
import { SerialQueue } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { SimCentral } from '@/platform/sim/sim-central';
import { BleTargetHubClient } from '../data/client/ble-target-hub-client';
import { BleTargetHubTransport } from '../data/transport/ble-target-hub-transport';

/** The way from a tablet to hubs that stand on a simulated range. */
export function transportTo(hubs: readonly Peripheral[]) {
  const central = new SimCentral(new RangeAir(new BoardYard([]), () => hubs));
  const boards = new Set<string>();
  const rules = { bound: true };
  const transport = new BleTargetHubTransport({
    ble: central,
    isBoardPeripheral: (id) => boards.has(id),
    hubSerialBindingRequired: () => rules.bound,
    resumeBoardFleet: () => central.startScan(),
    pairingQuestions: new SerialQueue(),
  });
  return { central, boards, rules, transport };
}

export interface ConnectedHub {
  readonly hub: VirtualHub;
  readonly client: BleTargetHubClient;
  target(address: number): VirtualTarget;
}

/** The seed world's hub with its five targets, and a client that has shaken hands with it. In faked time. */
export async function connectToSeedHub(): Promise<ConnectedHub> {
  const hub = seedHub();
  const client = new BleTargetHubClient(transportTo([hub.radio]).transport);
  const session = await outcome(client.connectAndHandshake());
  if (session !== client.session) throw new Error(`No session with the hub: ${session}`);
  const target = (address: number) => {
    const [found] = hub.bus.targets.filter((one) => one.address === address);
    if (!found) throw new Error(`No target at ${address}.`);
    return found;
  };
  return { hub, client, target };
}

/** Lets faked time pass until the work has ended, and tells how: with its result, or with the text of its failure. */
export async function outcome(work: Promise<unknown>, withinMs = 60_000): Promise<unknown> {
  let end: { readonly result: unknown } | undefined;
  work.then(
    (result) => {
      end = { result };
    },
    (error: Error) => {
      end = { result: error instanceof TimeoutError ? 'timeout' : error.message };
    },
  );
  for (let passedMs = 0; passedMs < withinMs && !end; passedMs += 10) await vi.advanceTimersByTimeAsync(10);
  return end ? end.result : 'still waiting';
}
