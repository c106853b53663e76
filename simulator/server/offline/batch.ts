import { type Call, contentDigest, type Fields, refuse, type Scope } from '../kernel';

export interface BatchAnswer {
  readonly inserted: number;
  readonly duplicates: number;
  /** Nothing in it was new. */
  readonly duplicate: boolean;
}

interface BatchRules {
  /** "events" unless told otherwise. */
  readonly list?: 'events' | 'commands';
  /** What must be equal when an entry comes again; by default the entry as sent. */
  readonly content?: (entry: Fields) => object;
  /** Checks an entry without changing anything and gives what it does. */
  readonly prepare: (entry: Fields) => () => void;
}

/** Carries out all new entries or, when one is refused, none. Entries delivered before succeed without an effect. */
export function applyBatch(call: Call, { organizationId }: Scope, rules: BatchRules): BatchAnswer {
  const { list = 'events' } = rules;
  const idField = list === 'events' ? 'client_event_id' : 'client_request_id';
  const entries = call.fields.objects(list, { min: 1 });
  const { deliveredEntries } = call.world;
  const fresh = new Map<string, { readonly content: string; readonly apply: () => void }>();
  for (const entry of entries) {
    const key = entryKey(organizationId, call.action, entry.clientId(idField));
    const content = contentDigest(rules.content?.(entry) ?? entry.raw);
    const known = fresh.get(key)?.content ?? deliveredEntries.get(key);
    if (known === undefined) fresh.set(key, { content, apply: rules.prepare(entry) });
    else if (known !== content)
      refuse(409, 'idempotency_conflict', 'Запись с этим номером уже принята с другими данными.');
  }
  for (const [key, { content, apply }] of fresh) {
    deliveredEntries.set(key, content);
    apply();
  }
  return batchAnswer(fresh.size, entries.length - fresh.size);
}

export function batchAnswer(inserted: number, duplicates: number): BatchAnswer {
  return { inserted, duplicates, duplicate: inserted === 0 };
}

export function entryKey(organizationId: string, action: string, clientId: string): string {
  return JSON.stringify([organizationId, action, clientId]);
}
