import { card, expect, tap, test } from './range';

test('a gun that is live is stopped though the storage of the restarted tablet never answers', async ({
  page,
  range,
}) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await tap(card(page, 1).getByTestId('start-game-button'));
  await expect(card(page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible();

  await page.addInitScript(() => {
    IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest;
  });
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Память планшета не отвечает' })).toBeVisible();
  const gun = page.getByTestId('gun-PLX-0001');
  await expect(gun).toContainText('Может стрелять');
  await gun.getByRole('button', { name: 'Остановить' }).click();
  await expect(gun).toContainText('Заблокировано');
  expect(await range.board(1)).toMatchObject({ shots: 0, timeSeconds: 0 });
});
