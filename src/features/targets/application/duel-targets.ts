import { unawaited } from '@/core/log';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { TargetsToHit } from '@/features/range/application/targets-to-hit';
import type { LocationHits } from '../hardware/application/hits/location-hits';
import type { HubBinding } from '../hardware/application/hub/hub-options';
import type { TargetHub } from '../hardware/application/target-hub';

interface Sources {
  readonly hub: Pick<TargetHub, 'version' | 'listen' | 'link' | 'targets' | 'demonstration' | 'lastError'>;
  readonly binding: Pick<HubBinding, 'hubBindingReady' | 'hubSerialBindingRequired'>;
  readonly hits: Pick<LocationHits, 'noteNothingToHit'>;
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

  /** Nothing can be hit where no target hangs on a hub. At a new location only the hub itself knows of them. */
  get mayBeThere(): boolean {
    const { hub, binding } = this.sources;
    return !binding.hubBindingReady() || binding.hubSerialBindingRequired() || hub.targets.nodes.size > 0;
  }

  get count(): TargetsToHit['count'] {
    const { hub } = this.sources;
    if (!this.mayBeThere) return { standing: 0, all: 0 };
    const targets = [...hub.targets.nodes.values()].filter(({ online }) => online);
    if (hub.link.phase !== 'ready' || targets.some(({ status }) => !status)) return undefined;
    return { standing: targets.filter(({ status }) => status?.raised).length, all: targets.length };
  }

  get areInDemo(): boolean {
    return this.sources.hub.demonstration.isRunning;
  }

  get isHubAway(): boolean {
    const { hub } = this.sources;
    return this.mayBeThere && !hub.link.session && hub.lastError !== undefined;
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
    if (gameId !== this.emptyDuel && this.mayBeThere) return;
    unawaited(this.sources.hits.noteNothingToHit(gameId), 'note that nobody could hit anything in a duel');
  }
}
