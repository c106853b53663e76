import { isConnected, type KeloDeviceSnapshot, type KeloLimitsSafetyCapability } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { isAwaitingHardwareRecovery } from './lane-state';
import type { LanesContext } from './lanes-context';
import {
  isOnlineUsable,
  mayRecheckBusyDevice,
  needsInternetOnce,
  offlinePermission,
  serverRefusesStart,
} from './start-permission';

/** Why no game can start on the board now, in the operator's words. */
export function gameStartBlockedReason(lanes: LanesContext, board: KeloDeviceSnapshot): string | undefined {
  if (isAwaitingHardwareRecovery(lanes, board)) {
    return isConnected(board)
      ? 'Восстанавливаем игру: блокируем плату и читаем RAM-буфер Palvex…'
      : 'Плата отключена. Ожидаем переподключение и чтение RAM-буфера Palvex…';
  }
  const reason = boardBlockedReason(board);
  if (reason !== undefined) return reason;
  const device = lanes.deviceOf(board);
  return device ? locationBlockedReason(lanes, device) : 'Привод ещё не закреплён за текущей точкой';
}

const missingCapability: Record<KeloLimitsSafetyCapability, string | undefined> = {
  unknown: 'Проверяем поддержку безопасных лимитов платы…',
  firmwareUpdateRequired: 'Для игр обновите прошивку платы: текущая версия не умеет подтверждать остановку 0/0.',
  unavailable: 'Плата не поддерживает безопасное управление лимитами. Требуется совместимая прошивка.',
  verifiedReadback: undefined,
};

function boardBlockedReason(board: KeloDeviceSnapshot): string | undefined {
  if (board.phase === 'readingInfo') return 'Подготавливаем плату…';
  if (board.phase !== 'ready') return 'Плата не подключена';
  const capability = missingCapability[board.limitsSafetyCapability];
  if (capability !== undefined) return capability;
  if (board.requiresSafetyStop) return 'Проверяем безопасную блокировку платы после разрыва связи…';
  if (!board.hasCanonicalIdleLimits) {
    return board.limits === undefined
      ? 'Проверяем подтверждённые лимиты платы…'
      : 'Плата не подтвердила состояние остановки 0/0. Сначала нажмите Stop.';
  }
  const isShotSourceKnown = board.sourceShotCapability === 'available' || board.sourceShotCapability === 'absent';
  return isShotSourceKnown ? undefined : 'Проверяем поддержку RPC выстрелов Palvex…';
}

function locationBlockedReason(lanes: LanesContext, device: RangeDeviceRecord): string | undefined {
  const { operations, offlineGameGateway } = lanes.collaborators;
  const offline = offlinePermission(lanes, device);
  if (isOnlineUsable(lanes)) return onlineBlockedReason(lanes, device, offline.isGranted);
  if (offline.isGranted) return undefined;
  if (['idle', 'loading', 'refreshing'].includes(operations.state)) return 'Загружаем данные точки…';
  return offlineGameGateway ? offline.reason : needsInternetOnce;
}

function onlineBlockedReason(
  lanes: LanesContext,
  device: RangeDeviceRecord,
  isGrantedOffline: boolean,
): string | undefined {
  if (!isGrantedOffline && !lanes.outbox) return 'Подготавливаем локальное хранилище статистики…';
  if (device.readyForGame || mayRecheckBusyDevice(lanes, device)) return undefined;
  return device.gameReadiness.firstMessage ?? serverRefusesStart;
}
