/*
 * Drives the statistics page of the console in a browser, signed in as an owner of a simulated
 * range. The first test walks through a day, a game and a location, then takes the server away and
 * brings it back. The second fills a whole month with games and checks that leafing there reads no
 * list of games anew and that scrolling draws few rows. Both listen to the traffic through
 * followRequests, whose array goes on filling while the test runs, so where it is emptied decides
 * what a later check proves.
 */
import type { Page } from '@playwright/test';
import { expect, test } from './range';

test('an owner sees how the day went, leafs back, opens a game, and keeps an overview without the server', async ({
  page,
  range,
}) => {
  // To lose the server and to find it again takes its time.
  test.setTimeout(120_000);
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: 'Статистика, 3 из 4' }).click();
  const section = page.getByTestId('statistics-games-section');
  await expect(section).toBeVisible({ timeout: 20_000 });
  await expect(page.getByTestId('statistics-location-filter-value')).toHaveText('Все точки');
  await expect(page.getByTestId('statistics-refresh-progress')).toBeHidden();
  // Listening starts once the first load has ended, so the stats.summary awaited below comes from
  // the second click on the same tab.
  const asked = followRequests(page);
  await page.getByRole('tab', { name: 'Статистика, 3 из 4' }).click();
  await expect.poll(() => asked).toContain('stats.summary');

  await page.getByTestId('statistics-calendar-previous').click();
  await expect(page.getByTestId('statistics-revenue-RUB')).toBeVisible();
  const games = Number(await page.getByTestId('statistics-games-count').textContent());
  await expect(page.getByTestId('statistics-games-metric-card')).toContainText(`${games}`);

  const row = page.getByTestId(/^statistics-game-row-/).first();
  await expect(row).toContainText(/\d+ мин \d\d сек/);
  await row.click();
  const sheet = page.getByTestId('statistics-game-detail-sheet');
  await expect(sheet.getByTestId('statistics-game-revenue-value')).toContainText('RUB');
  await expect(sheet.getByTestId(/^statistics-game-detail-lane-/).first()).toContainText('Серийный номер');
  await sheet
    .getByTestId(/^statistics-game-shot-relation-/)
    .first()
    .scrollIntoViewIfNeeded();
  // The open sheet counts as a step in the browser's history: going back closes it and leaves the
  // statistics in place.
  await page.goBack();
  await expect(sheet).toBeHidden();

  await page.getByTestId('statistics-location-filter').click();
  await page.getByTestId('statistics-location-option-loc_north').click();
  await expect(page.getByTestId('statistics-location-filter-value')).toHaveText('Север');

  // The button must be usable before the server goes; the month is then asked for during the
  // outage, which is what brings up the notice.
  await expect(page.getByRole('button', { name: 'Месяц' })).toBeEnabled();
  await range.play({ outage: true });
  await page.getByRole('button', { name: 'Месяц' }).click();
  await expect(page.getByTestId('statistics-offline-notice')).toBeVisible({ timeout: 30_000 });
  await range.play({ outage: false });
  await expect(page.getByTestId('statistics-offline-notice')).toBeHidden({ timeout: 30_000 });
  await expect(page.getByTestId(/^statistics-game-row-/).first()).toBeVisible();
});

/** Midnight in Moscow on the first day of the month so many months ago. */
function firstDay(monthsAgo: number): Date {
  // Moves the clock three hours on, so that the UTC getters read the Moscow calendar: 31 May 22:30
  // UTC already counts as June.
  const moscow = new Date(Date.now() + 3 * 3_600_000);
  // Hour -3 is midnight in Moscow, so June begins at 31 May 21:00 UTC. A month below zero rolls
  // back too: one month before January is December of the year before.
  return new Date(Date.UTC(moscow.getUTCFullYear(), moscow.getUTCMonth() - monthsAgo, 1, -3));
}

/** Names what the page asks the range server for: "game.list 100" is a page of 100 games, as only the statistics read. */
function followRequests(page: Page): string[] {
  const asked: string[] = [];
  page.on('request', (request) => {
    const { searchParams } = new URL(request.url());
    // An action without a limit stands alone, as in "stats.summary"; a request with neither, such
    // as one for a script, leaves an empty string.
    asked.push([searchParams.get('action'), searchParams.get('limit')].filter(Boolean).join(' '));
  });
  return asked;
}

/** Scrolls through all of the list and gives the most rows that stood there at one time. */
function scrollThrough(page: Page): Promise<number> {
  // The function runs inside the page, so it can use nothing from the test around it and hands
  // back only a number.
  return page.getByTestId('statistics-games-section').evaluate(async (section) => {
    let scroller = section.parentElement;
    // Climbs to the nearest ancestor whose content is taller than its own box.
    while (scroller && scroller.scrollHeight <= scroller.clientHeight) scroller = scroller.parentElement;
    if (!scroller) throw new Error('The list does not scroll.');
    let most = 0;
    // The one pixel of slack lets the loop end where the scroll position is a fraction. The height
    // is read anew at each turn, as it may change while rows are drawn.
    while (scroller.scrollTop + scroller.clientHeight < scroller.scrollHeight - 1) {
      scroller.scrollTop += 5 * scroller.clientHeight;
      // Waits for a frame, so that the list can react to the jump of five screens before its rows
      // are counted.
      await new Promise(requestAnimationFrame);
      most = Math.max(most, document.querySelectorAll('[data-testid^="statistics-game-row-"]').length);
    }
    return most;
  });
}

test('a month of 200 games a day opens at once when leafed to, and only what is in sight is drawn and asked for', async ({
  page,
  range,
  viewport,
}) => {
  test.skip((viewport?.width ?? 0) < 1000, 'One such month is enough.');
  test.setTimeout(180_000);
  // Even a February of 28 days gives 5600 games, hence the limit of 5500 below.
  await range.playBusyDays('loc_arena', firstDay(1), firstDay(0), 200);
  const asked = followRequests(page);
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: /Статистика/ }).click();
  const count = page.getByTestId('statistics-games-count');
  await expect(count).toBeVisible({ timeout: 60_000 });
  await page.getByRole('button', { name: 'Месяц' }).click();
  await expect(page.getByRole('button', { name: 'Месяц', pressed: true })).toBeVisible({ timeout: 60_000 });
  // The neighbours are there when the list of games has not been read for some time.
  await expect
    .poll(
      async () => {
        // Each round forgets what was asked and listens for three seconds, so the poll ends after
        // the first such pause without a page of games.
        asked.length = 0;
        await page.waitForTimeout(3000);
        return asked;
      },
      { timeout: 90_000 },
    )
    .not.toContain('game.list 100');

  // From here on, a page of games in the array could only have been asked for after leafing.
  asked.length = 0;
  await page.getByTestId('statistics-calendar-previous').click();
  await expect.poll(async () => Number(await count.textContent())).toBeGreaterThan(5500);
  expect(asked).not.toContain('game.list 100');

  asked.length = 0;
  expect(await scrollThrough(page)).toBeLessThan(100);
  await expect(page.getByTestId(/^statistics-game-row-/).last()).toContainText(/\d+ мин \d\d сек/);
  expect(asked).not.toContain('game.list 100');
  // Shots may be read while scrolling, but in far fewer requests than there are games.
  expect(asked.filter((action) => action === 'stats.shots 500').length).toBeLessThan(200);
});
