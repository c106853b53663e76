import Typography from '@mui/material/Typography';
import { useNotifier } from '@/core/state';
import type { TargetHub } from '../../hardware/application/target-hub';
import { hubOccupations } from '../../hardware/domain';

/** A part of the question whether to sign out: what becomes of the hub's work. */
export function HubLeavingNote({ hub }: { hub: TargetHub }) {
  const { occupant } = useNotifier(hub).traffic;
  const text = occupant && hubOccupations[occupant].leaving;
  if (!text) return null;
  return (
    <Typography data-testid="sign-out-hub-at-work" sx={{ mt: 1.5, color: 'warning.main' }}>
      {text}
    </Typography>
  );
}
