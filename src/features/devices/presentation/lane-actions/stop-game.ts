/*
 * Ends a board's game in one of three ways: an ordinary stop, the end of a duel while one of its
 * boards is absent, or a takeover from another console. All three run through commandLane under
 * the same mark on the card. In the first two the guns are blocked before anything is waited for,
 * and the lanes are read before the command, so the texts name the lanes the game held.
 */
import { letBegin } from '@/core/async';
import { lanesText, onLanes } from '@/core/text';
import { confirmDialog } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameOutcome } from '@/features/range/application/game/end/end-or-hold';
import { withoutBoardsQuestion } from '@/features/range/application/game/end/without-boards-question';
import { type DeviceList, lanesOfGame } from '../device-list/device-list';
import { gameLaneLabel } from '../device-list/messages';
import { commandLane, type Told } from './lane-command';

const boardStopped = 'Плата остановлена';

/** Ends the board's game. A duel ends on both of its lanes. */
export async function stopGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { laneGames } = list;
  if (!laneGames.hasSomeGame(board)) return;
  const isWithoutBoard = laneGames.isInDuel(board) && laneGames.duel.absentBoards.length > 0;
  // While the countdown still runs, a duel with an absent board takes the ordinary stop below,
  // without a question.
  if (isWithoutBoard && !laneGames.isCountingDown(board)) return endWithoutBoard(list, board);
  laneGames.gameForDevice(board)?.blockGuns();
  const lanes = lanesOfGame(list, board);
  // The command is on its way before anything is drawn, and the button answers with the next picture.
  await letBegin();
  await commandLane(list, board, {
    shownAs: 'stopping',
    action: 'stop game',
    failedPrefix: 'Остановка не завершена · ',
    run: async () => {
      const outcome = await laneGames.stop(board);
      // An outcome such as 'held' is the key of its texts; without an outcome only the stop of the
      // board itself is told.
      return outcome
        ? outcomeTexts(list, onLanes(lanes))[outcome]
        : { notice: boardStopped, message: `${boardStopped}: ${gameLaneLabel(board)}` };
    },
  });
}

/**
 * Builds the texts of all outcomes and leaves the choice to the caller. The Record type demands an
 * entry for each GameOutcome, so a new outcome does not compile until it has its texts.
 */
function outcomeTexts({ operations }: DeviceList, where: string): Readonly<Record<GameOutcome, Told>> {
  return {
    played: {
      notice: operations.canPerformServerMutations
        ? 'Игра завершена · результат сохранён'
        : 'Результат сохранён на телефоне',
      message: `Игра остановлена ${where}`,
    },
    unplayed: {
      notice: 'Игра отменена · выстрелов не было',
      message: `Игра остановлена ${where}. Выстрелов не было, она не оплачивается`,
    },
    calledOff: { notice: 'Запуск отменён', message: `Игра не началась ${where}` },
    held: {
      notice: 'Игра остановлена · завершить её может сотрудник с правом на игры',
      message: `Игра остановлена ${where}. Остаток сохранён`,
    },
  };
}

export async function endWithoutBoard(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const game = list.laneGames.gameForDevice(board);
  const lanes = lanesOfGame(list, board);
  // The other gun of a duel may be live: it does not wait for the answer.
  game?.blockGuns();
  // Without a game no question is asked, and a no ends here before any command is sent.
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
      // Chosen by the snapshot the caller passed in, which tells how the board stood before the
      // takeover.
      const notice = board.playedElsewhere ? boardStopped : 'Игра другого планшета завершена';
      return { notice, message: `${notice}: ${gameLaneLabel(board)}` };
    },
  });
}
