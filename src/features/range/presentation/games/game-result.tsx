import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import { type DuelResult, duelResult, type HitTally, type RangeGameDetail } from '@/features/range/domain';
import type { HitCounting } from '../../application/hit-counting';
import { changesNothing, countedElsewhere, duelOutcome, hitsAreCounted, missingHits, openScore } from './game-texts';

interface GameResultProps {
  readonly detail: RangeGameDetail;
  readonly result: DuelResult;
  readonly tally: HitTally | undefined;
}

/** `isUnread`: the score was read before all hits were counted. */
export function resultOf(detail: RangeGameDetail, hits: HitCounting, isUnread = false): GameResultProps {
  const tally = hits.tallyOf(detail.game.id);
  if (detail.game.status === 'cancelled') return { detail, tally: undefined, result: { kind: 'cancelled' } };
  const isCounting = isUnread || hits.isCounting(detail.game.id);
  return { detail, tally, result: duelResult(detail.lanes, { isCounting, tally }) };
}

/** What came out of a game; of a duel, who won. */
export function GameResult({ detail, result, tally }: GameResultProps) {
  const { game, lanes } = detail;
  const outcome = duelOutcome(lanes, result);
  const isCounting = result.kind === 'counting';
  const isFinal = result.kind === 'won' || result.kind === 'drawn';
  const missing = isCounting ? [] : missingHits(tally);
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
          {isFinal && <EmojiEventsIcon sx={{ fontSize: 32 }} />}
          <Typography data-testid="duel-outcome" variant="h2" component="p" sx={{ minWidth: 0 }}>
            {outcome}
          </Typography>
        </Box>
      )}
      <Typography variant="body2" color="textSecondary">
        {`${game.shotsCount} выстрелов • ${hits}`}
      </Typography>
      {outcome && result.kind === 'open' && game.scoreTotal > 0 && (
        <Typography variant="body2">{openScore(lanes)}</Typography>
      )}
      {outcome && result.kind === 'elsewhere' && (
        <Typography variant="body2" color="textSecondary">
          {countedElsewhere}
        </Typography>
      )}
      {missing.map((line) => (
        <Typography key={line} data-testid="missing-hits" variant="body2" color="warning">
          {line}
        </Typography>
      ))}
      {outcome && isFinal && missing.length > 0 && (
        <Typography variant="body2" color="textSecondary">
          {changesNothing}
        </Typography>
      )}
      {game.isModified && (
        <Typography variant="body2" color="warning">
          {`Игра изменена: +${game.extraShotsGranted} к лимиту`}
        </Typography>
      )}
    </Box>
  );
}
