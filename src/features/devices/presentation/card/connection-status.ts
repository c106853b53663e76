/*
 * Turns a board's snapshot into one label and one colour tone for its card. The checks run in
 * order: a cached record, then a safety stop, then a running update, and only after these the
 * table by phase. Signal strength is sorted into bands separately.
 */
import type { StatusTone } from '@/core/theme/app-theme';
import { isUpdating, type KeloDevicePhase, type KeloDeviceSnapshot } from '@/features/devices/domain';

interface ConnectionStatus {
  readonly label: string;
  readonly tone: StatusTone;
}

/**
 * The full Record makes a phase without an entry a compile error.
 */
const byPhase: Readonly<Record<KeloDevicePhase, ConnectionStatus>> = {
  discovered: { label: 'Найдено', tone: 'plain' },
  waitingForSlot: { label: 'Ожидание', tone: 'neutral' },
  connecting: { label: 'Подключение', tone: 'info' },
  readingInfo: { label: 'Подключено', tone: 'success' },
  ready: { label: 'Подключено', tone: 'success' },
  reconnectWaiting: { label: 'Переподключение', tone: 'info' },
  failed: { label: 'Ошибка', tone: 'error' },
};

/** The state of the link to the board in one word. */
export function connectionStatus(board: KeloDeviceSnapshot): ConnectionStatus {
  // Comes before the phase, so a `ready` board that needs a safety stop is not shown as connected.
  if (board.requiresSafetyStop) return { label: 'Безопасная блокировка', tone: 'info' };
  if (isUpdating(board)) return { label: 'Обновление', tone: 'info' };
  return byPhase[board.phase];
}

/** A board known only from the server has no link. */
export function cardConnectionStatus(board: KeloDeviceSnapshot): ConnectionStatus {
  return board.isCachedRecord ? { label: 'Не подключено', tone: 'neutral' } : connectionStatus(board);
}

export type SignalBand = 'excellent' | 'good' | 'weak' | 'poor';

/** Of a signal strength in dBm. */
export function signalBand(rssi: number): SignalBand {
  // The bounds are inclusive: -60 is excellent, -61 and -75 are good, -88 is weak, -89 is poor.
  if (rssi >= -60) return 'excellent';
  if (rssi >= -75) return 'good';
  return rssi >= -88 ? 'weak' : 'poor';
}
