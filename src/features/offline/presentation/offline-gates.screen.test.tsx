/*
 * Renders the readiness gate with a clock moved by hand and follows its retry button through the
 * wait, the release and a check in progress.
 */
import { ThemeProvider } from '@mui/material/styles';
import { expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { instantFromUs } from '@/core/time/instant';
import { ManualClock } from '@/platform/sim/memory';
import { RangeOfflineReadinessGate } from './offline-gates';

it('lets the operator try again once the server has had its rest', async () => {
  const clock = new ManualClock();
  const retry = vi.fn();
  const gate = (busy: boolean) => (
    <ThemeProvider theme={AppTheme.dark}>
      <RangeOfflineReadinessGate
        message="Автономный доступ для этой точки ещё не подготовлен."
        retry={retry}
        logout={async () => undefined}
        busy={busy}
        retryAvailableAt={retryAvailableAt}
        clock={clock}
      />
    </ThemeProvider>
  );
  // 64.2 seconds are no whole number on purpose: the gate rounds up to 65, hence the 1:05 below.
  const retryAvailableAt = instantFromUs(clock.wallUs() + 64_200_000);
  const screen = await render(gate(false));
  const button = screen.getByTestId('offline-readiness-retry');
  await expect.element(button).toHaveTextContent('Повторить через 1:05');
  await expect.element(button).toBeDisabled();

  clock.advance(64_200_000);
  // The pattern is anchored because the waiting label begins with the same word.
  await expect.element(button).toHaveTextContent(/^Повторить$/);
  await button.click();
  expect(retry).toHaveBeenCalledOnce();

  // While a check runs, logging out is locked too.
  await screen.rerender(gate(true));
  await expect.element(button).toHaveTextContent('Проверяем…');
  await expect.element(screen.getByTestId('offline-readiness-logout')).toBeDisabled();
});
