import { letBegin, tryAll } from '@/core/async';
import { logFailure } from '@/core/log';
import { openSheet } from '@/core/ui';
import type { DeviceList } from '../device-list/device-list';
import { gameErrorMessage, showGameMessage } from '../device-list/messages';
import { StopAllGamesConfirmation } from './stop-all-confirmation';
import type { StopAllState } from './stop-all-state';

/** Asks, then ends every game of the location and brings every board to 0/0. */
export async function stopAllGames(list: DeviceList, { count, phase }: StopAllState): Promise<void> {
  const { state } = list;
  if (state.stoppingAll) return;
  let stopping: Promise<void> | undefined;
  const stop = () => {
    if (state.isShown && !state.stoppingAll) stopping ??= stopNow(list);
  };
  const isSure = await openSheet<boolean>((close) => {
    const answer = async (yes: boolean) => {
      // In the press itself: the sheet has time to leave.
      if (yes) stop();
      await letBegin();
      close(yes);
    };
    const { canOperateGames: mayEndGames } = list;
    const question = { count, isRetry: phase === 'failed', mayEndGames };
    return <StopAllGamesConfirmation {...question} onAnswer={answer} />;
  });
  if (isSure) stop();
  await stopping;
}

async function stopNow(list: DeviceList): Promise<void> {
  const { state } = list;
  const stopping = tryAll([() => stopEverything(list)], 'series');
  // The commands are on their way before anything is drawn.
  await letBegin();
  state.beginStopAll();
  const [failure] = await stopping;
  if (failure === undefined) {
    state.endStopAll();
    showGameMessage(list, 'Все игры остановлены. Привода переведены в безопасное состояние.');
    return;
  }
  logFailure('stop all games', failure);
  const text = gameErrorMessage(failure);
  state.endStopAll(text);
  showGameMessage(list, `Не все привода остановлены. ${text}`, { isError: true });
}

/** A lane that cannot be stopped does not keep the others from new games. */
async function stopEverything({ laneGames }: DeviceList): Promise<void> {
  const steps = [() => laneGames.emergencyStopAll('operator_stop_all'), async () => laneGames.resumeCommands()];
  const [failure] = await tryAll(steps, 'series');
  if (failure !== undefined) throw failure;
}
