/*
 * Shows one device of the air as a Bluetooth device with at most one link. Requests go out through
 * air.ask, and the air answers with promises and tells of reports and of the link's end through
 * hear. The field link is set only by a successful connect and cleared only by the closed event,
 * not by disconnect itself. Connects wait for their turn, which is released when the link closes.
 */
import { withTimeout } from '@/core/async';
import { StateError, TimeoutError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { Broadcast } from '@/core/state';
import type { BleBondState, BleDevice, BleId, GattCharacteristic, Unsubscribe } from '@/platform/ports';
import { RadioLink, SMALLEST_MTU } from '@/platform/radio-link';
import type { AirAnswers, AirCharacteristic, AirDevice, AirEvent, AirRequest, RadioAir } from './radio-air';
import type { RadioTurns } from './radio-turns';

/** What has not been heard for so long the radio has forgotten, unless there is a link to it. */
const REMEMBERED_MS = 180_000;

/** One link, from its beginning to its end. */
class Link extends RadioLink {
  readonly reports = new Map<string, Broadcast<Uint8Array>>();

  reportsOf(handle: string): Broadcast<Uint8Array> {
    const reports = this.reports.get(handle) ?? new Broadcast<Uint8Array>();
    this.reports.set(handle, reports);
    return reports;
  }

  override end(): void {
    // The link ends first, and only then are the listeners of its reports cut off.
    super.end();
    for (const reports of this.reports.values()) reports.close();
  }
}

/** A device of the simulated range as the tablet's Bluetooth shows it. */
export class SimDevice implements BleDevice {
  readonly id: BleId;
  private readonly air: AirDevice;
  private readonly turns: RadioTurns;
  private readonly disconnections = new Broadcast<void>();
  private link?: Link;
  /**
   * Infinitely long ago, so a device that was never heard fails the check in connect without a
   * case of its own.
   */
  private heardAtMs = Number.NEGATIVE_INFINITY;
  private knownName = '';
  private knownServices: readonly string[] | null = null;

  constructor(id: BleId, air: RadioAir, turns: RadioTurns) {
    this.id = id;
    this.air = air.device(id, (event) => this.hear(event));
    this.turns = turns;
  }

  get name(): string {
    return this.knownName;
  }

  get connected(): boolean {
    return this.link !== undefined;
  }

  get mtu(): number {
    return this.link?.mtu ?? SMALLEST_MTU;
  }

  get services(): readonly string[] | null {
    return this.knownServices;
  }

  /** It advertises. The tablet keeps the name that it has heard last. */
  heard(name: string): void {
    this.heardAtMs = performance.now();
    this.knownName = name;
  }

  onDisconnected(listener: () => void): Unsubscribe {
    return this.disconnections.listen(listener);
  }

  // --- The link

  /** The radio knows only devices that it has heard since its start. */
  connect(timeoutMs: number, isUrgent?: boolean): Promise<void> {
    return this.turns.connect(
      this,
      async (life) => {
        // An earlier connect may have made the link while this one waited for its turn.
        if (this.link) return;
        // Heard at 10,000 ms and connected at 200,000 ms gives 190,000, which is over the limit,
        // so it is refused. Exactly 180,000 would still pass.
        if (performance.now() - this.heardAtMs > REMEMBERED_MS) throw new StateError(`${this.id} is not in range.`);
        try {
          const { name, mtu } = await life.run(() => withTimeout(this.air.ask({ do: 'connect' }), timeoutMs));
          this.knownName = name;
          // Whoever has given it up may be connecting anew by then.
          const link = new Link(() => link === this.link && this.hangUp());
          link.mtu = mtu;
          this.link = link;
        } catch (error) {
          // After a timeout or a call-off the air may still be working on the link. Without the
          // hang-up it could come about later with nobody here to hold it.
          if (error instanceof TimeoutError || !life.open) this.hangUp();
          throw error;
        }
      },
      isUrgent,
    );
  }

  private hangUp(): void {
    unawaited(this.air.ask({ do: 'disconnect' }), `hang up ${this.id}`);
  }

  /** Also ends a connect that is still waiting for the device. */
  async disconnect(timeoutMs: number): Promise<void> {
    // The waiting connect is called off first; otherwise it could still get its turn after the
    // hang-up.
    this.turns.callOff(this);
    await withTimeout(this.air.ask({ do: 'disconnect' }), timeoutMs);
  }

  private hear(event: AirEvent): void {
    const { link } = this;
    if (event.is === 'report') {
      // A report for a handle that nobody has listened to on this link is dropped.
      link?.reports.get(event.handle)?.emit(event.value);
      return;
    }
    if (!link) return;
    // The link is cleared and the turn released before anybody is told, so a listener finds the
    // device disconnected and may connect again at once.
    this.link = undefined;
    // The link counts as having heard the device until now. After a link of ten minutes it can
    // therefore be connected again without a new advertisement.
    this.heardAtMs = performance.now();
    this.turns.release(this);
    link.end();
    this.disconnections.emit();
  }

  /**
   * Without a link given, the present one is used. Characteristics hand in the link they were
   * found on, so their calls do not slip over to a later one.
   */
  private async operate<R extends AirRequest>(
    request: R,
    timeoutMs: number,
    link = this.link,
  ): Promise<AirAnswers[R['do']]> {
    if (!link) throw new StateError(`There is no link to ${this.id}.`);
    return link.operate(() => this.air.ask(request), timeoutMs);
  }

  async requestMtu(mtu: number, timeoutMs: number): Promise<void> {
    // Kept from before the wait, so that the agreed size is not written to a link that was made in
    // the meantime.
    const { link } = this;
    const agreed = await this.operate({ do: 'requestMtu', mtu }, timeoutMs);
    if (link) link.mtu = agreed;
  }

  readRssi(timeoutMs: number): Promise<number> {
    return this.operate({ do: 'readRssi' }, timeoutMs);
  }

  // --- Keys

  bondState(): Promise<BleBondState> {
    return this.air.ask({ do: 'bondState' });
  }

  createBond(): Promise<void> {
    return this.air.ask({ do: 'createBond' });
  }

  removeBond(): Promise<void> {
    return this.air.ask({ do: 'removeBond' });
  }

  // --- Services

  async discover(timeoutMs: number): Promise<GattCharacteristic[]> {
    const { link } = this;
    const found = await this.operate({ do: 'discover' }, timeoutMs);
    // Three characteristics of one service give a single entry here.
    this.knownServices = [...new Set(found.map(({ service }) => service))];
    return link ? found.map((characteristic) => this.characteristic(characteristic, link)) : [];
  }

  async clearCache(): Promise<void> {
    await this.air.ask({ do: 'clearCache' });
    this.knownServices = null;
  }

  private characteristic({ service, uuid, can, handle }: AirCharacteristic, link: Link): GattCharacteristic {
    return {
      service,
      uuid,
      can,
      read: (ms) => this.operate({ do: 'read', handle }, ms, link),
      write: (value, answered, ms) => this.operate({ do: 'write', handle, value, answered }, ms, link),
      notify: async (value, failed, ms) => {
        const reports = link.reportsOf(handle);
        // Listens before notifications are switched on, so that a report which comes right with
        // the answer is not missed.
        const unsubscribe = reports.listen(value, failed);
        try {
          await this.operate({ do: 'notify', handle, on: true }, ms, link);
        } catch (error) {
          unsubscribe();
          throw error;
        }
        return () => {
          unsubscribe();
          // Listeners of one handle share the switch, so only the last to leave turns it off.
          // Nothing is sent when the link is gone or replaced.
          if (link !== this.link || reports.hasListeners) return;
          const end = this.operate({ do: 'notify', handle, on: false }, ms, link);
          end.catch(() => undefined);
        };
      },
    };
  }
}
