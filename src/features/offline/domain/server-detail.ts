/*
 * Translates between the games kept on this device and the form in which the server describes
 * games. A stored game becomes a server detail, lanes first, because the totals of the game are
 * summed from them. While a game goes on, the lane counts come from its shot events; after its
 * end, the stored ones stand. A detail can also be carried over to a newer state of its game
 * without reading the shots again. The last function goes the other way and makes a local record
 * of a game that came from the server.
 */
import { StateError } from '@/core/errors';
import {
  type GameStatus,
  RangeGameDetail,
  RangeGameFinance,
  type RangeGameLaneStatus,
  RangeServerGame,
  RangeServerGameLane,
  type ShotEvent,
} from '@/features/range/domain';
import type { RangeVerifiedOfflineBootstrap } from './bootstrap';
import { hasEnded } from './game-transitions';
import type {
  LocalLaneResults,
  RangeOfflineGameState,
  RangeOfflineLocalGame,
  RangeOfflineLocalGameDetail,
  RangeOfflineLocalLane,
} from './local-game';
import type { RangeOfflineScope } from './scope';

/**
 * A game that is stopping still shows as running, and an armed one as its countdown. The Record
 * type makes the compiler ask for an entry whenever a state is added.
 */
const statuses: Readonly<Record<RangeOfflineGameState, GameStatus>> = {
  prepared: 'created',
  armed: 'countdown',
  running: 'running',
  paused: 'paused',
  stopping: 'running',
  finished: 'finished',
  cancelled: 'cancelled',
};

/** A local game in the form in which the server sends its games. Fails when its stored values cannot be right. */
export function serverDetail(detail: RangeOfflineLocalGameDetail): RangeGameDetail {
  const lanes = detail.lanes.map((lane) => serverLane(lane, detail));
  const plain = new RangeGameDetail({ game: serverGame(detail.game, lanes), lanes });
  // Each adjustment is applied to the detail that the one before it returned; without adjustments
  // the plain detail comes back.
  return detail.adjustments.reduce((given, adjustment) => given.withLimitAllowanceAdjustment(adjustment), plain);
}

/** The same lanes, of the game as it is now. */
export function detailOf({ lanes: before }: RangeGameDetail, game: RangeOfflineLocalGame): RangeGameDetail {
  const { startedAt } = game;
  const status = laneStatus(statuses[game.state]);
  // The spread keeps the counts and limits of the lane, so shots that came after `before` was
  // built are not in them. Only the status and the start are taken from the game.
  const lanes = before.map((lane) => new RangeServerGameLane({ ...lane, status, startedAt }));
  return new RangeGameDetail({ game: serverGame(game, lanes), lanes });
}

/** What the shots of one lane come to. */
export function resultsOf(laneId: string, shots: readonly ShotEvent[]): LocalLaneResults {
  const own = shots.filter((shot) => shot.gameLaneId === laneId);
  // A shot without a score counts as a shot and adds 0: scores of 9, none and 7 give three shots
  // and a total of 16.
  return {
    shotsCount: own.length,
    hitsCount: own.filter((shot) => shot.hit).length,
    scoreTotal: own.reduce((total, shot) => total + (shot.score ?? 0), 0),
  };
}

function serverGame(game: RangeOfflineLocalGame, lanes: readonly RangeServerGameLane[]): RangeServerGame {
  const total = (key: keyof LocalLaneResults) => lanes.reduce((sum, lane) => sum + lane[key], 0);
  // The time of a pause is passed on only while the game is paused, so one left over from an
  // earlier pause does not show on a running game.
  return new RangeServerGame({
    id: game.clientGameId,
    clientRequestId: game.clientRequestId,
    title: game.title,
    status: statuses[game.state],
    finishRule: game.finishRule,
    shotLimit: game.shotLimit,
    timeLimitMs: game.timeLimitMs,
    countdownMs: game.countdownMs,
    createdAt: game.createdAt,
    startedAt: game.startedAt,
    pausedAt: game.state === 'paused' ? game.pausedAt : undefined,
    pauseAccumulatedMs: game.pauseAccumulatedMs,
    endedAt: game.endedAt,
    endReason: game.endReason,
    shotsCount: total('shotsCount'),
    hitsCount: total('hitsCount'),
    scoreTotal: total('scoreTotal'),
    laneCount: lanes.length,
    finance: financeOf(game),
  });
}

/** Games are paid before they begin. */
function financeOf({ priceAmountMinor, currency }: RangeOfflineLocalGame): RangeGameFinance | undefined {
  // A price needs its currency, and without either there is no finance at all. A price of 0 with a
  // currency still counts as one.
  if (priceAmountMinor === undefined || currency === undefined) return undefined;
  return new RangeGameFinance({
    priceAmountMinor,
    currency,
    paidAmountMinor: priceAmountMinor,
    refundedAmountMinor: 0,
  });
}

function serverLane(lane: RangeOfflineLocalLane, detail: RangeOfflineLocalGameDetail): RangeServerGameLane {
  const { game, shotEvents } = detail;
  // The order of the spreads matters: the counts from the shots must come after the lane to
  // replace its stored ones. Once the game has ended, undefined is spread, which adds nothing, and
  // the stored results remain.
  return new RangeServerGameLane({
    ...lane,
    ...(hasEnded(game) ? undefined : resultsOf(lane.clientLaneId, shotEvents)),
    id: lane.clientLaneId,
    status: laneStatus(statuses[game.state]),
    startedAt: game.startedAt,
    endedAt: game.endedAt,
  });
}

function laneStatus(status: GameStatus): RangeGameLaneStatus {
  // Lanes know no countdown of their own and are `ready` until the game runs; the other statuses
  // carry the same name for both.
  return status === 'created' || status === 'countdown' ? 'ready' : status;
}

/** The account of a game that the server has and does not know to be over yet. Nothing of it is to be handed over. */
export function knownFromServer(
  { game, lanes }: RangeGameDetail,
  { scope, grant }: { readonly scope: RangeOfflineScope; readonly grant: RangeVerifiedOfflineBootstrap['grant'] },
): { readonly game: RangeOfflineLocalGame; readonly lanes: readonly RangeOfflineLocalLane[] } {
  // Defaults are filled from left to right, so `endedAt` must stand before `createdAt`. A game
  // with nothing but a start at 10:00 gets 10:00 as its end and its creation too.
  const { id, clientRequestId = id, startedAt, endedAt = startedAt, createdAt = endedAt, finance } = game;
  const { title, finishRule, shotLimit, timeLimitMs, countdownMs = 0, pauseAccumulatedMs = 0, endReason } = game;
  if (createdAt === undefined) throw new StateError('The game has no time.');
  // The server's id serves as the local id as well. Any status but `cancelled` is recorded as
  // `finished`, even that of a game still running on the server.
  return {
    game: {
      ...{ clientGameId: id, serverGameId: id, clientRequestId, scope, grantId: grant.id },
      ...{ installationId: grant.installationId, title, finishRule, shotLimit, timeLimitMs, countdownMs },
      ...{ createdAt, startedAt, endedAt, endReason, pauseAccumulatedMs: Number(pauseAccumulatedMs) },
      state: game.status === 'cancelled' ? 'cancelled' : 'finished',
      priceAmountMinor: finance?.priceAmountMinor,
      currency: finance?.currency,
      syncState: 'imported',
    },
    lanes: lanes.map((lane) => ({
      ...{ clientLaneId: lane.id, deviceId: lane.deviceId, serialNumber: lane.serialNumber },
      ...{ deviceDisplayName: lane.deviceDisplayName, laneNumber: lane.laneNumber },
      ...{ playerId: lane.playerId, playerLabel: lane.playerLabel },
      ...{ shotLimit: lane.shotLimit, timeLimitMs: lane.timeLimitMs },
      ...{ shotsCount: lane.shotsCount, hitsCount: lane.hitsCount, scoreTotal: lane.scoreTotal },
    })),
  };
}
