import type { CDPSession, ElementHandle, Page } from '@playwright/test';
import { card, expect, test } from './range';

const lanes = [1, 2, 3, 4, 5, 6, 7, 8];

/** What the page asks of the processor. Only its own work counts, so that a busy machine changes little. */
class MainThread {
  private readonly browser: CDPSession;

  private constructor(browser: CDPSession) {
    this.browser = browser;
  }

  static async of(page: Page): Promise<MainThread> {
    const browser = await page.context().newCDPSession(page);
    await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
    return new MainThread(browser);
  }

  async slowDown(rate: number): Promise<void> {
    await this.browser.send('Emulation.setCPUThrottlingRate', { rate });
  }

  /** Milliseconds of work during `act`. */
  async workOf(act: () => Promise<unknown>): Promise<number> {
    const before = await this.workedMs();
    await act();
    return (await this.workedMs()) - before;
  }

  /** How many components React draws during `act`. However busy the machine is, it never draws more. */
  async drawnDuring(act: () => Promise<unknown>): Promise<number> {
    await this.browser.send('Profiler.enable');
    await this.browser.send('Profiler.startPreciseCoverage', { callCount: true });
    await act();
    const { result } = await this.browser.send('Profiler.takePreciseCoverage');
    await this.browser.send('Profiler.disable');
    const functions = result.flatMap((script) => script.functions);
    return functions.find(({ functionName }) => functionName === 'renderWithHooks')?.ranges[0]?.count ?? Number.NaN;
  }

  private async workedMs(): Promise<number> {
    const { metrics } = await this.browser.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN);
  }
}

/** Taps the game button. The next picture must already show that something is done. */
async function tap(button: ElementHandle<HTMLElement>): Promise<void> {
  const isShown = button.evaluate((element) => {
    element.click();
    return new Promise((answer) => requestAnimationFrame(() => answer(element.getAttribute('aria-busy'))));
  });
  expect(await isShown).toBe('true');
}

/** Looked for before the tap: in a page that is slowed down that takes longer than the answer. */
async function gameButton(page: Page, lane: number, k: string): Promise<ElementHandle<HTMLElement>> {
  const button = card(page, lane).getByTestId(k);
  await expect(button).toBeEnabled({ timeout: 60_000 });
  return (await button.elementHandle()) as ElementHandle<HTMLElement>;
}

test('eight lanes play, and a tablet four times slower answers at once', async ({ page, range, viewport }) => {
  test.skip((viewport?.width ?? 0) < 1000, 'A phone shows fewer boards at once.');
  test.setTimeout(120_000);
  await range.equip('loc_arena');
  for (const lane of lanes) await range.board(lane, { power: true });
  await range.openConsole();
  await range.signIn('owner');
  await page.getByRole('tab', { name: /Управление/ }).click();
  for (const lane of lanes) await tap(await gameButton(page, lane, 'start-game-button'));
  const stops = await Promise.all(lanes.map((lane) => gameButton(page, lane, 'stop-game-button')));

  const thread = await MainThread.of(page);
  // The console was only just opened: the hub, its targets and the starts are drawn first, and once.
  await expect.poll(() => thread.drawnDuring(() => page.waitForTimeout(1000))).not.toBeGreaterThan(500);
  for (const lane of lanes) await range.board(lane, { fire: 18, intervalMs: 400 });
  // Ten pictures a second, in each what the shots have changed. The targets beside the boards alone are five hundred.
  expect(await thread.drawnDuring(() => page.waitForTimeout(2000))).toBeLessThan(3000);
  await thread.slowDown(4);
  const seconds: number[] = [];
  for (let second = 0; second < 4; second += 1) seconds.push(await thread.workOf(() => page.waitForTimeout(1000)));
  const answers: number[] = [];
  for (const stop of stops) answers.push(await thread.workOf(() => tap(stop)));
  // Whatever else the machine does can only add to them. Alone it measures about 400 and 50; other journeys run beside it.
  expect(Math.min(...seconds)).toBeLessThan(1000);
  expect(Math.min(...answers)).toBeLessThan(300);
});
