/*
 * Renders the demonstration control in a real browser page and presses its stop button twice, once
 * while starting and once while stopping. Both presses must reach the callback.
 */
import { ThemeProvider } from '@mui/material/styles';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { type DemoControlProps, TargetDemoControl } from './demo-control';

/**
 * A complete set of props to which a case adds its changes. The mocks are shared by all renders,
 * so calls made before and after a rerender add up.
 */
const idle: DemoControlProps = {
  isRunning: false,
  isBusy: false,
  isStopping: false,
  isOutOfSight: false,
  statusText: undefined,
  error: undefined,
  mayStart: true,
  hasRandomRange: true,
  onStart: vi.fn(),
  onStop: vi.fn(),
  onSettings: vi.fn(),
  onRandomRange: vi.fn(),
};

const draw = (changes: Partial<DemoControlProps>) => (
  <ThemeProvider theme={AppTheme.dark}>
    <TargetDemoControl {...idle} {...changes} />
  </ThemeProvider>
);

it('a demonstration can be stopped whatever else is under way, again and again', async () => {
  const stop = page.getByTestId('target-sequential-demo-stop');
  // Busy and not allowed to start: neither may disable stopping.
  const starting = { isRunning: true, isBusy: true, mayStart: false };
  const { rerender } = await render(draw(starting));
  await stop.click();
  await rerender(draw({ ...starting, isStopping: true }));
  await stop.click();
  expect(idle.onStop).toHaveBeenCalledTimes(2);
});
