import { expect, test } from './range';

test('an owner sees how the day went, leafs back, opens a game, and keeps an overview without the server', async ({
  page,
  range,
}) => {
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: 'Статистика, 3 из 4' }).click();
  const section = page.getByTestId('statistics-games-section');
  await expect(section).toBeVisible({ timeout: 20_000 });
  await expect(page.getByTestId('statistics-location-filter-value')).toHaveText('Все точки');

  await page.getByTestId('statistics-calendar-previous').click();
  await expect(page.getByTestId('statistics-revenue-RUB')).toBeVisible();
  const games = Number(await page.getByTestId('statistics-games-count').textContent());
  await expect(page.getByTestId('statistics-games-metric-card')).toContainText(`${games}`);

  const row = page.getByTestId(/^statistics-game-row-/).first();
  await expect(row).toContainText(/\d+ мин \d\d сек/);
  await row.click();
  const sheet = page.getByTestId('statistics-game-detail-sheet');
  await expect(sheet.getByTestId('statistics-game-revenue-value')).toContainText('RUB');
  await expect(sheet.getByTestId(/^statistics-game-detail-lane-/).first()).toContainText('Серийный номер');
  await sheet
    .getByTestId(/^statistics-game-shot-relation-/)
    .first()
    .scrollIntoViewIfNeeded();
  await page.goBack();
  await expect(sheet).toBeHidden();

  await page.getByTestId('statistics-location-filter').click();
  await page.getByTestId('statistics-location-option-loc_north').click();
  await expect(page.getByTestId('statistics-location-filter-value')).toHaveText('Север');

  await expect(page.getByRole('button', { name: 'Месяц' })).toBeEnabled();
  await range.play({ outage: true });
  await page.getByRole('button', { name: 'Месяц' }).click();
  await expect(page.getByTestId('statistics-offline-notice')).toBeVisible({ timeout: 30_000 });
  await range.play({ outage: false });
  await expect(page.getByTestId('statistics-offline-notice')).toBeHidden({ timeout: 30_000 });
  await expect(page.getByTestId(/^statistics-game-row-/).first()).toBeVisible();
});
