/*
 * Signs a tablet in to a simulated range and runs the real statistics controller against it, so
 * that a test can look at statistics without a screen. Tablet, workspace and controller are built
 * in that order, since each is made from the one before. Seeded games go straight into the
 * simulated server's world, and the controller then loads them by itself. Clock, world and the log
 * of sent requests all belong to the tablet, so whatever a test does to them shows in the whole
 * desk.
 */
import { playBusyDays } from '@sim/server/seed/games';
import { onTestFinished } from 'vitest';
import { toMs } from '@/core/time/instant';
import { Tablet } from '@/features/auth/testing/tablet';
import { RangeOperationsRepository } from '@/features/range/data/operations-repository';
import { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { RangeStatisticsController, type StatisticsNeeds } from '../application/statistics-controller';
import { type RangeOfflineStatisticsGameSnapshot, RangeStatisticsCalendarInterval } from '../domain';
import { tabletGame } from './tablet-game';

const day = 86_400;

type Options = Partial<StatisticsNeeds> & { readonly user?: string };

/** Somebody looks at the statistics of the simulated range. */
export class StatisticsDesk {
  readonly tablet: Tablet;
  readonly workspace: RangeWorkspaceController;
  readonly statistics: RangeStatisticsController;

  private constructor(tablet: Tablet, workspace: RangeWorkspaceController, more: Partial<StatisticsNeeds>) {
    const { session } = tablet;
    this.tablet = tablet;
    this.workspace = workspace;
    // `more` is spread last, so a test can put its own session, workspace or games in place of
    // these.
    this.statistics = new RangeStatisticsController({
      session,
      workspace,
      games: new RangeOperationsRepository(session),
      ...more,
    });
  }

  /** Until the end of the test. */
  static async open({ user = 'owner', ...more }: Options = {}): Promise<StatisticsDesk> {
    const tablet = await Tablet.signedIn(user);
    const workspace = new RangeWorkspaceController({ ...tablet.platform, session: tablet.session });
    await workspace.initialize();
    const desk = new StatisticsDesk(tablet, workspace, more);
    // Registered with the running test, so `open` has to be called from within one.
    onTestFinished(() => desk.statistics.dispose());
    return desk;
  }

  static async openInBusyMonth(): Promise<StatisticsDesk> {
    const desk = await StatisticsDesk.open();
    await desk.playBusyMonth();
    return desk;
  }

  get world() {
    return this.tablet.wire.server.world;
  }

  /** How often the server was asked for this since the count was taken before. */
  asked(action: string, since = 0): number {
    // `since` is an index into the log of requests: a test keeps `sent.length` from an earlier
    // moment and counts only what came after it.
    return this.tablet.wire.sent.slice(since).filter((sent) => sent === action).length;
  }

  /** Now, on this tablet. */
  playedNow(name: string): RangeOfflineStatisticsGameSnapshot {
    return tabletGame(name, { game: { startedAt: this.tablet.session.serverClock.nowUtc() } });
  }

  pass(seconds: number): void {
    // The clock counts in microseconds: 2 seconds advance it by 2,000,000.
    this.tablet.platform.clock.advance(seconds * 1_000_000);
  }

  /** The last twelve days have had 200 games each. Today is never the first day of its month. */
  async playBusyMonth(): Promise<void> {
    const today = () => {
      const now = this.tablet.session.serverClock.nowUtc();
      return RangeStatisticsCalendarInterval.containing(now, 'day', 'Europe/Moscow');
    };
    // Moving on by one day makes it the second. The same day is given in seconds to `pass` and in
    // milliseconds to `play`.
    if (today().localStart.day === 1) {
      this.pass(day);
      this.tablet.play({ clock: day * 1000 });
    }
    // The seeded days end where today begins in Moscow, so today itself gets no games: 12 days of
    // 200 make 2,400. Early in a month some of them fall into the month before.
    const to = toMs(today().startUtc);
    playBusyDays(this.world, { locationId: 'loc_arena', from: to - 12 * day * 1000, to, gamesPerDay: 200 });
    await this.statistics.selectLocation('loc_arena');
    await this.settled();
  }

  /** Lets the neighbours load, which nobody waits for. */
  async settled(quietMs = 30): Promise<void> {
    const { sent } = this.tablet.wire;
    // No length equals -1, so at least one quiet period is waited for.
    let before = -1;
    // Ends after a period in which no request was sent. An answer that is still under way does not
    // prolong it.
    while (before !== sent.length) {
      before = sent.length;
      await new Promise((resolve) => setTimeout(resolve, quietMs));
    }
  }
}
