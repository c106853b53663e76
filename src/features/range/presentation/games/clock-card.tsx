/*
 * Draws one large time with a caption under it, reading both from the orchestrator at render. It
 * keeps no time of its own, so the tick is what moves the digits between renders of the parent.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { clockUp } from '@/core/text';
import { colours } from '@/core/theme/app-theme';
import { useTick } from '@/core/ui';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';

/** The seconds until the game begins, then its clock. */
export function ClockCard({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  useTick(200);
  const isCountdown = orchestrator.phase === 'countdown';
  const hasTimeLimit = orchestrator.activeGame?.game.timeLimitMs !== undefined;
  // Rounded up, so 2100 ms shows 3 and the last 200 ms still show 1, not 0. With `??` a remaining
  // time of 0 stays 0 and does not turn into the elapsed time.
  const text = isCountdown
    ? String(Math.ceil(orchestrator.countdownRemainingMilliseconds / 1000))
    : clockUp(orchestrator.remainingMilliseconds ?? orchestrator.elapsedMilliseconds);
  const caption = isCountdown ? 'ПРИГОТОВИТЬСЯ' : hasTimeLimit ? 'ОСТАЛОСЬ' : 'ПРОШЛО';
  return (
    <Box
      sx={{
        py: 2,
        textAlign: 'center',
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Typography
        data-testid="active-game-clock"
        variant="h1"
        component="p"
        sx={{
          fontSize: { xs: 56, md: 88 },
          fontVariantNumeric: 'tabular-nums',
          color: isCountdown ? colours.amber : 'text.primary',
        }}
      >
        {text}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        {caption}
      </Typography>
    </Box>
  );
}
