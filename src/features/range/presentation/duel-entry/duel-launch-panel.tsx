/*
 * Shows a strip that leads to the current duel, or to its result while that is unread. It
 * subscribes to the controllers, derives the texts from the game's state and renders nothing when
 * there are none. A game in play is labelled by its phase; a finished one gets the headline of its
 * outcome and its price. Pressing the strip opens the games page. The two numbered badges light up
 * together until a winner is known, then only the winner's does.
 */
import OpenInFullIcon from '@mui/icons-material/OpenInFull';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { lanesText } from '@/core/text';
import { colours, onlyHeard, twoLines } from '@/core/theme/app-theme';
import type { RangeGameDetail } from '@/features/range/domain';
import type { RangePlayPhase } from '../../application/game/game-orchestrator';
import { playedLanes } from '../../application/game/lanes/played-lanes';
import type { DuelControllers } from '../duel-controllers';
import { ParticipantNumber } from '../duel-setup/device-selector';
import { resultOf } from '../games/game-result';
import { duelHeadline, duelOutcome, priceText } from '../games/game-texts';
import { useScoreboard } from '../games/use-scoreboard';
import { openGames } from './open-duel';

/**
 * Typed over the whole phase union, so a new phase does not compile until it has a label here.
 */
const phaseLabels: Readonly<Record<RangePlayPhase, string>> = {
  preflight: 'подготовка',
  creating: 'подготовка',
  blocking: 'подготовка',
  countdown: 'отсчёт',
  running: 'идёт игра',
  paused: 'на паузе',
  finishing: 'завершается',
  error: 'нужно внимание',
  idle: 'завершена',
  finished: 'завершена',
};

interface PanelTexts {
  readonly title: string;
  /** Behind the game's own title. */
  readonly detail: string | undefined;
  /** By its lane's device; until then both play. */
  readonly winner?: string;
}

/** Leads from the boards to a running duel, and to who has won until somebody has read that. */
export function DuelLaunchPanel({ duels }: { duels: DuelControllers }) {
  const { orchestrator, operations } = duels;
  // The hooks down to useScoreboard have to run on every render, so they stand before the early
  // return that hides the panel.
  const { activeGame, isScoreOld } = useNotifier(orchestrator);
  useNotifier(operations);
  // Keeps an unread result current: the outcome is worked out from the hit counts, so it can
  // change after the game has ended.
  useNotifier(duels.hits);
  useScoreboard(orchestrator, isScoreOld);
  // Without a game this is falsy at once. With one, hasActiveGame decides between the phase of
  // play and the result.
  const texts =
    activeGame && (orchestrator.hasActiveGame ? inPlay(duels, activeGame) : unreadResult(duels, activeGame));
  if (!texts) return null;
  const lanes = playedLanes(orchestrator, operations.devices);
  // There is room for two badges, though a game may have more lanes; the hidden text for screen
  // readers names them all. With fewer lanes first or second is undefined, hence the optional
  // access below.
  const [first, second] = lanes;
  // No winner means that both are lit. Once there is one, a missing lane's undefined id no longer
  // matches and its badge goes dark.
  const isShining = (deviceId: string | undefined) => texts.winner === undefined || texts.winner === deviceId;
  return (
    <ButtonBase
      data-testid="active-duel-panel"
      onClick={() => unawaited(openGames(duels), 'show the duel')}
      sx={{
        width: '100%',
        px: 1.5,
        py: 0.5,
        gap: 1.5,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: 'primary.main',
        // The list passes below it.
        bgcolor: `color-mix(in srgb, ${colours.accent} 14%, ${colours.page})`,
        '&:active': { filter: 'brightness(1.3)' },
      }}
    >
      <Box aria-hidden sx={{ flex: 'none', display: 'flex', alignItems: 'center', gap: 0.75 }}>
        <ParticipantNumber number={first?.laneNumber} isSelected={isShining(first?.deviceId)} />
        <Typography variant="caption" sx={{ fontWeight: 700 }}>
          VS
        </Typography>
        <ParticipantNumber number={second?.laneNumber} isSelected={isShining(second?.deviceId)} />
      </Box>
      <Box component="span" sx={onlyHeard}>
        {`${lanesText(lanes)}. `}
      </Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ ...twoLines, fontWeight: 700, lineHeight: 1.25 }}>{texts.title}</Typography>
        <Typography variant="body2" color="textSecondary">
          {[activeGame?.game.title || 'Общий запуск', texts.detail?.replaceAll(' ', '\u00A0')]
            .filter(Boolean)
            .join(' · ')}
        </Typography>
      </Box>
      <OpenInFullIcon color="primary" />
    </ButtonBase>
  );
}

function inPlay({ orchestrator }: DuelControllers, { lanes }: RangeGameDetail): PanelTexts {
  // Exactly two lanes make a duel; any other number is called a shared game.
  const title = lanes.length === 2 ? 'Активная дуэль' : 'Активная общая игра';
  return { title, detail: phaseLabels[orchestrator.phase] };
}

/** Nobody waits for that of a game that was cancelled. */
function unreadResult(
  { orchestrator, hits, operations }: DuelControllers,
  detail: RangeGameDetail,
): PanelTexts | undefined {
  const { game, lanes } = detail;
  // The result is computed from the detail and the hit counts on each render and is not stored
  // here.
  const { result } = resultOf(detail, hits, orchestrator.isScoreOld);
  // Compares the outcome that was read with the present one. If later counts change the outcome,
  // the two differ and the panel comes back. The check for undefined keeps an unset mark from
  // counting as read.
  const isRead = orchestrator.resultReadAs !== undefined && orchestrator.resultReadAs === duelOutcome(lanes, result);
  if (game.status !== 'finished' || isRead) return undefined;
  // While the count is still open and there is no connection, the headline says that the winner
  // will be known once it returns.
  const waitsForServer = result.kind === 'counting' && !operations.mayBeOnline;
  return {
    title: waitsForServer ? 'Победитель — когда вернётся связь' : duelHeadline(lanes, result),
    detail: priceText(game),
    ...(result.kind === 'won' && { winner: result.winner.deviceId }),
  };
}
