import { isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { RangeGameOrchestrator } from '../game-orchestrator';

type Game = Pick<RangeGameOrchestrator, 'hasActiveGame' | 'activeGame'>;
type Devices = readonly RangeDeviceRecord[];

/** The lanes of a game whose boards have no link, as the operator calls them: nobody can stop them now. */
export function lanesOutOfReach(
  game: Game,
  devices: Devices,
  boards: readonly KeloDeviceSnapshot[],
): readonly string[] {
  if (!game.hasActiveGame) return [];
  const inReach = new Set(boards.filter(isConnected).map(({ serialNumber }) => serialKey(serialNumber)));
  return (game.activeGame?.lanes ?? [])
    .filter(({ serialNumber }) => !inReach.has(serialKey(serialNumber)))
    .map(({ serialNumber, deviceDisplayName }) => laneText(devices, serialNumber, deviceDisplayName));
}

export function outOfReachText(lanes: readonly string[]): string {
  return `Нет связи: ${lanes.join(', ')}. Остановим, как только плата появится.`;
}

export function laneOfBoard({ serialNumber, name }: KeloDeviceSnapshot, devices: Devices): string {
  return laneText(devices, serialNumber, name);
}

function laneText(devices: Devices, serialNumber: string | undefined, name: string): string {
  const serial = serialKey(serialNumber);
  const lane =
    serial === null ? undefined : devices.find((device) => serialKey(device.serialNumber) === serial)?.laneNumber;
  return lane === undefined ? `рубеж «${name}»` : `рубеж ${lane}`;
}
