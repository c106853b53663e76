import { isConnected, serialKey } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { RangePlayPhase } from '../../application/game/game-orchestrator';
import type { DuelControllers } from '../duel-controllers';

/** Ids of the server's device records, in the order in which they were chosen. */
export type Participants = readonly string[];

export interface DuelSetup extends Omit<DuelControllers, 'gameProfiles' | 'hits' | 'targets'> {
  /** The board from whose card the duel was begun; it stays in it. */
  readonly firstDeviceId?: string | undefined;
}

const duelSize = 2;

/** The board from the card takes part from the beginning, if the location still has it. */
export function firstParticipants({ operations, firstDeviceId }: DuelSetup): Participants {
  return operations.devices.filter(({ id }) => id === firstDeviceId).map(({ id }) => id);
}

/** As the cards of the boards are ordered. */
export function byLane(devices: readonly RangeDeviceRecord[]): readonly RangeDeviceRecord[] {
  const lane = ({ laneNumber }: RangeDeviceRecord) => laneNumber ?? Number.POSITIVE_INFINITY;
  return devices.toSorted((a, b) => (lane(a) === lane(b) ? 0 : lane(a) - lane(b)));
}

/** Nothing is asked for that has been chosen already. */
export function participantsHint({ firstDeviceId }: DuelSetup, chosen: Participants): string {
  if (firstDeviceId === undefined) return 'Выберите два готовых привода. Они запустятся одновременно.';
  if (chosen.length === duelSize) return 'Оба участника выбраны. Они запустятся одновременно.';
  return 'Первый привод уже выбран. Осталось выбрать второго участника.';
}

/** Chooses a board or takes it out again; the same list when it can do neither. Beside a first one, the new choice replaces the second. */
export function toggled(chosen: Participants, deviceId: string, firstDeviceId?: string): Participants {
  if (deviceId === firstDeviceId) return chosen;
  if (chosen.includes(deviceId)) return chosen.filter((id) => id !== deviceId);
  if (firstDeviceId !== undefined) return [...chosen.filter((id) => id === firstDeviceId), deviceId];
  return chosen.length < duelSize ? [...chosen, deviceId] : chosen;
}

/** The number that the board has in the duel, or would get. */
export function participantNumber(chosen: Participants, deviceId: string, firstDeviceId?: string): number {
  if (firstDeviceId !== undefined) return deviceId === firstDeviceId ? 1 : 2;
  const place = chosen.indexOf(deviceId);
  if (place >= 0) return place + 1;
  return chosen.length === 0 ? 1 : 2;
}

/** Why the board cannot take part now: it must be able to start a game of its own. */
export function deviceBlockedReason({ fleet, laneGames }: DuelSetup, device: RangeDeviceRecord): string | undefined {
  const serial = serialKey(device.serialNumber);
  const board = fleet.devices.find(({ serialNumber }) => serial !== null && serialKey(serialNumber) === serial);
  if (!board || !isConnected(board)) return 'Плата не подключена по Bluetooth';
  if (laneGames.isBusy(board)) return 'Дождитесь завершения команды';
  if (laneGames.hasActiveGameForDevice(board)) return 'На приводе уже идёт игра';
  return laneGames.gameStartBlockedReason(board);
}

const launchLabels: Partial<Record<RangePlayPhase, string>> = {
  preflight: 'Проверяем платы…',
  creating: 'Создаём игру…',
  blocking: 'Блокируем рубежи…',
  countdown: 'Обратный отсчёт…',
  // Until the page has gone.
  running: 'Обратный отсчёт…',
};

/** What the start has come to, or that it can begin. */
export function launchLabel({ orchestrator }: DuelSetup): string {
  return launchLabels[orchestrator.phase] ?? 'Проверить и запустить';
}

export function launchBlockedLabel(setup: DuelSetup, chosen: Participants): string | undefined {
  if (setup.orchestrator.hasActiveGame) return 'Сначала завершите текущую игру';
  if (chosen.length !== duelSize) {
    return setup.firstDeviceId === undefined ? 'Выберите два привода' : 'Выберите второй привод';
  }
  const devices = setup.operations.devices.filter(({ id }) => chosen.includes(id));
  if (devices.some((device) => deviceBlockedReason(setup, device) !== undefined)) return 'Один из приводов недоступен';
  return devices.length < duelSize ? 'Состав приводов изменился' : undefined;
}
