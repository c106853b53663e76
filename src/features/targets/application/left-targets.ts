import { conflict } from '@/core/api';
import { unawaited } from '@/core/log';
import type { TargetHubController } from '../hardware/application/target-hub-controller';
import type { SharedPreferencesTargetPlacementStore } from '../hardware/data/target-placement-store';
import { hubOccupations } from '../hardware/domain';

/** What whoever leaves the targets reads. */
export interface LeavingNotice {
  /** False: they stay. */
  ask(text: string): Promise<boolean>;
  /** They have left already. */
  tell(text: string): void;
}

interface Sources {
  readonly hub: Pick<TargetHubController, 'link' | 'traffic' | 'targets' | 'demonstration'>;
  readonly store: Pick<SharedPreferencesTargetPlacementStore, 'readMotion' | 'writeMotion'>;
  readonly notice: LeavingNotice;
}

const moveOn = 'Мишени ещё движутся и продолжат без планшета. Остановите их, если к ним подойдут люди.';

/**
 * Targets go on without the console, and their Stop is here. Whoever leaves them is asked before, or told afterwards where
 * nobody could ask.
 */
export class LeftTargets {
  private readonly sources: Sources;
  /** As far as was last heard, also by an earlier run. */
  private areMoving = false;
  private isKnown = false;

  constructor(sources: Sources) {
    this.sources = sources;
    unawaited(this.recall(), 'find out whether targets were left moving');
  }

  private async recall(): Promise<void> {
    if (await this.sources.store.readMotion()) this.areMoving = true;
  }

  get mayMove(): boolean {
    return this.areMoving;
  }

  /** For each change of the hub. */
  follow(): void {
    const { link, targets, demonstration } = this.sources.hub;
    const moves = targets.mayMove || demonstration.isRunning;
    if (moves === this.areMoving || (!moves && link.phase !== 'ready')) return;
    this.areMoving = moves;
    void this.sources.store.writeMotion(moves);
  }

  /** Another location would interrupt what has the hub for itself. */
  requireFreeHub(): void {
    const { occupant } = this.sources.hub.traffic;
    if (!occupant || occupant === 'demo') return;
    throw conflict('target_hub_busy', `${hubOccupations[occupant].meanwhile} Затем смените точку.`);
  }

  /** Refused when the person stays. */
  async requireLeave(): Promise<void> {
    const { text } = this;
    if (text === undefined) return;
    this.isKnown = await this.sources.notice.ask(text);
    if (!this.isKnown) throw conflict('targets_at_work', 'Остановите мишени в «Управлении».');
  }

  left(): void {
    if (this.text !== undefined && !this.isKnown) this.sources.notice.tell(this.text);
  }

  private get text(): string | undefined {
    const { traffic, demonstration } = this.sources.hub;
    const by = demonstration.isRunning ? 'demo' : traffic.occupant;
    return (by && hubOccupations[by].leaving) ?? (this.areMoving ? moveOn : undefined);
  }
}
