import { lanesText } from '@/core/text';
import { hasLiveLimits, isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import { cardText } from '@/features/range/application/game/start/start-refusals';
import type { CompactDeviceCardProps, CompactGameAction } from '../card/card-inputs';
import { bindingBlockedReason, type ResolutionsBySerial } from './bindings';
import { type DeviceList, isGameBusy, lanesOfGame } from './device-list';

/** What can be done now. Each has its function in the board's actions. */
export interface CardPermissions {
  readonly start: boolean;
  readonly stop: boolean;
  readonly endWithoutBoard: boolean;
  readonly takeOver: boolean;
  readonly resume: boolean;
  readonly editLimits: boolean;
  readonly updateFirmware: boolean;
  /** Every release, from the board's information. Also while a game command runs. */
  readonly chooseFirmware: boolean;
  readonly retryPairing: boolean;
  readonly editSettings: boolean;
}

type ShownInputs = Omit<CompactDeviceCardProps, `on${string}`>;

interface DeviceCardState {
  readonly shown: ShownInputs;
  readonly may: CardPermissions;
}

/** Some stop of all games runs: this list's own, or that of somebody who signs out. */
export function isStoppingAll({ laneGames, state }: Pick<DeviceList, 'laneGames' | 'state'>): boolean {
  return state.stoppingAll || laneGames.isStoppingAll;
}

export function cardState(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  resolutions: ResolutionsBySerial,
): DeviceCardState {
  const serial = serialKey(board.serialNumber);
  const bindingReason = bindingBlockedReason(serial === null ? undefined : resolutions.get(serial));
  const isOwn = bindingReason === undefined || list.laneGames.hasActiveGameForDevice(board);
  return isOwn ? ownBoard(list, board) : foreignBoard(list, board, bindingReason);
}

/** Somebody else holds it: it is shown, and nothing can be done with it. */
function foreignBoard(list: DeviceList, device: KeloDeviceSnapshot, bindingReason: string): DeviceCardState {
  const pendingAction = pendingActionOf(list, device, false);
  return {
    shown: {
      device,
      pendingAction,
      notice: list.state.notice(device.id),
      blockedReason: list.canOperateGames ? bindingReason : list.operateGamesDeniedReason,
      bindingBlockedReason: bindingReason,
    },
    may: { ...nothing, retryPairing: mayRetryPairing(list, device) },
  };
}

const nothing: CardPermissions = {
  start: false,
  stop: false,
  endWithoutBoard: false,
  takeOver: false,
  resume: false,
  editLimits: false,
  updateFirmware: false,
  chooseFirmware: false,
  retryPairing: false,
  editSettings: false,
};

function ownBoard(list: DeviceList, device: KeloDeviceSnapshot): DeviceCardState {
  const { laneGames, state } = list;
  const lane = laneState(list, device);
  const pendingAction = lane.isCountingDown ? undefined : pendingActionOf(list, device, lane.isActive);
  const correction = laneGames.shotCorrectionWindowFor(device);
  const maximums = lane.isActive ? laneGames.limitMaximumsFor(device) : undefined;
  const may = permissions(list, device, lane);
  const endsWhenBack = laneGames.gameForDevice(device)?.isOnlyToEnd;
  const isWaiting = lane.isRecovering && !lane.isRunning && !endsWhenBack;
  const isGoingOn = pendingAction === 'resuming' && !hasLiveLimits(device);
  return {
    shown: {
      device: lane.isRunning && laneGames.isInDuel(device) ? onCommonClock(list, device) : device,
      gameRunning: lane.isRunning,
      gamePaused: lane.isPaused,
      gameBusy: lane.isBusy,
      awaitingHardwareRecovery: lane.isRecovering,
      isLookedFor: device.isCachedRecord && list.fleet.meetsBoards,
      mayNeedChoice: list.fleet.needsChoice && device.isCachedRecord,
      recoveryRuns: lane.isRecovering && (laneGames.isBusy(device) || isBeingRead(list, device)),
      waitsForLanes: lane.waitsFor,
      endsWhenBack,
      pendingAction,
      stopDelay: state.stopDelay(device.id),
      inDuel: laneGames.isInDuel(device),
      countingDown: lane.isCountingDown,
      awaitsStop: laneGames.awaitsStop(device),
      leftForLater: lane.isPaused || isWaiting || isGoingOn ? leftOnLane(list, device) : undefined,
      gameError: laneGames.errorForDevice(device),
      notice: state.notice(device.id),
      correctionProgress: correction?.progress,
      correctionSecondsLeft: correction?.remainingSeconds,
      maxShots: maximums?.shotLimit,
      maxSeconds: maximums?.timeLimitSeconds,
      limitEditBlockedReason: may.editLimits ? laneGames.limitAllowanceBlockedReason(device) : undefined,
      blockedReason: list.canOperateGames ? gameBlockedReason(list, device, lane) : list.operateGamesDeniedReason,
      allHalted: haltedReason(list) !== undefined,
    },
    may,
  };
}

/** A board counts its seconds from the first shot on, a duel those of both players from the countdown on. */
function onCommonClock({ laneGames }: DeviceList, device: KeloDeviceSnapshot): KeloDeviceSnapshot {
  const leftMs = laneGames.gameForDevice(device)?.remainingMilliseconds;
  const { limits } = device;
  if (!limits || leftMs === undefined) return device;
  // Whoever has shot everything waits for the other one.
  const timeSeconds = limits.shots === 0 ? 0 : Math.min(limits.timeSeconds, Math.ceil(leftMs / 1000));
  return timeSeconds === limits.timeSeconds ? device : device.copyWith({ limits: { ...limits, timeSeconds } });
}

function leftOnLane(list: DeviceList, board: KeloDeviceSnapshot) {
  const device = list.laneGames.serverDeviceFor(board);
  return lanesOfGame(list, board).find(({ deviceId }) => deviceId === device?.id)?.left;
}

interface LaneState {
  readonly isActive: boolean;
  readonly isRunning: boolean;
  readonly isPaused: boolean;
  readonly isRecovering: boolean;
  readonly isBusy: boolean;
  /** Its gun may go live any moment. */
  readonly isArming: boolean;
  /** People are waiting for that, and are told how long. */
  readonly isCountingDown: boolean;
  readonly waitsFor: string | undefined;
  readonly startBlockedReason: string | undefined;
}

function laneState(list: DeviceList, board: KeloDeviceSnapshot): LaneState {
  const { laneGames } = list;
  const isActive = laneGames.hasActiveGameForDevice(board);
  const isGoingLive = laneGames.isArming(board) && list.state.pendingAction(board.id) !== 'stopping';
  const isArming = isActive && isGoingLive && !isStoppingAll(list);
  const isPaused = laneGames.isPaused(board) && !isArming;
  // A stop of all games leaves none waiting for a board that is there: until it is through, the lane is being stopped.
  const isBeingHeard = isStoppingAll(list) && isConnected(board);
  const isRecovering = laneGames.isAwaitingHardwareRecovery(board) && !isBeingHeard;
  // Whatever its game waits for, a live gun has its Stop.
  const isRunning = isArming || laneGames.isRunning(board) || (isRecovering && hasLiveLimits(board));
  const isBeingStopped = isStoppingAll(list) && (isActive || isRunning || isPaused);
  return {
    isActive,
    isRunning,
    isPaused,
    isRecovering,
    isBusy: !isRecovering && !isArming && (isGameBusy(list, board) || isBeingStopped),
    isArming,
    isCountingDown: isArming && laneGames.isCountingDown(board) && !list.state.isBusy(board.id),
    waitsFor: isRecovering && isConnected(board) ? lanesOutOfReach(list, board) : undefined,
    startBlockedReason: startBlockedReason(list, board),
  };
}

/** One of the boards in its game has come back and is not ready yet. */
function isBeingRead({ fleet, laneGames }: DeviceList, board: KeloDeviceSnapshot): boolean {
  const game = laneGames.gameForDevice(board);
  return fleet.devices.some((other) => other.phase !== 'ready' && laneGames.gameForDevice(other) === game);
}

/** Of a duel, whose guns rest together. */
function lanesOutOfReach(list: DeviceList, board: KeloDeviceSnapshot): string | undefined {
  const absent = list.laneGames.gameForDevice(board)?.absentBoards ?? [];
  return lanesText(lanesOfGame(list, board).filter(({ deviceId = '' }) => absent.includes(deviceId))) || undefined;
}

function pendingActionOf(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  isActive: boolean,
): CompactGameAction | undefined {
  const isStopping = isStoppingAll(list) && isActive;
  return list.state.pendingAction(board.id) ?? (isStopping ? 'stopping' : list.laneGames.actionOf(board));
}

function startBlockedReason(list: DeviceList, board: KeloDeviceSnapshot): string | undefined {
  if (board.isCachedRecord) return 'Плата не подключена';
  return list.laneGames.gameStartBlockedReason(board) ?? haltedReason(list);
}

/** A stop of all games lets nothing arm a board before it has succeeded. */
function haltedReason(list: DeviceList): string | undefined {
  if (isStoppingAll(list)) return cardText('stoppingAll');
  return list.laneGames.commandsHalted ? 'Сначала остановите все рубежи и дождитесь завершения команд.' : undefined;
}

/** Why the game button does nothing. */
function gameBlockedReason(list: DeviceList, board: KeloDeviceSnapshot, lane: LaneState): string | undefined {
  if (lane.isPaused) return list.laneGames.resumeBlockedReason(board) ?? haltedReason(list);
  const updating = list.fleet.firmwareUpdateInProgress ? 'Дождитесь завершения обновления оборудования' : undefined;
  return lane.startBlockedReason ?? updating;
}

function permissions(list: DeviceList, board: KeloDeviceSnapshot, lane: LaneState): CardPermissions {
  const { canOperateGames, canConfigureEquipment, fleet, laneGames } = list;
  const mayConfigure = canConfigureEquipment && !board.isCachedRecord;
  // A live gun keeps its Stop, also when its duel waits for the other one.
  const lacksBoard = !isConnected(board) || (lane.waitsFor !== undefined && !hasLiveLimits(board));
  const isFirmwareFree = !fleet.firmwareUpdateInProgress;
  return {
    start: canOperateGames && isFirmwareFree && lane.startBlockedReason === undefined,
    // For everybody: whoever stands there may block a gun.
    stop: !isStoppingAll(list),
    endWithoutBoard: canOperateGames && lane.isActive && lacksBoard && !isStoppingAll(list),
    takeOver: canOperateGames && (board.playedElsewhere || laneGames.isHeldElsewhere(board)) && !lane.isBusy,
    resume: canOperateGames && laneGames.canResume(board),
    editLimits: canOperateGames && lane.isRunning && !lane.isArming && !laneGames.isInDuel(board),
    updateFirmware: mayConfigure && isFirmwareFree && !lane.isBusy,
    chooseFirmware: mayConfigure && isFirmwareFree,
    retryPairing: mayRetryPairing(list, board),
    editSettings: mayConfigure,
  };
}

function mayRetryPairing({ fleet }: DeviceList, { id }: KeloDeviceSnapshot): boolean {
  const reason = fleet.pairingRecoveryIssueFor(id)?.reason;
  return reason === 'phoneBondMissing' || reason === 'pairingRequestFailed';
}
