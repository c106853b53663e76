import { logFailure, unawaited } from '@/core/log';
import type { NamedLane } from '@/core/text';
import { addMs } from '@/core/time/instant';
import { isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import { GameStatus, type RangeDeviceRecord, type RangeGameDetail } from '@/features/range/domain';
import { hasActiveGame } from '../lanes/lane-state';
import type { LanesContext } from '../lanes/lanes-context';

/*
 * Games that other consoles play. Who stops a gun of theirs here answers for it: the gun goes back to its console when
 * that is there, and the game is ended at the server when it is not.
 */

/** Blocks the board with which another console plays, or ends a game that has no console any more. */
export async function takeOver(lanes: LanesContext, board: KeloDeviceSnapshot): Promise<void> {
  if (!board.playedElsewhere) return endLeftGame(lanes, board, new Set());
  const hasFired = await lanes.collaborators.fleet.stopElsewhere(board.id);
  lanes.takenOver.set(serialKey(board.serialNumber), hasFired);
}

/** For each change of a board: one that has come back here was not missed by its console. */
export function followTakenOver(lanes: LanesContext): void {
  if (lanes.takenOver.size === 0 || !lanes.collaborators.operations.canPerformServerMutations) return;
  const fired = new Set([...lanes.takenOver].flatMap(([serial, hasFired]) => (hasFired ? [serial] : [])));
  for (const board of lanes.boards) {
    if (board.phase !== 'ready' || !lanes.takenOver.delete(serialKey(board.serialNumber))) continue;
    unawaited(endLeftGame(lanes, board, fired), 'end the game of another console');
  }
}

type Serials = ReadonlySet<string | null>;

/** The server has a game on the board's lane, and the board is here. `fired`: guns with which somebody has played. */
async function endLeftGame(lanes: LanesContext, board: KeloDeviceSnapshot, fired: Serials): Promise<void> {
  const { operations, serverGate } = lanes.collaborators;
  await serverGate.run(() => operations.refresh());
  const device = lanes.deviceOf(board);
  const detail = device && isBusy(device) && (await gameAtServer(lanes, device));
  if (!detail) return;
  let wasPlayed = detail.game.shotsCount > 0;
  for (const { serialNumber } of detail.lanes) {
    const hasFired = await blockOtherGun(lanes, serialNumber);
    wasPlayed ||= hasFired || fired.has(serialKey(serialNumber));
  }
  await serverGate.run(() => endAtServer(lanes, detail.game.id, wasPlayed));
  await serverGate.run(() => operations.refresh());
}

function isBusy({ gameReadiness }: RangeDeviceRecord): boolean {
  return gameReadiness.reasons.some(({ code }) => code === 'device_busy');
}

/** Not one of this console, also not one that is over here and whose end the server has still to be told. */
async function gameAtServer(lanes: LanesContext, { id }: RangeDeviceRecord): Promise<RangeGameDetail | undefined> {
  const { operations, serverGate } = lanes.collaborators;
  const own = new Set(lanes.games.all.map(({ activeGame }) => activeGame?.game.id));
  for (const game of operations.games.filter((one) => !own.has(one.id))) {
    if (GameStatus.isTerminal(game.status) || GameStatus.isBeforeStart(game.status)) continue;
    if (await lanes.games.outbox?.hasPendingTransition({ ...operations.scope, gameId: game.id })) continue;
    const detail = await serverGate.run(() => operations.loadGameDetailInBackground(game.id));
    if (detail.lanes.some(({ deviceId }) => deviceId === id)) return detail;
  }
  return undefined;
}

/** Of a duel. Fails while its console is there. Gives whether somebody has fired with it. */
async function blockOtherGun({ boards, collaborators }: LanesContext, serialNumber: string): Promise<boolean> {
  const other = boards.find((board) => serialKey(board.serialNumber) === serialKey(serialNumber));
  return other?.playedElsewhere === true && collaborators.fleet.stopElsewhere(other.id);
}

/** Nobody pays for a game without a shot. Its console may still have to tell the server of them. */
async function endAtServer({ games, collaborators }: LanesContext, gameId: string, wasPlayed: boolean): Promise<void> {
  const { operations } = collaborators;
  const event = { gameId, clientEventId: games.ids.nextEventId() };
  if (wasPlayed) await operations.finishGame({ ...event, reason: 'manual' });
  else await operations.cancelGame({ ...event, payload: { reason: 'manual' } });
}

/** In reach, and without a link to anybody. */
export function gunsOfOthers(lanes: LanesContext): readonly KeloDeviceSnapshot[] {
  return lanes.boards.filter((board) => !isOurs(lanes, board) && lanes.collaborators.fleet.isHeard(board.id));
}

function isOurs(lanes: LanesContext, board: KeloDeviceSnapshot): boolean {
  if (isConnected(board)) return !lanes.collaborators.fleet.isInDoubt(board.id);
  return !board.takenElsewhere && (board.requiresSafetyStop || hasActiveGame(lanes.gameOf(board)));
}

/** Gives the lanes for which nobody here can speak. Whoever is warned of each gun in its charger reads no warning. */
export async function stopGunsOfOthers(
  lanes: LanesContext,
  others: readonly KeloDeviceSnapshot[],
): Promise<readonly NamedLane[]> {
  const { fleet, operations } = lanes.collaborators;
  const stopped = await Promise.all(
    others.map(async ({ id }) => {
      try {
        const hasFired = await fleet.stopElsewhere(id);
        // Only now its serial number is known beyond doubt.
        const serial = serialKey(lanes.board(id)?.serialNumber);
        if (serial) lanes.takenOver.set(serial, hasFired);
        return serial;
      } catch (error) {
        logFailure('stop a gun of another console', error);
        return undefined;
      }
    }),
  );
  const known = new Set([
    ...stopped,
    ...lanes.boards.filter((board) => isOurs(lanes, board)).map(({ serialNumber }) => serialKey(serialNumber)),
  ]);
  return operations.devices
    .filter(({ serialNumber, status }) => status === 'active' && !known.has(serialKey(serialNumber)))
    .filter((device) => wasThereToday(lanes, device) && fleet.mayBeElsewhere(device.serialNumber))
    .map(({ laneNumber, displayName }) => ({ laneNumber, name: displayName }));
}

const dayMs = 12 * 3_600_000;

/** Here, or at whichever console has played with it. */
function wasThereToday({ boards, collaborators }: LanesContext, device: RangeDeviceRecord): boolean {
  const serial = serialKey(device.serialNumber);
  const dayBefore = addMs(collaborators.serverClock.nowUtc(), -dayMs);
  const seen = [device, ...boards.filter(({ serialNumber }) => serialKey(serialNumber) === serial)];
  return seen.some(({ lastSeenAt }) => lastSeenAt !== undefined && lastSeenAt > dayBefore);
}
