/*
 * Plays a game on one lane over the browser's Bluetooth and ends it three times, twice with a
 * disturbed radio. The `lane` fixture does the whole approach, from showing the device to choosing
 * it, and hands over the card of the first lane.
 */
import type { Locator } from '@playwright/test';
import { card, expect, type Range, tap } from '../range';
import { bluetoothBrowser, test as bluetoothTest } from './virtual-bluetooth';

/** The first lane, whose board somebody has chosen in the browser's list. */
const test = bluetoothTest.extend<{ lane: Locator }>({
  lane: async ({ page, showDevice, range }, use) => {
    // Comes before the console is opened: the page's Bluetooth is completed by a script that runs
    // only on loading.
    await showDevice('C4:5B:BE:00:00:01', 'Kelo 1');
    await range.openConsole('browser');
    await range.signIn('operator');
    await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
    await page.getByTestId('choose-board').click();
    await use(card(page, 1));
  },
});
test.use({ launchOptions: bluetoothBrowser });
test.setTimeout(180_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

async function playThreeShots(lane: Locator, range: Range): Promise<void> {
  await tap(lane.getByTestId('start-game-button'));
  await expect(lane.getByText('Игра запущена · 20 выстрелов')).toBeVisible();
  // Three shots of 20 leave the 17 awaited below.
  await range.board(1, { fire: 3, intervalMs: 200 });
  await expect(lane.getByText('17', { exact: true })).toBeVisible();
}

test("a game is sold over the browser's own Bluetooth, and ends though the radio loses its Stop", async ({
  lane,
  range,
}) => {
  for (const fault of [{}, { loseWrites: 1 }, { loseAnswers: 1 }]) {
    await playThreeShots(lane, range);
    // Set only now, so that the start and the shots run undisturbed and the fault meets the Stop.
    await range.board(1, fault);
    await tap(lane.getByTestId('stop-game-button'));
    await expect(lane.getByText('Игра завершена · результат сохранён')).toBeVisible({ timeout: 60_000 });
    expect((await range.board(1)).shots).toBe(0);
  }
});
