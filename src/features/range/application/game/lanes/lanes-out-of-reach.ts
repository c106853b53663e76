import { lanesText, type NamedLane } from '@/core/text';
import { isConfirmedZero, isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { RangeGameOrchestrator } from '../game-orchestrator';

type Game = Pick<RangeGameOrchestrator, 'hasActiveGame' | 'activeGame'>;
type Devices = readonly RangeDeviceRecord[];

/**
 * The lanes of a game whose boards have no link: nobody can stop them now. One that was blocked before needs no stop, and
 * one with which another console has played since has it there.
 */
export function lanesOutOfReach(
  game: Game,
  devices: Devices,
  boards: readonly KeloDeviceSnapshot[],
): readonly NamedLane[] {
  if (!game.hasActiveGame) return [];
  const isSafe = (board: KeloDeviceSnapshot) => isConnected(board) || isConfirmedZero(board) || board.takenElsewhere;
  const safe = new Set(boards.filter(isSafe).map(({ serialNumber }) => serialKey(serialNumber)));
  return (game.activeGame?.lanes ?? [])
    .filter(({ serialNumber }) => !safe.has(serialKey(serialNumber)))
    .map(({ serialNumber, deviceDisplayName }) => namedLane(devices, serialNumber, deviceDisplayName));
}

export function outOfReachText(lanes: readonly NamedLane[]): string {
  return `Нет связи: ${lanesText(lanes)}. Остановим, как только плата появится.`;
}

/** Their guns are switched off, far away, or on the link of another console. */
export function unknownLanesText(lanes: readonly NamedLane[]): string {
  return `Нет связи: ${lanesText(lanes)}. Проверьте оружие там: может идти игра с другого планшета.`;
}

export function laneOfBoard({ serialNumber, name }: KeloDeviceSnapshot, devices: Devices): NamedLane {
  return namedLane(devices, serialNumber, name);
}

function namedLane(devices: Devices, serialNumber: string | undefined, name: string): NamedLane {
  const serial = serialKey(serialNumber);
  const device = serial === null ? undefined : devices.find((known) => serialKey(known.serialNumber) === serial);
  return { laneNumber: device?.laneNumber, name };
}
