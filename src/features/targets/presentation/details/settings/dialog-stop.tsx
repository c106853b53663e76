import StopIcon from '@mui/icons-material/Stop';
import Button from '@mui/material/Button';
import { useState } from 'react';
import { useAlive } from '@/core/ui';

interface DialogStopProps {
  readonly label?: string;
  /** False when the target may still be moving: the button is there for another try. */
  readonly onStop: () => Promise<boolean>;
  readonly onStopped?: () => void;
}

export function DialogStop({ label = 'Стоп', onStop, onStopped }: DialogStopProps) {
  const alive = useAlive();
  const [isStopping, setStopping] = useState(false);
  const stop = async () => {
    setStopping(true);
    const isStopped = await onStop();
    // What was stopped may have ended first, and this button with it.
    if (isStopped) onStopped?.();
    if (alive()) setStopping(false);
  };
  return (
    <Button
      data-testid="target-dialog-stop"
      variant="contained"
      color="error"
      startIcon={<StopIcon />}
      disabled={isStopping}
      onClick={() => void stop()}
      sx={{ flex: 1, minHeight: 56 }}
    >
      {isStopping ? 'Остановка…' : label}
    </Button>
  );
}
