import { type Work, withTimeout } from '@/core/async';
import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { Platform } from '@/platform/ports';

const answersWithinMs = 8000;
/** Of no value: any answer will do. */
const askedKey = 'kelo.storage.answers';

/**
 * A storage that hangs keeps the console from opening, for whoever is signed in. Guns that are live have to be stopped all
 * the same: until it answers they are looked for without it.
 */
export class SilentStorage extends ChangeNotifier {
  private readonly platform: Pick<Platform, 'secure' | 'openPreferences'>;
  private readonly findGuns: Work<MultiKeloFleetController | undefined>;
  private found: MultiKeloFleetController | undefined;

  constructor(
    platform: Pick<Platform, 'secure' | 'openPreferences'>,
    findGuns: Work<MultiKeloFleetController | undefined>,
  ) {
    super();
    this.platform = platform;
    this.findGuns = findGuns;
  }

  /** Nothing while the storage answers. */
  get guns(): MultiKeloFleetController | undefined {
    return this.found;
  }

  async watch(): Promise<void> {
    let isSilent = true;
    const answer = this.ask().then(() => {
      isSilent = false;
      this.show(undefined);
    });
    await withTimeout(answer, answersWithinMs).catch(() => undefined);
    if (!isSilent || this.disposed) return;
    const guns = await this.findGuns();
    if (!guns) return;
    if (!isSilent || this.disposed) return guns.dispose();
    this.show(guns);
    unawaited(guns.start(), 'look for guns without the storage');
  }

  override dispose(): void {
    this.show(undefined);
    super.dispose();
  }

  /** One that refuses has answered. */
  private async ask(): Promise<void> {
    const { secure, openPreferences } = this.platform;
    await Promise.allSettled([secure.read(askedKey), openPreferences().then((store) => store.get(askedKey))]);
  }

  private show(guns: MultiKeloFleetController | undefined): void {
    if (guns === this.found) return;
    this.found?.dispose();
    this.found = guns;
    this.notify();
  }
}
