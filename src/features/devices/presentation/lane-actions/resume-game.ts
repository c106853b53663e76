/*
 * Resumes a paused game through commandLane, which marks the card, tells the success and reports a
 * failure; a board that cannot resume is left without a word.
 */
import { onLanes } from '@/core/text';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { type DeviceList, lanesOfGame } from '../device-list/device-list';
import { commandLane } from './lane-command';

export async function resumeGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  if (!list.laneGames.canResume(board)) return;
  await commandLane(list, board, {
    shownAs: 'resuming',
    action: 'resume game',
    failedPrefix: 'Продолжение не выполнено · ',
    run: async () => {
      // Read before the wait, so the message names the lanes as they stood when the command began.
      const lanes = lanesOfGame(list, board);
      await list.laneGames.resume(board);
      return { notice: 'Игра продолжена', message: `Игра продолжена ${onLanes(lanes)}` };
    },
  });
}
