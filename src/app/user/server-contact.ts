import { conflict } from '@/core/api';
import { SingleFlight, withTimeout } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { RangeAccessPolicy } from '@/features/auth/domain';
import { showSignedDevices } from '@/features/offline/application/location-readiness';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import { WaitingGames } from '@/features/offline/application/waiting-games';
import type { RangeOfflineScope } from '@/features/offline/domain';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { CurrentLocation } from '../location/current-location';
import type { LocationRuntime } from '../location/location-runtime';
import type { RunScope } from '../run-scope';
import { OpeningStore } from './opening-store';
import { openOffline, openOutbox } from './user-parts';

const handOverWithinMs = 5000;

interface ContactNeeds {
  readonly run: RunScope;
  readonly workspace: RangeWorkspaceController;
  readonly location: CurrentLocation<LocationRuntime>;
  /** Fails before any location was opened. */
  readonly scope: () => RangeOfflineScope;
  readonly hasEnded: () => boolean;
  /** The location was read anew. */
  readonly refreshed: () => void;
}

/** What one person's console and the server owe each other: games and shots there, rights, prices and boards here. */
export class ServerContact {
  readonly outbox: OpeningStore<RangeOutboxService>;
  readonly offline: OpeningStore<RangeOfflineCoordinator>;
  readonly waitingGames: WaitingGames;
  private readonly needs: ContactNeeds;
  private readonly refreshes = new SingleFlight<void>();

  constructor(needs: ContactNeeds) {
    const { run, scope } = needs;
    const { platform, session } = run;
    this.needs = needs;
    this.outbox = new OpeningStore(
      'the queue towards the server',
      () => openOutbox(run),
      (outbox) => this.attachOutbox(outbox),
    );
    this.offline = new OpeningStore('the durable storage of offline games', () => openOffline(run, scope));
    this.waitingGames = new WaitingGames({
      platform,
      user: () => session.user,
      now: () => session.serverClock.nowUtc(),
      isServerThere: () => session.state === 'signedIn',
      sources: () => [this.offline.current, this.outbox.current],
    });
  }

  /** Fails when a database cannot be closed. */
  async close(): Promise<void> {
    await Promise.all([this.outbox.close(), this.offline.close(), this.waitingGames.close()]);
  }

  /** Looks for the server. When it is there, it gets everything that waits, and the console is refreshed. */
  async reconnect(): Promise<void> {
    const outbox = this.outbox.current;
    if (outbox) return outbox.resume();
    if (!(await this.needs.run.session.revalidate())) return;
    await this.handOverGames({ forcePending: true }).catch((error) => logFailure('synchronize offline games', error));
    await this.refresh();
  }

  private attachOutbox(outbox: RangeOutboxService): void {
    outbox.attachOnlineSynchronizationHooks(
      () => this.refresh(),
      async (contact) => {
        // After an outage everything is read anew, rights and prices included.
        if (!contact.forcePending) await this.lookForChanges();
        await this.handOverGames(contact);
      },
    );
    this.needs.location.runtime?.attachOutbox(outbox);
    unawaited(outbox.resume(), 'synchronize the reconnect queues');
  }

  // --- From the server

  private async lookForChanges(): Promise<void> {
    const { runtime } = this.needs.location;
    if (runtime) unawaited(runtime.lookForChanges(), 'ask what others have changed');
    await this.lookForRights();
  }

  /** Whoever reads that he may not play need not find out by himself that he may again. */
  private async lookForRights(): Promise<void> {
    const { run, location } = this.needs;
    const operations = location.runtime?.operations;
    if (!operations || operations.canOperateGames || run.session.state !== 'signedIn') return;
    await run.session.revalidate();
    if (operations.canOperateGames) unawaited(this.reconnect(), 'begin with the rights that came back');
  }

  private refresh(): Promise<void> {
    return this.refreshes.run(() => this.refreshNow());
  }

  private async refreshNow(): Promise<void> {
    const { workspace, location, hasEnded, refreshed } = this.needs;
    if (hasEnded()) return;
    // Right after a sign-in: the location that is being opened refreshes everything when it begins.
    if (!location.runtime && workspace.state === 'ready') return;
    await workspace.retry();
    const { runtime } = location;
    if (!runtime) return;
    await this.refreshOfflineAccess(runtime);
    if (location.runtime !== runtime) return;
    await runtime.refresh();
    refreshed();
    await runtime.autoBinder.retry();
  }

  /** A board was taken off or changed: the offline access and the counts of boards are old. */
  async refreshAfterChange(): Promise<void> {
    const { workspace, location } = this.needs;
    const { runtime } = location;
    if (!runtime) return;
    runtime.hasFreshOfflineAccess = false;
    await Promise.all([workspace.retry(), this.refreshOfflineAccess(runtime)]);
  }

  /** The location goes on under the access that it has when there is no newer one. */
  private async refreshOfflineAccess(runtime: LocationRuntime): Promise<void> {
    const { run, location, scope } = this.needs;
    const offline = this.offline.current;
    const { operations, hasFreshOfflineAccess } = runtime;
    runtime.hasFreshOfflineAccess = false;
    if (!offline || hasFreshOfflineAccess || run.session.state === 'signedInOffline') return;
    try {
      await offline.refreshBootstrap(scope());
      if (location.runtime === runtime) await showSignedDevices(operations, offline);
    } catch (error) {
      logFailure('refresh the signed offline snapshot', error);
    }
  }

  // --- To the server

  private async handOverGames(contact: { readonly forcePending: boolean }): Promise<void> {
    const { run, location } = this.needs;
    const offline = this.offline.current;
    if (!offline) return;
    if (run.session.state === 'signedIn' && location.isSettled) {
      await offline.endLeftGames((scope) => this.isClosed(scope));
    }
    await offline.synchronizeAll(contact);
    if (!location.place) await this.waitingGames.lookForOwn();
  }

  /** The person has no access any more, and has left the place. */
  private isClosed({ organizationId, locationId }: RangeOfflineScope): boolean {
    const { run, location } = this.needs;
    const { user } = run.session;
    if (!user || location.place?.locationId === locationId) return false;
    return !new RangeAccessPolicy(user).canSeeLocation(organizationId, locationId);
  }

  /** Before the person leaves. False: games or shots of this tablet still wait. */
  handOver(): Promise<boolean> {
    const deliver = async () => {
      const games = await this.offline.current?.synchronizeAll({ forcePending: true });
      const outbox = this.outbox.current;
      await outbox?.synchronize();
      return !games?.postponed && !(await outbox?.isWaiting());
    };
    return withTimeout(deliver(), handOverWithinMs);
  }

  async requireHandedOver(): Promise<void> {
    if (await this.handOver()) return;
    const message = 'Сервер ещё не получил все игры с этого планшета. Проверьте соединение и повторите.';
    throw conflict('games_not_delivered', message);
  }

  /** After an outage it may be back before anybody has noticed. */
  async isServerThere(): Promise<boolean> {
    const { session } = this.needs.run;
    return session.state === 'signedIn' || withTimeout(session.revalidate(), handOverWithinMs).catch(() => false);
  }
}
