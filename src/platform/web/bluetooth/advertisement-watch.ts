import type { BrowserAdvertisement, BrowserDevice } from './browser-bluetooth';

const tryAgainMs = 10_000;
/** Whoever is there is heard more often than that. */
const silenceMs = 3000;

/** Hears which of the chosen devices are there. */
export class AdvertisementWatch {
  private readonly heard: (device: BrowserDevice, advertisement: BrowserAdvertisement) => void;
  private readonly devices = new Set<BrowserDevice>();
  private readonly watched = new Set<BrowserDevice>();
  private watching: AbortController | undefined;
  private begunAtMs = 0;
  private heardAtMs = Number.NEGATIVE_INFINITY;

  constructor(heard: (device: BrowserDevice, advertisement: BrowserAdvertisement) => void) {
    this.heard = heard;
  }

  add(device: BrowserDevice): void {
    if (!device.watchAdvertisements) return;
    this.devices.add(device);
    device.addEventListener('advertisementreceived', (event) => {
      if (!this.watching) return;
      this.heardAtMs = performance.now();
      this.heard(device, event as BrowserAdvertisement);
    });
    this.watch(device);
  }

  get isPossible(): boolean {
    return this.watched.size > 0;
  }

  /** Others are heard just now: a device that is silent is not there. */
  hears(device: BrowserDevice): boolean {
    return this.watched.has(device) && performance.now() - this.heardAtMs < silenceMs;
  }

  begin(): void {
    this.end();
    this.watching = new AbortController();
    this.begunAtMs = performance.now();
    for (const device of this.devices) this.watch(device);
  }

  /**
   * A browser ends every watch, without a word, when its page loses the focus to a chooser, another tab or another
   * application, and begins none anew before the old one was aborted.
   */
  renew(): void {
    if (this.watching) this.begin();
  }

  /** Nobody is heard who might be there: the watch may have ended unnoticed. */
  renewIfSilent(): void {
    if (performance.now() - Math.max(this.begunAtMs, this.heardAtMs) >= tryAgainMs) this.renew();
  }

  end(): void {
    this.watching?.abort();
    this.watching = undefined;
    this.watched.clear();
    this.heardAtMs = Number.NEGATIVE_INFINITY;
  }

  private watch(device: BrowserDevice): void {
    const { watching } = this;
    if (!watching) return;
    const begun = () => {
      if (watching === this.watching) this.watched.add(device);
    };
    device.watchAdvertisements?.({ signal: watching.signal }).then(begun, () => undefined);
  }
}
