/*
 * Walks through the settings as an owner in one long test: people first, then a board, then the
 * log. The log is checked last because its expected entries are the traces of the earlier steps,
 * so adding, removing or reordering a step changes what the end must expect. Each change is
 * awaited on the screen before the next one starts, which keeps the order of the entries certain.
 */
import { expect, tap, test } from './range';

test('an owner invites and suspends people, repairs a board, and finds all of it in the log', async ({
  page,
  range,
}) => {
  // Triples the timeout, as the whole walk is a single test.
  test.slow();
  const snack = page.getByTestId('snack');
  // More than one such button can match while screens lie over each other; the last in the
  // document is taken.
  const back = () => page.getByRole('button', { name: 'Назад' }).last().click();
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: /^Настройки/ }).click();

  await page.getByTestId('members-access-settings').click();
  await page.getByTestId('members-invite-button').click();
  await page.getByTestId('member-invite-email-field').fill('ira@range.test');
  await page.getByTestId('member-invite-location-selector').click();
  await page.getByTestId('member-invite-locations-all').click();
  await page.getByTestId('member-invite-locations-confirm').click();
  await tap(page.getByTestId('member-invite-submit'));
  await expect(snack).toHaveText('Приглашение отправлено на email.');
  expect((await range.lastLetterTo('ira@range.test')).kind).toBe('invitation');
  await expect(page.getByTestId(/^member-card-/).filter({ hasText: 'ira@range.test' })).toContainText('Ожидает входа');

  await page.getByTestId('member-manage-mem_operator').click();
  await page.getByTestId('member-invite-role-technician').click();
  await page.getByTestId('member-manage-save').click();
  await expect(snack).toHaveText('Роль и точка обновлены.');
  await expect(page.getByTestId('member-role-mem_operator')).toHaveText('Техник');
  await page.getByTestId('member-manage-mem_operator').click();
  await page.getByTestId('member-manage-suspend').click();
  await page.getByRole('button', { name: 'Заблокировать', exact: true }).click();
  await expect(page.getByTestId('member-status-mem_operator')).toHaveText('Доступ отключён');
  await back();

  // A locator is looked up only when it is used, so it can be made before its screen is open.
  const board = page.getByTestId('maintenance-device-dev_1');
  await page.getByTestId('maintenance-settings').click();
  await board.getByRole('button', { name: 'В обслуживание' }).click();
  await page.getByText('Ремонт', { exact: true }).click();
  await page.getByRole('button', { name: 'Открыть обслуживание' }).click();
  await expect(board).toContainText('НА СЕРВИСЕ');
  await board.getByRole('button', { name: 'Вернуть в строй' }).click();
  await page.getByRole('button', { name: 'Завершить работы' }).click();
  await expect(board).toContainText('В СТРОЮ');
  await back();

  await page.getByTestId('audit-log-settings').click();
  // Newest first: the return to service was the later step, so it is at index 0 and the sending to
  // service at 1.
  const entries = page.getByTestId(/^audit-event-/);
  await expect(entries.first()).toContainText('Обслуживание привода завершено');
  await expect(entries.nth(1)).toContainText('Привод отправлен на обслуживание');
  // The filter leaves the entries about people, again in reverse: suspended, role changed,
  // invited. The same locator now finds the filtered list.
  await page.getByRole('button', { name: 'Сотрудники', exact: true }).click();
  await expect(entries.first()).toContainText('Доступ сотрудника приостановлен');
  await expect(entries.nth(1)).toContainText('Изменены права сотрудника');
  await expect(entries.nth(2)).toContainText('Приглашение сотруднику отправлено');
  await expect(entries.first()).toContainText('Ольга Орлова');
});
