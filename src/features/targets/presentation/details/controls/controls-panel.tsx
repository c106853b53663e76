/*
 * Shows one target's position, cycles, fault and lights, and turns button presses into commands
 * for it. What is shown comes from the node's status, while permission to act comes from
 * `details`. Commands pass through `run`, which hands them to `details.control`. Without a status
 * the position reads as unknown, and the cycle progress and the fault alert are left out.
 */
import RefreshIcon from '@mui/icons-material/Refresh';
import RepeatIcon from '@mui/icons-material/Repeat';
import SyncIcon from '@mui/icons-material/Sync';
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { targetCapabilities, targetCommands } from '@/platform/hub-wire';
import type { TargetCommands } from '../../../hardware/application/operations/hub-targets';
import type { TargetFault, TargetNode } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';
import { CycleProgress } from './cycle-progress';
import { showTargetCycleSheet } from './cycle-sheet';
import { TargetLights } from './target-lights';

/**
 * The type asks for a text for each fault but `none`, so a fault added to the domain fails to
 * compile until it is worded here.
 */
const faults: Readonly<Record<Exclude<TargetFault, 'none'>, string>> = {
  searchLimit: 'Ошибка: достигнут предел поиска положения',
  adcUnavailable: 'Ошибка: АЦП недоступен',
  unknown: 'Неизвестная ошибка мишени',
};

interface TargetControlsPanelProps {
  /** With its latest status. */
  readonly node: TargetNode;
  /**
   * Supplies the right to control, the readings and the path for commands. The cycle count offered
   * first is the target's configured default, or 10 while no configuration has been read.
   */
  readonly details: TargetDetails;
}

/** Everything a technician has one target do by hand, but for its movements: those are at hand below. */
export function TargetControlsPanel({ node, details }: TargetControlsPanelProps) {
  const { target, readings } = details;
  const { status, identity } = node;
  const { address } = identity;
  // Taken once per render and passed down, so the cycle button, the fault reset and the lights
  // agree on whether the target can be controlled.
  const isLive = target.canControl;
  // Callers pass the work and not its result, so `details.control` decides when it runs. The
  // promise is dropped on purpose, since click handlers do not wait for it.
  const run = (work: (commands: TargetCommands) => Promise<void>) => void details.control(work);
  return (
    <Stack spacing={1.5}>
      <Typography data-testid={`target-${address}-position`} sx={{ fontWeight: 700 }}>
        {positionOf(node)}
      </Typography>
      <CycleButton
        node={node}
        isLive={isLive}
        initialCount={readings.configuration?.value('defaultCycleCount') ?? 10}
        onStart={(count) => run((commands) => commands.runTargetCycles(address, count))}
      />
      {status?.operation === 'cycle' && (
        <CycleProgress address={address} status={status} configuration={readings.configuration} />
      )}
      {status && status.fault !== 'none' && (
        <Alert
          severity="error"
          variant="outlined"
          action={
            <Button
              data-testid={`target-${address}-clear-fault`}
              color="inherit"
              size="small"
              startIcon={<RefreshIcon />}
              disabled={!isLive}
              onClick={() => run((commands) => commands.runTargetCommand(address, targetCommands.clearFault))}
            >
              Сброс ошибки
            </Button>
          }
        >
          {faults[status.fault]}
        </Alert>
      )}
      <TargetLights node={node} isLive={isLive} run={run} />
    </Stack>
  );
}

/**
 * A missing status is kept apart from a lowered target, so the panel does not claim a position
 * nobody has reported.
 */
function positionOf({ status }: TargetNode): string {
  if (!status) return 'Положение неизвестно';
  return status.raised ? 'Мишень поднята' : 'Мишень опущена';
}

interface CycleButtonProps {
  readonly node: TargetNode;
  readonly isLive: boolean;
  readonly initialCount: number;
  /**
   * Called only after the user has confirmed a count in the sheet.
   */
  readonly onStart: (count: number) => void;
}

function CycleButton({ node: { identity, status }, isLive, initialCount, onStart }: CycleButtonProps) {
  const { address } = identity;
  // Tests a single bit and ignores the others: if the cycles bit were 4, capabilities of 6 would
  // offer cycles and 3 would not.
  const isOffered = (identity.capabilities & targetCapabilities.cycles) !== 0;
  const isRunning = status?.operation === 'cycle';
  // An unknown status counts as idle, so it does not block the button by itself; `isLive` and
  // `isOffered` still have to hold. Any operation under way, not only a cycle, disables it.
  const isIdle = !status || status.operation === 'none';
  const ask = async () => {
    const count = await showTargetCycleSheet(address, initialCount);
    // Closing the sheet gives undefined and starts nothing. The explicit comparison keeps a count
    // of 0 distinct from a closed sheet.
    if (count !== undefined) onStart(count);
  };
  // A disabled button fires no pointer events, so the span takes them in its place. Without it the
  // hint would be missing just when it explains why the button is off.
  return (
    <Tooltip title={cycleHint(isOffered, isRunning)}>
      <span>
        <Button
          data-testid={`target-${address}-cycle`}
          variant="outlined"
          fullWidth
          startIcon={isRunning ? <SyncIcon color="primary" /> : <RepeatIcon />}
          disabled={!isLive || !isOffered || !isIdle}
          onClick={() => void ask()}
          sx={isRunning ? { '&.Mui-disabled': { borderColor: 'primary.main', color: 'text.primary' } } : undefined}
        >
          {isRunning ? 'Циклы выполняются' : 'Запустить циклы'}
        </Button>
      </span>
    </Tooltip>
  );
}

/**
 * Missing support is checked first, so that reason wins even if a cycle is reported as running.
 */
function cycleHint(isOffered: boolean, isRunning: boolean): string {
  if (!isOffered) return 'Тестовые циклы не поддерживаются прошивкой мишени';
  return isRunning ? 'Тестовые циклы уже выполняются' : 'Автоматически поднять и опустить мишень несколько раз';
}
