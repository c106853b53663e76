/*
 * Checks that a gun can still be stopped after the tablet restarts and its browser storage fails.
 * Each trouble becomes a test of its own: a game is started, the storage is broken, and the page
 * is loaded again.
 */
import type { Page } from '@playwright/test';
import { card, expect, tap, test } from './range';

const troubles: readonly (readonly [string, string, (page: Page) => Promise<unknown>])[] = [
  [
    'the storage of the restarted tablet never answers',
    'Память планшета не отвечает',
    (page) =>
      page.addInitScript(() => {
        // The request is a bare event target on which no event ever fires, so opening hangs
        // instead of failing.
        IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest;
      }),
  ],
  [
    'the games of the restarted tablet cannot be opened',
    'Подготовьте автономную работу',
    (page) => page.context().route(/sqlite-worker/, (route) => route.abort()),
  ],
];

for (const [trouble, title, cause] of troubles) {
  test(`a gun that is live is stopped though ${trouble}`, async ({ page, range }) => {
    await range.openConsole();
    await range.signIn('operator');
    await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
    await tap(card(page, 1).getByTestId('start-game-button'));
    await expect(card(page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible();

    // Both causes act on what is loaded afterwards, so the game starts undisturbed and only the
    // reload meets the trouble.
    await cause(page);
    await page.reload();
    await expect(page.getByRole('heading', { name: title })).toBeVisible();
    const gun = page.getByTestId('gun-PLX-0001');
    await expect(gun).toContainText('Может стрелять');
    await gun.getByRole('button', { name: 'Остановить' }).click();
    await expect(page.getByText('Оружие заблокировано: PLX-0001')).toBeVisible();
    expect(await range.board(1)).toMatchObject({ shots: 0, timeSeconds: 0 });
  });
}
