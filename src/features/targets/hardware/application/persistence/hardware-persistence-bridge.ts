import { Rerun, SerialQueue, SingleFlight } from '@/core/async';
import { logFailure } from '@/core/log';
import type { Unsubscribe } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import type { TargetHit, TargetLayout } from '@/features/range/domain';
import type {
  TargetCorrelationFinalizationPlan,
  TargetCorrelationRecoveryState,
  TargetSourceShotEvidence,
} from '../../domain';
import type { TargetHubController } from '../target-hub-controller';
import { HitDelivery } from './hit-delivery';
import type { TargetHardwareGameContext, TargetStateRecord } from './hit-records';
import { KeptFalls, type TargetFallStore } from './kept-falls';
import { StateDelivery } from './state-delivery';

export interface SourceShotEvidenceStore {
  load(): Promise<readonly TargetSourceShotEvidence[]>;
  loadCorrelationState(): Promise<TargetCorrelationRecoveryState>;
  stageFinalizationPlan(plan: TargetCorrelationFinalizationPlan): Promise<void>;
  completeFinalizationPlan(id: string): Promise<void>;
}

export interface PersistenceOptions {
  readonly controller: TargetHubController;
  /** The range's structure as the server knows it. */
  readonly authoritativeLayout: () => TargetLayout | undefined;
  readonly resolveGameContext: (event: KeloSourceShotEvent) => TargetHardwareGameContext | undefined;
  /** The board's session has recorded the shot. */
  readonly sourceShotProcessed: (event: KeloSourceShotEvent) => boolean;
  /** From then on the game gets no more shots of that board. */
  readonly sourceCaptureClosedAt: (event: KeloSourceShotEvent) => Instant | undefined;
  /** No game of the location runs or waits for anything. */
  readonly sourcesTerminal: () => boolean;
  /** True once the event is safe on disk. */
  readonly persistTargetState: (event: TargetStateRecord) => Promise<boolean>;
  readonly persistTargetHit: (gameId: string, hit: TargetHit) => Promise<boolean>;
  readonly evidenceStore: SourceShotEvidenceStore;
  readonly fallStore: TargetFallStore;
}

/** Brings to the server how the targets moved and which shots hit them. */
export class TargetHardwarePersistenceBridge {
  private readonly options: PersistenceOptions;
  private readonly states: StateDelivery;
  private readonly falls: KeptFalls;
  private readonly hits: HitDelivery;
  /** What is read from disk must not meet what is being settled. */
  private readonly turns = new SerialQueue();
  private readonly passes = new Rerun(() => this.turns.run(() => this.pass()));
  private readonly restores = new SingleFlight<void>();
  private subscriptions: readonly Unsubscribe[] = [];
  private disposed = false;

  constructor(options: PersistenceOptions) {
    this.options = options;
    this.states = new StateDelivery(options);
    this.falls = new KeptFalls(options);
    this.hits = new HitDelivery(options, this.states, () => this.onEvidenceChanged());
  }

  start(): void {
    if (this.disposed || this.subscriptions.length > 0) return;
    const { controller } = this.options;
    const sources = [controller, controller.correlationNews];
    this.subscriptions = sources.map((source) => source.listen(() => this.onEvidenceChanged()));
    this.onEvidenceChanged();
  }

  /** Something that decides about hits may be different now. */
  onEvidenceChanged(): void {
    if (!this.disposed) void this.drain();
  }

  /** Completes when everything that can be sent now is queued. A failure only means that a later pass tries again. */
  async drain(): Promise<void> {
    if (this.disposed) return;
    try {
      await this.passes.request();
    } catch (error) {
      logFailure('settle the hits of targets', error, '[TargetHub] ');
    }
  }

  restoreDurableEvidence(): Promise<void> {
    return this.restores.run(() => this.turns.run(() => this.restore()));
  }

  async dispose(): Promise<void> {
    if (this.disposed) return;
    this.disposed = true;
    for (const end of this.subscriptions) end();
    this.hits.dispose();
    await this.turns.idle();
  }

  private async pass(): Promise<void> {
    if (this.disposed) return;
    await this.states.pass();
    if (!this.disposed) await this.falls.pass();
    if (!this.disposed) await this.hits.pass();
  }

  private async restore(): Promise<void> {
    const { controller, evidenceStore } = this.options;
    const state = await evidenceStore.loadCorrelationState();
    if (this.disposed) return;
    this.hits.resume(state.pendingPlan);
    controller.restoreFinalizedCorrelationEvidence(state.finalizedSourceShotKeys, state.finalizedTransitionKeys);
    await this.falls.restore();
    for (const evidence of await evidenceStore.load()) {
      if (this.disposed) return;
      this.hits.restore(evidence);
      controller.restoreDurableSourceShot(evidence.event);
    }
  }
}
