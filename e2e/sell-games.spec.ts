/*
 * Walks through the sale of games on the lanes: starting, topping up, stopping, and what happens
 * when a gun or the server is missing. The tests act on two sides, with taps and holds in the
 * console and with shots, power and distance on the simulated boards. The numbers on a card link
 * the two, as shots fired on a board have to lower the count on its lane. A game is seen running
 * before the board is disturbed, because otherwise the fault could strike the start instead.
 */
import { card, expect, hold, tap, test } from './range';

test('an operator sells games, tops one up and ends it', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const [first, second] = [card(page, 1), card(page, 2)];

  await tap(first.getByTestId('start-game-button'));
  await expect(first.getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  const told = await page.getByTestId('snack').boundingBox();
  // The lower edge of the message may be at most 60 pixels from the top. Without a box the sum is
  // 999 + 999 = 1998, so a missing message fails too.
  expect((told?.y ?? 999) + (told?.height ?? 999), 'the message stays on the logo bar').toBeLessThanOrEqual(60);
  await range.board(1, { fire: 3, intervalMs: 200 });
  // 20 shots less 3. The exact match keeps longer texts that contain 17 from counting.
  await expect(first.getByText('17', { exact: true })).toBeVisible();

  // A tap starts the default game at once, while a hold opens the choice of games.
  await hold(second.getByTestId('start-game-button'));
  await page.getByRole('button', { name: /^Запустить 20 выстрелов \/ 30 секунд/ }).click();
  await expect(second.getByText('Игра запущена · 20 выстрелов / 30 секунд')).toBeVisible();

  // The stop button has two meanings as well: held, it opens the allowance for more shots, and
  // tapped, as further down, it ends the game.
  await hold(first.getByTestId('stop-game-button'));
  await expect(page.getByTestId('manual-limit-allowance-lane-label')).toHaveText('Рубеж 1');
  await page.getByTestId('manual-limit-shots-quick-5').click();
  await page.getByTestId('confirm-manual-limit-allowance').click();
  // The 5 shots are added to what was left and not to the full game: 17 + 5 = 22.
  await expect(first.getByText('22', { exact: true })).toBeVisible();

  await tap(first.getByTestId('stop-game-button'));
  await expect(first.getByText('Игра завершена · результат сохранён')).toBeVisible();
  await expect(first.getByTestId('start-game-button')).toBeEnabled();
});

test('a gun without power keeps no other lane from selling after everything was stopped', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  for (const lane of [1, 2]) {
    await tap(card(page, lane).getByTestId('start-game-button'));
    await expect(card(page, lane).getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  }
  // Without power the board cannot confirm the stop that follows, so lane 1 stays unconfirmed
  // while lane 2 ends normally.
  await range.board(1, { power: false });
  await page.getByTestId('stop-all-games-button').click();
  await page.getByTestId('confirm-stop-all-games').click();
  await expect(page.getByTestId('snack')).toContainText('Нет связи: рубеж 1.');
  await expect(card(page, 1).getByText('Остановка не подтверждена')).toBeVisible();
  // The point of the test: lane 2 sells again while lane 1 is still unresolved.
  await tap(card(page, 2).getByTestId('start-game-button'));
  await expect(card(page, 2).getByText('Игра запущена · 20 выстрелов')).toBeVisible();
});

test('how long a game that ran out can still be changed is counted down', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  await tap(card(page, 1).getByTestId('start-game-button'));
  await expect(card(page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  // Twenty shots 20 ms apart use up the whole game in about 0.4 seconds, so it runs out without
  // anybody stopping it.
  await range.board(1, { fire: 20, intervalMs: 20 });
  const window = card(page, 1).getByTestId('lane-correction-status');
  // In a hall where nothing else happens.
  for (const left of [27, 26, 25]) {
    // Each number stands for about a second. Playwright's own pauses grow to a second and could
    // step over one, so it looks every 200 ms. A countdown that freezes fails at the next number.
    await expect.poll(() => window.innerText(), { intervals: [200] }).toContain(`осталось ${left}`);
  }
});

test('a game made without the server is sold with one tap', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('owner');
  const play = card(page, 1).getByTestId('start-game-button');
  const boards = page.getByRole('tab', { name: /^Управление/ });
  await boards.click();
  // The board has to be ready before the server goes, so that the outage touches the new game and
  // not the connection.
  await expect(play).toBeEnabled({ timeout: 15_000 });

  await range.play({ outage: true });
  await page.getByRole('tab', { name: /^Настройки/ }).click();
  await page.getByRole('button', { name: /^Игры/ }).click();
  await page.getByTestId('add-game-button').click();
  await page.getByTestId('game-name-field').fill('Вечерняя');
  await page.getByTestId('game-price-field').fill('900');
  await tap(page.getByTestId('save-game-button'));
  // Made the default, the new game is what a plain tap starts. The pattern ties the name at the
  // beginning to the action at the end, so another game's button does not match.
  await page.getByRole('button', { name: /^Вечерняя.*Выбрать по умолчанию$/ }).click();
  await page.getByRole('button', { name: 'Назад' }).click();

  await boards.click();
  await tap(play);
  await expect(card(page, 1).getByText('Игра запущена · Вечерняя')).toBeVisible();
});

test('the owner brings boards of others to this location', async ({ page, range }) => {
  // Boards 6 and 8 are switched on before the console opens: the first is moved here from another
  // location, the second is taken over with a code.
  await range.board(6, { power: true });
  await range.board(8, { power: true });
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  // Serves for both messages. The full text is compared, so the message about the move cannot pass
  // for the one about the handover.
  const told = page.getByTestId('snack');

  await page.getByRole('button', { name: 'Перенести сюда' }).click();
  await expect(page.getByTestId('device-move-confirmation')).toContainText('PLX-0006 закреплён за точкой «Север»');
  await page.getByTestId('confirm-device-move').click();
  await expect(told).toHaveText('Привод перенесён в текущую точку. Номер рубежа сброшен.');

  await page.getByRole('button', { name: 'Получить привод' }).click();
  await page.getByTestId('claim-handover-id').fill('dho_demo');
  await page.getByTestId('claim-code').fill('KELO-DEMO-0001');
  await page.getByTestId('accept-device-handover-submit').click();
  await expect(told).toHaveText('Привод получен и закреплён за текущей точкой. Назначьте рубеж.');
  await expect(page.getByTestId('device-binding-attention-PLX-0008')).toBeHidden();
});

test('a game whose gun does not come back is ended, and the lane sells again when it does', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('operator');
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const lane = card(page, 1);
  await tap(lane.getByTestId('start-game-button'));
  await expect(lane.getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  await range.board(1, { fire: 3, intervalMs: 200 });
  await expect(lane.getByText('17', { exact: true })).toBeVisible();

  // The board keeps its power and is merely out of reach, so the console cannot learn how the game
  // went on.
  await range.board(1, { inRange: false });
  await tap(lane.getByRole('button', { name: 'ЗАВЕРШИТЬ' }));
  // Ending without the board is asked for separately, as the gun cannot confirm it.
  await page.getByTestId('confirm-end-without-board').click();
  await expect(page.getByTestId('snack').getByText('Игра завершена: Рубеж 1')).toBeVisible();

  await range.board(1, { inRange: true });
  // The board comes back with a game that the console has already ended. The lane has to settle
  // that and reconnect before it can sell, hence the longer wait.
  await expect(lane.getByTestId('start-game-button')).toBeEnabled({ timeout: 30_000 });
});
