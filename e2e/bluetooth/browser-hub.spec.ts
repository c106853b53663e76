/*
 * Lowers a target through its hub, breaks the link, and raises the target once the link is back.
 * Commands are given on the page, while their effect is read from the range, so a button that
 * merely looks right proves nothing.
 */
import { expect } from '../range';
import { bluetoothBrowser, test } from './virtual-bluetooth';

test.use({ launchOptions: bluetoothBrowser });
test.setTimeout(180_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

test("a target obeys over the browser's own Bluetooth, also after the link was lost", async ({
  page,
  showDevice,
  range,
}) => {
  const slow = { timeout: 60_000 };
  await showDevice('C4:5B:BE:00:10:01', 'Kelo Target KTH-0001');
  await range.openConsole('browser');
  await range.signIn('tech');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click(slow);
  const screen = page.getByTestId('target-hub-screen');
  // A browser looks for nothing by itself: the operator chooses the hub once.
  await screen.getByRole('button', { name: 'Повторить', exact: true }).click(slow);
  // Asks the range anew on each poll, and gives undefined while there is no hub or target.
  const target = async () => (await range.hubs())[0]?.targets[0]?.position;

  await screen.getByTestId('hub-target-1').getByRole('button').first().click(slow);
  await page.getByTestId('target-1-lower').click(slow);
  await expect.poll(target, slow).toBe('lowered');
  await expect(page.getByTestId('target-1-raise')).toBeEnabled(slow);
  // Looked for with every picture: a quick radio has the link back within a second.
  const isLost = () => document.querySelector('[data-testid="target-1-raise"]:not(:disabled)') === null;
  // Starts watching before the link is dropped and is awaited after it; begun later, it could miss
  // a short loss.
  const lost = page.waitForFunction(isLost, undefined, { polling: 'raf', ...slow });
  await range.hub({ dropLink: true });
  await lost;
  // The click waits until the button is enabled again, and so for the new link.
  await page.getByTestId('target-1-raise').click(slow);
  await expect.poll(target, slow).toBe('raised');
});
