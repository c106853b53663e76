import { card, expect, tap } from '../range';
import { bluetoothBrowser, test } from './virtual-bluetooth';

test.use({ launchOptions: bluetoothBrowser });
test.setTimeout(120_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

test("a game is sold over the browser's own Bluetooth", async ({ page, showDevice, range }) => {
  await showDevice('C4:5B:BE:00:00:01', 'Kelo 1');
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
});
