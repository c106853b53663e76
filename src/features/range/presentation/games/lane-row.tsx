import EmojiEventsIcon from '@mui/icons-material/EmojiEvents';
import TrendingUpIcon from '@mui/icons-material/TrendingUp';
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { oneDecimal } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import type { DuelResult, RangeServerGameLane } from '@/features/range/domain';
import { hitsAreCounted, laneName, soleLeader } from './game-texts';

const besideEachOther = {
  display: 'grid',
  gap: 1,
  gridTemplateColumns: 'repeat(auto-fit, minmax(min(100%, 340px), 1fr))',
} as const;

interface LaneRowsProps {
  readonly lanes: readonly RangeServerGameLane[];
  readonly isOver: boolean;
  /** Nothing while it is played. */
  readonly result?: DuelResult;
  /** Players and operator read the score from the firing line. */
  readonly isLarge?: boolean;
}

/** The lanes of a game with what each has shot; who leads stands out. */
export function LaneRows({ lanes, isOver, result, isLarge = false }: LaneRowsProps) {
  const winner = result?.kind === 'won' ? result.winner : undefined;
  const leader = result ? winner : soleLeader(lanes);
  const isCounting = result?.kind === 'counting';
  return (
    <Box sx={besideEachOther}>
      {lanes.map((lane) => (
        <LaneRow
          key={lane.id}
          lane={lane}
          isLeader={lane === leader}
          isOver={isOver}
          isCounting={isCounting}
          isLarge={isLarge}
        />
      ))}
    </Box>
  );
}

interface LaneRowProps {
  readonly lane: RangeServerGameLane;
  readonly isLeader: boolean;
  readonly isOver: boolean;
  readonly isCounting: boolean;
  readonly isLarge: boolean;
}

function LaneRow({ lane, isLeader, isOver, isCounting, isLarge }: LaneRowProps) {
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
        borderColor: isLeader ? 'primary.main' : 'divider',
        bgcolor: isLeader ? surfaces.chosen : 'background.paper',
      }}
    >
      <LaneNumber number={lane.laneNumber} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
          <Typography noWrap sx={{ fontWeight: 700 }}>
            {laneName(lane)}
          </Typography>
          {isLeader && <LeaderMark isOver={isOver} />}
        </Box>
        {shotLimit !== undefined && <ShotsLeft share={1 - shotsCount / shotLimit} />}
        <Typography variant="body2" color="textSecondary">
          {`${shotsCount}/${shotLimit ?? '∞'} выстрелов • ${isCounting ? hitsAreCounted : `${hitsCount} попаданий`}`}
        </Typography>
      </Box>
      {!isCounting && (
        <Typography variant="h1" component="span" sx={isLarge ? { fontSize: { xs: 44, md: 88 } } : undefined}>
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

function LeaderMark({ isOver }: { isOver: boolean }) {
  const Icon = isOver ? EmojiEventsIcon : TrendingUpIcon;
  return <Icon fontSize="small" color="primary" titleAccess={isOver ? 'Победитель' : 'Впереди'} />;
}

function ShotsLeft({ share }: { share: number }) {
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
