/*
 * Draws the stage text and bar of a firmware update, or nothing while there is none.
 */
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import type { FirmwareProgress } from '../hub/hub-state';

/** Stage and bar of an update that runs. */
export function FirmwareProgressLine({ progress }: { progress: FirmwareProgress | undefined }) {
  if (!progress) return null;
  const { part, text } = progress;
  // A part of 0.42 fills the bar to 42; without a part it runs without an end.
  return (
    <Box role="status">
      <Typography variant="body2">{text ?? 'Обновление…'}</Typography>
      <LinearProgress
        variant={part === undefined ? 'indeterminate' : 'determinate'}
        value={(part ?? 0) * 100}
        sx={{ mt: 0.5 }}
      />
    </Box>
  );
}
