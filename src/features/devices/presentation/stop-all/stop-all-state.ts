import { count, lanesText, type NamedLane } from '@/core/text';
import { isConfirmedZero, type KeloDeviceSnapshot } from '@/features/devices/domain';
import { isStoppingAll } from '../device-list/card-state';
import type { DeviceList } from '../device-list/device-list';

export interface StopAllState {
  /** `failed`: something may still run, and nothing starts until a stop has succeeded. */
  readonly phase: 'playing' | 'stopping' | 'failed';
  /** Boards with a game, of those in the list. */
  readonly count: number;
  readonly title: string;
  readonly subtitle: string;
  readonly isWarning?: boolean;
}

/** What the operator is told of the stop of all games; nothing while there is nothing to stop. */
export function stopAllState(list: DeviceList, boards: readonly KeloDeviceSnapshot[]): StopAllState | undefined {
  const { laneGames, state } = list;
  // A gun may be live before its start is confirmed.
  const isLaunching = (board: KeloDeviceSnapshot) => laneGames.gameForDevice(board)?.isLaunching === true;
  const isPlayed = (board: KeloDeviceSnapshot) =>
    board.playedElsewhere || isLaunching(board) || laneGames.hasLaunchedOrRecoverableGameForDevice(board);
  const played = boards.filter(isPlayed);
  const active = played.length;
  if (isStoppingAll(list)) {
    const isBlocked = laneGames.gunsOutOfReach.length === 0 && boards.every(isKnownBlocked);
    return {
      phase: 'stopping',
      count: active,
      ...stopping,
      ...(isBlocked && { subtitle: 'Оружие заблокировано. Сохраняем результаты игр…' }),
    };
  }
  if (laneGames.commandsHalted) {
    const subtitle = state.stopAllError ?? 'Новые игры будут недоступны до завершения проверки.';
    return { phase: 'failed', count: active, title: 'Остановка не завершена', subtitle };
  }
  if (active === 0 && !laneGames.hasLaunchedOrRecoverableGames) return undefined;
  // A duel is one game on two boards.
  const games = new Set(played.map((board) => laneGames.gameForDevice(board) ?? board)).size;
  return { phase: 'playing', count: active, title: playingTitle(games), ...warning(laneGames.gunsOutOfReach) };
}

function isKnownBlocked(board: KeloDeviceSnapshot): boolean {
  return board.isCachedRecord || isConfirmedZero(board);
}

/** A lane whose gun no Stop reaches may lie out of sight in the list. */
function warning(lanes: readonly NamedLane[]): Pick<StopAllState, 'subtitle' | 'isWarning'> {
  if (lanes.length === 0) return { subtitle: stopsAtOnce };
  return { subtitle: `Нет связи: ${lanesText(lanes)}. Проверьте оружие там.`, isWarning: true };
}

const stopping = {
  title: 'Останавливаем все игры…',
  subtitle: 'Завершаем игры и проверяем безопасное состояние приводов.',
} as const;

const stopsAtOnce = 'Аварийная команда одновременно завершит все активные игры.';

/** What the panel holds room for while there is nothing to stop. */
export const stopsNothing: StopAllState = { phase: 'playing', count: 0, title: playingTitle(0), subtitle: stopsAtOnce };

function playingTitle(games: number): string {
  const isOne = games % 10 === 1 && games % 100 !== 11;
  return `Сейчас ${isOne ? 'идёт' : 'идут'} ${count(games, 'игра', 'игры', 'игр')}`;
}
