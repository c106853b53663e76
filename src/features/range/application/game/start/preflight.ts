/*
 * Turns a draft into the launch configuration with which the boards are reached and armed, or
 * throws the first refusal it meets. Storage and the number of lanes are checked once; then each
 * lane is followed from its device record through the leave to start and the board in the fleet to
 * the limits the board will count. Nothing is written on the way, so a refusal here leaves nothing
 * to roll back.
 */
import { refusal } from '@/core/api';
import { type KeloDeviceSnapshot, maxLimit, serialKey, unlimited } from '@/features/devices/domain';
import {
  type RangeDeviceReadinessReason,
  type RangeDeviceRecord,
  type RangeGameDraft,
  type RangeGameLaneDraft,
  ResolvedGameRules,
} from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import type { HardwareLane, LaunchConfiguration } from '../state/game-boards';
import { boardRefusal, maxLanes, refuseStart, type StartRefusal } from './start-refusals';

interface PreflightOptions {
  /** The game lives on this console: the server's word about the boards does not count. */
  readonly allowOfflineAuthorized?: boolean;
  /** A board that is only busy is left to the server's decision. */
  readonly allowSoleDeviceBusy?: boolean;
  /** Every board needs the leave to start offline. */
  readonly checkOfflineStartAuthorization?: boolean;
}

/** The boards are blocked by the start itself, so what they hold now does not matter. */
const boardChecks: ReadonlySet<StartRefusal> = new Set(['boardAway', 'safetyStop', 'shotSourceUnknown', 'foreignName']);

/** Everything that may speak against a start, before anything has changed. */
export function preflight(
  game: GameRuntime,
  draft: RangeGameDraft,
  options: PreflightOptions = {},
): LaunchConfiguration {
  requireShotStorage(game, options);
  if (draft.lanes.length < 1 || draft.lanes.length > maxLanes) throw refuseStart('laneCount');
  const boards = draft.lanes.map((lane) => {
    const device = requireDevice(game, lane);
    // Asked before the board is looked up, so a missing leave is reported even when the board is
    // away as well.
    requireLeave(game, device, options);
    const board = requireBoard(game, device);
    return { deviceId: device.id, lane: hardwareLane(game, { draft, lane, board }) };
  });
  // `lanes` keeps the order of the draft; the map keeps the device id beside the board's, from
  // which `reachBoards` finds the name for its message.
  return {
    lanes: boards.map(({ lane }) => lane),
    bleIdsByDevice: new Map(boards.map(({ deviceId, lane }) => [deviceId, lane.bleId])),
  };
}

function requireShotStorage(game: GameRuntime, { allowOfflineAuthorized }: PreflightOptions): void {
  const storage = allowOfflineAuthorized ? game.collaborators.offlineGameGateway : game.records.outbox;
  if (!storage || !game.records.isRecording) throw refuseStart('storageMissing');
}

function requireDevice(game: GameRuntime, lane: RangeGameLaneDraft): RangeDeviceRecord {
  const device = game.collaborators.operations.devices.find(({ id }) => id === lane.deviceId);
  if (!device) throw refuseStart('laneBoundNoMore');
  return device;
}

function requireLeave(game: GameRuntime, device: RangeDeviceRecord, options: PreflightOptions): void {
  if (!options.allowOfflineAuthorized) {
    requireServerReadiness(device, options);
    return;
  }
  if (!options.checkOfflineStartAuthorization) return;
  // A missing gateway would give no text and so count as leave, but `requireShotStorage` has
  // already refused a local start without one.
  const text = game.collaborators.offlineGameGateway?.startBlockedReason({ device, at: game.now() });
  if (text) throw refuseStart('notGrantedOffline', { text });
}

function requireServerReadiness(device: RangeDeviceRecord, { allowSoleDeviceBusy }: PreflightOptions): void {
  if (device.readyForGame) return;
  const { reasons } = device.gameReadiness;
  const isIgnored = ({ code }: RangeDeviceReadinessReason) => allowSoleDeviceBusy && code === 'device_busy';
  // With `allowSoleDeviceBusy`, a lone `device_busy` leaves nothing here and the start goes on. If
  // another reason stands beside it, the start is refused with that reason's code and message, and
  // the busy one is not mentioned.
  const [first, ...others] = reasons.filter((reason) => !isIgnored(reason));
  if (first) {
    const messages = [first, ...others].map(({ message }) => message).join(' ');
    throw refusal(first.code, `${device.displayName}: ${messages}`, 409);
  }
  // Counts the unfiltered reasons: a device that is not ready and gives no reason is refused,
  // while one whose only reason was ignored passes.
  if (reasons.length === 0) throw refuseStart('serverGivesNoLeave', { board: device.displayName });
}

function requireBoard(game: GameRuntime, device: RangeDeviceRecord): KeloDeviceSnapshot {
  const serial = serialKey(device.serialNumber);
  // Of two boards with one serial number the later one counts, as when the game is followed.
  const board = game.collaborators.fleet.devices.findLast(
    ({ serialNumber }) => serial !== null && serialKey(serialNumber) === serial,
  );
  if (!board) throw refuseStart('boardAway', { board: device.displayName });
  const reason = boardRefusal(board, (asked) => boardChecks.has(asked));
  if (reason) throw refuseStart(reason, { board: device.displayName });
  return board;
}

function hardwareLane(
  game: GameRuntime,
  {
    draft,
    lane,
    board,
  }: { readonly draft: RangeGameDraft; readonly lane: RangeGameLaneDraft; readonly board: KeloDeviceSnapshot },
): HardwareLane {
  const mode = game.collaborators.operations.gameModes.find(({ id }) => id === draft.gameModeId);
  const rules = ResolvedGameRules.resolve(draft.rules, mode?.rules, { lane: lane.limits });
  const { shotLimit, timeLimitMs } = rules;
  // Boards count whole seconds, so a part is rounded up: 90,500 ms become 91 s, and 400 ms become
  // 1 s instead of a 0 that `counter` refuses.
  const seconds = timeLimitMs === undefined ? undefined : Math.ceil(timeLimitMs / 1000);
  const shots = counter(shotLimit, 'shotsBeyondBoard');
  const timeSeconds = counter(seconds, 'secondsBeyondBoard');
  // One of the two limits has to be finite, or the board would never stop the lane by itself.
  if (shots === unlimited && timeSeconds === unlimited) throw refuseStart('noLimit');
  return { bleId: board.id, shots, timeSeconds, semiAutomaticOnly: draft.semiAutomaticOnly };
}

/**
 * An absent limit becomes `unlimited`, but a given 0 is refused like one above `maxLimit`, since
 * it would leave the gun nothing to count down.
 */
function counter(limit: number | undefined, beyondBoard: StartRefusal): number {
  if (limit === undefined) return unlimited;
  if (limit >= 1 && limit <= maxLimit) return limit;
  throw refuseStart(beyondBoard);
}
