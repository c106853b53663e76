import type { BrowserAdvertisement, BrowserDevice } from './browser-bluetooth';

const tryAgainMs = 10_000;

/** Hears which of the chosen devices are there. */
export class Hearing {
  private readonly heard: (device: BrowserDevice, advertisement: BrowserAdvertisement) => void;
  private readonly devices = new Set<BrowserDevice>();
  private readonly watched = new Set<BrowserDevice>();
  private watching: AbortController | undefined;
  private begunAtMs = 0;
  /** Somebody was heard since the watch began: it works. */
  private works = false;

  constructor(heard: (device: BrowserDevice, advertisement: BrowserAdvertisement) => void) {
    this.heard = heard;
  }

  add(device: BrowserDevice): void {
    if (!device.watchAdvertisements) return;
    this.devices.add(device);
    device.addEventListener('advertisementreceived', (event) => {
      if (!this.watching) return;
      this.works = true;
      this.heard(device, event as BrowserAdvertisement);
    });
    this.watch(device);
  }

  /** A device that is silent is not there. */
  hears(device: BrowserDevice): boolean {
    return this.works && this.watched.has(device);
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

  /** Now and then: a watch may have ended unnoticed. */
  renewIfSilent(): void {
    if (!this.works && performance.now() - this.begunAtMs >= tryAgainMs) this.renew();
  }

  end(): void {
    this.watching?.abort();
    this.watching = undefined;
    this.watched.clear();
    this.works = false;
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
