/*
 * Lays out the screen of a game in play: a header with title, lane count and phase badge, then the
 * clock, alerts, lanes and controls. Title, lanes and status come from `detail`, while phase and
 * anything else live come from the orchestrator. The view keeps no state and does not subscribe to
 * the orchestrator itself, so phase and alerts are as fresh as its last render. The label is
 * worked out once and handed to the header, so that subtitle and badge agree.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { boardsWord, count } from '@/core/text';
import { colours, smallPrint } from '@/core/theme/app-theme';
import type { RangeGameDetail } from '@/features/range/domain';
import type { RangeGameOrchestrator, RangePlayPhase } from '../../application/game/game-orchestrator';
import { ClockCard } from './clock-card';
import { GameTrouble, StoppedGuns, WinnerLater } from './game-alerts';
import { GameControls, type ShownControls } from './game-controls';
import { phaseLabels } from './game-texts';
import { PlayingLanes } from './playing-lanes';

interface ActiveGameViewProps {
  readonly orchestrator: RangeGameOrchestrator;
  readonly detail: RangeGameDetail;
  readonly control: ShownControls;
  /** Its score cannot be read. */
  readonly isServerAway: boolean;
}

/** The running game over several lanes: its clock, who leads, and what the operator may do with it. */
export function ActiveGameView({ orchestrator, detail, control, isServerAway }: ActiveGameViewProps) {
  const { phase } = orchestrator;
  return (
    <Box data-testid="active-game" sx={{ height: '100%', overflowY: 'auto' }}>
      <Box sx={{ maxWidth: 960, mx: 'auto', p: 2, display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <Header detail={detail} phase={phase} label={phaseLabel(orchestrator)} />
        <ClockCard orchestrator={orchestrator} />
        {!orchestrator.isLive && <StoppedGuns orchestrator={orchestrator} />}
        <GameTrouble orchestrator={orchestrator} />
        <PlayingLanes orchestrator={orchestrator} />
        <WinnerLater detail={detail} isServerAway={isServerAway} />
        <GameControls orchestrator={orchestrator} status={detail.game.status} control={control} />
      </Box>
    </Box>
  );
}

/** A gun that is out of reach may still be live: nobody has stopped it. */
function phaseLabel({ phase, absentBoards }: RangeGameOrchestrator): string {
  // Only an error is renamed. With phase 'error' and one absent board the label is 'НЕТ СВЯЗИ';
  // with 'error' and no absent board, or 'paused' with one, it is the usual text from
  // `phaseLabels`.
  return phase === 'error' && absentBoards.length > 0 ? 'НЕТ СВЯЗИ' : phaseLabels[phase];
}

interface HeaderProps {
  readonly detail: RangeGameDetail;
  readonly phase: RangePlayPhase;
  readonly label: string;
}

function Header({ detail, phase, label }: HeaderProps) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography variant="h2" noWrap>
          {detail.game.title || 'АКТИВНАЯ ИГРА'}
        </Typography>
        <Typography variant="body2" color="textSecondary">
          {`${count(detail.lanes.length, ...boardsWord)} • ${label}`}
        </Typography>
      </Box>
      <PhaseBadge phase={phase} label={label} />
    </Box>
  );
}

/**
 * Partial on purpose of the type: a phase without an entry falls back to the secondary text colour
 * in PhaseBadge, so a new phase needs no entry here.
 */
const phaseColours: Partial<Record<RangePlayPhase, string>> = {
  running: colours.lime,
  countdown: colours.amber,
  paused: colours.amber,
  error: colours.error,
};

/**
 * The background is mixed from `currentColor`, so it follows the text colour and `phaseColours`
 * needs just one colour for a phase.
 */
function PhaseBadge({ phase, label }: Omit<HeaderProps, 'detail'>) {
  return (
    <Typography
      data-testid="active-game-phase"
      component="span"
      sx={{
        flex: 'none',
        px: 1.25,
        py: 0.5,
        borderRadius: 5,
        fontSize: smallPrint(13),
        fontWeight: 700,
        color: phaseColours[phase] ?? 'text.secondary',
        bgcolor: 'color-mix(in srgb, currentColor 16%, transparent)',
      }}
    >
      {label}
    </Typography>
  );
}
