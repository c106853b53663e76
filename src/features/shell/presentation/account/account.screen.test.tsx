/*
 * Drives the account page and the account deletion in a real browser, against a tablet that is
 * signed in under a demo name. Each test taps, types or pulls as a person would, then reads the
 * cards, the snack or the controllers. The tablet sits in a module variable, so a test must sign
 * in before it uses the touch or server helpers. The server's refusals are set through
 * `tablet.play`, and the location guard is set on the workspace directly.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { RangeApiException } from '@/core/api';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import { RangeLocationScope } from '@/features/range/domain';
import { password, ScreenTablet } from '@/features/workspace/testing/screen-tablet';
import { RangeAccountPrivacyScreen } from './account-privacy-screen';
import { RangeAccountScreen } from './account-screen';

let tablet: ScreenTablet;

/** A finger on the glass, as the browser itself reports it. */
async function pullDown(pixels: number): Promise<void> {
  // The end of a touch is sent with no points at all, since the finger has left the glass. The
  // check is for undefined, so a y of 0 would still count as a point.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
    cdp().send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] });
  await touch('touchStart', 300);
  // Moves in steps of 20 from where the finger landed: a pull of 40 reports 300, 320 and 340, and
  // a pull of 200 ends at 500.
  for (let y = 0; y <= pixels; y += 20) await touch('touchMove', 300 + y);
  await touch('touchEnd');
}

describe('the account screen', () => {
  const openDevices = vi.fn();
  const onLogout = vi.fn(async () => {});

  // Signs in and shows the page at loc_arena. It also hands back `account`, with which a test can
  // draw the page again for another location.
  async function showAccount(name: string) {
    tablet = await ScreenTablet.signedIn(name);
    const { session, workspace, platform } = tablet;
    // Makes a new operations controller for each call, as the page expects from its parent after a
    // change of location.
    const account = (locationId: string) => {
      const scope = new RangeLocationScope({ organizationId: 'org_demo', locationId });
      const operations = new RangeOperationsController({ ...platform, session, scope });
      const actions = { openDevices, onLogout, logoutAllowed: true, logoutInProgress: false };
      return session.user && <RangeAccountScreen {...{ ...actions, user: session.user, workspace, operations }} />;
    };
    return { screen: await tablet.show(account('loc_arena')), account, workspace };
  }

  // The two mocks are shared by the tests of this block. Clearing drops the recorded calls but
  // keeps the resolved answer of `onLogout`.
  beforeEach(() => {
    openDevices.mockClear();
    onLogout.mockClear();
  });

  it('changes the location, and says why it may not be left', async () => {
    const { screen, workspace } = await showAccount('owner');
    const north = screen.getByTestId('location-card-action-loc_north');
    await expect.element(screen.getByTestId('account-role')).toHaveTextContent('Владелец');

    // A placeholder until the guard is called; the promise below then puts its own reject here.
    let refuse = (_: Error) => {};
    // The guard neither agrees nor refuses until the test says so, which holds the change midway
    // long enough to look at the cards.
    workspace.locationChangeGuard = () => new Promise((_, reject) => (refuse = reject));
    await north.click();
    await expect.element(screen.getByTestId('location-card-loc_north')).toHaveTextContent('ВЫБИРАЕМ');
    // An edit is barred on the other card too, because a change under way takes the actions from
    // the whole list.
    await expect.element(screen.getByTestId('location-edit-loc_arena')).toBeDisabled();
    refuse(new RangeApiException({ code: 'active_game_exists', message: 'Идёт игра.' }));
    await expect.element(screen.getByTestId('snack')).toHaveTextContent('Идёт игра.');
    // With the pending id gone, the selection falls back to the location that the workspace never
    // left.
    await expect.element(screen.getByTestId('location-card-loc_arena')).toHaveTextContent('ВЫБРАНА');

    workspace.locationChangeGuard = undefined;
    await north.click();
    await expect.element(screen.getByTestId('location-card-loc_north')).toHaveTextContent('ВЫБРАНА');
  });

  it('shows the boards of another location only once the console works there', async () => {
    const { screen, account, workspace } = await showAccount('tech');
    // Nobody draws the page again here, so its controller still belongs to loc_arena after the
    // change. The page waits briefly for a new one, then asks for a second tap instead of showing
    // the wrong boards.
    await screen.getByTestId('location-devices-loc_north').click();
    await expect.element(screen.getByTestId('snack')).toHaveTextContent('Точка выбрана. Откройте привода ещё раз.');
    expect(workspace.location?.id).toBe('loc_north');
    expect(openDevices).not.toHaveBeenCalled();

    // Plays the parent's part: the page now gets the controller of loc_north. The next tap needs
    // no change of location and can open the boards directly.
    await tablet.redraw(screen, account('loc_north'));
    await screen.getByTestId('location-devices-loc_north').click();
    // The boards open after an awaited step, so the first call may not be there yet; the optional
    // access gives undefined until it is.
    await expect.poll(() => openDevices.mock.calls[0]?.[0].scope.locationId).toBe('loc_north');
  });

  it('offers an operator neither boards nor changes, and asks before the sign-out', async () => {
    const { screen } = await showAccount('operator');
    await expect.element(screen.getByTestId('location-card-loc_arena')).toHaveTextContent('3 привода');
    // The number of boards stays readable for an operator; only the button around it is gone.
    await expect.element(screen.getByTestId('location-devices-loc_arena')).not.toBeInTheDocument();
    await expect.element(screen.getByTestId('location-edit-loc_arena')).not.toBeInTheDocument();

    await screen.getByTestId('account-logout-button').click();
    await screen.getByTestId('account-logout-cancel').click();
    expect(onLogout).not.toHaveBeenCalled();
    // Only the next call is refused. It is set after the check above, which has shown that
    // cancelling does not use it up.
    onLogout.mockRejectedValueOnce(new Error('A board does not answer.'));
    await screen.getByTestId('account-logout-button').click();
    await screen.getByTestId('account-logout-confirm').click();
    await expect.element(screen.getByTestId('snack')).toHaveTextContent('Не удалось безопасно завершить сеанс.');
  });

  it('edits a location', async () => {
    const { screen } = await showAccount('admin');
    await screen.getByTestId('location-edit-loc_arena').click();
    const name = screen.getByTestId('location-edit-name');
    const address = screen.getByTestId('location-edit-address');
    const save = screen.getByTestId('location-edit-save');
    // Spaces at the ends are cut before the comparison, so this is still the old name and there is
    // nothing to save.
    await name.fill(' Арена ');
    await expect.element(save).toBeDisabled();
    // A lone space is cut to an empty name. That differs from the old one, so the button works,
    // and the check on saving is what stops it.
    await name.fill(' ');
    await save.click();
    await expect.element(screen.getByText('Введите название')).toBeVisible();

    await name.fill('Основной зал');
    // One refusal only: the first save fails and the second, with no further setup, goes through.
    await tablet.play({ fail: { 'location.update': { status: 409, code: 'any', message: 'Занято.', times: 1 } } });
    await save.click();
    await expect.element(screen.getByTestId('location-edit-submit-error')).toHaveTextContent('Занято.');
    // Typing in a field takes the old refusal away. The emptied address is also part of the second
    // save.
    await address.fill('');
    await expect.element(screen.getByTestId('location-edit-submit-error')).not.toBeInTheDocument();
    await save.click();
    await expect.element(name).not.toBeInTheDocument();
    // The line still has Москва in it although the address was emptied, so the card's address line
    // holds more than the field that the form edits.
    await expect.element(screen.getByTestId('location-card-loc_arena')).toHaveTextContent(/Основной зал.*Москва/);
  });

  it('shows what others have changed when it is pulled down', async () => {
    const { screen, workspace } = await showAccount('owner');
    // The spy lets the calls through, so the page gets real answers while they are being recorded.
    const answer = vi.spyOn(tablet.session, 'authorizedGet');
    // Too short a pull must not ask the server for anything; the longer one below must.
    await pullDown(40);
    expect(answer).not.toHaveBeenCalledWith('organization.list');
    await pullDown(200);
    await expect.element(screen.getByLabelText('Обновление')).toBeVisible();
    await expect.element(screen.getByLabelText('Обновление')).not.toBeInTheDocument();
    expect(answer).toHaveBeenCalledWith('organization.list');
    expect(workspace.state).toBe('ready');
  });

  it('leaves room for the keyboard', async () => {
    const { screen } = await showAccount('admin');
    await page.viewport(360, 800);
    await screen.getByTestId('location-edit-loc_arena').click();
    await screen.getByTestId('location-edit-address').fill('ул. Новая, 1');
    // A lower window stands for the keyboard taking its share of the screen.
    await page.viewport(360, 420);
    // Matched from end to end, because the long label also begins with this word and would pass a
    // looser check.
    await expect.element(screen.getByTestId('location-edit-save')).toHaveTextContent(/^Сохранить$/);
    await expect.element(screen.getByTestId('location-edit-address')).toBeInViewport();
    await screen.getByTestId('location-edit-keyboard-hide').click();
    await page.viewport(360, 800);
    await expect.element(screen.getByTestId('location-edit-cancel')).toBeVisible();
    // Leaves a known window size for the tests that follow.
    await page.viewport(412, 915);
  });
});

// Three tries in order: no password, a wrong one, the right one. The session must outlive the
// first two, and only the last may sign the person out.
it('an account is deleted by its password only', async () => {
  tablet = await ScreenTablet.signedIn('operator');
  const screen = await tablet.show(
    <RangeAccountPrivacyScreen onDelete={(typed) => tablet.session.deleteAccount(typed)} />,
  );
  await screen.getByTestId('account-delete-open').click();
  const confirm = screen.getByTestId('account-delete-confirm');
  await confirm.click();
  await expect.element(screen.getByText('Введите текущий пароль')).toBeVisible();
  await screen.getByTestId('account-delete-password').fill('wrong');
  await confirm.click();
  await expect.element(screen.getByText('Неверный текущий пароль.')).toBeVisible();
  expect(tablet.session.state).toBe('signedIn');
  await screen.getByTestId('account-delete-password').fill(password);
  await confirm.click();
  await expect.element(screen.getByTestId('snack')).toHaveTextContent('Аккаунт удалён.');
  expect(tablet.session.state).toBe('signedOut');
});
