import { RangeApiException } from '@/core/api';
import { KeloDeviceFilter, type KeloDeviceSnapshot, serialKey, unlimited } from '@/features/devices/domain';
import {
  type RangeDeviceReadinessReason,
  type RangeDeviceRecord,
  type RangeGameDraft,
  type RangeGameLaneDraft,
  ResolvedGameRules,
} from '@/features/range/domain';
import type { HardwareLane, LaunchConfiguration } from '../game-boards';
import type { GameRuntime } from '../game-runtime';

const maxLanes = 8;
const maxCounter = 254;

export interface PreflightOptions {
  /** The game lives on this console: the server's word about the boards does not count. */
  readonly allowOfflineAuthorized?: boolean;
  /** A board that is only busy is left to the server's decision. */
  readonly allowSoleDeviceBusy?: boolean;
  /** Every board needs the leave to start offline. */
  readonly checkOfflineStartAuthorization?: boolean;
}

/** Everything that may speak against a start, before anything has changed. */
export function preflight(
  game: GameRuntime,
  draft: RangeGameDraft,
  options: PreflightOptions = {},
): LaunchConfiguration {
  requireShotStorage(game, options);
  if (draft.lanes.length < 1 || draft.lanes.length > maxLanes) {
    throw refusal({
      code: 'invalid_lane_count',
      message: `Для одной игры выберите от 1 до ${maxLanes} приводов.`,
      statusCode: 422,
    });
  }
  const boards = draft.lanes.map((lane) => {
    const device = requireDevice(game, lane);
    requireLeave(game, device, options);
    const board = requireBoard(game, device);
    return { deviceId: device.id, lane: hardwareLane(game, { draft, lane, board }) };
  });
  return {
    lanes: boards.map(({ lane }) => lane),
    bleIdsByDevice: new Map(boards.map(({ deviceId, lane }) => [deviceId, lane.bleId])),
  };
}

function requireShotStorage(game: GameRuntime, { allowOfflineAuthorized }: PreflightOptions): void {
  const storage = allowOfflineAuthorized ? game.collaborators.offlineGameGateway : game.records.outbox;
  if (storage && game.records.isRecording) return;
  throw refusal({
    code: 'local_queue_unavailable',
    message: 'Локальное хранилище статистики ещё не готово. Повторите запуск через несколько секунд.',
  });
}

function requireDevice(game: GameRuntime, lane: RangeGameLaneDraft): RangeDeviceRecord {
  const device = game.collaborators.operations.devices.find(({ id }) => id === lane.deviceId);
  if (!device) throw refusal({ message: 'Привод дорожки больше не привязан к точке.' });
  return device;
}

function requireLeave(game: GameRuntime, device: RangeDeviceRecord, options: PreflightOptions): void {
  if (!options.allowOfflineAuthorized) {
    requireServerReadiness(device, options);
    return;
  }
  if (!options.checkOfflineStartAuthorization) return;
  const reason = game.collaborators.offlineGameGateway?.startBlockedReason({ device, at: game.now() });
  if (reason) throw refusal({ code: 'offline_game_not_authorized', message: reason });
}

function requireServerReadiness(device: RangeDeviceRecord, { allowSoleDeviceBusy }: PreflightOptions): void {
  if (device.readyForGame) return;
  const { reasons } = device.gameReadiness;
  const isIgnored = ({ code }: RangeDeviceReadinessReason) => allowSoleDeviceBusy && code === 'device_busy';
  const [first, ...others] = reasons.filter((reason) => !isIgnored(reason));
  if (first) {
    const messages = [first, ...others].map(({ message }) => message).join(' ');
    throw refusal({ code: first.code, message: `${device.displayName}: ${messages}` });
  }
  if (reasons.length === 0) throw refusal({ message: `${device.displayName}: сервер не разрешил запуск игры.` });
}

function requireBoard(game: GameRuntime, device: RangeDeviceRecord): KeloDeviceSnapshot {
  const serial = serialKey(device.serialNumber);
  // Of two boards with one serial number the later one counts, as when the game is followed.
  const board = game.collaborators.fleet.devices.findLast(
    ({ serialNumber }) => serial !== null && serialKey(serialNumber) === serial,
  );
  const refuse = (message: string, code?: string) => refusal({ code, message: `${device.displayName}: ${message}` });
  if (board?.phase !== 'ready') throw refuse('плата не подключена по BLE.');
  if (board.requiresSafetyStop) {
    throw refuse('сначала дождитесь подтверждения безопасной блокировки платы.', 'safety_stop_required');
  }
  if (board.sourceShotCapability === 'unknown' || board.sourceShotCapability === 'error') {
    throw refuse('не удалось определить поддержку RPC выстрелов Palvex.', 'shot_telemetry_capability_unknown');
  }
  if (!KeloDeviceFilter.acceptsNames([board.name])) {
    throw refuse(
      'имя Bluetooth должно содержать Kelo, а устройства Tornvale не поддерживаются.',
      'unsupported_bluetooth_name',
    );
  }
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
  const shots = counter(rules.shotLimit, 'выстрелов');
  const timeSeconds = counter(
    rules.timeLimitMs === undefined ? undefined : Math.ceil(rules.timeLimitMs / 1000),
    'секунд',
  );
  if (shots === unlimited && timeSeconds === unlimited) {
    throw refusal({
      code: 'invalid_unlimited_limits',
      message: 'Нельзя запустить игру с двумя бесконечными лимитами.',
      statusCode: 422,
    });
  }
  return { bleId: board.id, shots, timeSeconds, semiAutomaticOnly: draft.semiAutomaticOnly };
}

function counter(limit: number | undefined, unit: string): number {
  if (limit === undefined) return unlimited;
  if (limit >= 1 && limit <= maxCounter) return limit;
  throw refusal({ message: `Прошивка платы поддерживает от 1 до ${maxCounter} ${unit} за один запуск.` });
}

function refusal({
  code = 'device_not_ready',
  message,
  statusCode = 409,
}: {
  readonly code?: string | undefined;
  readonly message: string;
  readonly statusCode?: number;
}): RangeApiException {
  return new RangeApiException({ code, message, statusCode });
}
