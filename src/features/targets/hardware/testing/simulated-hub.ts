import { BoardYard } from '@sim/boards/board-yard';
import { seedHub } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import { RangeAir } from '@sim/radio/range-air';
import { SerialQueue } from '@/core/async';
import { SimCentral } from '@/platform/sim/sim-central';
import { BleTargetHubClient } from '../data/client/ble-target-hub-client';
import { BleTargetHubTransport } from '../data/transport/ble-target-hub-transport';

/** The hub of the simulated range with the console's client before it. They know nothing of each other but bytes. */
export class SimulatedHub {
  readonly hub = seedHub();
  readonly radio = new SimCentral(new RangeAir(new BoardYard([]), () => [this.hub.radio]));
  readonly client = new BleTargetHubClient(
    new BleTargetHubTransport({
      ble: this.radio,
      resumeBoardFleet: () => this.radio.startScan(),
      isBoardPeripheral: () => false,
      hubSerialBindingRequired: () => true,
      pairingQuestions: new SerialQueue(),
    }),
  );

  /** By its address on the bus. */
  target(address: number): VirtualTarget {
    const target = this.hub.bus.targets.find((each) => each.address === address);
    if (!target) throw new Error(`There is no target ${address}.`);
    return target;
  }

  async end(): Promise<void> {
    await this.client.dispose();
    await this.radio.stopScan();
    this.hub.switchPower(false);
  }
}
