import type { JsonObject } from '@/core/api';
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';

/** One change on its way to the server. `clientId` is unique for its action and lets the server recognise a repeat. */
export interface NewOutboxEntry {
  readonly action: string;
  readonly clientId: string;
  /** When it happened, which may be long before it is sent. */
  readonly eventAt: Instant;
  readonly body: JsonObject;
}

/** A change that is stored and not yet delivered, or that the server refused. */
export interface OutboxEntry extends NewOutboxEntry {
  readonly id: number;
  readonly createdAt: Instant;
  /** Why the server refused it. */
  readonly lastErrorCode?: string;
}

/** What one delivery run did, all its passes together, by the ids of the entries. */
export interface OutboxSyncReport {
  readonly deliveredIds: ReadonlySet<number>;
  /** Delivered as well: the server knew them from an earlier try. */
  readonly duplicateIds: ReadonlySet<number>;
  readonly needsAttentionIds: ReadonlySet<number>;
}

/** The same action and client id were used for something else before. The first entry stays as it was. */
export class OutboxKeyReusedError extends StateError {
  override readonly name = 'OutboxKeyReusedError';

  constructor() {
    super('The outbox idempotency key was reused for different immutable data.');
  }
}
