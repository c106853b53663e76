/*
 * Shows two figures side by side, the shots and the time that are left. `LimitsCard` turns the
 * snapshot into finished strings with the shared formatters, and `LimitValue` only lays them out.
 */
import BoltIcon from '@mui/icons-material/Bolt';
import TimerIcon from '@mui/icons-material/Timer';
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { InfoCard } from '@/core/ui';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { formatShots, formatTime, timeLeft } from '../card/limit-values';

/** What the customer still has. */
export function LimitsCard({ limits }: { limits: KeloLimitsSnapshot | undefined }) {
  // Without limits both formatters receive undefined and choose the text for it; the `&&` keeps
  // `timeLeft` from being called without a snapshot.
  return (
    <InfoCard>
      <Box sx={{ display: 'flex', py: 1.5 }}>
        <LimitValue icon={<BoltIcon />} value={formatShots(limits?.shots)} caption="Осталось выстрелов" />
        <Divider orientation="vertical" flexItem />
        <LimitValue icon={<TimerIcon />} value={formatTime(limits && timeLeft(limits))} caption="Осталось времени" />
      </Box>
    </InfoCard>
  );
}

/**
 * The image role with its label lets a screen reader say caption and value as one phrase instead
 * of loose pieces. Text added to the picture has to go into the label too.
 */
function LimitValue({ icon, value, caption }: { icon: ReactElement; value: string; caption: string }) {
  return (
    <Box role="img" aria-label={`${caption}: ${value}`} sx={{ flex: 1, textAlign: 'center' }}>
      <Box
        sx={{ display: 'flex', justifyContent: 'center', alignItems: 'center', gap: 0.75, '& svg': { fontSize: 20 } }}
      >
        <Box sx={{ display: 'flex', color: 'primary.main' }}>{icon}</Box>
        <Typography component="span" sx={{ fontSize: 26, lineHeight: 1.2, fontWeight: 700 }}>
          {value}
        </Typography>
      </Box>
      <Typography variant="caption" color="textSecondary">
        {caption}
      </Typography>
    </Box>
  );
}
