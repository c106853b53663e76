import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import type { RangeGameDetail } from '@/features/range/domain';
import { duelOutcome, hitsAreCounted } from './game-texts';

interface GameResultProps {
  readonly detail: RangeGameDetail;
  /** Its hits are not all known yet: nobody has won, and nobody has drawn. */
  readonly isCounting: boolean;
}

/** What came out of a game; of a duel, who won. */
export function GameResult({ detail, isCounting }: GameResultProps) {
  const { game, lanes } = detail;
  const outcome = isCounting ? undefined : duelOutcome(lanes);
  const hits = isCounting ? hitsAreCounted : `${game.hitsCount} попаданий • ${oneDecimal(game.scoreTotal)} очков`;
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
        {`${game.shotsCount} выстрелов • ${hits}`}
      </Typography>
      {game.isModified && (
        <Typography variant="body2" color="warning">
          {`Игра изменена: +${game.extraShotsGranted} к лимиту`}
        </Typography>
      )}
    </Box>
  );
}
