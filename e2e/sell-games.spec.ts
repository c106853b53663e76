import { card, expect, hold, test } from './range';

test('an operator sells games, tops one up and ends it', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const [first, second] = [card(page, 1), card(page, 2)];

  await first.getByTestId('start-game-button').click();
  await expect(first.getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  await range.board(1, { fire: 3, intervalMs: 200 });
  await expect(first.getByText('17', { exact: true })).toBeVisible();

  await hold(second.getByTestId('start-game-button'));
  await page.getByRole('button', { name: /^Запустить 20 выстрелов \/ 30 секунд/ }).click();
  await expect(second.getByText('Игра запущена · 20 выстрелов / 30 секунд')).toBeVisible();

  await hold(first.getByTestId('stop-game-button'));
  await expect(page.getByTestId('manual-limit-allowance-lane-label')).toHaveText('Рубеж 1');
  await page.getByTestId('manual-limit-shots-quick-5').click();
  await page.getByTestId('confirm-manual-limit-allowance').click();
  await expect(first.getByText('22', { exact: true })).toBeVisible();

  await first.getByTestId('stop-game-button').click();
  await expect(first.getByText('Игра завершена · результат сохранён')).toBeVisible();
  await expect(first.getByTestId('start-game-button')).toBeEnabled();
});

test('the owner brings boards of others to this location', async ({ page, range }) => {
  await range.board(6, { power: true });
  await range.board(8, { power: true });
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const told = page.getByTestId('snack');

  await page.getByRole('button', { name: 'Перенести сюда' }).click();
  await expect(page.getByTestId('device-move-confirmation')).toContainText('PLX-0006 закреплён за точкой «Север»');
  await page.getByTestId('confirm-device-move').click();
  await expect(told).toHaveText('Привод перенесён в текущую точку. Номер рубежа сброшен.');

  await page.getByRole('button', { name: 'Получить привод' }).click();
  await page.getByTestId('claim-handover-id').fill('dho_demo');
  await page.getByTestId('claim-code').fill('KELO-DEMO-0001');
  await page.getByTestId('accept-device-handover-submit').click();
  await expect(told).toHaveText('Привод получен и закреплён за текущей точкой. Назначьте рубеж.');
  await expect(page.getByTestId('device-binding-attention-PLX-0008')).toBeHidden();
});
