import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { Sheet } from '@/core/ui';
import type { RangeGameDetail, RangeServerGame } from '@/features/range/domain';
import { GameResult } from './game-result';
import { launchTexts, statusWords } from './game-texts';
import { LaneRows } from './lane-row';

/** A game of the history with the results of its lanes. */
export function GameDetailSheet({ detail }: { detail: RangeGameDetail }) {
  const { game, lanes } = detail;
  return (
    <Sheet
      testId="game-detail-sheet"
      height={0.84}
      title={game.title || 'Результат игры'}
      subtitle={`${statusWords[game.status]} • ${game.id}`}
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <GameLaunchMetadata game={game} />
        <GameResult detail={detail} />
        <Typography variant="h3" component="h3">
          ДОРОЖКИ
        </Typography>
        <LaneRows lanes={lanes} isOver />
      </Box>
    </Sheet>
  );
}

function GameLaunchMetadata({ game }: { game: RangeServerGame }) {
  const launch = launchTexts(game);
  if (!launch) return null;
  return (
    <Box data-testid="game-detail-launch-metadata">
      <Typography variant="body2" color="textSecondary">
        {launch.when}
      </Typography>
      {launch.actor && (
        <Typography data-testid="game-detail-launch-actor" variant="body2" color="textSecondary">
          {launch.actor.join(': ')}
        </Typography>
      )}
    </Box>
  );
}
