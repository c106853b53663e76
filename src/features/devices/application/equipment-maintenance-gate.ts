/*
 * Hands out one lease and refuses another with an error until the first is released. Listeners are
 * told of both the taking and the release, so they can follow `held` and `holder`.
 */
import { StateError } from '@/core/errors';
import { ChangeNotifier } from '@/core/state';

export interface EquipmentMaintenanceLease {
  readonly holder: string;
  /** Only the first call counts. */
  release(): void;
}

/** Lets one firmware update run at a time, of whatever equipment of the range. */
export class EquipmentMaintenanceGate extends ChangeNotifier {
  private lease: EquipmentMaintenanceLease | undefined;

  get held(): boolean {
    return this.lease !== undefined;
  }

  get holder(): string | undefined {
    return this.lease?.holder;
  }

  acquire(holder: string): EquipmentMaintenanceLease {
    if (this.lease) {
      // An empty holder still occupies the gate, because only the lease itself is checked; the
      // message then says "BLE".
      throw new StateError(`Другое обновление оборудования уже выполняется: ${this.lease.holder || 'BLE'}`);
    }
    const lease: EquipmentMaintenanceLease = { holder, release: () => this.free(lease) };
    this.lease = lease;
    this.notify();
    return lease;
  }

  private free(lease: EquipmentMaintenanceLease): void {
    // Leases are compared by identity, so a repeated release of an old one cannot free the gate
    // under the next holder.
    if (this.lease !== lease) return;
    this.lease = undefined;
    this.notify();
  }
}
