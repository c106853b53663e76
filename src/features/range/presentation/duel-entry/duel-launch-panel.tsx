import OpenInFullIcon from '@mui/icons-material/OpenInFull';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { useEffect, useRef } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { lanesText } from '@/core/text';
import { colours, onlyHeard } from '@/core/theme/app-theme';
import { overlays, showSnack } from '@/core/ui';
import type { RangePlayPhase } from '../../application/game/game-orchestrator';
import { playedLanes } from '../../application/game/lanes/played-lanes';
import type { DuelControllers } from '../duel-controllers';
import { ParticipantNumber } from '../duel-setup/device-selector';
import { openGames } from './open-duel';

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

/** Leads from the boards back to a running duel. */
export function DuelLaunchPanel({ duels }: { duels: DuelControllers }) {
  const { activeGame, phase } = useNotifier(duels.orchestrator);
  useResultNotice(duels);
  if (!activeGame || !duels.orchestrator.hasActiveGame) return null;
  const lanes = playedLanes(duels.orchestrator, duels.operations.devices);
  const [first, second] = lanes;
  return (
    <ButtonBase
      data-testid="active-duel-panel"
      onClick={() => showGames(duels)}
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
        <ParticipantNumber number={first?.laneNumber} isSelected />
        <Typography variant="caption" sx={{ fontWeight: 700 }}>
          VS
        </Typography>
        <ParticipantNumber number={second?.laneNumber} isSelected />
      </Box>
      <Box component="span" sx={onlyHeard}>
        {`${lanesText(lanes)}. `}
      </Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography noWrap sx={{ fontWeight: 700 }}>
          {activeGame.lanes.length === 2 ? 'Активная дуэль' : 'Активная общая игра'}
        </Typography>
        <Typography variant="body2" color="textSecondary" sx={{ display: 'flex', whiteSpace: 'pre' }}>
          <Box component="span" sx={{ overflow: 'hidden', textOverflow: 'ellipsis' }}>
            {activeGame.game.title || 'Общий запуск'}
          </Box>
          {` · ${phaseLabels[phase]}`}
        </Typography>
      </Box>
      <OpenInFullIcon color="primary" />
    </ButtonBase>
  );
}

/** The panel goes with the duel: whoever stayed with the boards would never learn who won. */
function useResultNotice(duels: DuelControllers): void {
  const { phase } = duels.orchestrator;
  const phaseBefore = useRef(phase);
  useEffect(() => {
    const hasEnded = phase === 'finished' && phaseBefore.current !== 'finished';
    phaseBefore.current = phase;
    if (!hasEnded || overlays.list.length > 0) return;
    return showSnack('Дуэль завершена', { ms: 30_000, action: { label: 'Результат', run: () => showGames(duels) } });
  }, [duels, phase]);
}

function showGames(duels: DuelControllers): void {
  unawaited(openGames(duels), 'show the duel');
}
