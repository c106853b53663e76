/*
 * Drives the firmware sheet in a browser against a fake hub, from the tap on the file button to
 * the snack at the end. The helper choose supplies the file and can change the hub while the
 * picker is open, which is how the tests reach the checks made after picking. What counts is which
 * calls the fake hub's update methods received.
 */
import { ThemeProvider } from '@mui/material/styles';
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays } from '@/core/ui';
import { FakeTargetHub, hubSession, targetNode } from '../../hardware/testing/fake-target-hub';
import { showTargetFirmwareSheet } from './install-firmware';

/**
 * Picks nothing unless a test queues a file for one call.
 */
const pick = vi.fn(async (): Promise<Uint8Array | null> => null);
const access = { canControlNow: () => true, canConfigureNow: () => true, boardFirmwareBusyNow: () => false };
let hub: FakeTargetHub;

beforeEach(async () => {
  hub = new FakeTargetHub();
  await render(
    <ThemeProvider theme={AppTheme.dark}>
      <OverlayHost />
    </ThemeProvider>,
  );
});
// Overlays live outside the rendered tree, so a sheet left open would reach into the next test.
afterEach(() => overlays.clear());

async function choose(file: Uint8Array, address?: number, meanwhile = () => {}): Promise<void> {
  // The change in meanwhile happens after the device was opened and before its file arrives.
  pick.mockImplementationOnce(async () => {
    meanwhile();
    return file;
  });
  // Not awaited: the promise settles when the sheet closes, which the click below brings about.
  void showTargetFirmwareSheet({ hub, access, files: { pick }, address });
  const button = page.getByTestId(`${address ? `target-${address}` : 'hub'}-firmware-file`);
  // A sheet that has just opened ignores the finger that was there before.
  await new Promise((resolve) => setTimeout(resolve, 450));
  await button.click();
  // The button goes away with its sheet, which is closed before the picker is asked.
  await expect.element(button).not.toBeInTheDocument();
}

const told = (text: string) => expect.element(page.getByTestId('snack')).toHaveTextContent(text);

it('a target gets the chosen file, unless it is none for targets or another target stands there by then', async () => {
  const file = targetPackage('1.9.0');
  await choose(file, 1);
  await told('Прошивка мишени обновлена и проверена');
  expect(hub.firmware.updateTargetFirmware.mock.calls).toEqual([[1, file]]);

  // A hub image is no target package: decoding refuses it before the hub is called.
  await choose(hubImage('2.2.0'), 1);
  await told('TFW1');
  // Same address, other uid: the address alone must not be enough.
  await choose(file, 1, () => hub.showTargets([targetNode({ uid: 'AB'.repeat(12) })]));
  await told('Подключение или мишень изменились. Повторите выбор');
  // Still the one call from the first choice; both refused files added none.
  expect(hub.firmware.updateTargetFirmware).toHaveBeenCalledTimes(1);
});

it('the hub gets the chosen file after a yes to its version, unless the link is another one by then', async () => {
  const file = hubImage('2.1.1');
  await choose(file);
  const question = page.getByRole('dialog');
  await expect.element(question).toHaveTextContent('Установить 2.1.1 на Target Hub?');
  await expect.element(question).toHaveTextContent('версия 2.1.1 возвращает старый режим');
  // The question is open, and nothing may be sent before the yes.
  expect(hub.firmware.updateHubFirmware).not.toHaveBeenCalled();
  await question.getByRole('button', { name: 'Установить' }).click();
  await told('Прошивка Target Hub обновлена и проверена');
  expect(hub.firmware.updateHubFirmware.mock.calls).toEqual([[file]]);

  // A new session object is enough to count as another link.
  await choose(file, undefined, () => hub.show({ link: { session: hubSession() } }));
  await told('Подключение изменилось. Выберите прошивку заново');
  expect(hub.firmware.updateHubFirmware).toHaveBeenCalledTimes(1);
});
