/*
 * Renders the settings card with its controller on an in-memory platform and uses it as an
 * operator would. The steps are one sequence in which each needs the state left by the one before:
 * loading, sound on, microphone refused, settings that do not open, and a save that fails.
 */
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { SnackHost } from '@/core/ui';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { RangeShotSoundController } from '../application/shot-sound-controller';
import { ShotSoundSettingsCard } from './shot-sound-settings-card';

it('the card says what the microphone does and how to get it back', async () => {
  const platform = createMemoryPlatform();
  const sound = new RangeShotSoundController(platform);
  await render(
    <ThemeProvider theme={AppTheme.dark}>
      <CssBaseline />
      <ShotSoundSettingsCard sound={sound} />
      <SnackHost />
    </ThemeProvider>,
  );
  const [shots, microphone] = [page.getByTestId('shot-sound-switch'), page.getByTestId('acoustic-shot-switch')];
  const status = page.getByTestId('acoustic-shot-status');
  await expect.element(shots).toBeDisabled();
  await sound.initialize();
  // Loading alone does not free this switch: the shot sound must be on as well.
  await expect.element(microphone).toBeDisabled();
  await expect.element(status).toHaveTextContent('Сначала включите озвучку выстрелов');

  await shots.click();
  // Set before the click, because the click leads to the permission request that takes this
  // answer.
  Object.assign(platform.permissions, { nextAnswer: 'permanentlyDenied', settingsOpen: false });
  await microphone.click();
  await expect.element(status).toHaveTextContent('Доступ запрещён · используем данные привода');
  await page.getByRole('button', { name: 'Открыть настройки' }).click();
  await expect.element(page.getByTestId('snack')).toHaveTextContent('Не удалось открыть настройки телефона');

  platform.preferences.refuseWrites = true;
  await microphone.click();
  await expect.element(page.getByTestId('snack')).toHaveTextContent('Не удалось сохранить настройку микрофона');
  // The microphone was on, so the click asked for off; the refused write leaves it on.
  await expect.element(microphone).toBeChecked();
});
