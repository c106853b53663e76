import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import { useCallback, useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { ErrorCard } from '@/core/ui';
import type { DuelControllers } from './duel-controllers';
import { ActiveGameView } from './games/active-game-view';
import type { ShownControls } from './games/game-controls';
import { GamesOverview } from './games/games-overview';
import { useScoreboard } from './games/use-scoreboard';

interface RangeGamesScreenProps extends DuelControllers {
  /** New games are started here. */
  readonly launchEnabled: boolean;
}

/** The running game over several lanes, or the location's games and the way to a new duel. */
export function RangeGamesScreen({ launchEnabled, ...duels }: RangeGamesScreenProps) {
  const operations = useNotifier(duels.operations);
  const orchestrator = useNotifier(duels.orchestrator);
  useNotifier(duels.gameProfiles);
  useScoreboard(orchestrator);
  const isOver = orchestrator.phase === 'finished';
  const initialize = useCallback(() => {
    const loadGames = async () => {
      await operations.refresh();
      await orchestrator.restoreActiveGame();
    };
    unawaited(loadGames(), 'load the games of the location');
  }, [operations, orchestrator]);
  // Once more after the end: the server's word on the game and its boards is from before.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(initialize, [initialize, isOver]);

  // Whatever the server says of its games: who plays needs his buttons.
  const { activeGame } = orchestrator;
  if (activeGame && orchestrator.hasActiveGame) {
    const control = shownControls(operations.canOperateGames, launchEnabled);
    return (
      <ActiveGameView
        orchestrator={orchestrator}
        detail={activeGame}
        control={control}
        isServerAway={!operations.mayBeOnline}
      />
    );
  }
  const isEmpty = operations.games.length === 0;
  if (operations.state === 'loading' && isEmpty) return <Loading />;
  if (operations.state === 'error' && isEmpty) {
    return (
      <Box sx={{ p: 2 }}>
        <ErrorCard
          testId="games-error"
          text={operations.errorMessage ?? 'Не удалось загрузить игры.'}
          retry={initialize}
        />
      </Box>
    );
  }
  return <GamesOverview duels={duels} launchEnabled={launchEnabled} />;
}

function shownControls(mayOperate: boolean, launchEnabled: boolean): ShownControls {
  if (!mayOperate) return 'none';
  return launchEnabled ? 'full' : 'endOnly';
}

function Loading() {
  return (
    <Box sx={{ height: '100%', display: 'grid', placeItems: 'center' }}>
      <CircularProgress data-testid="games-loading" />
    </Box>
  );
}
