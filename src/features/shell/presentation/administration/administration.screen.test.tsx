/*
 * Tests the staff and maintenance screens where the network or another console gets in the way.
 * The server is told to lose answers, to refuse or to be out; then the test repeats the action on
 * the screen and checks what was really recorded. A lost answer matters most here: the work may
 * have been done although the screen saw an error, so a repeat must not do it twice. Two helpers
 * sign in and build the controllers, one for the staff and one for a technician at loc_arena.
 */
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { sleep } from '@/core/async';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import { RangeLocationScope } from '@/features/range/domain';
import { RangeMembersController } from '@/features/workspace/application/members-controller';
import type { RangeMember } from '@/features/workspace/domain';
import { ScreenTablet } from '@/features/workspace/testing/screen-tablet';
import { RangeMaintenanceScreen } from './operations/maintenance-screen';
import { RangeMembersSettingsScreen } from './staff/staff-screen';

/**
 * Gives the screen and the test the same members controller, so a test can read or reload the list
 * that the screen shows.
 */
async function showStaff(name: string) {
  const tablet = await ScreenTablet.signedIn(name);
  const { session, workspace, platform } = tablet;
  const members = new RangeMembersController({ session, workspace, clock: platform.clock });
  const screen = await tablet.show(<RangeMembersSettingsScreen members={members} />);
  // Counts instead of looking for one, so that a second invitation to the same address shows up as
  // 2.
  const invited = (email: string) => members.members.filter((member) => member.email === email).length;
  return { tablet, screen, members, invited };
}

it('an invitation whose answer is lost goes out once, and the next one to whom it names', async () => {
  const { tablet, screen, invited } = await showStaff('owner');
  const email = screen.getByTestId('member-invite-email-field');
  const send = screen.getByTestId('member-invite-submit');
  await screen.getByTestId('members-invite-button').click();
  await email.fill('ira@range.test');
  // The next two answers are lost, so the third try is the first one to be confirmed.
  await tablet.play({ lose: { 'member.invite': 2 } });
  await send.click();
  await expect.element(screen.getByTestId('member-invite-error')).toBeVisible();
  // Another role between the tries must not turn the repeat into a second invitation.
  await screen.getByTestId('member-invite-role-operator').click();
  await send.click();
  await expect.element(screen.getByTestId('member-invite-error')).toBeVisible();
  // The address is changed and then put back, so the third try names the same person as the first
  // two and must still count as the same invitation.
  await email.fill('lev@range.test');
  await email.fill('ira@range.test');
  await send.click();
  await expect.element(screen.getByTestId('snack')).toHaveTextContent('Приглашение отправлено на email.');
  // The list may catch up a little after the snack, hence the polling.
  await expect.poll(() => invited('ira@range.test')).toBe(1);
  // A tap that comes at once is taken for the second one on the sheet that has just closed.
  await sleep(500);

  await screen.getByTestId('members-invite-button').click();
  await email.fill('mia@range.test');
  await tablet.play({ lose: { 'member.invite': 1 } });
  await send.click();
  await expect.element(screen.getByTestId('member-invite-error')).toBeVisible();
  // The lost invitation to mia has reached the server all the same. A new address must go out as a
  // new invitation, not as a repeat of the old one, so in the end each of the two has exactly one.
  await email.fill('lev@range.test');
  await send.click();
  await expect.poll(() => [invited('mia@range.test'), invited('lev@range.test')]).toEqual([1, 1]);
});

it('somebody who works at two locations loses none by mistake', async () => {
  const { screen, members } = await showStaff('owner');
  await screen.getByTestId('member-manage-mem_tech').click();
  await expect.element(screen.getByTestId('member-manage-save')).toBeDisabled();
  // An operator is left with one location here, while this technician works at two. That is why
  // the save asks first.
  await screen.getByTestId('member-invite-role-operator').click();
  await screen.getByTestId('member-manage-save').click();
  await expect.element(screen.getByText('Оставить одну точку?')).toBeVisible();
  await screen.getByRole('button', { name: 'Отмена' }).click();
  // Read from the server again, so the check below does not rest on what the form had in memory.
  // Both the role and the two locations must be as before.
  await members.load();
  const technician = members.members.find(({ id }) => id === 'mem_tech');
  expect([technician?.role, technician?.locationIds.length]).toEqual(['technician', 2]);
});

it('a suspension whose answer is lost can be taken back at once', async () => {
  const { tablet, screen } = await showStaff('admin');
  await screen.getByTestId('member-manage-mem_operator').click();
  // The suspension itself may have gone through; only the word of it is missing.
  await tablet.play({ lose: { 'member.suspend': 1 } });
  await screen.getByTestId('member-manage-suspend').click();
  await screen.getByRole('button', { name: 'Заблокировать', exact: true }).click();
  // The way back must be on offer in the same sheet, without closing it or loading the list by
  // hand.
  await screen.getByTestId('member-manage-restore').click();
  await expect.element(screen.getByTestId('member-status-mem_operator')).toHaveTextContent('Активен');
});

it('on a tablet the owner sees that somebody was not suspended', async () => {
  // Taken before the window is resized, to be put back at the end for the tests that follow.
  const { innerWidth, innerHeight } = window;
  await page.viewport(1280, 800);
  const { tablet, screen } = await showStaff('owner');
  await screen.getByTestId('member-manage-mem_operator').click();
  // A real refusal, unlike the lost answers above: the person was not suspended, and the owner has
  // to see that.
  await tablet.play({ fail: { 'member.suspend': { status: 500, code: 'server_error', message: 'Сервер занят.' } } });
  await screen.getByTestId('member-manage-suspend').click();
  await screen.getByRole('button', { name: 'Заблокировать', exact: true }).click();
  await expect.element(screen.getByTestId('member-invite-error')).toHaveTextContent('Сервер занят.');
  // Being on the page is not enough, as the message could lie outside the visible part of a long
  // sheet. At least nine tenths of it must be in view.
  await expect.element(screen.getByTestId('member-invite-error')).toBeInViewport({ ratio: 0.9 });
  await page.viewport(innerWidth, innerHeight);
});

it('a new role leaves the location that another console has given the person meanwhile', async () => {
  const { tablet, screen } = await showStaff('owner');
  await screen.getByTestId('member-manage-mem_operator').click();
  // Only the role is picked in the form. The location is left alone, and that is what lets the
  // other console's choice survive.
  await screen.getByTestId('member-invite-role-technician').click();
  const { session, workspace, platform } = tablet;
  // Shares the session but keeps its own list of members, so it acts as a second console that the
  // open form knows nothing of.
  const elsewhere = new RangeMembersController({ session, workspace, clock: platform.clock });
  // Loads before each look, so both the update and the last check start from what the server has
  // now.
  const operator = async () => {
    await elsewhere.load();
    return elsewhere.members.find(({ id }) => id === 'mem_operator') as RangeMember;
  };
  // Moves the operator to loc_north while the form on the screen still shows the earlier location.
  await elsewhere.updateMember(await operator(), { role: 'operator', locationId: 'loc_north' });

  const save = screen.getByTestId('member-manage-save');
  // The first save meets the change made elsewhere and ends with a message instead of overwriting
  // it.
  await save.click();
  await expect.element(screen.getByTestId('member-invite-error')).toBeVisible();
  // The second save goes through with nothing typed anew: the role comes from the form and the
  // location from the other console.
  await save.click();
  await expect.element(screen.getByTestId('snack')).toHaveTextContent('Роль и точка обновлены.');
  expect(await operator()).toMatchObject({ role: 'technician', locationIds: ['loc_north'] });
});

async function technicianAtWork() {
  const tablet = await ScreenTablet.signedIn('tech');
  const { session, platform } = tablet;
  const scope = new RangeLocationScope({ organizationId: 'org_demo', locationId: 'loc_arena' });
  const operations = new RangeOperationsController({ ...platform, session, scope });
  // Awaited, so a screen is shown with the state of the location already loaded.
  await operations.refresh();
  return { tablet, session, operations };
}

it('a board goes to maintenance once and comes back once though the answers are lost', async () => {
  const { tablet, session, operations } = await technicianAtWork();
  const screen = await tablet.show(<RangeMaintenanceScreen operations={operations} />);
  const board = screen.getByTestId('maintenance-device-dev_1');
  // Asks the server for the records of this one board and keeps their states in the order given,
  // which the checks below expect to start with the newest.
  const works = async () => {
    const { records } = await operations.listDeviceMaintenance();
    return records.filter(({ deviceId }) => deviceId === 'dev_1').map(({ status }) => status);
  };
  // The board may have older records. Comparing with them shows that exactly one was added.
  const before = await works();

  await board.getByRole('button', { name: 'В обслуживание' }).click();
  await screen.getByText('Ремонт', { exact: true }).click();
  // The opening may have been recorded although its answer is lost, so until the state is read
  // again the screen offers neither of the two actions.
  await tablet.play({ lose: { 'device.maintenance.update': 1 } });
  await screen.getByRole('button', { name: 'Открыть обслуживание' }).click();
  // Nobody knows yet whether the board is out of use.
  await expect.element(board.getByRole('button', { name: 'Сервис недоступен' })).toBeDisabled();
  await session.revalidate();
  await screen.getByRole('button', { name: 'Повторить' }).click();
  await expect.element(board.getByRole('button', { name: 'Вернуть в строй' })).toBeEnabled();
  // One new record after the lost answer and the repeat; two would mean that the work was opened
  // twice.
  expect(await works()).toEqual(['open', ...before]);

  // The same loss on the way back, where the danger is closing twice or opening another record.
  await tablet.play({ lose: { 'device.maintenance.update': 1 } });
  await board.getByRole('button', { name: 'Вернуть в строй' }).click();
  await screen.getByRole('button', { name: 'Завершить работы' }).click();
  await expect.element(board.getByRole('button', { name: 'Сервис недоступен' })).toBeDisabled();
  await session.revalidate();
  await screen.getByRole('button', { name: 'Повторить' }).click();
  await expect.element(board.getByRole('button', { name: 'В обслуживание' })).toBeEnabled();
  // The record opened above is now closed, and there is still only one more than at the start.
  expect(await works()).toEqual(['closed', ...before]);
});

it('the works of the boards appear by themselves when the server is back', async () => {
  const { tablet, session, operations } = await technicianAtWork();
  // Set before the screen is shown, so its very first reading of the works fails.
  await tablet.play({ outage: true });
  const screen = await tablet.show(<RangeMaintenanceScreen operations={operations} />);
  const board = screen.getByTestId('maintenance-device-dev_1');
  await expect.element(board.getByRole('button', { name: 'Сервис недоступен' })).toBeDisabled();
  await tablet.play({ outage: null });
  // The test touches nothing on the screen from here on. The session and the location are
  // refreshed, and the screen has to read the works again by itself.
  await session.revalidate();
  await operations.refresh();
  await expect.element(board.getByRole('button', { name: 'В обслуживание' })).toBeEnabled();
});

it('a refused maintenance keeps what was typed, and nothing is promised for a day that is over', async () => {
  const { tablet, operations } = await technicianAtWork();
  const screen = await tablet.show(<RangeMaintenanceScreen operations={operations} />);
  const board = screen.getByTestId('maintenance-device-dev_1');
  const submit = screen.getByRole('button', { name: 'Открыть обслуживание' });
  await board.getByRole('button', { name: 'В обслуживание' }).click();
  await screen.getByText('Ремонт', { exact: true }).click();
  await screen.getByTestId('maintenance-note').fill('Пружина');
  // A day long past: the form must not accept it as the time when the work will be done.
  await screen.getByTestId('maintenance-due').fill('2020-01-01');
  await expect.element(submit).toBeDisabled();
  // The date is optional, so clearing it is enough to make the button work again.
  await screen.getByRole('button', { name: 'Очистить срок' }).click();
  // Set without a number of times, so the refusal has to be lifted by hand further down.
  await tablet.play({ fail: { 'device.maintenance.update': { status: 422, code: 'refused', message: 'Нет.' } } });
  await submit.click();
  await expect.element(screen.getByTestId('snack')).toHaveTextContent('Нет.');

  // Lifts the refusal. The form is then opened again from the board.
  await tablet.play({ fail: {} });
  await board.getByRole('button', { name: 'В обслуживание' }).click();
  // The note has outlived the refused try. The kind of work is not picked again either, so the
  // save below relies on it having been kept too.
  await expect.element(screen.getByTestId('maintenance-note')).toHaveValue('Пружина');
  await submit.click();
  await expect.element(board.getByText('Пружина')).toBeVisible();
});
