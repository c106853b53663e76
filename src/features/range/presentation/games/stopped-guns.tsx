import Alert from '@mui/material/Alert';
import { useEffect, useState } from 'react';
import { lanesText } from '@/core/text';
import { useTick } from '@/core/ui';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';
import { playedLanes } from '../../application/game/lanes/played-lanes';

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
