/*
 * Drives the whole settings screen in a browser, through the same taps and keys that a person
 * would use. Every test begins with showSettings, which signs a user in on a simulated tablet and
 * builds the controllers over one shared session and platform. The tests then act on the screen,
 * and some also reach behind it through the returned workspace, platform or session to play a
 * refusal, a change of state or a second console. Expectations on elements are awaited, since the
 * screen follows the controllers asynchronously.
 */
import { expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { RangeApiException } from '@/core/api';
import { RangeAppUpdateController } from '@/core/update/app-update-controller';
import { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameProfilesScope } from '@/features/games/domain';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import { RangeLocationScope } from '@/features/range/domain';
import { RangeMembersController } from '@/features/workspace/application/members-controller';
import { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { password, ScreenTablet } from '@/features/workspace/testing/screen-tablet';
import { RangeSettingsScreen } from './range-settings-screen';

/**
 * The name serves twice: it signs the user in and forms the account id of the game profiles, so
 * "owner" gives "usr_owner". The place is fixed to loc_arena, which the tests later expect as the
 * current location.
 */
async function showSettings(name: string) {
  const tablet = await ScreenTablet.signedIn(name);
  const { session, workspace, platform } = tablet;
  const place = { organizationId: 'org_demo', locationId: 'loc_arena' };
  const operations = new RangeOperationsController({ ...platform, session, scope: new RangeLocationScope(place) });
  const scope = new GameProfilesScope({ ...place, accountId: `usr_${name}` });
  const games = new GameProfilesController({ ...platform, session, scope });
  await games.initialize();
  const members = new RangeMembersController({ session, workspace, clock: platform.clock });
  const updates = new RangeAppUpdateController(platform, __UPDATE_ORIGIN__);
  const onDeleteAccount = vi.fn(async (_: string) => {});
  const screen = await tablet.show(
    <RangeSettingsScreen {...{ session, workspace, games, operations, members, updates, onDeleteAccount }} />,
  );
  return { screen, workspace, platform, session, onDeleteAccount };
}

it('an owner adds a location and changes it', async () => {
  const { screen, workspace } = await showSettings('owner');
  await expect.element(screen.getByTestId('locations-settings')).toHaveTextContent('2 точки · адреса и оборудование');
  await screen.getByTestId('locations-settings').click();
  await screen.getByTestId('settings-locations-add').click();
  const name = screen.getByTestId('settings-location-name-field');
  const zone = screen.getByTestId('settings-location-timezone-field');
  const save = screen.getByTestId('settings-location-dialog-save');
  // Saving with an empty name shows the message and keeps the dialog open, so the same fields can
  // be filled in next.
  await save.click();
  await expect.element(screen.getByText('Введите название')).toBeVisible();
  await name.fill('Юг');
  await screen.getByTestId('settings-location-timezone-toggle').click();
  await zone.fill('Europe/Mos');
  await save.click();
  await expect.element(screen.getByText('Такого часового пояса нет в базе IANA')).toBeVisible();
  // The spaces around the zone are part of the test: the stored value is later compared with
  // "Europe/Moscow" exactly, so they must be gone by then.
  await zone.fill(' Europe/Moscow ');

  // Somebody plays at the present location.
  const message = 'Сначала завершите игру.';
  // The guard refuses the change of location, not the creation. Saving is thus two steps, and when
  // the second fails the first one stands: the new location is in the list while loc_arena remains
  // selected.
  workspace.locationChangeGuard = () => Promise.reject(new RangeApiException({ code: 'active_game_exists', message }));
  await save.click();
  await expect.element(screen.getByTestId('snack')).toHaveTextContent(`Точка «Юг» создана, но не выбрана: ${message}`);
  const south = workspace.locations.find((location) => location.name === 'Юг');
  expect([south?.timezone, workspace.location?.id]).toEqual(['Europe/Moscow', 'loc_arena']);

  // With the guard lifted, the location that was created before can be selected without creating
  // it again.
  workspace.locationChangeGuard = undefined;
  await screen.getByTestId(`settings-location-select-${south?.id}`).click();
  await expect.element(screen.getByTestId(`settings-location-badge-${south?.id}`)).toBeVisible();
  await screen.getByTestId(`settings-location-edit-${south?.id}`).click();
  // The locator is resolved anew on each use, so the constant from the creation dialog also finds
  // the button of the editing dialog. It stays disabled until a field differs from what is stored.
  await expect.element(save).toBeDisabled();
  await screen.getByTestId('settings-location-city-field').fill('Сочи');
  await save.click();
  await expect.element(screen.getByTestId(`settings-location-address-${south?.id}`)).toHaveTextContent('Сочи');
});

// Checks both sides of the role: the controls for changing the range are absent from the page, not
// just disabled, while joining by invitation and deleting one's own account still work.
it('an operator changes nothing of the range, but may leave it and join another', async () => {
  const { screen, onDeleteAccount } = await showSettings('operator');
  await expect.element(screen.getByTestId('settings-account-email')).toHaveTextContent('operator@range.test');
  await expect.element(screen.getByTestId('local-games-settings')).not.toBeInTheDocument();
  await screen.getByTestId('locations-settings').click();
  await expect.element(screen.getByTestId('settings-location-current-loc_arena')).toBeVisible();
  await expect.element(screen.getByTestId('settings-locations-add')).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Назад' }).click();

  await screen.getByTestId('accept-invitation-settings').click();
  await screen.getByLabelText('Токен из письма').fill('no-such-invitation');
  // Enter alone must submit the form. The pattern below leaves out the first letter of the word,
  // so it matches with a capital and with a small one. The dialog closes although the invitation
  // was refused.
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByTestId('snack')).toHaveTextContent(/риглашени/);
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();

  await screen.getByTestId('account-privacy-settings').click();
  await screen.getByTestId('account-delete-open').click();
  await screen.getByTestId('account-delete-password').fill(password);
  await screen.getByTestId('account-delete-confirm').click();
  // Polled because the handler may run after the click has returned. The nested array demands
  // exactly one call with the password as its only argument.
  await expect.poll(() => onDeleteAccount.mock.calls).toEqual([[password]]);
});

it('a phone is changed from the keyboard, an address only with the password and a letter', async () => {
  const { screen } = await showSettings('owner');
  const snack = screen.getByTestId('snack');
  const account = screen.getByTestId('settings-account-card');
  await account.click();
  // Nothing has been edited yet, so there is nothing to save.
  await expect.element(screen.getByTestId('account-save-button')).toBeDisabled();
  await screen.getByTestId('account-phone-field').fill('+7 999 123-45-67');
  await userEvent.keyboard('{Enter}');
  await expect.element(snack).toHaveTextContent('Контактные данные сохранены.');
  // The number was typed with spaces and hyphens and comes back without them: "+7 999 123-45-67"
  // becomes "+79991234567".
  await expect.element(screen.getByTestId('settings-account-phone')).toHaveTextContent('+79991234567');

  await account.click();
  await screen.getByTestId('account-email-field').fill(' Olga@range.test');
  await screen.getByTestId('account-save-button').click();
  // The phone was saved above without a password; the question for it comes only now that the
  // address differs.
  await expect.element(screen.getByText('Введите текущий пароль')).toBeVisible();
  await screen.getByTestId('account-current-password-field').fill(password);
  await screen.getByTestId('account-save-button').click();
  await expect.element(snack).toHaveTextContent('Новый email ждёт подтверждения. Ссылка отправлена в письме.');
  const pending = screen.getByTestId('settings-account-pending-email');
  await expect.element(pending).toHaveTextContent('Ждёт подтверждения: olga@range.test');
});

it('the version says while the console would not start without the internet', async () => {
  const { screen, platform } = await showSettings('operator');
  const version = screen.getByTestId('app-version-settings');
  await expect.element(version).not.toHaveTextContent('без интернета');
  // The state is set from outside and the text must follow by itself. The two messages differ by
  // the word "пока", so neither expectation can be met by the text of the other state.
  platform.ownFiles.state = 'loading';
  await expect.element(version).toHaveTextContent('без интернета пульт пока не запустится');
  platform.ownFiles.state = 'incomplete';
  await expect.element(version).toHaveTextContent('без интернета пульт не запустится');
});

it('a new name leaves what another console has changed of the location meanwhile', async () => {
  const { screen, platform, session } = await showSettings('owner');
  await screen.getByTestId('locations-settings').click();
  // A second controller over the same platform and session plays the other console. What it writes
  // reaches the server without passing through the workspace of the screen.
  const elsewhere = new RangeWorkspaceController({ ...platform, session });
  await elsewhere.initialize();
  const moved = { city: 'Тбилиси', address: 'пр. Руставели, 5', timezone: 'Asia/Tbilisi' };
  await elsewhere.updateLocation({ locationId: 'loc_arena', ...moved });

  await screen.getByTestId('settings-location-edit-loc_arena').click();
  await expect.element(screen.getByTestId('settings-location-city-field')).toHaveValue('Тбилиси');
  // The dialog is already open and holds house number 5 when the other console changes it to 7.
  // Only the name is edited here, so saving must send just that; a save of the whole form would
  // bring the 5 back.
  await elsewhere.updateLocation({ locationId: 'loc_arena', address: 'пр. Руставели, 7' });
  await screen.getByTestId('settings-location-name-field').fill('Арена 1');
  await screen.getByTestId('settings-location-dialog-save').click();
  await expect.element(screen.getByTestId('settings-location-name-loc_arena')).toHaveTextContent('Арена 1');
  // The other console has to read again before it can know the new name. The later address key
  // overrides the one spread from moved, so number 7 is expected.
  await elsewhere.retry();
  expect(elsewhere.location).toMatchObject({ name: 'Арена 1', ...moved, address: 'пр. Руставели, 7' });
});

it('a double tap on the account opens its editor and leaves it open', async () => {
  const { screen } = await showSettings('operator');
  await userEvent.dblClick(screen.getByTestId('settings-account-card'));
  // An immediate check could pass while the second tap is still closing the dialog. The pause
  // gives such a closing time to finish before the dialog is looked for.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await expect.element(screen.getByRole('dialog')).toBeVisible();
});
