/*
 * Rebuilds, from entries that the server refused, the shots and added limits that local statistics
 * would otherwise lack. The table `recoverable` pairs an action with the one error code that
 * qualifies and with a way to read the body. `loadStatisticsRecovery` goes through the table,
 * collects the readable entries in one record per location and game, and sorts each record at the
 * end. Nothing in the outbox is changed by this.
 */
import type { JsonObject } from '@/core/api';
import { ArgumentError, FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Outbox } from '@/core/sync/outbox';
import type { Instant } from '@/core/time/instant';
import { RangeLimitAllowanceAdjustment, RangeShotAllowanceAdjustment, ShotEvent } from '@/features/range/domain';
import type { RangeLocalGameStatisticsRecovery } from '../../domain/local-game-recovery';

/**
 * The same lists as in the public type, but open to `push` and `sort` while the record is being
 * filled.
 */
interface GameRecovery extends RangeLocalGameStatisticsRecovery {
  readonly shotAllowanceAdjustments: RangeShotAllowanceAdjustment[];
  readonly limitAllowanceAdjustments: RangeLimitAllowanceAdjustment[];
  readonly shotEvents: ShotEvent[];
}

interface RecoverableRefusal {
  readonly action: string;
  readonly errorCode: string;
  /**
   * May throw on a body that does not read. It must then leave the game untouched, so it parses
   * first and pushes afterwards.
   */
  readonly addTo: (game: GameRecovery, body: JsonObject) => void;
}

/** Shots that the server saw outside their game, and added limits whose action it does not know. */
const recoverable: readonly RecoverableRefusal[] = [
  {
    action: 'shots.batch',
    errorCode: 'shot_outside_game',
    addTo: ({ shotEvents }, { events }) => {
      // `map` reads every event before `push` runs: if the third of five fails, none of the five
      // is added.
      if (Array.isArray(events)) shotEvents.push(...events.map((event) => ShotEvent.fromJson(event)));
    },
  },
  {
    action: 'game.shotAllowance.add',
    errorCode: 'unknown_action',
    addTo: ({ shotAllowanceAdjustments }, body) =>
      shotAllowanceAdjustments.push(RangeShotAllowanceAdjustment.fromJson(withEventId(body))),
  },
  {
    action: 'game.limitAllowance.add',
    errorCode: 'unknown_action',
    addTo: ({ limitAllowanceAdjustments }, body) =>
      limitAllowanceAdjustments.push(RangeLimitAllowanceAdjustment.fromJson(withEventId(body))),
  },
];

export async function loadStatisticsRecovery(
  outbox: Outbox,
  { organizationId, locationIds }: { readonly organizationId: string; readonly locationIds: ReadonlySet<string> },
): Promise<readonly RangeLocalGameStatisticsRecovery[]> {
  // Without an organization or a location nothing can match, so the outbox is not read at all.
  if (organizationId.trim() === '' || locationIds.size === 0) return [];
  const games = new Map<string, GameRecovery>();
  for (const { action, errorCode, addTo } of recoverable) {
    for await (const { body } of outbox.refused({ action, errorCode })) {
      const { organization_id, location_id: locationId, game_id: gameId } = body;
      // The body is plain JSON from disk, so both ids are checked before they serve as a key.
      if (typeof locationId !== 'string' || typeof gameId !== 'string') continue;
      if (organization_id !== organizationId || !locationIds.has(locationId)) continue;
      const key = `${locationId} ${gameId}`;
      const game = games.get(key) ?? emptyRecovery(locationId, gameId);
      // The record enters the map only once an entry has been read into it. A game whose entries
      // are all unreadable therefore does not appear.
      if (isReadable(() => addTo(game, body))) games.set(key, game);
    }
  }
  return [...games.values()].map(sorted);
}

function emptyRecovery(locationId: string, gameId: string): GameRecovery {
  return { locationId, gameId, shotAllowanceAdjustments: [], limitAllowanceAdjustments: [], shotEvents: [] };
}

/** One row that no longer reads must not hide the others. */
function isReadable(read: () => void): boolean {
  try {
    read();
    return true;
  } catch (error) {
    // Only errors about the content are skipped. Others, such as a fault in the code, end the
    // whole load.
    if (!(error instanceof FormatError || error instanceof ArgumentError)) throw error;
    logFailure('read a refused entry', error);
    return false;
  }
}

/** The request names its event; the record that the server would have made of it has that name as its id. */
function withEventId(body: JsonObject): JsonObject {
  // Works on a copy, and `id` comes last so that it wins over an `id` already in the body.
  return { ...body, id: body.client_event_id };
}

function sorted(game: GameRecovery): RangeLocalGameStatisticsRecovery {
  // Equal times give 0, and then the index decides: shots 7 and 6 of the same instant come out as
  // 6, 7.
  game.shotEvents.sort((a, b) => a.shotAt - b.shotAt || a.shotIndex - b.shotIndex);
  game.shotAllowanceAdjustments.sort(byTime);
  game.limitAllowanceAdjustments.sort(byTime);
  return game;
}

function byTime(a: { readonly occurredAt: Instant }, b: { readonly occurredAt: Instant }): number {
  return a.occurredAt - b.occurredAt;
}
