/*
 * Opens the pairing notice in a browser page and follows its promise: Escape has to leave it
 * pending, and a click on the button completes it.
 */
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { OverlayHost } from '@/core/ui';
import { bleId } from '@/platform/ports';
import { showBlePairingCompletedDialog } from './pairing-dialog';

it('tells what was paired until the operator has read it', async () => {
  await render(<OverlayHost />);
  let closed = false;
  // Not awaited here, since the promise stays pending until the click further down.
  void showBlePairingCompletedDialog({ remoteId: bleId('1'), displayName: 'Kelo 1', kind: 'palvex' }).then(() => {
    closed = true;
  });
  await expect.element(page.getByText('Плата Palvex «Kelo 1» сопряжена с этим телефоном.')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(closed).toBe(false);
  await page.getByRole('button', { name: 'Понятно' }).click();
  await expect.poll(() => closed).toBe(true);
});
