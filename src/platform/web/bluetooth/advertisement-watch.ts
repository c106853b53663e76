import { pollUntil } from '@/core/async';
import { StateError } from '@/core/errors';
import { type BrowserAdvertisement, type BrowserDevice, isNamed } from './browser-bluetooth';

/** Android lets an application find nothing once it has begun five searches within half a minute. */
const searchEveryMs = 10_000;
/** Whoever is there is heard more often than that. */
const silenceMs = 3000;
/** A device that has just lost its link is heard again by then. */
const backMs = 1000;

interface WatchListener {
  heard(device: BrowserDevice, advertisement: BrowserAdvertisement): void;
  /** Bluetooth was switched on or off. */
  switched(): void;
}

interface Known {
  /** When it was heard, chosen, or had a link. */
  thereAtMs: number;
  /** The browser does not listen for it. */
  isRefused: boolean;
  /** Its link broke, and it was not heard since: it may be live. */
  isLost: boolean;
}

/**
 * Hears which of the chosen devices are there. The browser says nothing when Bluetooth is switched off, and when it ends
 * a watch; all that it tells is whether it begins a new one.
 */
export class AdvertisementWatch {
  /** No watch was begun: a device that is called now may stay out of reach until the browser is started anew. */
  isOff = false;
  private readonly listener: WatchListener;
  private readonly devices = new Map<BrowserDevice, Known>();
  private watching: AbortController | undefined;
  /** The browser has ended the watch, and it is too early for the next one. */
  private deafSinceMs: number | undefined;
  private isListOpen = false;
  private searchedAtMs = Number.NEGATIVE_INFINITY;
  /** A browser that has heard somebody hears: in a full house every gun has a link to some console. */
  private heardAtMs = Number.NEGATIVE_INFINITY;
  /** Since when the browser listens anew, and hears nobody all the same. */
  private unheardSinceMs: number | undefined;
  /** A link is lost, as all are when Bluetooth is switched off, and there was no sign since that it is on. */
  private inDoubtSinceMs: number | undefined;

  constructor(listener: WatchListener) {
    this.listener = listener;
  }

  add(device: BrowserDevice): void {
    if (!device.watchAdvertisements) return;
    const known: Known = { thereAtMs: Number.NEGATIVE_INFINITY, isRefused: false, isLost: false };
    this.devices.set(device, known);
    device.addEventListener('advertisementreceived', (event) => {
      if (!this.watching) return;
      this.seen(device);
      known.isLost = false;
      this.heardAtMs = performance.now();
      this.unheardSinceMs = undefined;
      this.inDoubtSinceMs = undefined;
      this.listener.heard(device, event as BrowserAdvertisement);
    });
    if (this.watching && this.deafSinceMs === undefined) this.watch(device, known, this.watching);
  }

  get isPossible(): boolean {
    return this.devices.size > 0;
  }

  /** Whether a device is there that is not heard. */
  guess(device: BrowserDevice): 'there' | 'absent' | 'unknown' {
    const known = this.devices.get(device);
    if (!known || known.isRefused) return 'unknown';
    if (this.deafSinceMs !== undefined) return known.thereAtMs > this.deafSinceMs - silenceMs ? 'there' : 'absent';
    if (this.heardAtMs > 0 && !known.isLost) return 'absent';
    const nowMs = performance.now();
    // One that had a link until just now could not be heard before.
    return nowMs - Math.max(this.unheardSinceMs ?? nowMs, known.thereAtMs) >= silenceMs ? 'unknown' : 'absent';
  }

  get isSilent(): boolean {
    return performance.now() - this.heardAtMs >= silenceMs;
  }

  begin(): void {
    this.watching?.abort();
    const watching = new AbortController();
    this.watching = watching;
    this.deafSinceMs = undefined;
    this.searchedAtMs = performance.now();
    this.unheardSinceMs ??= this.searchedAtMs;
    for (const [device, known] of this.devices) this.watch(device, known, watching);
  }

  end(): void {
    this.watching?.abort();
    this.watching = undefined;
    this.know(false);
  }

  /** Listens anew where nobody is heard any more. Once a second while devices are away. */
  look(): void {
    if (!this.watching || this.isListOpen) return;
    const nowMs = performance.now();
    const isInDoubt = nowMs - (this.inDoubtSinceMs ?? nowMs) >= backMs;
    const isDue = (this.deafSinceMs !== undefined || this.isSilent) && nowMs - this.searchedAtMs >= searchEveryMs;
    if (this.isOff || isInDoubt || isDue) this.begin();
  }

  /** The browser has ended it, as always when its page loses the focus. */
  ended(): void {
    this.deafSinceMs ??= performance.now();
    this.look();
  }

  /** The browser's own list takes the focus, and searches itself. */
  async besides<T>(choice: () => Promise<T>): Promise<T> {
    this.searchedAtMs = performance.now();
    this.deafSinceMs ??= this.searchedAtMs;
    this.isListOpen = true;
    try {
      return await choice();
    } finally {
      this.isListOpen = false;
      this.look();
    }
  }

  linkLost(device: BrowserDevice): void {
    const known = this.devices.get(device);
    if (!known) return;
    this.seen(device);
    known.isLost = true;
    if (this.watching) this.inDoubtSinceMs ??= performance.now();
  }

  seen(device: BrowserDevice): void {
    const known = this.devices.get(device);
    if (known) known.thereAtMs = performance.now();
  }

  /** Completes when a device may be called. */
  async on(): Promise<void> {
    const isClear = () => this.inDoubtSinceMs === undefined || this.isOff || undefined;
    await pollUntil(isClear, { everyMs: 50, withinMs: silenceMs }).catch(() => undefined);
    if (this.isOff) throw new StateError('Bluetooth is off.');
  }

  private watch(device: BrowserDevice, known: Known, watching: AbortController): void {
    const settle = (isRefused: boolean, isOff: boolean) => {
      if (watching !== this.watching) return;
      known.isRefused = isRefused;
      this.know(isOff);
    };
    device.watchAdvertisements?.({ signal: watching.signal }).then(
      () => settle(false, false),
      (error) => settle(true, isNamed(error, 'NotFoundError')),
    );
  }

  private know(isOff: boolean): void {
    this.inDoubtSinceMs = undefined;
    if (this.isOff === isOff) return;
    this.isOff = isOff;
    this.unheardSinceMs = performance.now();
    this.listener.switched();
  }
}
