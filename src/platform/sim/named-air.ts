import { type BleAdvertisement, type BleId, bleId, type Unsubscribe } from '@/platform/ports';
import type { AirDevice, AirEvent, RadioAir } from './radio-air';
import type { Weather } from './weather';

/**
 * What one run of a browser calls the devices: it tells no addresses, and after its next start each device has another id.
 * A browser that keeps what was chosen keeps its names, too.
 */
export class DeviceNames {
  private static runs = 0;
  private readonly run: string;
  private readonly addresses = new Map<BleId, BleId>();

  constructor() {
    DeviceNames.runs += 1;
    this.run = `${Date.now().toString(36)}-${DeviceNames.runs}`;
  }

  of(address: BleId): BleId {
    const name = bleId(`${address} ${this.run}`);
    this.addresses.set(name, address);
    return name;
  }

  /** What an earlier run has called it leads nowhere. */
  addressOf(name: BleId): BleId {
    return this.addresses.get(name) ?? name;
  }
}

/** The air as a browser shows it. */
export class NamedAir implements RadioAir {
  private readonly air: RadioAir;
  private readonly names: DeviceNames;

  constructor(air: RadioAir, names = new DeviceNames()) {
    this.air = air;
    this.names = names;
  }

  get weather(): Weather {
    return this.air.weather;
  }

  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    return this.air.scan((heard) => listener({ ...heard, id: this.names.of(heard.id) }));
  }

  device(id: BleId, hear: (event: AirEvent) => void): AirDevice {
    return this.air.device(this.names.addressOf(id), hear);
  }
}
