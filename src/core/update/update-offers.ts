import { logFailure, unawaited } from '@/core/log';
import { platformRangeNetworkAvailabilityChanges } from '@/core/network/availability';
import type { Unsubscribe } from '@/core/state';
import type { Platform } from '@/platform/ports';
import { RangeAppUpdateController } from './app-update-controller';
import type { RangeAppRelease } from './release-catalog';

export interface UpdateOffer {
  readonly updates: RangeAppUpdateController;
  readonly release: RangeAppRelease;
  /** The server does not have everything that was played here. */
  readonly hasWaitingGames: boolean;
}

/** Asks the operator; opening the download may fail, which they are told. */
export interface UpdateQuestion {
  ask(offer: UpdateOffer): Promise<boolean | undefined>;
  tellFailure(): void;
}

type UpdateNeeds = Pick<Platform, 'http' | 'info' | 'links' | 'clock' | 'network' | 'lifecycle'>;

/** Offers each newer build of the console once in a run, and never to somebody who has a game to watch. */
export class UpdateOffers {
  readonly updates: RangeAppUpdateController;
  private readonly question: UpdateQuestion;
  private readonly offeredBuilds = new Set<number>();
  private readonly leaveSources: readonly Unsubscribe[];
  private isAsking = false;
  private mayDisturb = () => false;
  private handOver = async () => true;

  constructor(platform: UpdateNeeds, question: UpdateQuestion) {
    const updates = new RangeAppUpdateController(platform, __UPDATE_ORIGIN__);
    const check = (force: boolean) => unawaited(updates.check({ force }), 'check for updates');
    this.updates = updates;
    this.question = question;
    this.leaveSources = [
      updates.listen(this.consider),
      platformRangeNetworkAvailabilityChanges(platform.network).listen((isOnline) => isOnline && check(true)),
      platform.lifecycle.onResumed((resumed) => resumed && check(false)),
    ];
    unawaited(updates.initialize({ checkNow: true }), 'look for a newer build of the console');
  }

  /**
   * Who is at work now decides when there is time for a question. `handOver` gives the server what it does not have yet;
   * false: some of it still waits here, where a newly installed package would not find it.
   */
  askWhen(mayDisturb: () => boolean, handOver = async () => true): void {
    this.mayDisturb = mayDisturb;
    this.handOver = handOver;
    this.consider();
  }

  /** Whatever may have been in the way is over. */
  readonly consider = (): void => {
    const release = this.updates.availableRelease;
    if (!release || this.isAsking || this.offeredBuilds.has(release.buildNumber) || !this.mayDisturb()) return;
    unawaited(this.offer(release), 'offer a newer build of the console');
  };

  dispose(): void {
    for (const leave of this.leaveSources) leave();
    this.updates.dispose();
  }

  private async offer(release: RangeAppRelease): Promise<void> {
    this.isAsking = true;
    try {
      const hasWaitingGames = !(await this.isHandedOver());
      if (!this.mayDisturb()) return;
      this.offeredBuilds.add(release.buildNumber);
      const isWanted = await this.question.ask({ updates: this.updates, release, hasWaitingGames });
      if (isWanted && !(await this.updates.openAvailableUpdate())) this.question.tellFailure();
    } finally {
      this.isAsking = false;
    }
  }

  private async isHandedOver(): Promise<boolean> {
    try {
      return await this.handOver();
    } catch (error) {
      logFailure('hand over before an update', error);
      return false;
    }
  }
}
