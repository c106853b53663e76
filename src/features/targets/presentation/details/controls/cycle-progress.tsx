/*
 * Shows a running series of test cycles as a bar with the count, the remaining time and the
 * current stage. The counts come from the target's status, and a hook turns their changes into a
 * measured time per cycle. That time goes together with the estimate from the configuration into
 * the remaining time, whose line is left out when there is none. The measured pace lives in
 * component state, so it starts from nothing after a remount.
 */
import Box from '@mui/material/Box';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { surfaces } from '@/core/theme/app-theme';
import {
  estimatedTargetCycleMs,
  formatTargetCycleTime,
  remainingTargetCycleTime,
  type TargetConfiguration,
  type TargetStatus,
} from '../../../hardware/domain';
import { type CyclePace, observeCycles } from './cycle-pace';

/**
 * A phase without an entry, such as 10, gets the general wording where the stage is looked up.
 */
const stages: Readonly<Record<number, string>> = {
  1: 'Подъём · поиск первого датчика Холла',
  2: 'Подъём · доводка до фиксации',
  3: 'Стабилизация поднятой мишени',
  4: 'Подъём · переход в свободное положение',
  5: 'Подъём · доводка в свободное положение',
  6: 'Мишень поднята · ожидание',
  7: 'Опускание мишени',
  8: 'Проверка оптического датчика',
  9: 'Мишень опущена · пауза',
  11: 'Циклы остановлены из-за ошибки',
};

interface CycleProgressProps {
  readonly address: number;
  readonly status: TargetStatus;
  readonly configuration: TargetConfiguration | undefined;
}

/** How far a series of test cycles is, and how long it will still take. */
export function CycleProgress({ address, status, configuration }: CycleProgressProps) {
  const { completedCycles, requestedCycles: total, currentCycle, motionPhase } = status;
  const measuredMs = useCyclePace(completedCycles, total);
  // A count above the total is cut, so 12 of 10 is shown as 10 of 10 and the bar ends at 100 %.
  const done = Math.min(completedCycles, total);
  // Rounded down, so 999 of 1000 cycles still show 99 %. Without a total there is nothing to
  // divide by, and the bar runs as indeterminate.
  const percent = total > 0 ? Math.floor((done / total) * 100) : undefined;
  const estimatedMs = estimatedTargetCycleMs(configuration);
  const remainingMs = remainingTargetCycleTime({ completed: done, total, estimatedMs, measuredMs });
  const stage = stages[motionPhase] ?? 'Выполнение цикла';
  return (
    <Box
      data-testid={`target-${address}-cycle-progress`}
      role="group"
      aria-label={total > 0 ? `Выполнено ${done} из ${total} циклов. ${stage}` : `Выполняются тестовые циклы. ${stage}`}
      sx={{ p: 1.5, borderRadius: 1, bgcolor: surfaces.chosen }}
    >
      <Line left={total > 0 ? `Выполнено ${done} из ${total}` : 'Подготовка циклов…'} right={percent} unit="%" isBold />
      <LinearProgress
        variant={percent === undefined ? 'indeterminate' : 'determinate'}
        value={percent}
        sx={{ my: 1, height: 6, borderRadius: 3 }}
      />
      {remainingMs !== undefined && (
        <Typography variant="body2">{`Осталось примерно ${formatTargetCycleTime(remainingMs)}`}</Typography>
      )}
      <Line left={stage} right={currentCycle > 0 && total > 0 ? `Цикл ${currentCycle}` : undefined} />
    </Box>
  );
}

interface LineProps {
  readonly left: string;
  readonly right: string | number | undefined;
  readonly unit?: string;
  readonly isBold?: boolean;
}

function Line({ left, right, unit = '', isBold }: LineProps) {
  return (
    <Box sx={{ display: 'flex', gap: 1, justifyContent: 'space-between', fontWeight: isBold ? 700 : 400 }}>
      <Typography variant="body2" sx={{ fontWeight: 'inherit' }}>
        {left}
      </Typography>
      {right !== undefined && (
        <Typography variant="body2" sx={{ flex: 'none', fontWeight: 'inherit', color: 'primary.main' }}>
          {`${right}${unit}`}
        </Typography>
      )}
    </Box>
  );
}

function useCyclePace(completed: number, requested: number): number | undefined {
  const [pace, setPace] = useState<CyclePace>();
  // Setting state during a render makes React render the component again at once. This check ends
  // that loop: the stored pace carries the counts just observed, so the second pass returns here.
  // It also keeps a render without new counts from reading the clock.
  if (pace?.completed === completed && pace.requested === requested) return pace.measuredMs;
  const next = observeCycles(pace, { completed, requested }, performance.now());
  setPace(next);
  return next.measuredMs;
}
