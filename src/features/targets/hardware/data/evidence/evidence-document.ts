/*
 * Translates between the evidence of a location and its JSON text. Reading takes schema 1 or 2 and
 * rejects duplicate shots and a plan that names a missing shot; writing gives schema 2. The items
 * sit in a map whose insertion order is their age, which both directions rely on.
 */
import { FormatError, parseJson } from '@/core/errors';
import { Fields, isObject } from '@/core/json';
import { evidenceFamily, storedKeys, TargetCorrelationFinalizationPlan, TargetSourceShotEvidence } from '../../domain';

export type EvidenceItems = ReadonlyMap<string, TargetSourceShotEvidence>;

/** All that a location keeps for the pairing of its shots with its targets. */
export interface EvidenceDocument {
  /** By the key of the shot, the oldest first. */
  readonly items: EvidenceItems;
  readonly plan: TargetCorrelationFinalizationPlan | undefined;
  readonly finalizedSourceShotKeys: ReadonlySet<string>;
  readonly finalizedTransitionKeys: ReadonlySet<string>;
}

export const emptyEvidence: EvidenceDocument = {
  items: new Map(),
  plan: undefined,
  finalizedSourceShotKeys: new Set(),
  finalizedTransitionKeys: new Set(),
};

/** Fails rather than to give a part: what cannot be read is never written over. */
export function decodeEvidence(text: string): EvidenceDocument {
  const json = parseJson(text);
  if (!isObject(json) || (json.schema !== 1 && json.schema !== 2) || !Array.isArray(json.items)) {
    throw new FormatError('Target source evidence store is corrupt');
  }
  const items = itemsIn(json.items);
  // Schema 1 gives the items alone; the plan and the finalized keys start out empty.
  if (json.schema === 1) return { ...emptyEvidence, items };
  const f = new Fields(json, evidenceFamily, 'document');
  const plan = f.has('active_finalization')
    ? TargetCorrelationFinalizationPlan.fromJson(f.raw('active_finalization'))
    : undefined;
  if (plan && ![...plan.sourceShotKeys].every((key) => items.has(key))) {
    throw new FormatError('Target correlation plan references missing evidence');
  }
  return {
    items,
    plan,
    finalizedSourceShotKeys: finalizedKeys(f, 'finalized_source_shot_keys'),
    finalizedTransitionKeys: finalizedKeys(f, 'finalized_transition_keys'),
  };
}

function itemsIn(list: readonly unknown[]): EvidenceItems {
  const items = list.map((item) => {
    if (!isObject(item)) throw new FormatError('Target source evidence item is invalid');
    return TargetSourceShotEvidence.fromJson(item);
  });
  const byKey = byAge(items);
  // A map keeps one entry per key, so three items with two keys give size 2 and are refused.
  if (byKey.size < items.length) throw new FormatError('Duplicate target source evidence');
  return byKey;
}

export function byAge(items: Iterable<TargetSourceShotEvidence>): EvidenceItems {
  // The spread makes a copy, so sorting leaves the caller's list alone; items saved at the same
  // time keep their order.
  return new Map([...items].sort((a, b) => a.savedAtUtc - b.savedAtUtc).map((item) => [item.key, item]));
}

function finalizedKeys(f: Fields, name: string): ReadonlySet<string> {
  return new Set(f.has(name) ? storedKeys(f, name) : []);
}

/** The document is written anew for each group of shots, so every item is put into words only once. */
const textOf = new WeakMap<TargetSourceShotEvidence, string>();

export function encodeEvidence(document: EvidenceDocument): string {
  const items = Array.from(document.items.values(), (item) => {
    // The text is bound to the item object, so an item must not change once it has been written; a
    // new object is put into words anew.
    const text = textOf.get(item) ?? JSON.stringify(item.toJson());
    textOf.set(item, text);
    return text;
  });
  // `JSON.stringify` drops an `undefined` plan, and the reader takes the missing field as no plan.
  const rest = JSON.stringify({
    active_finalization: document.plan?.toJson(),
    finalized_source_shot_keys: [...document.finalizedSourceShotKeys],
    finalized_transition_keys: [...document.finalizedTransitionKeys],
  });
  // `slice(1)` takes off the opening brace, so the fields of `rest` follow the items. The two key
  // lists are always there, so the comma never stands before nothing.
  return `{"schema":2,"items":[${items.join(',')}],${rest.slice(1)}`;
}
