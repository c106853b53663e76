import type { GattCharacteristic } from '@/platform/ports';

export const answerMs = 5000;

/** What one board serves; boards of another age lack some of it. */
export class BoardServices {
  private readonly found: readonly GattCharacteristic[];

  constructor(found: readonly GattCharacteristic[]) {
    this.found = found;
  }

  find(service: string, uuid: string): GattCharacteristic | undefined {
    return this.found.find((characteristic) => characteristic.service === service && characteristic.uuid === uuid);
  }
}
