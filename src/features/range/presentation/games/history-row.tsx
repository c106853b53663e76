/*
 * Draws one game of the history as a button with its status, counts, launch time and score. The
 * wording comes from game-texts and the numbers from the game, while the parent says through flags
 * whether hits are still being counted or the results are being opened. A tap hands the game id
 * back to the parent; the row keeps no state of its own.
 */
import CancelIcon from '@mui/icons-material/Cancel';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import PauseCircleIcon from '@mui/icons-material/PauseCircle';
import PlayCircleIcon from '@mui/icons-material/PlayCircle';
import ScheduleIcon from '@mui/icons-material/Schedule';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { memo } from 'react';
import { oneDecimal } from '@/core/text';
import type { GameStatus, RangeServerGame } from '@/features/range/domain';
import { hitsAreCounted, launchLine, statusWords } from './game-texts';

/**
 * Record demands an entry for each GameStatus, so a new status does not compile until it has an
 * icon here.
 */
const statusIcons: Readonly<Record<GameStatus, typeof ScheduleIcon>> = {
  created: ScheduleIcon,
  countdown: ScheduleIcon,
  running: PlayCircleIcon,
  paused: PauseCircleIcon,
  finished: CheckCircleIcon,
  cancelled: CancelIcon,
};

interface HistoryRowProps {
  readonly game: RangeServerGame;
  /**
   * Leaves out the score and adds a note after the counts instead, because the number may still
   * lack hits.
   */
  readonly isCounting: boolean;
  /** Its results are on their way. */
  readonly isOpening: boolean;
  /**
   * Takes the id, so that one function can serve all rows; a new closure for each render would
   * defeat the memo below.
   */
  readonly onOpen: (gameId: string) => void;
}

/**
 * memo compares props by identity, so the parent redraws a row only when the game object, a flag
 * or onOpen is another one. A game changed in place would not show.
 */
export const HistoryRow = memo(({ game, isCounting, isOpening, onOpen }: HistoryRowProps) => {
  const StatusIcon = statusIcons[game.status];
  // Undefined when the game has neither a start nor a creation time; the line is then left out.
  const launch = launchLine(game);
  return (
    <ButtonBase
      data-testid={`game-history-${game.id}`}
      onClick={() => onOpen(game.id)}
      sx={{
        width: '100%',
        p: 1.5,
        gap: 1.5,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
        '&:active': { filter: 'brightness(1.3)' },
      }}
    >
      <StatusIcon sx={{ color: game.status === 'running' ? 'primary.main' : 'text.secondary' }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography noWrap sx={{ fontWeight: 700 }}>
          {game.title || game.id}
        </Typography>
        <Typography variant="body2" color="textSecondary">
          {`${statusWords[game.status]} • ${game.laneCount ?? 0} дорожек • ${game.shotsCount} выстрелов`}
          {isCounting && ` • ${hitsAreCounted}`}
        </Typography>
        {launch && (
          <Typography variant="body2" color="textSecondary" noWrap>
            {launch}
          </Typography>
        )}
        {game.isModified && (
          <Typography variant="caption" color="warning" sx={{ fontWeight: 700 }}>
            {`ИЗМЕНЕНА · +${game.extraShotsGranted} К ЛИМИТУ`}
          </Typography>
        )}
      </Box>
      {!isCounting && <Typography sx={{ fontWeight: 700 }}>{oneDecimal(game.scoreTotal)}</Typography>}
      {isOpening ? <CircularProgress size={24} /> : <ChevronRightIcon sx={{ color: 'text.secondary' }} />}
    </ButtonBase>
  );
});
