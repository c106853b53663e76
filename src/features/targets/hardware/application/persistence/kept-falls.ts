/*
 * Hands the controller's possible hits to a store and gives them back after a restart. `restore`
 * has to succeed once before `pass` writes anything; after that, each new list of transitions is
 * filtered and stored.
 */
import type { TimedTargetTransition } from '../../domain';
import type { TargetHubController } from '../target-hub-controller';

/** Neither fails. */
export interface TargetFallStore {
  load(): Promise<readonly TimedTargetTransition[]>;
  keep(falls: readonly TimedTargetTransition[]): Promise<void>;
}

/** The falls that may turn out to be hits: the hub tells of each only once, so they outlive the page. */
export class KeptFalls {
  private readonly controller: TargetHubController;
  private readonly store: TargetFallStore;
  private isRestored = false;
  private seen: readonly TimedTargetTransition[] | undefined;

  constructor(options: { readonly controller: TargetHubController; readonly fallStore: TargetFallStore }) {
    this.controller = options.controller;
    this.store = options.fallStore;
  }

  async restore(): Promise<void> {
    if (this.isRestored) return;
    this.controller.restoreTransitions(await this.store.load());
    this.isRestored = true;
  }

  async pass(): Promise<void> {
    const { transitions } = this.controller;
    // Compared by reference, so a pass without news writes nothing. Waiting for the restore keeps
    // a list that lacks the stored falls from reaching the store.
    if (!this.isRestored || transitions === this.seen) return;
    this.seen = transitions;
    const mayBeHit = ({ isHitEligible, provenanceKey, uncertaintyUs }: TimedTargetTransition) =>
      isHitEligible && provenanceKey !== undefined && Number.isFinite(uncertaintyUs);
    await this.store.keep(transitions.filter(mayBeHit));
  }
}
