import Alert from '@mui/material/Alert';
import type { RangeGameDetail } from '@/features/range/domain';
import { winnerIsKnownLater } from './game-texts';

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
