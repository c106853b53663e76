import { card, expect, hold, test } from './range';

test('an operator runs a duel and sees who won', async ({ page, range }) => {
  await range.play({ hits: true, delay: { 'game.create': 1000 } });
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const play = (lane: number) => card(page, lane).getByTestId('start-game-button');
  await expect(play(1)).toBeEnabled({ timeout: 15_000 });
  await expect(play(2)).toBeEnabled({ timeout: 15_000 });

  await hold(play(1));
  await page.getByRole('button', { name: /^Запустить Дуэль 10/ }).click();
  const start = page.getByTestId('start-duel-button');
  await expect(start).toHaveText('Выберите второй привод');
  await play(2).focus();
  await expect(play(2), 'the keyboard sells nothing on the list below').not.toBeFocused();
  await page.getByTestId('duel-second-device-dev_2').click();
  await start.click();
  // Nobody gets to the list, where the same boards could be sold, before the duel has them.
  await page.getByRole('button', { name: 'Назад' }).click();
  await expect(page.getByText('ПРИГОТОВИТЬСЯ')).toBeVisible({ timeout: 15_000 });

  await expect(page.getByTestId('active-game-phase')).toHaveText('ИДЁТ', { timeout: 15_000 });
  await range.board(1, { fire: 2, intervalMs: 100 });
  await range.board(2, { fire: 4, intervalMs: 100 });
  await expect(page.getByTestId(/^game-lane-/).filter({ hasText: 'Привод 2' })).toContainText('4/10 выстрелов');

  await page.getByRole('button', { name: 'Назад' }).click();
  await page.getByTestId('active-duel-panel').click();
  await page.getByTestId('finish-duel-button').click();
  await expect(page.getByTestId('duel-outcome')).toHaveText('Привод 2 победил · 4 очков');
});
