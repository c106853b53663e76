import { StateError } from '@/core/errors';
import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeGameDetail, RangeServerGameLane } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';

export const boardIsAway =
  'Плата активной игры не подключена. После переподключения она будет безопасно заблокирована.';

/** A board of the game is away, or has not told its limits yet. */
export class RestoredHardwareUnavailable extends Error {
  override readonly name = 'RestoredHardwareUnavailable';

  constructor(serverDeviceId: string) {
    super(`Restored hardware is unavailable for ${serverDeviceId}`);
  }
}

/**
 * The boards of the lanes by server device. Between two runs of the console boards may have been exchanged, moved or
 * bound anew: nothing is written to a board unless it is beyond doubt the one of this game.
 */
export function requireExactRestoredHardware(
  game: GameRuntime,
  detail: RangeGameDetail,
): ReadonlyMap<string, KeloDeviceSnapshot> {
  if (detail.lanes.length === 0) throw new StateError('У восстановленной игры нет рубежей.');
  if (!game.records.isLocal(detail.game.id)) requireConfirmedBindings(game, detail);
  const boards = new Map<string, KeloDeviceSnapshot>();
  for (const lane of detail.lanes) {
    requireBinding(game, lane);
    const board = requireBoard(game, lane, [...boards.values()]);
    if (game.boards.byDevice.get(lane.deviceId) !== board.id) {
      throw new StateError(`Серийный номер рубежа ${lane.deviceId} изменился во время восстановления.`);
    }
    boards.set(lane.deviceId, board);
  }
  return boards;
}

/** Every board of the game can be stopped and read now. */
export function boardsAreReadyForRecovery(game: GameRuntime, { lanes }: RangeGameDetail): boolean {
  return (
    lanes.length > 0 &&
    lanes.every(({ deviceId }) => {
      const board = game.boards.of(deviceId);
      if (!isUsable(board)) return false;
      return !game.captures.boards.has(board.id) || board.sourceShotCapability === 'available';
    })
  );
}

function isUsable(board: KeloDeviceSnapshot | undefined): board is KeloDeviceSnapshot {
  return board?.phase === 'ready' && !board.requiresSafetyStop && board.limits !== undefined;
}

/** Where the server is away, or does not tell its list, this console's own is good enough: the boards play already. */
function requireConfirmedBindings({ collaborators }: GameRuntime, { lanes }: RangeGameDetail): void {
  const { operations } = collaborators;
  const isChanging = operations.activeMutation?.startsWith('device.') === true;
  const isBeingTold = operations.mayBeOnline && (operations.state !== 'ready' || operations.isUsingCachedDevices);
  if (isBeingTold || isChanging) {
    throw new StateError('Актуальная привязка рубежа ещё не подтверждена сервером.');
  }
  const disputed = lanes.find(({ serialNumber }) => operations.pendingResolutionForSerial(serialNumber));
  if (disputed) throw new StateError(`Привязка рубежа ${disputed.deviceId} изменилась и требует подтверждения.`);
}

function requireBinding({ collaborators }: GameRuntime, { deviceId, serialNumber }: RangeServerGameLane): void {
  const { devices, scope } = collaborators.operations;
  const [device, ...others] = devices.filter(({ id }) => id === deviceId);
  const isBoundHere =
    device?.bindingState === 'bound' &&
    isSameSerial(device.serialNumber, serialNumber) &&
    (device.organizationId ?? scope.organizationId) === scope.organizationId &&
    (device.locationId ?? scope.locationId) === scope.locationId;
  if (isBoundHere && others.length === 0) return;
  throw new StateError(`Привязка рубежа ${deviceId} больше не совпадает с активной игрой.`);
}

function requireBoard(
  { collaborators }: GameRuntime,
  { deviceId, serialNumber }: RangeServerGameLane,
  taken: readonly KeloDeviceSnapshot[],
): KeloDeviceSnapshot {
  const [board, ...others] = collaborators.fleet.devices.filter((candidate) =>
    isSameSerial(candidate.serialNumber, serialNumber),
  );
  if (!board) throw new RestoredHardwareUnavailable(deviceId);
  if (others.length > 0 || taken.some(({ id }) => id === board.id)) {
    throw new StateError(`Не удалось однозначно подтвердить физическую плату рубежа ${deviceId}.`);
  }
  if (!isUsable(board)) throw new RestoredHardwareUnavailable(deviceId);
  return board;
}

function isSameSerial(a: string | undefined, b: string): boolean {
  const serial = serialKey(a);
  return serial !== null && serial === serialKey(b);
}
