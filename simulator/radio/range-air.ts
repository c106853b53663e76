/*
 * Gathers the radios of the boards and whatever else stands in a range into one air that can be
 * scanned and linked to. The list of peripherals and the weather are asked for anew at each use,
 * so changes outside take effect without telling this class. Links themselves are left to
 * `TabletLink`.
 */
import type { BleAdvertisement, Unsubscribe } from '@/platform/ports';
import type { AirDevice, AirEvent, RadioAir } from '@/platform/sim/radio-air';
import { type Weather, weathers } from '@/platform/sim/weather';
import type { BoardYard } from '../boards/board-yard';
import type { Peripheral } from './peripheral';
import { TabletLink } from './tablet-link';

const ADVERTISE_EVERY_MS = 250;

/** Everything of one range that a tablet's radio can hear. */
export class RangeAir implements RadioAir {
  private readonly boards: BoardYard;
  private readonly others: () => readonly Peripheral[];
  private readonly outside: () => Weather;

  /** `others` gives what else stands there at the moment. */
  constructor(
    boards: BoardYard,
    others: () => readonly Peripheral[] = () => [],
    weather: () => Weather = () => weathers.fair,
  ) {
    this.boards = boards;
    this.others = others;
    this.outside = weather;
  }

  get weather(): Weather {
    // A link draws its figures when it is made, so a change here reaches later links only.
    return this.outside();
  }

  private get peripherals(): readonly Peripheral[] {
    return [...this.boards.boards.map(({ radio }) => radio), ...this.others()];
  }

  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    // The first advertisements come after 250 ms, not at the moment the scan starts.
    const timer = setInterval(() => {
      for (const peripheral of this.peripherals) if (peripheral.isOnAir) listener(peripheral.advertisement);
    }, ADVERTISE_EVERY_MS);
    return () => clearInterval(timer);
  }

  /** Every link breaks, as when a storm begins. */
  dropLinks(): void {
    for (const peripheral of this.peripherals) peripheral.dropLink();
  }

  device(id: string, hear: (event: AirEvent) => void): AirDevice {
    // Looked up at each call, so a device may appear after the tablet has begun to connect.
    return new TabletLink(() => this.peripherals.find((peripheral) => peripheral.id === id), hear, this.outside);
  }
}
