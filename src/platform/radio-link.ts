import { Lifetime, SerialQueue, type Work, withTimeout } from '@/core/async';
import { messageOf, StateError, TimeoutError } from '@/core/errors';
import { GattError } from '@/platform/ports';

/** What passes over every link. */
export const SMALLEST_MTU = 23;

/** One link to a device, with what is being done over it. */
export class RadioLink {
  readonly life = new Lifetime();
  mtu = SMALLEST_MTU;
  private readonly queue = new SerialQueue();
  private readonly hangUp: () => void;

  constructor(hangUp: () => void) {
    this.hangUp = hangUp;
  }

  /** The radio refuses a second operation until the first one is answered: whoever got no answer in time gives up the link. */
  operate<T>(work: Work<T>, timeoutMs: number): Promise<T> {
    return this.queue.run(async () => {
      try {
        return await this.life.run(() => withTimeout(work(), timeoutMs));
      } catch (error) {
        if (error instanceof TimeoutError) this.giveUp();
        throw error instanceof DOMException ? new GattError(messageOf(error)) : error;
      }
    });
  }

  /** Whoever asked learns that there was no answer before anybody hears that the link has ended. */
  private giveUp(): void {
    this.end();
    setTimeout(this.hangUp, 0);
  }

  end(): void {
    this.life.end(new StateError('The link to the device is lost.'));
  }
}
