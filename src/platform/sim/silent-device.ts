/*
 * Plays a Bluetooth address where no link ever comes about. Connecting waits out its whole time
 * and then fails, and whatever needs a link is refused at once. Hanging up, clearing the cache and
 * removing a bond succeed, since there is nothing to undo.
 */
import { sleep } from '@/core/async';
import { StateError, TimeoutError } from '@/core/errors';
import type { BleBondState, BleDevice, GattCharacteristic, Unsubscribe } from '@/platform/ports';

/** An address at which the simulated range has nobody who speaks GATT. */
export class SilentDevice implements BleDevice {
  readonly id: string;
  readonly name = '';
  readonly connected = false;
  readonly mtu = 23;
  readonly services = null;

  constructor(id: string) {
    this.id = id;
  }

  async connect(timeoutMs: number): Promise<void> {
    await sleep(timeoutMs);
    throw new TimeoutError(`Nobody answers at ${this.id}.`);
  }

  async disconnect(): Promise<void> {}

  onDisconnected(): Unsubscribe {
    return () => undefined;
  }

  discover(): Promise<GattCharacteristic[]> {
    return this.refuse();
  }

  async clearCache(): Promise<void> {}

  requestMtu(): Promise<void> {
    return this.refuse();
  }

  readRssi(): Promise<number> {
    return this.refuse();
  }

  async bondState(): Promise<BleBondState> {
    return 'none';
  }

  createBond(): Promise<void> {
    return this.refuse();
  }

  async removeBond(): Promise<void> {}

  /**
   * Being async, it rejects instead of throwing, so callers meet the error where they await it.
   */
  private async refuse(): Promise<never> {
    throw new StateError(`No link to ${this.id}.`);
  }
}
