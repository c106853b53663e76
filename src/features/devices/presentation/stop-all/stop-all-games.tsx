import { headStart, tryAll } from '@/core/async';
import { logFailure } from '@/core/log';
import type { NamedLane } from '@/core/text';
import { openSheet } from '@/core/ui';
import { unknownLanesText } from '@/features/range/application/game/lanes/lanes-out-of-reach';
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
      await headStart(stopping);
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
  const stopping = Promise.allSettled([stopEverything(list)]);
  await headStart(stopping);
  state.beginStopAll();
  const [stop] = await stopping;
  if (stop.status === 'fulfilled') {
    state.endStopAll();
    return tellOfStop(list, stop.value);
  }
  logFailure('stop all games', stop.reason);
  const text = gameErrorMessage(stop.reason);
  state.endStopAll(text);
  showGameMessage(list, `Не все привода остановлены. ${text}`, { isError: true });
}

/** Nobody may take a lane for stopped that this console cannot see. */
function tellOfStop(list: DeviceList, unknown: readonly NamedLane[]): void {
  if (unknown.length === 0) showGameMessage(list, 'Все игры остановлены. Привода переведены в безопасное состояние.');
  else showGameMessage(list, `Привода на связи остановлены. ${unknownLanesText(unknown)}`, { isError: true });
}

/** A lane that cannot be stopped does not keep the others from new games. Gives those for which nobody here can speak. */
async function stopEverything({ laneGames }: DeviceList): Promise<readonly NamedLane[]> {
  let unknown: readonly NamedLane[] = [];
  const stop = async () => {
    unknown = await laneGames.emergencyStopAll('operator_stop_all');
  };
  const [failure] = await tryAll([stop, async () => laneGames.resumeCommands()], 'series');
  if (failure !== undefined) throw failure;
  return unknown;
}
