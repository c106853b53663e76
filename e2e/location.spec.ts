import { expect, test } from './range';

test('a person works at a location, at another one, and on without the server', async ({ page, range }) => {
  const complaints: string[] = [];
  page.on('pageerror', (error) => complaints.push(String(error)));

  await range.openConsole();
  await range.signIn('owner');
  const isSelected = (id: string) =>
    expect(page.getByTestId(`location-card-${id}`).getByText('ВЫБРАНА')).toBeVisible({ timeout: 15_000 });
  await isSelected('loc_arena');

  await page.getByTestId('location-card-action-loc_north').click();
  await isSelected('loc_north');
  await page.getByTestId('location-card-action-loc_arena').click();
  await isSelected('loc_arena');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await expect(page.getByRole('tabpanel', { name: 'Управление' })).toBeVisible();

  await range.play({ outage: true });
  await page.reload();
  await isSelected('loc_arena');
  await expect(page.getByTestId('shell-offline')).toBeVisible();
  expect(complaints).toEqual([]);
});
