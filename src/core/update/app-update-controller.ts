/*
 * Finds out which build is installed, fetches the catalog of published releases and keeps the
 * result for listeners. A check first makes sure the installed build was read, since the
 * comparison rests on it, then passes the time limit, loads the catalog and turns it into a state
 * and perhaps an offer. Failures end in the log and in the state instead of reaching the caller.
 * The offer outlives a failed check, and opening it tests the link once more.
 */
import { SingleFlight } from '@/core/async';
import { textOfUtf8 } from '@/core/bytes';
import { parseJson } from '@/core/errors';
import { logError } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { Platform } from '@/platform/ports';
import {
  displayVersion,
  isTrustedDownload,
  type RangeAppRelease,
  type RangeReleaseCatalog,
  rangeCompareAppVersions,
  readReleaseCatalog,
  wholeNumber,
} from './release-catalog';
import { UpdateServer } from './update-server';

export type RangeAppUpdateState =
  'idle' | 'checking' | 'updateAvailable' | 'current' | 'noPublishedRelease' | 'unavailable';

/**
 * In microseconds, like the clock it is compared with.
 */
const checkEveryUs = 6 * 3600 * 1e6;
const limits = { timeoutMs: 6000, maxBytes: 1_048_576 } as const;

/** Tells whether a newer build of the console was published, and opens its download. It installs nothing itself. */
export class RangeAppUpdateController extends ChangeNotifier {
  private readonly platform: Pick<Platform, 'http' | 'info' | 'links' | 'clock'>;
  private readonly origin: string;
  private readonly server: UpdateServer;
  private readonly initialization = new SingleFlight<void>();
  private readonly checks = new SingleFlight<void>();
  private outcome: RangeAppUpdateState = 'idle';
  private offered: RangeAppRelease | undefined;
  private published: readonly RangeAppRelease[] = [];
  /**
   * Empty text here and 0 in the build number mean that nothing usable was read.
   */
  private installed = '';
  private buildNumber = 0;
  private isInitialized = false;
  /**
   * Undefined until the first check, which therefore is not held back by the time limit.
   */
  private lastCheckUs: number | undefined;

  constructor(platform: Pick<Platform, 'http' | 'info' | 'links' | 'clock'>, updateOrigin: string) {
    super();
    this.platform = platform;
    this.origin = updateOrigin;
    this.server = new UpdateServer(platform.http, updateOrigin);
  }

  get state(): RangeAppUpdateState {
    return this.outcome;
  }

  /** Stays when a later check fails. */
  get availableRelease(): RangeAppRelease | undefined {
    return this.offered;
  }

  /** Newest first. */
  get releases(): readonly RangeAppRelease[] {
    return this.published;
  }

  get installedBuildNumber(): number {
    return this.buildNumber;
  }

  get installedDisplayVersion(): string {
    return this.installed === '' ? '—' : displayVersion(this.installed, this.buildNumber);
  }

  /** Never fails. */
  async initialize({ checkNow }: { readonly checkNow: boolean }): Promise<void> {
    if (!this.isInitialized) await this.initialization.run(() => this.readInstalled());
    // Forced, so a start looks at the server whatever the time of the last check.
    if (checkNow) await this.check({ force: true });
  }

  /** Looks at most once in six hours, unless forced. Never fails: the outcome is in `state`. */
  async check({ force = false } = {}): Promise<void> {
    if (!this.isInitialized) await this.initialize({ checkNow: false });
    if (this.disposed) return;
    // Even a forced call joins the check that is already running instead of sending a second
    // request.
    if (this.checks.busy) return this.checks.idle();
    const now = this.platform.clock.wallUs();
    if (!force && this.lastCheckUs !== undefined && now - this.lastCheckUs < checkEveryUs) return;
    // Set before the request goes out, so a failed check also uses up the six hours for unforced
    // callers.
    this.lastCheckUs = now;
    await this.checks.run(() => this.lookForRelease(now));
  }

  /** True when the platform took the link. */
  async openAvailableUpdate(): Promise<boolean> {
    const link = this.offered?.link;
    if (!link || !isTrustedDownload(link, this.origin)) return false;
    try {
      return await this.platform.links.open(link.href);
    } catch (error) {
      logError('Could not open Kelo Range update', error);
      return false;
    }
  }

  private async readInstalled(): Promise<void> {
    try {
      const { version, build } = await this.platform.info.package();
      this.installed = version.trim();
      this.buildNumber = wholeNumber(build);
    } catch (error) {
      logError('Could not read Kelo Range app version', error);
    }
    // Set after a failure too, so the reading is not tried again. Checks then go on with build 0
    // and an empty version.
    this.isInitialized = true;
    this.notify();
  }

  private async lookForRelease(nowUs: number): Promise<void> {
    this.show('checking');
    try {
      const catalog = await this.loadCatalog(nowUs);
      // The answer may arrive after disposal; it is then dropped without telling listeners.
      if (!this.disposed) this.take(catalog);
    } catch (error) {
      if (this.disposed) return;
      logError('Kelo Range update check is unavailable', error);
      // Changes the state alone: the offer and the list of the last good check stay.
      this.show('unavailable');
    }
  }

  private async loadCatalog(nowUs: number): Promise<RangeReleaseCatalog> {
    const address = this.server.address('/programm_update/app/range/version.json');
    // The clock gives microseconds, the query carries milliseconds. The address thus differs from
    // check to check.
    address.searchParams.set('checked_at', String(Math.floor(nowUs / 1000)));
    const body = await this.server.catalog(address, limits);
    return readReleaseCatalog(parseJson(textOfUtf8(body)), (link) => isTrustedDownload(link, this.origin));
  }

  private take({ latest, releases }: RangeReleaseCatalog): void {
    this.published = releases;
    // A good catalog does replace the offer: if the present release is no longer newer than the
    // installed build, the earlier offer goes. Both fields must be set before the state is shown,
    // because listeners read them as soon as they are notified.
    this.offered = latest && this.isNewer(latest) ? latest : undefined;
    if (!latest) this.show('noPublishedRelease');
    else this.show(this.offered ? 'updateAvailable' : 'current');
  }

  /** Build numbers decide; the words of a version only while the installed build is unknown. */
  private isNewer({ version, buildNumber }: RangeAppRelease): boolean {
    // With build 7 installed, build 9 is newer and build 7 is not, whatever their version texts
    // say. With no build and no version known, 1.9 is compared with nothing and counts as newer.
    if (this.buildNumber >= 1) return buildNumber > this.buildNumber;
    return rangeCompareAppVersions(version, this.installed) > 0;
  }

  private show(state: RangeAppUpdateState): void {
    // A repeated state tells nobody. Two checks with the same result still notify, because the
    // checking state lies between them.
    if (this.outcome === state) return;
    this.outcome = state;
    this.notify();
  }
}
