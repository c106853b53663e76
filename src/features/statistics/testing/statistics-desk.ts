import { Tablet } from '@/features/auth/testing/tablet';
import { RangeOperationsRepository } from '@/features/range/data/operations-repository';
import { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { RangeStatisticsController, type StatisticsNeeds } from '../application/statistics-controller';

/** Somebody looks at the statistics of the simulated range. */
export class StatisticsDesk {
  readonly tablet: Tablet;
  readonly workspace: RangeWorkspaceController;
  readonly statistics: RangeStatisticsController;

  private constructor(tablet: Tablet, workspace: RangeWorkspaceController, more: Partial<StatisticsNeeds>) {
    const { session } = tablet;
    this.tablet = tablet;
    this.workspace = workspace;
    this.statistics = new RangeStatisticsController({
      session,
      workspace,
      games: new RangeOperationsRepository(session),
      ...more,
    });
  }

  static async of(name = 'owner', more: Partial<StatisticsNeeds> = {}): Promise<StatisticsDesk> {
    const tablet = await Tablet.signedIn(name);
    const workspace = new RangeWorkspaceController({ ...tablet.platform, session: tablet.session });
    await workspace.initialize();
    return new StatisticsDesk(tablet, workspace, more);
  }

  get world() {
    return this.tablet.wire.server.world;
  }

  /** How often the server was asked for this since the count was taken before. */
  asked(action: string, since = 0): number {
    return this.tablet.wire.sent.slice(since).filter((sent) => sent === action).length;
  }

  pass(seconds: number): void {
    this.tablet.platform.clock.advance(seconds * 1_000_000);
  }

  /** Lets the neighbours load, which nobody waits for. */
  async settled(quietMs = 30): Promise<void> {
    const { sent } = this.tablet.wire;
    let before = -1;
    while (before !== sent.length) {
      before = sent.length;
      await new Promise((resolve) => setTimeout(resolve, quietMs));
    }
  }
}
