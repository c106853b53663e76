import Box from '@mui/material/Box';
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { instantFromUs } from '@/core/time/instant';
import { SnackHost } from '@/core/ui';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import type { CompactDeviceCardProps } from './card-inputs';
import { CompactDeviceCard } from './compact-device-card';

const action = () => {};
const seen = instantFromUs(0);
const refusal = 'Запуск не выполнен · Сначала остановите плату и дождитесь подтверждения лимитов 0/0. Повторите позже.';

const lanes: readonly [Partial<KeloDeviceSnapshotFields>, Omit<CompactDeviceCardProps, 'device'>][] = [
  [{}, {}],
  [{ limits: { shots: 254, timeSeconds: 254 } }, { gameRunning: true }],
  [{ firmwareUpdate: { phase: 'available' } }, { gamePaused: true, onStop: action }],
  [{}, { gameRunning: true, correctionProgress: 0.5, correctionSecondsLeft: 15, onEditLimits: action }],
  [{ phase: 'reconnectWaiting' }, { awaitingHardwareRecovery: true }],
  [{ firmwareUpdate: { phase: 'transferring', progress: 0.5 } }, {}],
  [{ statusText: 'Плата сопряжена с другим телефоном. Сбросьте сопряжение на плате' }, { onRetryPairing: action }],
  [{}, { notice: { tone: 'error', message: refusal } }],
];

it('no card moves the buttons below it, whatever it has to say, and a tap tells what had no room', async () => {
  const { container } = await render(
    <ThemeProvider theme={AppTheme.dark}>
      <CssBaseline />
      <Box sx={{ width: 344 }}>
        {lanes.map(([fields, props], lane) => {
          const id = bleId(String(lane));
          const device = {
            id,
            name: 'Kelo 1',
            phase: 'ready',
            firstSeenAt: seen,
            lastSeenAt: seen,
            ...fields,
          } as const;
          return <CompactDeviceCard key={id} device={new KeloDeviceSnapshot(device)} {...props} />;
        })}
      </Box>
      <SnackHost />
    </ThemeProvider>,
  );
  const heights = [...container.querySelectorAll('article')].map(({ offsetHeight }) => offsetHeight);
  expect(heights).toEqual(lanes.map(() => heights[0]));

  await page.getByText(refusal).click();
  await expect.element(page.getByTestId('snack')).toHaveTextContent(refusal);
});
