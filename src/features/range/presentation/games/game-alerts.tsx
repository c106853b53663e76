import Alert from '@mui/material/Alert';
import { useEffect, useState } from 'react';
import { lanesText } from '@/core/text';
import { useTick } from '@/core/ui';
import type { RangeGameDetail } from '@/features/range/domain';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';
import { playedLanes } from '../../application/game/lanes/played-lanes';
import { winnerIsKnownLater } from './game-texts';

/** Guns in reach have confirmed their stop by then. */
const quietMs = 1500;
const lookMs = 500;

/** While nobody is to fire: whoever stands there wants to know whether a gun still can. */
export function StoppedGuns({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  const [isLasting, setLasting] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLasting(true), quietMs);
    return () => clearTimeout(timer);
  }, []);
  useTick(lookMs);
  if (!isLasting) return null;
  const { unblockedBoards } = orchestrator;
  const live = playedLanes(orchestrator).filter(({ deviceId = '' }) => unblockedBoards.includes(deviceId));
  if (live.length === 0 && orchestrator.action !== 'stopping') return null;
  return (
    <Alert data-testid="stopped-guns" severity={live.length > 0 ? 'error' : 'info'} variant="outlined">
      {live.length > 0
        ? `Остановка ещё не подтверждена: ${lanesText(live)}. Оружие там может стрелять.`
        : 'Оружие заблокировано. Считываем последние выстрелы…'}
    </Alert>
  );
}

/** Also when it is over: shots that were not recorded may have hit. */
export function GameTrouble({ orchestrator: { errorMessage } }: { orchestrator: RangeGameOrchestrator }) {
  return errorMessage ? (
    <Alert data-testid="active-game-error" severity="error" variant="outlined">
      {errorMessage}
    </Alert>
  ) : null;
}

interface WinnerLaterProps {
  readonly detail: RangeGameDetail;
  readonly isServerAway: boolean;
}

/** Of a duel without the server, until that has settled who has hit. */
export function WinnerLater({ detail, isServerAway }: WinnerLaterProps) {
  if (!isServerAway || detail.lanes.length < 2 || detail.game.status === 'cancelled') return null;
  return (
    <Alert data-testid="winner-later" severity="info" variant="outlined">
      {winnerIsKnownLater}
    </Alert>
  );
}
