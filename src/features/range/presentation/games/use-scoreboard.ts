import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';

const everyMs = 2000;

/** Hits reach the server from the targets, also after the game has ended. */
export function useScoreboard(orchestrator: RangeGameOrchestrator, isWanted = true): void {
  useEffect(() => {
    if (!isWanted) return;
    const refresh = () => unawaited(orchestrator.refreshActiveGameScoreboard(), 'refresh the score');
    refresh();
    const timer = setInterval(refresh, everyMs);
    return () => clearInterval(timer);
  }, [orchestrator, isWanted]);
}
