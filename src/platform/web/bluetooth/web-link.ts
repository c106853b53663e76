import { Lifetime, SerialQueue, type Work, withTimeout } from '@/core/async';
import { messageOf, StateError, TimeoutError } from '@/core/errors';
import { GattError } from '@/platform/ports';

/** What passes over every link. */
export const SMALLEST_MTU = 23;
const ATT_HEADER = 3;

/** One link to a device, with what is being done over it. */
export class WebLink {
  readonly life = new Lifetime();
  /**
   * The browser agrees on more with most devices, but does not tell: what a device has reported in one piece passes the
   * other way, too.
   */
  mtu = SMALLEST_MTU;
  private readonly queue = new SerialQueue();
  /** The browser refuses an operation while another one runs, also one that its caller has given up. */
  private browserIsFree: Promise<unknown> = Promise.resolve();

  operate<T>(work: Work<T>, timeoutMs: number): Promise<T> {
    return this.queue.run(async () => {
      let wanted = true;
      const free = this.browserIsFree;
      const result = this.life.run(() =>
        withTimeout(
          free.then(() => {
            if (!wanted) throw new TimeoutError('Given up before it began.');
            const running = work();
            this.browserIsFree = running.catch(() => undefined);
            return running;
          }),
          timeoutMs,
        ),
      );
      try {
        return await result;
      } catch (error) {
        throw error instanceof DOMException ? new GattError(messageOf(error)) : error;
      } finally {
        wanted = false;
      }
    });
  }

  hearReport(length: number): void {
    this.mtu = Math.max(this.mtu, length + ATT_HEADER);
  }

  end(): void {
    this.life.end(new StateError('The link to the device is lost.'));
  }
}
