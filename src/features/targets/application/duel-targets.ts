import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { TargetsToHit } from '@/features/range/application/targets-to-hit';
import type { TargetHub } from '../hardware/application/target-hub';

interface Sources {
  readonly hub: Pick<TargetHub, 'version' | 'listen' | 'link' | 'targets' | 'demonstration' | 'lastError'>;
  readonly mayHaveTargets: () => boolean;
  /** While the duel was played, nothing stood that could have been hit. */
  readonly nothingToHit: (gameId: string) => void;
}

/** Watches whether the players of a duel have something to hit: without that nobody can win it. */
export class DuelTargets implements TargetsToHit {
  private readonly sources: Sources;
  /** The duel in play, if nothing has stood since its countdown. Of one that an earlier run has begun nobody knows. */
  private emptyDuel: string | undefined;
  private endedDuel: string | undefined;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  get version(): number {
    return this.sources.hub.version;
  }

  listen(listener: () => void): () => void {
    return this.sources.hub.listen(listener);
  }

  get count(): TargetsToHit['count'] {
    const { hub, mayHaveTargets } = this.sources;
    if (!mayHaveTargets()) return { standing: 0, all: 0 };
    const targets = [...hub.targets.nodes.values()].filter(({ online }) => online);
    if (hub.link.phase !== 'ready' || targets.some(({ status }) => !status)) return undefined;
    return { standing: targets.filter(({ status }) => status?.raised).length, all: targets.length };
  }

  get areInDemo(): boolean {
    return this.sources.hub.demonstration.isRunning;
  }

  get isHubAway(): boolean {
    const { hub, mayHaveTargets } = this.sources;
    return mayHaveTargets() && !hub.link.session && hub.lastError !== undefined;
  }

  /** For each change of the duel or of a target. */
  follow({ phase, activeGame }: Pick<RangeGameOrchestrator, 'phase' | 'activeGame'>): void {
    if (!activeGame) return;
    const { id } = activeGame.game;
    if (phase === 'finished') this.end(id);
    else if (this.count?.standing !== 0) this.emptyDuel = undefined;
    else if (phase === 'countdown') this.emptyDuel = id;
  }

  private end(gameId: string): void {
    if (gameId === this.endedDuel) return;
    this.endedDuel = gameId;
    if (gameId === this.emptyDuel || !this.sources.mayHaveTargets()) this.sources.nothingToHit(gameId);
  }
}
