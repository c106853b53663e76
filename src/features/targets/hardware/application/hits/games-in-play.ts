import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';

/** What hits have to know of the location's games, whoever plays them. */
export class GamesInPlay {
  private readonly offline: Pick<RangeOfflineCoordinator, 'playedAs'>;
  private lanes: RangeLaneGamesController | undefined;
  private areKnown = false;

  constructor(offline: Pick<RangeOfflineCoordinator, 'playedAs'>) {
    this.offline = offline;
  }

  connect(lanes: RangeLaneGamesController): void {
    this.lanes = lanes;
  }

  /** Those of an earlier run are back, as far as they can be. Their boards may still hold shots until then. */
  restored(): void {
    this.areKnown = true;
  }

  isActive(gameId: string): boolean {
    if (!this.areKnown) return true;
    return this.all.some((game) => game.hasActiveGame && game.activeGame?.game.id === gameId);
  }

  /**
   * Every shot that was fired by then on a board in play has been kept. By the running clock. `asked`: a gun of another game
   * that was silent before this one began has nothing to tell of it.
   */
  shotsStoredUntilUs(asked?: { readonly gameId: string; readonly beganUs: number }): number {
    if (!this.areKnown) return Number.NEGATIVE_INFINITY;
    const hasNothingToTell = ({ activeGame, shotsStoredUntilUs: us }: RangeGameOrchestrator) =>
      asked !== undefined && activeGame?.game.id !== asked.gameId && Number.isFinite(us) && us < asked.beganUs;
    const witnesses = this.all.filter((game) => !hasNothingToTell(game));
    return Math.min(...witnesses.map((game) => game.shotsStoredUntilUs));
  }

  /** A gun was away when its game ended, and brings its last shots later. */
  get areShotsAwaited(): boolean {
    return this.lanes?.areLastShotsAwaited === true;
  }

  /** By lane: so many shots it may get yet. */
  unreadShotsOf(gameId: string): Readonly<Record<string, number>> {
    return { ...this.lanes?.unreadShotsOf(gameId), ...this.lanes?.unreadShotsOf(this.firstId(gameId)) };
  }

  /** A game that was played on this tablet has another id at the server, and its hits are counted under the first one. */
  firstId(gameId: string): string {
    return this.offline.playedAs(gameId) ?? gameId;
  }

  /** Whoever looks at the duel sees its last hits, before it is called final. False: they could not be read. */
  async showResult(gameId: string): Promise<boolean> {
    const duel = this.lanes?.duel;
    const shown = duel?.activeGame?.game.id;
    if (!duel || shown === undefined) return true;
    const isShown = shown === gameId || this.firstId(shown) === gameId;
    return !isShown || duel.readFinalScore();
  }

  private get all(): readonly RangeGameOrchestrator[] {
    return this.lanes?.games ?? [];
  }
}
