import type { Page } from '@playwright/test';
import { card, expect, test } from './range';

const lanes = [1, 2, 3, 4, 5, 6, 7, 8];

/** The share of the time that the page's main thread works. Other work of the machine does not count. */
async function busyShare(page: Page, forMs: number): Promise<number> {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
  const workedSeconds = async () => {
    const { metrics } = await browser.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
  };
  const before = await workedSeconds();
  await page.waitForTimeout(forMs);
  return ((await workedSeconds()) - before) / (forMs / 1000);
}

test('eight lanes play, and the console is free for the operator', async ({ page, range, viewport }) => {
  test.skip((viewport?.width ?? 0) < 1000, 'A phone shows fewer boards at once.');
  test.setTimeout(120_000);
  await range.equip('loc_arena');
  for (const lane of lanes) await range.board(lane, { power: true });
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: /Управление/ }).click();

  for (const lane of lanes) {
    const play = card(page, lane).getByTestId('start-game-button');
    await expect(play).toBeEnabled({ timeout: 60_000 });
    // The next picture already shows what the tap did.
    const isShown = play.evaluate((button: HTMLElement) => {
      button.click();
      return new Promise((answer) => requestAnimationFrame(() => answer(button.getAttribute('aria-busy'))));
    });
    expect(await isShown).toBe('true');
  }
  for (const lane of lanes) {
    await expect(card(page, lane).getByTestId('stop-game-button')).toBeEnabled({ timeout: 30_000 });
    await range.board(lane, { fire: 18, intervalMs: 400 });
  }
  // About a third, and half of that with React as it is in a release: a tablet four times slower still has time left.
  expect(await busyShare(page, 6000)).toBeLessThan(0.5);
});
