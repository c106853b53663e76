import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import type { DuelResult, RangeServerGameLane } from '@/features/range/domain';
import { hitsAreCounted, laneName } from './game-texts';

const besideEachOther = {
  display: 'grid',
  gap: 1,
  gridTemplateColumns: 'repeat(auto-fit, minmax(min(100%, 340px), 1fr))',
} as const;

interface LaneRowsProps {
  readonly lanes: readonly RangeServerGameLane[];
  /** Nothing while it is played: whose shots have hit is decided when it is over, so nobody leads. */
  readonly result?: DuelResult;
}

/** The lanes of a game with what each has shot; who has won stands out. */
export function LaneRows({ lanes, result }: LaneRowsProps) {
  const winner = result?.kind === 'won' ? result.winner : undefined;
  const isCounting = !result || result.kind === 'counting';
  return (
    <Box sx={besideEachOther}>
      {lanes.map((lane) => (
        <LaneRow key={lane.id} lane={lane} isWinner={lane === winner} isPlayed={!result} isCounting={isCounting} />
      ))}
    </Box>
  );
}

interface LaneRowProps {
  readonly lane: RangeServerGameLane;
  readonly isWinner: boolean;
  readonly isPlayed: boolean;
  readonly isCounting: boolean;
}

function LaneRow({ lane, isWinner, isPlayed, isCounting }: LaneRowProps) {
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
          {`${shotsCount}/${shotLimit ?? '∞'} выстрелов • ${isCounting ? hitsAreCounted : `${hitsCount} попаданий`}`}
        </Typography>
      </Box>
      {isPlayed && shotLimit !== undefined && <ShotsLeft count={Math.max(shotLimit - shotsCount, 0)} />}
      {!isCounting && (
        <Typography variant="h1" component="span">
          {oneDecimal(lane.scoreTotal)}
        </Typography>
      )}
    </Box>
  );
}

function LaneNumber({ number }: { number: number }) {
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

/** Players and operator read it from the firing line. */
function ShotsLeft({ count }: { count: number }) {
  return (
    <Box sx={{ flex: 'none', textAlign: 'center' }}>
      <Typography variant="h1" component="p" sx={{ fontSize: { xs: 44, md: 88 }, lineHeight: 1 }}>
        {count}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        ОСТАЛОСЬ
      </Typography>
    </Box>
  );
}

function ShotsLeftBar({ share }: { share: number }) {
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
