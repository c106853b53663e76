import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useTick } from '@/core/ui';
import type { RangeServerGameLane } from '@/features/range/domain';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';
import { laneName, shotsOfLimit } from './game-texts';
import { LaneNumber, ShotsLeftBar } from './lane-row';

const lookMs = 250;

/**
 * Those who play, with the shots that each has left: they read them from the firing line. Whose shots have hit is decided
 * when the game is over, so nobody leads.
 */
export function PlayingLanes({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  useTick(lookMs);
  const lanes = orchestrator.activeGame?.lanes ?? [];
  return (
    <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: 'repeat(auto-fit, minmax(170px, 1fr))' }}>
      {lanes.map((lane) => (
        <PlayingLane
          key={lane.id}
          lane={lane}
          left={shotsLeft(orchestrator, lane)}
          largest={orchestrator.phase === 'error' ? 72 : 170}
        />
      ))}
    </Box>
  );
}

/** The game knows it from the gun, long before anybody has recorded the shot. */
function shotsLeft(orchestrator: RangeGameOrchestrator, { deviceId, shotLimit, shotsCount }: RangeServerGameLane) {
  if (shotLimit === undefined) return undefined;
  return orchestrator.leftForServerDevice(deviceId)?.shots ?? Math.max(shotLimit - shotsCount, 0);
}

interface PlayingLaneProps {
  readonly lane: RangeServerGameLane;
  /** Nothing where shots are not limited. */
  readonly left: number | undefined;
  /** In pixels. While something is wrong nobody shoots, and the way out of it belongs on the same screen. */
  readonly largest: number;
}

function PlayingLane({ lane, left, largest }: PlayingLaneProps) {
  const { shotLimit = 0, shotsCount } = lane;
  const fired = left === undefined ? shotsCount : shotLimit - left;
  return (
    <Box
      data-testid={`game-lane-${lane.id}`}
      sx={{
        p: 1.5,
        containerType: 'inline-size',
        textAlign: 'center',
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <LaneNumber number={lane.laneNumber} />
        <Typography noWrap sx={{ fontWeight: 700 }}>
          {laneName(lane)}
        </Typography>
      </Box>
      {left !== undefined && (
        <>
          <Typography
            data-testid="shots-left"
            variant="h1"
            component="p"
            sx={{
              // As large as the widest number may be.
              fontSize: `min(${largest}px, ${Math.floor(140 / String(shotLimit).length)}cqw)`,
              lineHeight: 1,
              fontVariantNumeric: 'tabular-nums',
            }}
          >
            {left}
          </Typography>
          <Typography variant="caption" color="textSecondary" component="p">
            ОСТАЛОСЬ
          </Typography>
          <ShotsLeftBar share={left / shotLimit} />
        </>
      )}
      <Typography variant="body2" color="textSecondary">
        {shotsOfLimit(fired, lane.shotLimit)}
      </Typography>
    </Box>
  );
}
