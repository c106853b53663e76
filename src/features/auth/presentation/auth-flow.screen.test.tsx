/*
 * Drives the sign-in screen in a real browser through one long story: an empty form, a wrong
 * password, the right one, signing out and stepping back from the reset page. The memory platform
 * stands in for the device and a small HTTP client for the server. The steps share one render, so
 * each depends on the page, texts and session that the one before left behind.
 */
import { ThemeProvider } from '@mui/material/styles';
import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { PlatformContext } from '@/core/ui';
import type { HttpClient } from '@/platform/ports';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { RangeSessionController } from '../application/session-controller';
import { AuthFlowScreen } from './auth-flow-screen';

const user = { id: 'u1', email: 'owner@range.test', first_name: 'Ольга' };

/** Knows one person with one password. */
const http: HttpClient = {
  async send({ url, body }) {
    const action = new URL(url).searchParams.get('action');
    // Only a login is judged, by looking for the password in the raw body; a request with another
    // action gets the successful envelope.
    const isRight = action !== 'auth.login' || new TextDecoder().decode(body).includes('right-password');
    const envelope = isRight
      ? { ok: true, data: { access_token: 'a', refresh_token: 'r', user } }
      : { ok: false, error: { code: 'invalid_credentials', message: 'Неверный email или пароль.' } };
    // A refusal travels with status 200 as well, so the client has to read it from the envelope.
    return { status: 200, headers: new Map(), body: new TextEncoder().encode(JSON.stringify(envelope)) };
  },
};

it('a person signs in by keyboard, corrects the password and signs out', async () => {
  const platform = createMemoryPlatform({ http });
  const screen = await render(
    <ThemeProvider theme={AppTheme.dark}>
      <PlatformContext value={platform}>
        <AuthFlowScreen session={new RangeSessionController(platform)} />
      </PlatformContext>
    </ThemeProvider>,
  );
  const email = screen.getByTestId('login-field');
  const password = screen.getByTestId('password-field');

  await screen.getByTestId('login-submit').click();
  // Both empty fields show this text, hence first() to name a single element.
  await expect.element(screen.getByText('Заполните поле').first()).toBeVisible();

  // Enter in the e-mail field moves the focus on, so the typing continues in the password field,
  // where Enter submits.
  await userEvent.type(email, 'owner@range.test{Enter}wrong-password{Enter}');
  await expect.element(screen.getByTestId('auth-error')).toHaveTextContent('Неверный email или пароль.');
  await expect.element(email).toHaveValue('owner@range.test');
  await expect.element(password).toHaveValue('');

  await userEvent.fill(password, 'right-password');
  await screen.getByRole('button', { name: 'Показать пароль' }).click();
  await expect.element(password).toHaveAttribute('type', 'text');
  await screen.getByTestId('login-submit').click();
  await expect.element(screen.getByTestId('authenticated-screen')).toHaveTextContent('Ольга');

  await screen.getByTestId('logout-submit').click();
  await expect.element(screen.getByTestId('auth-notice')).toHaveTextContent('Вы вышли из аккаунта.');
  await expect.element(email).toHaveValue('owner@range.test');

  await screen.getByTestId('login-forgot-link').click();
  await expect.element(screen.getByTestId('forgot-email')).toHaveValue('owner@range.test');
  platform.lifecycle.pressBack();
  await expect.element(screen.getByTestId('login-screen')).toBeVisible();
  // From the login page there is no earlier page to go to, so this press has to return false.
  expect(platform.lifecycle.pressBack()).toBe(false);
});
