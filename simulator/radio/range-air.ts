import type { BoardConnection } from '@/platform/board-connection';
import type { BleAdvertisement, Unsubscribe } from '@/platform/ports';
import type { AirDevice, AirEvent, RadioAir } from '@/platform/sim/radio-air';
import type { BoardYard } from '../boards/board-yard';
import type { Peripheral } from './peripheral';
import { TabletLink } from './tablet-link';

const ADVERTISE_EVERY_MS = 250;

/** Everything of one range that a tablet's radio can hear. */
export class RangeAir implements RadioAir {
  private readonly boards: BoardYard;
  private readonly peripherals: () => readonly Peripheral[];

  /** `peripherals` gives what stands there at the moment. */
  constructor(boards: BoardYard, peripherals: () => readonly Peripheral[] = () => []) {
    this.boards = boards;
    this.peripherals = peripherals;
  }

  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    const timer = setInterval(() => {
      for (const advertisement of this.advertisements()) listener(advertisement);
    }, ADVERTISE_EVERY_MS);
    return () => clearInterval(timer);
  }

  private advertisements(): readonly BleAdvertisement[] {
    const others = this.peripherals().filter(({ isOnAir }) => isOnAir);
    return [...this.boards.advertisements, ...others.map(({ advertisement }) => advertisement)];
  }

  connect(id: string, timeoutMs: number): Promise<BoardConnection> {
    return this.boards.connect(id, timeoutMs);
  }

  device(id: string, hear: (event: AirEvent) => void): AirDevice {
    return new TabletLink(() => this.peripherals().find((peripheral) => peripheral.id === id), hear);
  }
}
