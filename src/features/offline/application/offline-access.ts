import { isAccessRefused } from '@/core/api';
import { Epoch, SerialQueue, SingleFlight } from '@/core/async';
import { StateError } from '@/core/errors';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { RangeOfflineScope, RangeVerifiedOfflineBootstrap } from '@/features/offline/domain';
import type { BootstrapRepository } from '../data/bootstrap-repository';

/** Holds the bootstrap by which starts are judged at the current location. */
export class OfflineAccess {
  private readonly repository: BootstrapRepository;
  private readonly clock: Pick<RangeServerClock, 'nowUtc'>;
  private readonly lives = new Epoch();
  private readonly storage = new SerialQueue();
  private downloads = new Map<string, SingleFlight<void>>();
  private scope?: RangeOfflineScope;
  private verified?: RangeVerifiedOfflineBootstrap;

  constructor(repository: BootstrapRepository, clock: Pick<RangeServerClock, 'nowUtc'>) {
    this.repository = repository;
    this.clock = clock;
  }

  get current(): RangeVerifiedOfflineBootstrap | undefined {
    return this.verified;
  }

  async load(scope: RangeOfflineScope): Promise<RangeVerifiedOfflineBootstrap | undefined> {
    if (!this.scope?.equals(scope)) this.verified = undefined;
    this.scope = scope;
    const life = this.lives.mark();
    const loaded = await this.storage.run(() => this.repository.load(scope));
    if (life.live) this.accept(scope, loaded);
    return loaded;
  }

  /** Makes sure that another location could be opened; the present one keeps its access. Fails like a download. */
  async prepare(scope: RangeOfflineScope): Promise<void> {
    const stored = await this.storage.run(() => this.repository.load(scope));
    if (!stored) await this.refresh(scope);
  }

  /** The other location that was prepared last. */
  lastPrepared(except: RangeOfflineScope): Promise<RangeOfflineScope | undefined> {
    return this.storage.run(() => this.repository.lastStored(except));
  }

  refresh(scope: RangeOfflineScope): Promise<void> {
    const key = JSON.stringify(scope);
    const download = this.downloads.get(key) ?? new SingleFlight<void>();
    this.downloads.set(key, download);
    return download.run(() => this.download(scope));
  }

  /** A download that is still on its way is dropped when it arrives. */
  async deactivate(scope: RangeOfflineScope): Promise<void> {
    this.close();
    await this.storage.run(() => this.repository.remove(scope));
    this.verified = undefined;
  }

  close(): void {
    this.lives.next();
    this.downloads = new Map();
  }

  private async download(scope: RangeOfflineScope): Promise<void> {
    const life = this.lives.mark();
    try {
      const downloaded = await this.repository.download(scope);
      await this.storage.run(async () => {
        if (!life.live) throw new StateError('Offline access was withdrawn during the download.');
        await this.repository.store(downloaded, this.clock.nowUtc());
      });
      if (life.live) this.accept(scope, downloaded.verified);
    } catch (error) {
      if (life.live && isAccessRefused(error)) {
        this.accept(scope, undefined);
        await this.storage.run(() => this.repository.remove(scope));
      }
      throw error;
    }
  }

  /** Whatever comes late for another location must not take the place of the current one's. */
  private accept(scope: RangeOfflineScope, verified: RangeVerifiedOfflineBootstrap | undefined): void {
    this.scope ??= scope;
    if (this.scope.equals(scope)) this.verified = verified;
  }
}
