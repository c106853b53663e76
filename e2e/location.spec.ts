import { expect, test } from './range';

test('a person works at a location, at another one, and on without the server', async ({ page, range }) => {
  const complaints: string[] = [];
  page.on('pageerror', (error) => complaints.push(String(error)));

  await range.openConsole();
  await range.signIn('owner');
  const isSelected = (id: string) =>
    expect(page.getByTestId(`location-card-${id}`).getByText('ВЫБРАНА')).toBeVisible({ timeout: 45_000 });
  await isSelected('loc_arena');

  await range.play({ fail: { 'offline.bootstrap': { status: 500, code: 'internal_error' } } });
  await page.getByTestId('location-card-action-loc_north').click();
  await expect(page.getByTestId('snack')).toContainText('Сервер не завершил подготовку этой точки.');
  await isSelected('loc_arena');
  await range.play({ fail: null });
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

test('whatever lies over the console goes with the session, and the back gesture closes it before', async ({
  page,
  range,
}) => {
  await range.openConsole();
  await range.signIn('owner');
  const devices = page.getByTestId('/range/location/devices');
  await page.getByTestId('location-devices-loc_arena').click();
  await expect(devices).toBeVisible();
  await page.goBack();
  await expect(devices).toBeHidden();
  await expect(page.getByTestId('range-account-screen')).toBeVisible();

  await page.getByTestId('location-devices-loc_arena').click();
  await expect(devices).toBeVisible();
  await range.play({ session: 'revoke' });
  // The console was in the background and comes back.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(page.getByTestId('login-screen')).toBeVisible();
  await expect(devices).toBeHidden();
});
