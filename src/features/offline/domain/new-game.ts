/*
 * Turns a draft into a game and its lanes that can be played without the server. Mode, boards and
 * scope are taken from the verified snapshot, while the grant lends its id and installation. The
 * lanes are made before the game, and whatever the snapshot lacks throws on the way, so a caller
 * gets both or nothing. Nothing is stored here: the result starts as `prepared` with its sync
 * `pending`.
 */
import { base64url } from '@/core/bytes';
import { type RandomBytes, secureRandom } from '@/core/crypto';
import { ArgumentError, StateError } from '@/core/errors';
import { floorToMs, type Instant } from '@/core/time/instant';
import {
  type LaneLimitOverrides,
  type RangeGameDraft,
  type RangeGameModeRecord,
  ResolvedGameRules,
} from '@/features/range/domain';
import type { RangeOfflineSnapshot, RangeVerifiedOfflineBootstrap } from './bootstrap';
import type { RangeOfflineLocalGame, RangeOfflineLocalLane } from './local-game';

interface NewGame {
  readonly game: RangeOfflineLocalGame;
  readonly lanes: readonly RangeOfflineLocalLane[];
}

/** Makes a game out of a draft and what the location's signed snapshot knows; a StateError says what is missing. */
export function newLocalGame(
  draft: RangeGameDraft,
  { grant, snapshot }: RangeVerifiedOfflineBootstrap,
  at: Instant,
  random: RandomBytes = secureRandom,
): NewGame {
  const mode = findMode(draft.gameModeId, snapshot);
  const lanes = newLanes(draft, mode, snapshot, random);
  // The first lane's limits take part, so that a draft with limits on its lanes alone can still be
  // resolved. A draft without lanes passes undefined here.
  const { finishRule, countdownMs } = resolveRules(draft, mode, draft.lanes[0]?.limits);
  // The limits of the game leave those of the lanes out: 20 shots in the draft beat 30 in the
  // mode, and a lane's own 10 stands only on that lane.
  const game: RangeOfflineLocalGame = {
    clientGameId: localId('cgm', random),
    clientRequestId: draft.clientRequestId,
    scope: snapshot.scope,
    grantId: grant.id,
    installationId: grant.installationId,
    state: 'prepared',
    title: draft.title,
    gameModeId: mode?.id,
    shotLimit: draft.rules.shotLimit ?? mode?.rules.shotLimit,
    timeLimitMs: draft.rules.timeLimitMs ?? mode?.rules.timeLimitMs,
    finishRule,
    countdownMs,
    priceAmountMinor: draft.finance?.priceAmountMinor,
    currency: draft.finance?.currency,
    createdAt: floorToMs(at),
    pauseAccumulatedMs: 0,
    syncState: 'pending',
  };
  return { game, lanes };
}

function newLanes(
  draft: RangeGameDraft,
  mode: RangeGameModeRecord | undefined,
  snapshot: RangeOfflineSnapshot,
  random: RandomBytes,
): RangeOfflineLocalLane[] {
  // One numbering serves all lanes of the draft, because it remembers each number it has given
  // out.
  const freeNumber = laneNumbering(draft, snapshot);
  return draft.lanes.map(({ deviceId, limits, laneNumber, playerId, playerLabel }) => {
    const device = snapshot.devices.find((one) => one.id === deviceId);
    if (!device) throw new StateError('Устройство отсутствует в офлайн-снимке.');
    const { shotLimit, timeLimitMs } = resolveRules(draft, mode, limits);
    return {
      clientLaneId: localId('cln', random),
      deviceId,
      serialNumber: device.serialNumber,
      deviceDisplayName: device.displayName,
      laneNumber: laneNumber ?? freeNumber(device.laneNumber),
      playerId,
      playerLabel,
      shotLimit,
      timeLimitMs,
      shotsCount: 0,
      hitsCount: 0,
      scoreTotal: 0,
    };
  });
}

/** Twenty characters, the most that ids may have. */
function localId(prefix: 'cgm' | 'cln', random: RandomBytes): string {
  // Twelve bytes make 16 base64url characters without padding, and the prefix with its underscore
  // adds four.
  return `${prefix}_${base64url(random(12))}`;
}

function findMode(id: string | undefined, snapshot: RangeOfflineSnapshot): RangeGameModeRecord | undefined {
  // A game may do without a mode, but an id that the snapshot does not know is an error.
  if (id === undefined) return undefined;
  const mode = snapshot.gameModes.find((one) => one.id === id);
  if (!mode) throw new StateError('Игровой режим отсутствует в офлайн-снимке.');
  return mode;
}

function resolveRules(
  draft: RangeGameDraft,
  mode: RangeGameModeRecord | undefined,
  lane: LaneLimitOverrides | undefined,
): ResolvedGameRules {
  try {
    return ResolvedGameRules.resolve(draft.rules, mode?.rules, { lane });
  } catch (error) {
    // Only the refusal of the rules becomes a message for the operator; other errors pass through
    // unchanged.
    if (error instanceof ArgumentError) throw new StateError('Для игры нужен лимит выстрелов или времени.');
    throw error;
  }
}

/** A lane without a number of its own gets that of its board. A board that has none must not pass for another one's. */
function laneNumbering(draft: RangeGameDraft, { devices }: RangeOfflineSnapshot) {
  const taken = new Set(draft.lanes.map((lane) => lane.laneNumber));
  const ofBoards = new Set(devices.map((device) => device.laneNumber));
  return (wanted: number | undefined): number => {
    // With boards 1, 2 and one without a number, the last starts at 1, skips 1 and 2 as those of
    // other boards, and gets 3, even when it plays alone. A wanted number that is already taken
    // also starts the search at 1.
    let number = wanted !== undefined && !taken.has(wanted) ? wanted : 1;
    while (taken.has(number) || (number !== wanted && ofBoards.has(number))) number += 1;
    taken.add(number);
    return number;
  };
}
