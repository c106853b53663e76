import { onLanes } from '@/core/text';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { DeviceList } from '../device-list/device-list';
import { isGroupGameDevice, lanesOfGame } from '../device-list/lane-questions';
import { commandLane } from './lane-command';

/** A board of a duel is resumed with the duel or not at all. */
export async function resumeGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { groupOrchestrator, laneGames } = list;
  const isInGroup = isGroupGameDevice(list, board);
  if (!(isInGroup ? groupOrchestrator.canResume : laneGames.canResume(board))) return;
  await commandLane(list, board, {
    shownAs: 'resuming',
    action: 'resume game',
    failedPrefix: 'Продолжение не выполнено · ',
    run: async () => {
      const lanes = lanesOfGame(list, board);
      await (isInGroup ? groupOrchestrator.resume() : laneGames.resume(board));
      return { notice: 'Игра продолжена', message: `Игра продолжена ${onLanes(lanes)}` };
    },
  });
}
