/*
 * Starts one lane's game as a command of its board, or refuses with the reason that stands in the
 * way. A plan comes first: which server record belongs to the stopped board, whether the game will
 * be local, and whether the server may be asked again about a busy board; making it can cost a
 * refresh. Readiness is checked next, and halt and lane are looked at once more after the last
 * wait before the game is created. Until it settles, each start stays in `lanes.starts`, which
 * stopping all lanes waits for.
 */
import { conflict } from '@/core/api';
import { hasCanonicalIdleLimits, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import type { RangeDeviceRecord, RangeServerGameLane } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import { refuseStart } from '../start/start-refusals';
import { commandBoard } from './board-command';
import { laneDraft } from './lane-draft';
import { lanesEnded } from './lane-errors';
import { hasActiveGame } from './lane-state';
import type { LanesContext } from './lanes-context';
import { isOnlineUsable, mayRecheckBusyDevice, offlinePermission } from './start-permission';

/** Ends when the board is armed and the game runs. */
export function startLane(lanes: LanesContext, boardId: BleId, profile: GameProfile): Promise<void> {
  const start = commandBoard(lanes, boardId, () => startNow(lanes, boardId, profile), { isStart: true });
  // Swallows the failure, so that `Promise.all(lanes.starts)` in the stop of all lanes waits for
  // failed starts too instead of rejecting; the caller still gets the failure through `start`.
  const ended: Promise<void> = start
    .catch(() => undefined)
    .then(() => {
      lanes.starts.delete(ended);
    });
  lanes.starts.add(ended);
  return start;
}

interface StartPlan {
  readonly device: RangeDeviceRecord;
  readonly isLocal: boolean;
  /** The server may start the game though it held the board busy. */
  readonly rechecksBusyDevice: boolean;
}

async function startNow(lanes: LanesContext, boardId: BleId, profile: GameProfile): Promise<void> {
  await lanes.before.initialize();
  if (lanes.disposed || lanes.halted) throw refuseStart('stoppingAll');
  if (!lanes.collaborators.operations.canOperateGames) {
    throw refuseStart('notAllowed');
  }
  const { device, isLocal, rechecksBusyDevice } = await plan(lanes, boardId);
  // A local game may start on a lane that the server calls not ready, if that is only because the
  // end of the last game is still in the outbox.
  if (!isLocal || !(await isLastEndUntold(lanes, device))) requireReady(lanes, device, rechecksBusyDevice);
  const game = lanes.games.ofLane(device.id);
  await lanes.before.found(lanes.games.duel);
  if (lanes.disposed || lanes.halted) throw refuseStart('stoppingAll');
  // The lane may have been taken during the waits: while a duel is launching on this device,
  // `gameOf` gives the duel and not the lane's own game.
  if (hasActiveGame(game) || lanes.games.gameOf(device) !== game) throw refuseStart('laneInPlay');
  const draft = laneDraft(profile, device, lanes.games.ids);
  if (isLocal) await game.createAndStartOffline(draft);
  else await game.createAndStart(draft, { allowAuthoritativeDeviceBusyCheck: rechecksBusyDevice });
}

async function plan(lanes: LanesContext, boardId: BleId): Promise<StartPlan> {
  const board = stoppedBoard(lanes, boardId);
  const device = lanes.deviceOf(board);
  if (!device) throw refuseStart(serialKey(board.serialNumber) === null ? 'serialUnknown' : 'notBound');
  // Must come before `requireRoad`, which would refuse for want of internet while the answer is
  // still loading.
  if (isBeingRefreshed(lanes, device)) return planAfterRefresh(lanes, boardId);
  const isLocal = requireRoad(lanes, device);
  if (isOnlineUsable(lanes) && mayRecheckBusyDevice(lanes, device)) return planAfterRefresh(lanes, boardId);
  return { device, isLocal, rechecksBusyDevice: false };
}

/** Only the server can allow the start, and in a moment it will have answered. */
function isBeingRefreshed(lanes: LanesContext, device: RangeDeviceRecord): boolean {
  const isLoading = ['loading', 'refreshing'].includes(lanes.collaborators.operations.state);
  return isLoading && !offlinePermission(lanes, device).isGranted;
}

/** What was known of the board may have changed while the server was asked. */
async function planAfterRefresh(lanes: LanesContext, boardId: BleId): Promise<StartPlan> {
  const { operations, serverGate } = lanes.collaborators;
  await serverGate.run(() => operations.refresh());
  if (lanes.disposed) throw lanesEnded();
  const device = lanes.deviceOf(stoppedBoard(lanes, boardId));
  if (!device) throw refuseStart('boundNoMore');
  const isLocal = requireRoad(lanes, device);
  // If the fresh record still says only `device_busy`, the flag lets the start pass `requireReady`
  // and leaves the decision to the server. A local game doesn't need that.
  return { device, isLocal, rechecksBusyDevice: !isLocal && mayRecheckBusyDevice(lanes, device) };
}

function stoppedBoard(lanes: LanesContext, boardId: BleId): KeloDeviceSnapshot {
  lanes.before.followDevices();
  const board = lanes.board(boardId);
  if (board && hasCanonicalIdleLimits(board)) return board;
  throw refuseStart('notStopped');
}

/** True for a game that lives on this console, also while the server could be reached. */
function requireRoad(lanes: LanesContext, device: RangeDeviceRecord): boolean {
  // The grant wins over the server: with both available this gives true, and the game is created
  // offline.
  const { isGranted, reason } = offlinePermission(lanes, device);
  if (isGranted || isOnlineUsable(lanes)) return isGranted;
  throw refuseStart('needsInternetOnce', { text: reason });
}

/** The server keeps the lane only because it does not know yet that the last game there is over. */
async function isLastEndUntold({ games, collaborators }: LanesContext, device: RangeDeviceRecord): Promise<boolean> {
  if (device.readyForGame || !games.outbox) return false;
  const isPlayedThere = ({ deviceId }: RangeServerGameLane) => deviceId === device.id;
  const last = games.all.filter(
    ({ phase, activeGame }) => phase === 'finished' && activeGame?.lanes.some(isPlayedThere),
  );
  for (const { activeGame } of last) {
    const gameId = activeGame?.game.id ?? '';
    if (await games.outbox.hasPendingTransition({ ...collaborators.operations.scope, gameId })) return true;
  }
  return false;
}

function requireReady(lanes: LanesContext, device: RangeDeviceRecord, rechecksBusyDevice: boolean): void {
  // Without a usable server its readiness doesn't count, as the plan has already required the
  // grant.
  if (!isOnlineUsable(lanes) || device.readyForGame || rechecksBusyDevice) return;
  const reason = device.gameReadiness.reasons[0];
  throw reason ? conflict(reason.code, reason.message) : refuseStart('serverRefuses');
}
