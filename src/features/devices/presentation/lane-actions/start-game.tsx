/*
 * Starts a game on a board, either the default one at once or one picked from a sheet. Both ways
 * meet in startGame, which hands a duel over to its setup and sends other games through
 * commandLane. The board is looked at afresh right before the start, since the sheet may have been
 * open for a while. When there is nothing to sell, the operator is told and the prices are asked
 * for again.
 */
import { unawaited } from '@/core/log';
import { onLanes } from '@/core/text';
import { openSheet } from '@/core/ui';
import { isConnected, type KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import { GamePickerSheet } from '@/features/games/presentation/game-picker-sheet';
import { spokenLane } from '../card/game-control';
import { currentDevice, type DeviceList, isGameBusy } from '../device-list/device-list';
import { showGameMessage } from '../device-list/messages';
import { commandLane } from './lane-command';

/** One tap sells the usual game. */
export async function startDefaultGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { gameProfiles } = list;
  const { defaultProfile } = gameProfiles;
  // A default profile without a price ends in the same message as no default profile at all.
  if (defaultProfile && gameProfiles.hasPrice(defaultProfile)) await startGame(list, board, defaultProfile);
  else tellMissingGames(list);
}

export async function chooseAndStartGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  if (list.laneGames.hasActiveGameForDevice(board) || isGameBusy(list, board)) return;
  const { forSale, defaultProfile } = list.gameProfiles;
  if (!defaultProfile || forSale.length === 0) return tellMissingGames(list);
  list.fleet.reachAhead(board.id);
  const profile = await openSheet<GameProfile>((close) => (
    <GamePickerSheet
      games={list.gameProfiles}
      subtitle={`${spokenLane(board)} · Она запустится сразу после выбора`}
      onPick={close}
    />
  ));
  // A sheet closed without a pick ends here, and so does a pick made once the list is no longer
  // shown.
  if (profile && list.state.isShown) await startGame(list, board, profile);
}

function tellMissingGames(list: DeviceList): void {
  const { gameProfiles } = list;
  const text = gameProfiles.isInitialized
    ? 'Цены игр ещё не получены с сервера. Проверьте интернет и повторите.'
    : 'Настройки игр ещё загружаются';
  showGameMessage(list, text, { isError: true });
  unawaited(gameProfiles.refreshFromServer(), 'ask for the prices of the games');
}

async function startGame(list: DeviceList, board: KeloDeviceSnapshot, profile: GameProfile): Promise<void> {
  // A duel leaves before commandLane, so its card is not marked as starting; the setup gets the
  // current snapshot, not the one from the tap.
  if (profile.isDuel) return list.onOpenDuelSetup(currentDevice(list, board), profile);
  // startDefaultGame has no such check of its own; for a picked game this repeats the one made
  // before the sheet opened.
  if (list.laneGames.hasActiveGameForDevice(board)) return;
  await commandLane(list, board, {
    shownAs: 'starting',
    action: 'start game',
    failedPrefix: 'Запуск не выполнен · ',
    run: async () => {
      // Giving undefined tells commandLane that the refusal already has its text, so no success is
      // shown.
      if (!isConfirmedIdle(list, board)) return undefined;
      await list.laneGames.start(board, profile);
      return {
        notice: `Игра запущена · ${profile.name}`,
        message: `«${profile.name}» запущена ${onLanes([board])}`,
      };
    },
  });
}

function isConfirmedIdle(list: DeviceList, board: KeloDeviceSnapshot): boolean {
  const current = currentDevice(list, board);
  if (current.hasCanonicalIdleLimits) return true;
  // While the operator chose a game, another console may have sold the lane.
  const reason = isConnected(current)
    ? 'Сначала остановите плату и дождитесь подтверждения лимитов 0/0.'
    : 'Плата выключена или на другом планшете';
  showGameMessage(list, reason, { isError: true, about: board });
  return false;
}
