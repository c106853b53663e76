import { onLanes } from '@/core/text';
import { openSheet } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import { GamePickerSheet } from '@/features/games/presentation/game-picker-sheet';
import { spokenLane } from '../card/game-control';
import { currentDevice, type DeviceList, isGameBusy } from '../device-list/device-list';
import { showGameMessage } from '../device-list/messages';
import { commandLane } from './lane-command';

const gamesAreLoading = 'Настройки игр ещё загружаются';

/** One tap sells the usual game. */
export async function startDefaultGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { defaultProfile } = list.gameProfiles;
  if (defaultProfile) await startGame(list, board, defaultProfile);
  else showGameMessage(list, gamesAreLoading, { isError: true });
}

export async function chooseAndStartGame(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  if (list.laneGames.hasActiveGameForDevice(board) || isGameBusy(list, board)) return;
  const { profiles, defaultProfile } = list.gameProfiles;
  if (!defaultProfile) return showGameMessage(list, gamesAreLoading, { isError: true });
  const profile = await openSheet<GameProfile>((close) => (
    <GamePickerSheet
      profiles={profiles}
      defaultProfileId={defaultProfile.id}
      subtitle={`${spokenLane(board)} · Она запустится сразу после выбора`}
      onPick={close}
    />
  ));
  if (profile && list.state.isShown) await startGame(list, board, profile);
}

async function startGame(list: DeviceList, board: KeloDeviceSnapshot, profile: GameProfile): Promise<void> {
  if (profile.isDuel) return list.onOpenDuelSetup(currentDevice(list, board), profile);
  if (list.laneGames.hasActiveGameForDevice(board)) return;
  await commandLane(list, board, {
    shownAs: 'starting',
    action: 'start game',
    failedPrefix: 'Запуск не выполнен · ',
    run: async () => {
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
  if (currentDevice(list, board).hasCanonicalIdleLimits) return true;
  showGameMessage(list, 'Сначала остановите плату и дождитесь подтверждения лимитов 0/0.', {
    isError: true,
    about: board,
  });
  return false;
}
