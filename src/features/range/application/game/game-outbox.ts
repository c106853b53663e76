import type { JsonObject } from '@/core/api';
import type { Instant } from '@/core/time/instant';
import type { ShotEvent } from '@/features/range/domain';

export interface GameOutboxEntry {
  readonly id: string;
  readonly lastErrorCode?: string | undefined;
}

/** What games need of the durable queue towards the server. Promises resolve when the row is on disk. */
export interface GameOutbox {
  enqueueShot(shot: {
    readonly event: ShotEvent;
    readonly gameId: string;
    readonly locationId: string;
    readonly organizationId: string;
  }): Promise<void>;
  enqueueRequest(request: {
    readonly action: string;
    readonly clientId: string;
    readonly eventAt: Instant;
    readonly body: JsonObject;
  }): Promise<GameOutboxEntry>;
  /** A joined run's report covers the whole run. */
  synchronize(): Promise<{
    readonly deliveredIds: ReadonlySet<string>;
    readonly duplicateIds: ReadonlySet<string>;
  }>;
  /** True while a pause, resume, finish or cancel of the game waits for its delivery. */
  hasPendingTransition(gameId: string): Promise<boolean>;
  findNeedsAttentionRequest(request: {
    readonly action: string;
    readonly clientId: string;
  }): Promise<GameOutboxEntry | undefined>;
  discardNeedsAttention(entryIds: readonly string[]): Promise<void>;
}
