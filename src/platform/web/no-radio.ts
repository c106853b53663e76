/*
 * Stands in for the radio with fixed answers. Asking for access, stopping a scan and listing
 * connections succeed with nothing to show, while scanning, connecting or naming a device ends in
 * an `UnsupportedError`.
 */
import { UnsupportedError } from '@/core/errors';
import type { BoardConnection, BoardConnector } from '@/platform/board-connection';
import type { BleCentral, BleDevice, Unsubscribe } from '@/platform/ports';

/** A browser reaches no boards. The console says so and works on without them. */
export class NoRadio implements BleCentral, BoardConnector {
  readonly adapter = 'unsupported';
  readonly maxConnections = 0;

  onAdapter(): Unsubscribe {
    return () => undefined;
  }

  async requestAccess(): Promise<void> {}

  startScan(): Promise<void> {
    return refuse();
  }

  async stopScan(): Promise<void> {}

  onAdvertisement(): Unsubscribe {
    return () => undefined;
  }

  device(): BleDevice {
    // Thrown at once, since the caller gets no promise here; `refuse` turns the same error into a
    // rejection.
    throw noRadio();
  }

  async connected(): Promise<BleDevice[]> {
    return [];
  }

  connect(): Promise<BoardConnection> {
    return refuse();
  }
}

async function refuse(): Promise<never> {
  throw noRadio();
}

function noRadio(): UnsupportedError {
  return new UnsupportedError('A browser has no radio for the boards.');
}
