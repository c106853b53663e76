import { ArgumentError } from '@/core/errors';
import { type InitOf, kept, list, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';
import type { RangeGameDetail, ShotEvent } from '@/features/range/domain';

const SnapshotFields = record({
  clientGameId: kept<string>(),
  /** The server gets the same one with the import: by it the two are known to be one game. */
  clientRequestId: kept<string>(),
  locationId: kept<string>(),
  locationName: kept<string>(),
  detail: kept<RangeGameDetail>(),
  shotEvents: list<ShotEvent>(),
  serverGameId: kept<string | undefined>(),
  pendingUpload: kept<boolean>(),
  needsAttention: kept<boolean>(),
  /** The server's code, when it has refused the game. */
  refusal: kept<string | undefined>(),
});

/** A game that this tablet has played without the server. */
export class RangeOfflineStatisticsGameSnapshot extends SnapshotFields {
  constructor(init: InitOf<typeof SnapshotFields>) {
    super(init);
    if (isBlank(this.clientGameId) || isBlank(this.clientRequestId)) {
      throw new ArgumentError('Offline game identity cannot be empty.');
    }
    if (isBlank(this.locationId) || isBlank(this.locationName)) {
      throw new ArgumentError('Offline game location cannot be empty.');
    }
    const { clientRequestId = this.clientRequestId } = this.detail.game;
    if (clientRequestId !== this.clientRequestId) {
      throw new ArgumentError('Offline detail and snapshot use different client request ids.');
    }
  }
}

function isBlank(text: string): boolean {
  return text.trim() === '';
}

/** The games of this tablet. Any call may fail. */
export interface RangeOfflineStatisticsSource {
  /**
   * Games that have ended and belong to the interval; games beside it do no harm. The shots of a game that the server has
   * may be missing here.
   */
  listTerminalGames(query: {
    readonly organizationId: string;
    readonly locationIds: ReadonlySet<string>;
    readonly fromUtc: Instant;
    readonly toUtc: Instant;
  }): Promise<readonly RangeOfflineStatisticsGameSnapshot[]>;

  loadGameDetails(game: {
    readonly organizationId: string;
    readonly locationId: string;
    readonly clientGameId: string;
  }): Promise<RangeOfflineStatisticsGameSnapshot | undefined>;

  /** A game that the server has refused goes to it once more. */
  handOverAgain(clientGameId: string): Promise<void>;
}
