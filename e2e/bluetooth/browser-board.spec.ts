import { findChromium } from '../../scripts/chromium.js';
import { card, expect, tap, test } from '../range';
import { VirtualPeripheral } from './virtual-peripheral';

test.use({ launchOptions: { executablePath: findChromium(), args: ['--enable-features=WebBluetooth'] } });
test.setTimeout(120_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

test("a game is sold over the browser's own Bluetooth", async ({ page, browser, range }) => {
  const board = await VirtualPeripheral.show(browser, page, range.radioUrl, 'C4:5B:BE:00:00:01', 'Kelo 1');
  await range.openConsole('browser');
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await page.getByTestId('choose-board').click();
  const first = card(page, 1);
  await tap(first.getByTestId('start-game-button'));
  await expect(first.getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  await range.board(1, { fire: 3, intervalMs: 200 });
  await expect(first.getByText('17', { exact: true })).toBeVisible();
  await tap(first.getByTestId('stop-game-button'));
  await expect(first.getByText('Игра завершена · результат сохранён')).toBeVisible();
  board.end();
});
