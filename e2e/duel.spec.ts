import { card, expect, hold, test } from './range';

test('an operator runs a duel and sees who won', async ({ page, range }) => {
  test.setTimeout(180_000);
  await range.play({ delay: { 'game.create': 1000 } });
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await expect.poll(async () => (await range.hubs())[0]?.connected, { timeout: 40_000 }).toBe(true);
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
  // Somebody is still at the targets.
  await page.getByTestId('call-off-duel-button').click();
  await expect(page.getByText('Запуск игры отменён.')).toBeVisible();
  await start.click();

  await expect(page.getByTestId('active-game-phase')).toHaveText('ИДЁТ', { timeout: 15_000 });
  // One after another: of two targets that fall together nobody could say whose they were.
  for (const [at, board, shots] of [
    [1, 1, 1],
    [2, 2, 1],
    [3, 2, 2],
  ] as const) {
    await range.board(board, { fire: 1, at });
    const lane = page.getByTestId(/^game-lane-/).filter({ hasText: `Привод ${board}` });
    await expect(lane).toContainText(`${shots}/10 выстрелов`, { timeout: 15_000 });
  }

  await page.getByRole('button', { name: 'Назад' }).click();
  // The duel's screen still slides away.
  await expect(page.getByTestId('finish-duel-button')).toHaveCount(0);
  await page.getByTestId('active-duel-panel').click();
  await page.getByTestId('finish-duel-button').click();
  await expect(page.getByTestId('duel-outcome')).toHaveText('Привод 2 победил · 2 очков', { timeout: 30_000 });
});
