import type { Lifetime } from '@/core/async';
import { StateError } from '@/core/errors';
import { ConnectTurns } from '@/platform/connect-turns';

/** What all links of one radio share: one is opened at a time, and there are only so many. */
export class RadioTurns {
  readonly maxLinks: number;
  private readonly isOn: () => boolean;
  private readonly holders = new Set<object>();
  private readonly connecting = new ConnectTurns();

  constructor(maxLinks: number, isOn: () => boolean) {
    this.maxLinks = maxLinks;
    this.isOn = isOn;
  }

  /** Whoever opens a link holds its place until the release. */
  connect<T>(holder: object, open: (life: Lifetime) => Promise<T>, isUrgent?: boolean): Promise<T> {
    const begin = async (life: Lifetime) => {
      if (!this.isOn()) throw new StateError('Bluetooth is not on.');
      if (this.holders.has(holder)) return open(life);
      if (this.holders.size >= this.maxLinks) throw new StateError('The radio holds no further link.');
      this.holders.add(holder);
      try {
        return await open(life);
      } catch (error) {
        this.release(holder);
        throw error;
      }
    };
    return this.connecting.take(holder, begin, isUrgent);
  }

  callOff(holder: object): void {
    this.connecting.callOff(holder);
  }

  release(holder: object): void {
    this.holders.delete(holder);
  }
}
