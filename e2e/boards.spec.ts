/*
 * Plays two journeys of a technician against the simulated range: taking a board off a location
 * and putting it back, and installing a firmware release on one board. Each test has a world of
 * its own, so what one journey does to a board is not seen by the other.
 */
import { card, expect, tap, test } from './range';

test("a technician looks through a location's boards, detaches one and brings it back", async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('tech');
  await page.getByTestId('location-devices-loc_north').click();
  // A locator is looked up anew at each use, so this one reads the list of the first location and
  // later that of the second.
  const registry = page.getByTestId('range-server-devices');
  await expect(registry.getByText('Привод на обслуживании.')).toBeVisible({ timeout: 15_000 });
  await page.getByRole('button', { name: 'Назад' }).click();

  // A board held by nobody goes to the location where somebody works with the boards when it connects.
  await page.getByTestId('location-devices-loc_arena').click();
  await expect(registry.getByText('Готов')).toHaveCount(4, { timeout: 15_000 });
  const menu = page.getByTestId('server-device-menu-dev_1');
  await menu.click();
  await page.getByRole('menuitem', { name: 'История владения' }).click();
  await expect(page.getByTestId('device-ownership-history-sheet')).toContainText('Север · рубеж 1 → Арена');
  await page.getByRole('button', { name: 'Закрыть' }).click();

  await menu.click();
  await page.getByRole('menuitem', { name: 'Отвязать от этой точки' }).click();
  await page.getByTestId('confirm-server-device-detach').click();
  // The menu has to be gone first. Otherwise the check after adding the board could pass on the
  // row that was there before the detach.
  await expect(menu).toHaveCount(0);
  await page.getByRole('button', { name: 'Добавить на точку' }).click();
  await expect(menu).toBeVisible();
});

test('a technician updates the firmware of a board', async ({ page, range }) => {
  await range.play({ releases: ['boards'] });
  await range.openConsole();
  await range.signIn('tech');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await tap(card(page, 1).getByTestId('firmware-update-button'));
  await page.getByTestId('firmware-release-10.8.0').click();
  // The dialog's text is compared as one string, so each label runs straight into its version.
  await expect(page.getByTestId('firmware-install-dialog')).toContainText('Текущая версия10.7.0Новая версия10.8.0');
  await page.getByTestId('confirm-firmware-install').click();
  await expect(page.getByTestId('snack')).toHaveText('Прошивка 10.8.0 установлена', { timeout: 30_000 });
  await expect(card(page, 1).getByTestId('firmware-update-button')).toHaveCount(0);
  // Lane 2 must still offer the update: installing on one board leaves the other alone.
  await expect(card(page, 2).getByTestId('firmware-update-button')).toBeEnabled();
});
