import { letBegin } from '@/core/async';
import { lanesText, onLanes } from '@/core/text';
import { confirmDialog } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { withoutBoardsQuestion } from '@/features/range/application/game/end/without-boards-question';
import { type DeviceList, lanesOfGame } from '../device-list/device-list';
import { gameLaneLabel } from '../device-list/messages';
import { commandLane } from './lane-command';

const boardStopped = 'Плата остановлена';

/** Ends the board's game. A duel ends on both of its lanes. */
export async function stopGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { laneGames } = list;
  if (!laneGames.hasSomeGame(board)) return;
  const isCalledOff = laneGames.isCountingDown(board);
  const isWithoutBoard = laneGames.isInDuel(board) && laneGames.duel.absentBoards.length > 0;
  if (isWithoutBoard && !isCalledOff) return endWithoutBoard(list, board);
  laneGames.gameForDevice(board)?.blockGuns();
  // The command is on its way before anything is drawn, and the button answers with the next picture.
  await letBegin();
  await commandLane(list, board, {
    shownAs: 'stopping',
    action: 'stop game',
    failedPrefix: 'Остановка не завершена · ',
    run: async () => {
      const lanes = lanesOfGame(list, board);
      const hadGame = laneGames.hasActiveGameForDevice(board);
      await laneGames.stop(board);
      if (!hadGame) return { notice: boardStopped, message: `${boardStopped}: ${gameLaneLabel(board)}` };
      // Somebody may have fired before the gun had heard of it.
      const hasBegun = laneGames.gameForDevice(board)?.activeGame?.game.status === 'finished';
      if (isCalledOff && !hasBegun) return { notice: 'Запуск отменён', message: `Игра не началась ${onLanes(lanes)}` };
      if (laneGames.hasActiveGameForDevice(board)) return heldForOthers(lanes);
      if (!hasBegun) {
        const message = `Игра остановлена ${onLanes(lanes)}. Выстрелов не было, она не оплачивается`;
        return { notice: 'Игра отменена · выстрелов не было', message };
      }
      return {
        notice: list.operations.canPerformServerMutations
          ? 'Игра завершена · результат сохранён'
          : 'Результат сохранён на телефоне',
        message: `Игра остановлена ${onLanes(lanes)}`,
      };
    },
  });
}

/** Somebody without the right to play has stopped it. */
function heldForOthers(lanes: Parameters<typeof onLanes>[0]) {
  return {
    notice: 'Игра остановлена · завершить её может сотрудник с правом на игры',
    message: `Игра остановлена ${onLanes(lanes)}. Остаток сохранён`,
  };
}

export async function endWithoutBoard(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const game = list.laneGames.gameForDevice(board);
  const lanes = lanesOfGame(list, board);
  // The other gun of a duel may be live: it does not wait for the answer.
  game?.blockGuns();
  const isSure = game && (await confirmDialog(withoutBoardsQuestion(game, lanes)));
  if (!isSure) return;
  await commandLane(list, board, {
    shownAs: 'stopping',
    action: 'end game without its board',
    failedPrefix: 'Игра не завершена · ',
    run: async () => {
      await list.laneGames.endWithoutBoard(board);
      return {
        notice: 'Игра завершена · записанные выстрелы сохранены',
        message: `Игра завершена: ${lanesText(lanes)}`,
      };
    },
  });
}

/** Another console plays with the board, or has left its game at the server. */
export async function takeOverBoard(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  await commandLane(list, board, {
    shownAs: 'stopping',
    action: 'take over',
    failedPrefix: 'Остановка не завершена · ',
    run: async () => {
      await list.laneGames.takeOver(board);
      const notice = board.playedElsewhere ? boardStopped : 'Игра другого планшета завершена';
      return { notice, message: `${notice}: ${gameLaneLabel(board)}` };
    },
  });
}
