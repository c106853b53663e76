import { type NamedLane, shotsAndTime } from '@/core/text';
import { type KeloLimitsSnapshot, unlimited } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { RangeGameOrchestrator } from '../game-orchestrator';

/** One lane of a game, and what its customer may still fire. */
export interface PlayedLane extends NamedLane {
  readonly deviceId?: string;
  readonly left?: Pick<KeloLimitsSnapshot, 'shots' | 'timeSeconds'> | undefined;
}

type Game = Pick<RangeGameOrchestrator, 'activeGame' | 'leftForServerDevice'>;

/** A game keeps the numbers that its lanes had at its start; `devices` know the present ones. */
export function playedLanes(game: Game, devices: readonly RangeDeviceRecord[] = []): readonly PlayedLane[] {
  return (game.activeGame?.lanes ?? []).map(({ deviceId, laneNumber, deviceDisplayName: name }) => {
    const device = devices.find(({ id }) => id === deviceId);
    return {
      deviceId,
      laneNumber: device ? device.laneNumber : laneNumber,
      name,
      left: game.leftForServerDevice(deviceId),
    };
  });
}

/** "15 выстрелов и 45 сек"; nothing when that is unknown or all over, or when neither of them is limited. */
export function leftText(left: PlayedLane['left']): string | undefined {
  if (!left || left.shots === 0 || left.timeSeconds === 0) return undefined;
  const counted = (counter: number) => (counter === unlimited ? 0 : counter);
  return shotsAndTime({ shots: counted(left.shots), timeSeconds: counted(left.timeSeconds) }) || undefined;
}
