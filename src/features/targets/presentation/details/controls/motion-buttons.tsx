/*
 * Offers raising, lowering and stopping a target as three large buttons. Raising and lowering
 * share one path through the control of the details, while stopping has its own, with its own
 * permission. That separation lets the stop button stay enabled when the other two are disabled.
 */
import DownIcon from '@mui/icons-material/ArrowDownward';
import UpIcon from '@mui/icons-material/ArrowUpward';
import StopIcon from '@mui/icons-material/Stop';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetDetails } from '../target-details';

/** Under the thumb in every section: who adjusts a target has it move, and may have to stop it. */
export function MotionButtons({ details }: { details: TargetDetails }) {
  const { address, canControl, canStop } = details.target;
  // The promise is dropped on purpose: nothing here waits for the command, and the buttons follow
  // only the flags of the target.
  const send = (command: 16 | 17) => void details.control((commands) => commands.runTargetCommand(address, command));
  return (
    <Stack data-testid={`target-${address}-motion`} direction="row" spacing={1}>
      <Button
        data-testid={`target-${address}-raise`}
        variant="contained"
        startIcon={<UpIcon />}
        disabled={!canControl}
        onClick={() => send(targetCommands.raise)}
        sx={motion}
      >
        Поднять
      </Button>
      <Button
        data-testid={`target-${address}-lower`}
        variant="contained"
        startIcon={<DownIcon />}
        disabled={!canControl}
        onClick={() => send(targetCommands.lower)}
        sx={motion}
      >
        Опустить
      </Button>
      <Button
        data-testid={`target-${address}-stop`}
        aria-label="Стоп"
        variant="contained"
        color="error"
        disabled={!canStop}
        onClick={() => void details.stop()}
        sx={{ flex: 'none', minWidth: 72, height: 56, p: 0 }}
      >
        <StopIcon fontSize="large" />
      </Button>
    </Stack>
  );
}

/**
 * Equal flex from a zero basis gives both movement buttons the same width whatever their labels;
 * the stop button keeps its fixed size.
 */
const motion = { flex: '1 1 0', minWidth: 0, minHeight: 56, px: 1 } as const;
