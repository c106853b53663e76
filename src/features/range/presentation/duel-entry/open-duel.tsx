import { openPage, Page, showSnack } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import type { DuelControllers } from '../duel-controllers';
import { RangeDuelSetupScreen } from '../duel-setup-screen';
import { RangeGamesScreen } from '../games-screen';

/** The running duel and, once it has ended, its result. */
export async function openGames(duels: DuelControllers): Promise<void> {
  const launchEnabled = duels.operations.canOperateGames;
  await openPage(() => (
    <Page title="Дуэль">
      <RangeGamesScreen {...duels} launchEnabled={launchEnabled} />
    </Page>
  ));
}

/** From a board's card to a duel with it. Whoever starts one sees it through to its winner. */
export async function openDuelSetup(
  duels: DuelControllers,
  board: KeloDeviceSnapshot,
  profile: GameProfile,
): Promise<void> {
  const device = duels.laneGames.serverDeviceFor(board);
  if (!device) return refuse('Привод ещё не закреплён за текущей точкой.');
  if (duels.orchestrator.hasActiveGame) return refuse('Сначала завершите текущую дуэль.');
  const isRunning = await openPage<boolean>(() => (
    <RangeDuelSetupScreen {...duels} profile={profile} firstDeviceId={device.id} />
  ));
  if (isRunning) await openGames(duels);
}

function refuse(reason: string): void {
  showSnack(reason, { tone: 'error' });
}
