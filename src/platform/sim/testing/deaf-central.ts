/*
 * Plays a browser that reports only chosen devices. The real scan still runs underneath, but what
 * it hears is merely stored; tell then passes it on for chosen devices without a link. That
 * happens on choosing, every second while scanning, and after a disconnection.
 */
import type { BleAdvertisement, BleId } from '@/platform/ports';
import { SimCentral } from '../sim-central';

const tellEveryMs = 1000;

/** The Bluetooth of a browser that hears nobody: it tells of the devices that somebody has chosen, whether they are there or not. */
export class DeafCentral extends SimCentral {
  override readonly searches = false;
  override readonly hears: boolean = false;
  private readonly heard = new Map<BleId, BleAdvertisement>();
  private readonly chosen = new Set<BleId>();
  private telling: ReturnType<typeof setInterval> | undefined;

  choose(id: BleId): void {
    if (this.chosen.has(id)) return;
    this.chosen.add(id);
    // The timer lets the other listeners of the disconnection finish first, and the check keeps it
    // quiet once the scan has stopped.
    this.known(id).onDisconnected(() => setTimeout(() => this.telling && this.tell(id), 0));
    this.tell(id);
  }

  override hasChosen(): boolean {
    return this.chosen.size > 0;
  }

  override async startScan(): Promise<void> {
    await super.startScan();
    this.telling ??= setInterval(() => {
      for (const id of this.chosen) this.tell(id);
    }, tellEveryMs);
  }

  override async stopScan(): Promise<void> {
    await super.stopScan();
    clearInterval(this.telling);
    this.telling = undefined;
  }

  protected override hear(advertisement: BleAdvertisement): void {
    this.known(advertisement.id).heard(advertisement.names[0] ?? '');
    this.heard.set(advertisement.id, advertisement);
  }

  private tell(id: BleId): void {
    const heard = this.heard.get(id);
    if (!heard || this.known(id).connected) return;
    // The stored advertisement may be old, so it carries no signal strength and is marked as
    // assumed.
    this.advertisements.emit({ ...heard, rssi: undefined, isAssumed: true, connectable: true });
  }
}
