/*
 * Lays out the lanes of a finished game, and holds two small parts, the lane number and the bar of
 * shots left, that the view of a running game uses too. LaneRows finds the winner once and tells
 * each row whether it is the one. While hits are being counted, a row shows its shots but neither
 * hits nor score.
 */
import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import type { RangeServerGameLane } from '@/features/range/domain';
import type { ShownResult } from './game-result';
import { hitsAreCounted, laneName, shotsOfLimit } from './game-texts';

/**
 * A column is at least 340 px wide, or as wide as the container where that is narrower. So 800 px
 * hold two lanes side by side, 600 px hold one, and 300 px hold one without overflowing.
 */
const besideEachOther = {
  display: 'grid',
  gap: 1,
  gridTemplateColumns: 'repeat(auto-fit, minmax(min(100%, 340px), 1fr))',
} as const;

/** The lanes of a game that is over with what each has shot; who has won stands out. */
export function LaneRows({ detail, result, isCounting }: ShownResult) {
  // Rows are compared with it by identity, so the winner must be the very object in detail.lanes;
  // an equal copy would leave nobody highlighted.
  const winner = result.kind === 'won' ? result.winner : undefined;
  return (
    <Box sx={besideEachOther}>
      {detail.lanes.map((lane) => (
        <LaneRow key={lane.id} lane={lane} isWinner={lane === winner} isCounting={isCounting} />
      ))}
    </Box>
  );
}

interface LaneRowProps {
  readonly lane: RangeServerGameLane;
  readonly isWinner: boolean;
  readonly isCounting: boolean;
}

function LaneRow({ lane, isWinner, isCounting }: LaneRowProps) {
  // Without a shotLimit there is no bar, and the text shows ∞ as the limit. With 12 shots of 30
  // the share left is 1 - 0.4 = 0.6.
  const { shotLimit, shotsCount, hitsCount } = lane;
  return (
    <Box
      data-testid={`game-lane-${lane.id}`}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        p: 1.5,
        borderRadius: 1,
        border: 1,
        borderColor: isWinner ? 'primary.main' : 'divider',
        bgcolor: isWinner ? surfaces.chosen : 'background.paper',
      }}
    >
      <LaneNumber number={lane.laneNumber} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
          <Typography noWrap sx={{ fontWeight: 700 }}>
            {laneName(lane)}
          </Typography>
          {isWinner && <EmojiEventsIcon fontSize="small" color="primary" titleAccess="Победитель" />}
        </Box>
        {shotLimit !== undefined && <ShotsLeftBar share={1 - shotsCount / shotLimit} />}
        <Typography variant="body2" color="textSecondary">
          {`${shotsOfLimit(shotsCount, shotLimit)} • ${isCounting ? hitsAreCounted : `${hitsCount} попаданий`}`}
        </Typography>
      </Box>
      {!isCounting && (
        <Typography variant="h1" component="span">
          {oneDecimal(lane.scoreTotal)}
        </Typography>
      )}
    </Box>
  );
}

/**
 * The height is fixed but the width is only a minimum, so a long number widens the box instead of
 * spilling over.
 */
export function LaneNumber({ number }: { number: number }) {
  return (
    <Typography
      component="span"
      sx={{
        flex: 'none',
        minWidth: 44,
        height: 44,
        px: 0.5,
        display: 'grid',
        placeItems: 'center',
        borderRadius: 0.75,
        fontWeight: 700,
        fontSize: 18,
        bgcolor: surfaces.soft,
      }}
    >
      {number}
    </Typography>
  );
}

export function ShotsLeftBar({ share }: { share: number }) {
  // Shots beyond the limit make the share negative: 12 of 10 give -0.2, which becomes 0. The bar
  // expects a value from 0 to 100.
  const percent = Math.min(Math.max(share, 0), 1) * 100;
  return (
    <LinearProgress
      variant="determinate"
      aria-label="Осталось выстрелов"
      value={percent}
      sx={{ my: 0.75, height: 6, borderRadius: 3 }}
    />
  );
}
