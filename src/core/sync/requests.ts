import type { JsonObject } from '@/core/api';
import type { NewOutboxEntry } from './entry';
import { type PendingEntry, readableBody } from './outbox-store';

const maxEntries = 500;
/** What the client sends at most. The sum of the single bodies is always above the merged one. */
const maxBytes = 2 << 20;

/** What the queue must know of the entries it carries. */
export interface DeliveryRules {
  /**
   * Entries of one stream reach the server in the order in which they were added. Those that also share their action
   * differ in nothing but their list.
   */
  streamOf(entry: Pick<NewOutboxEntry, 'action' | 'body'>): string;
  /** The list in the body under which entries of an action can travel together; nothing: each goes alone. */
  listOf(action: string): string | undefined;
  /** Somebody waits for the answer, and decides what follows from a refusal. All else waits for the right to send it. */
  isAwaited(action: string): boolean;
  /** The server refuses the entry only because something else has not reached it yet. */
  isPremature(errorCode: string, body: JsonObject): boolean;
}

/** Entries that go to the server together. */
export interface DeliveryRequest {
  readonly stream: string;
  readonly action: string;
  readonly entries: readonly PendingEntry[];
}

interface OpenRequest extends DeliveryRequest {
  readonly entries: PendingEntry[];
  bytes: number;
}

/** Joins what may travel together, without changing the order inside a stream. */
export function planRequests(entries: readonly PendingEntry[], rules: DeliveryRules): readonly DeliveryRequest[] {
  const requests: OpenRequest[] = [];
  const lastOfStream = new Map<string, OpenRequest>();
  for (const entry of entries) {
    const last = lastOfStream.get(entry.stream);
    if (last && hasRoomFor(last, entry) && rules.listOf(entry.action) !== undefined) {
      last.entries.push(entry);
      last.bytes += entry.bytes;
      continue;
    }
    const request = { stream: entry.stream, action: entry.action, entries: [entry], bytes: entry.bytes };
    requests.push(request);
    lastOfStream.set(entry.stream, request);
  }
  return requests;
}

function hasRoomFor(request: OpenRequest, { action, bytes }: PendingEntry): boolean {
  return request.action === action && request.entries.length < maxEntries && request.bytes + bytes <= maxBytes;
}

/** Nothing when an entry cannot be read. */
export function readBody(entries: readonly PendingEntry[], list: string | undefined): JsonObject | undefined {
  const bodies = entries.map(({ bodyText }) => readableBody(bodyText));
  const [first] = bodies;
  if (!first || !bodies.every((body) => body && (list === undefined || Array.isArray(body[list])))) return undefined;
  return list === undefined || bodies.length === 1
    ? first
    : { ...first, [list]: bodies.flatMap((body) => body?.[list]) };
}
