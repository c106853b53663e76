/*
 * Works out what a game came to and shows it. `resultOf` joins the detail with the state of the
 * hit counting into one value, which the components here take as it is. Final figures, winner and
 * missing hits depend on that value's `isCounting`, so a score that may still change is not
 * presented as settled. The texts come from `game-texts`; here it is decided which of them appear.
 */
import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import { type DuelResult, duelResult, type HitTally, type RangeGameDetail } from '@/features/range/domain';
import type { HitCounting } from '../../application/hit-counting';
import {
  changesNothing,
  countedElsewhere,
  duelOutcome,
  hitsAreCounted,
  missingHits,
  openScore,
  priceText,
} from './game-texts';

export interface ShownResult {
  readonly detail: RangeGameDetail;
  readonly result: DuelResult;
  readonly tally: HitTally | undefined;
  /** Its hits and its score are not final, whether anybody can win or not. */
  readonly isCounting: boolean;
}

/** `isUnread`: the score was read before all hits were counted. */
export function resultOf(detail: RangeGameDetail, hits: HitCounting, isUnread = false): ShownResult {
  const { id, status } = detail.game;
  // Either reason is enough: hits may still be coming in, or they are all counted but this detail
  // was read before that.
  const isCounting = isUnread || hits.isCounting(id);
  // A cancelled game leaves before `duelResult`, so its lanes name no winner whatever their
  // scores. Its tally is dropped as well, while `isCounting` is kept for the hits line.
  if (status === 'cancelled') return { detail, tally: undefined, isCounting, result: { kind: 'cancelled' } };
  const tally = hits.tallyOf(id);
  return { detail, tally, isCounting, result: duelResult(detail.lanes, { isCounting, tally }) };
}

/** What came out of a game; of a duel, who won. */
export function GameResult(shown: ShownResult) {
  const { game } = shown.detail;
  const price = priceText(game);
  // Hits and score give way to one text together while counting; the number of shots is shown
  // regardless.
  const hits = shown.isCounting ? hitsAreCounted : `${game.hitsCount} попаданий • ${oneDecimal(game.scoreTotal)} очков`;
  return (
    <Box
      data-testid="game-result"
      sx={{ p: 2, borderRadius: 1, border: 1, borderColor: 'primary.main', bgcolor: 'background.paper' }}
    >
      <Typography variant="caption" color="textSecondary" component="h3" sx={{ fontWeight: 700 }}>
        РЕЗУЛЬТАТ ПОСЛЕДНЕЙ ИГРЫ
      </Typography>
      <Outcome {...shown} />
      <Typography variant="body2" color="textSecondary">
        {`${game.shotsCount} выстрелов • ${hits}`}
      </Typography>
      {price && <Typography variant="body2">{`Стоимость игры · ${price}`}</Typography>}
      {game.isModified && (
        <Typography variant="body2" color="warning">
          {`Игра изменена: +${game.extraShotsGranted} к лимиту`}
        </Typography>
      )}
    </Box>
  );
}

/** Who has won a duel, and which hits a game lacks. Nothing while they are counted. */
export function Outcome({ detail: { game, lanes }, result, tally, isCounting }: ShownResult) {
  const outcome = duelOutcome(lanes, result);
  // Held back while counting, since a hit that is merely late would be reported as missing.
  const missing = isCounting ? [] : missingHits(tally);
  // Returns nothing at all, so that the box does not leave an empty margin.
  if (!outcome && missing.length === 0) return null;
  // Decides two things: the trophy, and the note after missing hits. A 'won' duel with one missing
  // line shows trophy, outcome, that line and then `changesNothing`; an 'open' one shows the line
  // without trophy or note, and `openScore` only if the total is above 0.
  const isFinal = result.kind === 'won' || result.kind === 'drawn';
  return (
    <Box sx={{ my: 1 }}>
      {outcome && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, color: 'primary.main' }}>
          {isFinal && <EmojiEventsIcon sx={{ fontSize: 32 }} />}
          <Typography data-testid="duel-outcome" variant="h2" component="p" sx={{ minWidth: 0 }}>
            {outcome}
          </Typography>
        </Box>
      )}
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
    </Box>
  );
}
