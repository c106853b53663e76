/*
 * Drives the setup screen in a browser against a simulated range. One test walks a new owner from
 * an empty list through a rejected form to a first location, the other makes the listing fail and
 * then recover. Each test signs in a tablet of its own, so neither sees what the other created.
 * The workspace controller given to the screen is also the one the test reads and retries
 * directly.
 */
import { expect, it } from 'vitest';
import { ScreenTablet } from '../testing/screen-tablet';
import { WorkspaceSetupScreen } from './workspace-setup-screen';

it('leads a new owner to a first location', async () => {
  const tablet = await ScreenTablet.signedIn('new');
  const { workspace, session } = tablet;
  const screen = await tablet.show(<WorkspaceSetupScreen workspace={workspace} session={session} />);
  // A locator looks the button up at each use, so it can be made before any form is open and
  // serves both forms.
  const save = screen.getByRole('button', { name: 'Сохранить' });
  await expect.element(screen.getByText('Организаций пока нет')).toBeVisible();

  await screen.getByTestId('create-organization-button').click();
  await save.click();
  await expect.element(screen.getByText('Заполните поле')).toBeVisible();
  // The preset zone is that of the browser, so the expected value is computed here and holds on a
  // machine in any zone.
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  await expect.element(screen.getByTestId('organization-timezone-field')).toHaveValue(timeZone);
  await screen.getByTestId('organization-name-field').fill('Новый тир');
  await screen.getByTestId('organization-timezone-field').fill('Asia/Nowhere');
  await save.click();
  await expect.element(screen.getByText('Неизвестный часовой пояс.')).toBeVisible();
  await screen.getByTestId('organization-timezone-field').fill('Europe/Moscow');
  await save.click();

  await expect.element(screen.getByText('Создайте первую точку и укажите её часовой пояс.')).toBeVisible();
  await screen.getByTestId('create-location-button').click();
  // The location form takes over the zone just saved for the organization.
  await expect.element(screen.getByLabelText('Часовой пояс IANA')).toHaveValue('Europe/Moscow');
  await screen.getByTestId('location-name-field').fill('Зал');
  await save.click();
  // Read from the controller and not from the page, so it is polled until the save has come
  // through.
  await expect.poll(() => workspace.location?.name).toBe('Зал');
});

it('says why the locations cannot be read, and tries again', async () => {
  const tablet = await ScreenTablet.signedIn('new');
  const { workspace, session } = tablet;
  const screen = await tablet.show(<WorkspaceSetupScreen workspace={workspace} session={session} />);
  await tablet.play({ fail: { 'organization.list': { status: 503, code: 'temporary_failure', message: 'Позже.' } } });
  // The screen was shown before the fault was set, so the list has to be read once more to meet
  // it.
  await workspace.retry();
  await expect.element(screen.getByText('Позже.')).toBeVisible();
  // The fault stays until it is lifted, and the button would only run into it again.
  await tablet.play({ fail: null });
  await screen.getByRole('button', { name: 'Повторить' }).click();
  await expect.element(screen.getByText('Выберите организацию')).toBeVisible();
});
