/*
 * Follows a person through changes of location, the loss of the server, the end of a session and a
 * second window. Faults are switched on in the simulated range in the middle of a journey, and the
 * checks then ask what the console still shows. The order matters throughout: a state is confirmed
 * on the screen before the next fault or step, so that a later check cannot pass on what was there
 * before.
 */
import { card, expect, tap, test } from './range';

test('a person works at a location, at another one, and on without the server', async ({ page, range }) => {
  // Gathers uncaught errors of the page through the whole journey, including the failed change of
  // location and the reload without a server. They are compared at the very end.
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
  // A change that fails halfway must leave the old location selected.
  await isSelected('loc_arena');
  await range.play({ fail: null });
  await page.getByTestId('location-card-action-loc_north').click();
  await isSelected('loc_north');
  await page.getByTestId('location-card-action-loc_arena').click();
  await isSelected('loc_arena');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await expect(page.getByRole('tabpanel', { name: 'Управление' })).toBeVisible();

  // Switched on before the reload, so the console has to start its work from what it has stored.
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

  // The list of locations belongs to none of them.
  await page.getByRole('tab', { name: /^Настройки/ }).click();
  await page.getByTestId('locations-settings').click();
  await tap(page.getByTestId('settings-location-select-loc_north'));
  await expect(page.getByTestId('settings-location-current-loc_north')).toBeVisible();

  // Revoking happens on the server alone. The event below is what makes the console look again.
  await range.play({ session: 'revoke' });
  // The console was in the background and comes back.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(page.getByTestId('login-screen')).toBeVisible();
  await expect(page.getByTestId('settings-locations-list')).toBeHidden();
});

test('a second window waits, and goes on with the games of the first when that is closed', async ({
  page,
  context,
  range,
}) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: /^Управление/ }).click();
  await tap(card(page, 1).getByTestId('start-game-button'));
  await expect(card(page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible();

  // A page of the same context shares the storage of the first, as two windows of one browser do.
  const second = await context.newPage();
  await second.goto(page.url());
  await expect(second.getByText('Пульт уже открыт в другом окне')).toBeVisible();
  // No buttons are there at first in any case. The pause gives a window that takes over too early
  // the time to show some.
  await second.waitForTimeout(2000);
  await expect(second.getByRole('button')).toHaveCount(0);
  await range.board(1, { fire: 3 });
  await expect(card(page, 1).getByText('17', { exact: true })).toBeVisible();

  await page.close();
  await second.getByRole('tab', { name: /^Управление/ }).click();
  // The first window had counted 20 - 3 = 17. A game begun anew would show 20.
  await expect(card(second, 1).getByText('17', { exact: true })).toBeVisible();
  await expect(card(second, 1).getByTestId('stop-game-button')).toBeVisible();
});
