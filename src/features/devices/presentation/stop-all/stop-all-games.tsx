import { tryAll } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { openSheet } from '@/core/ui';
import { lanesOutOfReach, outOfReachText } from '@/features/range/application/game/lanes/lanes-out-of-reach';
import type { DeviceList } from '../device-list/device-list';
import { gameErrorMessage, showGameMessage } from '../device-list/messages';
import { StopAllGamesConfirmation } from './stop-all-confirmation';
import type { StopAllState } from './stop-all-state';

const reason = 'operator_stop_all';

/** Asks, then ends every game of the location and brings every board to 0/0. */
export async function stopAllGames(list: DeviceList, { count, phase }: StopAllState): Promise<void> {
  const { state } = list;
  if (state.stoppingAll) return;
  const isSure = await openSheet<boolean>((close) => (
    <StopAllGamesConfirmation count={count} isRetry={phase === 'failed'} onAnswer={close} />
  ));
  if (!isSure || !state.isShown || state.stoppingAll) return;
  state.beginStopAll();
  try {
    await stopEverything(list);
    state.endStopAll();
    showGameMessage(list, 'Все игры остановлены. Привода переведены в безопасное состояние.');
  } catch (error) {
    logFailure('stop all games', error);
    const text = gameErrorMessage(error);
    state.endStopAll(text);
    showGameMessage(list, `Не все привода остановлены. ${text}`, { isError: true });
  }
}

/** A lane that cannot be stopped keeps neither the duel going nor the others from new games. */
async function stopEverything(list: DeviceList): Promise<void> {
  const { laneGames } = list;
  const [failure] = await tryAll(
    [() => laneGames.emergencyStopAll(reason), () => stopGroupGame(list), async () => laneGames.resumeCommands()],
    'series',
  );
  if (failure !== undefined) throw failure;
}

async function stopGroupGame({ groupOrchestrator, operations, fleet }: DeviceList): Promise<void> {
  try {
    await groupOrchestrator.emergencyStop(reason);
  } catch (error) {
    const lanes = lanesOutOfReach(groupOrchestrator, operations.devices, fleet.devices);
    throw lanes.length > 0 ? new StateError(outOfReachText(lanes)) : error;
  }
}
