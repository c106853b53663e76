import type { RangeDeviceRecord } from '@/features/range/domain';

export interface DeviceStanding {
  readonly word: string;
  readonly tone: StandingTone;
}

/** `plain`: all is well, the board only is not in reach. `dimmed`: taken out of use. */
export type StandingTone = 'ready' | 'warning' | 'plain' | 'dimmed';

/** Whether a board of the registry can be played with here and now. */
export function deviceStanding(record: RangeDeviceRecord, isConnected: boolean): DeviceStanding {
  if (record.status === 'maintenance') return { word: 'Обслуживание', tone: 'warning' };
  if (record.status === 'disabled') return { word: 'Отключён', tone: 'dimmed' };
  if (!record.readyForGame) return { word: refusalOf(record)?.word ?? 'Не готов', tone: 'warning' };
  return isConnected ? { word: 'Готов', tone: 'ready' } : { word: 'BT офлайн', tone: 'plain' };
}

/** Whether the server admits the board to games. */
export function readinessText(record: RangeDeviceRecord): string {
  if (record.readyForGame) return 'Допуск подтверждён';
  return refusalOf(record)?.text ?? 'Нет допуска к игре';
}

const refusals = new Map([
  ['device_busy', { word: 'Занят игрой', text: 'Участвует в игре' }],
  ['device_in_maintenance', { word: 'Обслуживание', text: 'На обслуживании' }],
  ['device_handover_pending', { word: 'Передаётся', text: 'Ожидает передачи' }],
]);

function refusalOf({ gameReadiness }: RangeDeviceRecord) {
  return refusals.get(gameReadiness.reasons[0]?.code ?? '');
}
