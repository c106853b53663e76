/*
 * Holds shots and transitions that are settled in one go, with the hits among them, and carries
 * such a plan to and from stored JSON. A stored plan is rebuilt through the same constructor as a
 * new one, so both meet the same rules: at least one shot, and no hit whose shot or fall is
 * outside the plan. The recovery state puts a pending plan beside the keys that are already
 * settled.
 */
import { ArgumentError } from '@/core/errors';
import { Fields } from '@/core/json';
import { kept, record } from '@/core/record';
import { TargetHit } from '@/features/range/domain';
import { evidenceFamily, evidenceKey } from './shot-evidence';

const hit = {
  sourceShotKey: evidenceKey,
  transitionProvenanceKey: evidenceKey,
  gameId: evidenceKey,
  hit: kept<TargetHit>(),
};

/** A hit that goes to the server, with the shot and the fall of the target behind it. */
export class TargetCorrelationFinalizationHit extends record(hit) {
  /**
   * It is handed to f.list as a bare function, so it must name the class and not use `this`.
   */
  static fromJson(f: Fields): TargetCorrelationFinalizationHit {
    return new TargetCorrelationFinalizationHit({
      sourceShotKey: f.text('source_shot_key'),
      transitionProvenanceKey: f.text('transition_provenance_key'),
      gameId: f.text('game_id'),
      hit: TargetHit.fromJson(f.object('hit').json),
    });
  }

  toJson() {
    return {
      source_shot_key: this.sourceShotKey,
      transition_provenance_key: this.transitionProvenanceKey,
      game_id: this.gameId,
      hit: this.hit.toJson(),
    };
  }
}

export interface TargetCorrelationFinalizationPlanInit {
  readonly id: string;
  readonly sourceShotKeys: Iterable<string>;
  readonly transitionProvenanceKeys: Iterable<string>;
  readonly hits: readonly TargetCorrelationFinalizationHit[];
}

/** Shots and transitions that are settled together, and the hits found among them. */
export class TargetCorrelationFinalizationPlan implements TargetCorrelationFinalizationPlanInit {
  readonly id: string;
  readonly sourceShotKeys: ReadonlySet<string>;
  readonly transitionProvenanceKeys: ReadonlySet<string>;
  readonly hits: readonly TargetCorrelationFinalizationHit[];

  constructor({ id, sourceShotKeys, transitionProvenanceKeys, hits }: TargetCorrelationFinalizationPlanInit) {
    this.id = evidenceKey(id, 'id');
    this.sourceShotKeys = keys(sourceShotKeys, 'sourceShotKey');
    this.transitionProvenanceKeys = keys(transitionProvenanceKeys, 'transitionProvenanceKey');
    // A copy, so that a caller who changes the array later cannot slip in a hit that was not
    // checked below.
    this.hits = Object.freeze([...hits]);
    if (this.sourceShotKeys.size === 0) throw new ArgumentError('A finalization plan must contain source shots');
    // Both sets have to be filled by now, since `holds` looks into them. An empty list of hits
    // passes.
    if (!this.hits.every((one) => this.holds(one))) {
      throw new ArgumentError('A finalization hit is outside the plan snapshot');
    }
  }

  static fromJson(json: unknown): TargetCorrelationFinalizationPlan {
    const f = new Fields(json, evidenceFamily, 'active_finalization');
    return new TargetCorrelationFinalizationPlan({
      sourceShotKeys: storedKeys(f, 'source_shot_keys'),
      transitionProvenanceKeys: storedKeys(f, 'transition_provenance_keys'),
      hits: f.list('hits', TargetCorrelationFinalizationHit.fromJson),
      id: f.text('id'),
    });
  }

  toJson() {
    // Sorted copies, so that the same keys are written alike in whatever order they were added.
    // The hits keep their order.
    return {
      id: this.id,
      source_shot_keys: [...this.sourceShotKeys].sort(),
      transition_provenance_keys: [...this.transitionProvenanceKeys].sort(),
      hits: this.hits.map((one) => one.toJson()),
    };
  }

  private holds({ sourceShotKey, transitionProvenanceKey }: TargetCorrelationFinalizationHit): boolean {
    return this.sourceShotKeys.has(sourceShotKey) && this.transitionProvenanceKeys.has(transitionProvenanceKey);
  }
}

/** What was being settled, and what is settled, as a restart finds it. The oldest keys come first. */
export interface TargetCorrelationRecoveryState {
  readonly pendingPlan: TargetCorrelationFinalizationPlan | undefined;
  /**
   * A set is read in the order of insertion, so whoever fills these two must add the oldest key
   * first.
   */
  readonly finalizedSourceShotKeys: ReadonlySet<string>;
  readonly finalizedTransitionKeys: ReadonlySet<string>;
}

function keys(values: Iterable<string>, name: string): ReadonlySet<string> {
  // Values that are equal after evidenceKey count once.
  return new Set([...values].map((value) => evidenceKey(value, name)));
}

/** A list of keys in a stored document. */
export function storedKeys(f: Fields, name: string): readonly string[] {
  const list = f.raw(name);
  if (!Array.isArray(list)) throw f.fault('list', name);
  // One bad entry refuses the whole list instead of being left out. Duplicates and the stored
  // order stay here; the sets of a plan drop the duplicates.
  return list.map((value) => {
    if (typeof value !== 'string') throw f.fault('text', name);
    return evidenceKey(value, name);
  });
}
