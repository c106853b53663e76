import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import type { RangeGameDetail } from '@/features/range/domain';
import { duelOutcome } from './game-texts';

/** What came out of a game; of a duel, who won. */
export function GameResult({ detail }: { detail: RangeGameDetail }) {
  const { game, lanes } = detail;
  const outcome = duelOutcome(lanes);
  return (
    <Box
      data-testid="game-result"
      sx={{ p: 2, borderRadius: 1, border: 1, borderColor: 'primary.main', bgcolor: 'background.paper' }}
    >
      <Typography variant="caption" color="textSecondary" component="h3" sx={{ fontWeight: 700 }}>
        РЕЗУЛЬТАТ ПОСЛЕДНЕЙ ИГРЫ
      </Typography>
      {outcome && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, my: 1, color: 'primary.main' }}>
          <EmojiEventsIcon sx={{ fontSize: 32 }} />
          <Typography data-testid="duel-outcome" variant="h2" component="p" sx={{ minWidth: 0 }}>
            {outcome}
          </Typography>
        </Box>
      )}
      <Typography variant="body2" color="textSecondary">
        {`${game.shotsCount} выстрелов • ${game.hitsCount} попаданий • ${oneDecimal(game.scoreTotal)} очков`}
      </Typography>
      {game.isModified && (
        <Typography variant="body2" color="warning">
          {`Игра изменена: +${game.extraShotsGranted} к лимиту`}
        </Typography>
      )}
    </Box>
  );
}
