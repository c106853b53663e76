import { SerialQueue } from '@/core/async';
import { logFailure } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { addMs, type Instant } from '@/core/time/instant';
import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { LeftGames, WaitingGame } from '@/features/offline/domain';
import type { Platform } from '@/platform/ports';
import { TabletPeople } from '../data/waiting-games';
import { keptForMs } from './game-import';

interface WaitingGamesSource {
  waitingGames(since: Instant): Promise<readonly WaitingGame[]>;
}

interface WaitingGamesNeeds {
  readonly platform: Pick<Platform, 'secure' | 'sqlite'>;
  readonly user: () => RangeUser | undefined;
  readonly now: () => Instant;
  readonly isServerThere: () => boolean;
  /** Where the person's own games wait, as far as that is open. */
  readonly sources: () => readonly (WaitingGamesSource | undefined)[];
}

/** With a server that answers a game does not take so long to reach it. */
const usualMs = 60_000;

/** The games on this tablet that the server has not got: those of the person at work, and what others have left. */
export class WaitingGames extends ChangeNotifier {
  private readonly needs: WaitingGamesNeeds;
  private readonly people: TabletPeople;
  private readonly turns = new SerialQueue();
  private ownGames: readonly WaitingGame[] = [];
  private leftGames: readonly LeftGames[] = [];
  private closed = false;

  constructor(needs: WaitingGamesNeeds) {
    super();
    this.needs = needs;
    this.people = new TabletPeople(needs.platform);
  }

  /** As last looked for. */
  get own(): readonly WaitingGame[] {
    return this.ownGames;
  }

  /** Only what concerns the person at work: an owner, or the administrator of the location. */
  get left(): readonly LeftGames[] {
    return this.leftGames;
  }

  async lookForOwn(): Promise<void> {
    const since = addMs(this.needs.now(), this.needs.isServerThere() ? -usualMs : 1);
    try {
      const found = await Promise.all(this.needs.sources().map((source) => source?.waitingGames(since) ?? []));
      this.ownGames = found.flat();
      this.notify();
    } catch (error) {
      logFailure('look for games that wait', error);
    }
  }

  /** Whoever works here now is remembered by name, for those who find the games later. */
  lookForLeft(): Promise<void> {
    return this.inTurn(async () => {
      const user = this.needs.user();
      if (!user) return;
      await this.people.add(user.id, user.displayName);
      const policy = new RangeAccessPolicy(user);
      const isOwn = ({ scope }: WaitingGame) => policy.may('settleGames', scope.organizationId, scope.locationId);
      const maySettle = user.grants.some((grant) => policy.may('settleGames', grant.organizationId, grant.locationId));
      const left: LeftGames[] = [];
      for (const { userId, name } of maySettle ? await this.people.all() : []) {
        if (userId === user.id || this.closed) continue;
        const games = (await this.gamesOf(userId)).filter(isOwn);
        if (games.length > 0) left.push({ userId, name, games });
      }
      this.leftGames = left;
      this.notify();
    });
  }

  /** What the server has refused is handed over once more when its player signs in again. */
  async tryAgain({ userId }: LeftGames): Promise<void> {
    await this.inTurn(() => this.people.forgetRefusals(userId));
    await this.lookForLeft();
  }

  /** Completes when nobody's files are open any more: the next person may need them. */
  async close(): Promise<void> {
    this.closed = true;
    await this.turns.idle();
    this.dispose();
  }

  /** Files that cannot be read hide nobody else's games. */
  private async gamesOf(userId: string): Promise<readonly WaitingGame[]> {
    try {
      return await this.people.gamesOf(userId, addMs(this.needs.now(), -keptForMs));
    } catch (error) {
      logFailure('read the games that somebody has left', error);
      return [];
    }
  }

  private async inTurn(work: () => Promise<void>): Promise<void> {
    try {
      await this.turns.run(async () => {
        if (!this.closed) await work();
      });
    } catch (error) {
      logFailure('look for games that others have left', error);
    }
  }
}
