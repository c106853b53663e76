/*
 * Puts the real client and transport in front of simulated hubs. `transportTo` joins a simulated
 * central and a transport over a range that has hubs but no boards, and `SimulatedHub` adds the
 * client for one hub. Weather and rules are looked up through functions, so a test can change them
 * midway. Call `end` when done.
 */
import { BoardYard } from '@sim/boards/board-yard';
import { seedHub } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import type { VirtualHub } from '@sim/hub/virtual-hub';
import type { Peripheral } from '@sim/radio/peripheral';
import { RangeAir } from '@sim/radio/range-air';
import { SerialQueue } from '@/core/async';
import { SimCentral } from '@/platform/sim/sim-central';
import { type Weather, weathers } from '@/platform/sim/weather';
import { BleTargetHubClient } from '../data/client/ble-target-hub-client';
import { BleTargetHubTransport } from '../data/transport/ble-target-hub-transport';

/** The way from a tablet to hubs that stand on a simulated range. */
export function transportTo(hubs: readonly Peripheral[], weather?: () => Weather) {
  const central = new SimCentral(new RangeAir(new BoardYard([]), () => hubs, weather));
  // Handed back to the caller and consulted at each question: an id added later counts as a board
  // from then on, and the fields of `rules` work the same way.
  const boards = new Set<string>();
  const rules = { bound: true, isPlaying: false };
  const transport = new BleTargetHubTransport({
    ble: central,
    isBoardPeripheral: (id) => boards.has(id),
    hubSerialBindingRequired: () => rules.bound,
    resumeBoardFleet: () => central.startScan(),
    isAtWork: () => rules.isPlaying,
    pairingQuestions: new SerialQueue(),
  });
  return { central, boards, rules, transport };
}

/** The seed world's hub with its five targets, and the console's client before it: they meet only in bytes. */
export class SimulatedHub {
  readonly hub: VirtualHub;
  /**
   * May be reassigned during a test; the range reads the current value, not the one given at the
   * start.
   */
  weather: Weather;
  readonly client: BleTargetHubClient;
  private readonly radio: SimCentral;

  constructor(hub = seedHub(), weather = weathers.fair as Weather) {
    this.hub = hub;
    this.weather = weather;
    const { central, transport } = transportTo([this.hub.radio], () => this.weather);
    this.radio = central;
    this.client = new BleTargetHubClient(transport);
  }

  /** By its address on the bus. */
  target(address: number): VirtualTarget {
    // Throws for an unknown address, so a mistyped number fails here and not later on an undefined
    // target.
    const target = this.hub.bus.targets.find((one) => one.address === address);
    if (!target) throw new Error(`There is no target ${address}.`);
    return target;
  }

  /**
   * The client is disposed while the hub still has power, so it does not have to close over a link
   * that has just died. The scan stops next and the hub goes off last.
   */
  async end(): Promise<void> {
    await this.client.dispose();
    await this.radio.stopScan();
    this.hub.switchPower(false);
  }
}
