/*
 * Checks that games and moving targets survive a browser that is closed and started again, a
 * broken link, and Bluetooth being switched off. A `Tablet` owns one browser run at a time; its
 * `start` and `end` may alternate within a test, while the range with its boards and hubs lives
 * on. The `tablet` fixture starts the first run and ends the last, so a test that ends a run must
 * start another. The restart tests run twice, with and without a browser that remembers chosen
 * devices.
 */
import type { BrowserContext, Page } from '@playwright/test';
import { card, expect, type Range, tap } from '../range';
import { bluetoothBrowser, test, VirtualBluetooth } from './virtual-bluetooth';

test.use({ launchOptions: bluetoothBrowser });
test.setTimeout(180_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

const first = 'C4:5B:BE:00:00:01';
const hub = 'C4:5B:BE:00:10:01';
const slow = { timeout: 60_000 };

/** A tablet whose browser is started again and again. `remembers`: it keeps the devices that were chosen. */
class Tablet {
  /**
   * Set by `start` and replaced with every restart: a locator made earlier still belongs to the
   * closed page and must be made again.
   */
  page!: Page;
  bluetooth!: VirtualBluetooth;
  private context!: BrowserContext;
  private readonly range: Range;
  private readonly launch: () => Promise<BrowserContext>;

  constructor(range: Range, launch: () => Promise<BrowserContext>) {
    this.range = range;
    this.launch = launch;
  }

  async start(): Promise<void> {
    this.context = await this.launch();
    // A persistent context usually opens with a page of its own, which is used before a new one is
    // made.
    this.page = this.context.pages()[0] ?? (await this.context.newPage());
    // Must be done before `open`, because the script that completes the page's Bluetooth takes
    // effect only when a page loads.
    this.bluetooth = await VirtualBluetooth.of(this.context, this.page, this.range.radioUrl);
  }

  async open(): Promise<void> {
    await this.range.at(this.page).openConsole('browser');
  }

  async showBoards(): Promise<void> {
    await this.page.getByRole('tab', { name: 'Управление, 2 из 4' }).click(slow);
  }

  async chooseFirstBoard(): Promise<void> {
    // Names the device before the chooser opens, since the chooser is answered only for the device
    // that is wanted.
    await this.bluetooth.show(first, 'Kelo 1');
    await this.open();
    await this.range.at(this.page).signIn('operator');
    await this.showBoards();
    await this.page.getByTestId('choose-board').click();
  }

  async chooseHub(): Promise<void> {
    const screen = this.page.getByTestId('target-hub-screen');
    await screen.getByRole('button', { name: 'Повторить', exact: true }).click(slow);
  }

  async openTarget(): Promise<void> {
    await this.page.getByTestId('hub-target-1').getByRole('button').first().click(slow);
  }

  /** Something else is in front for a moment. */
  async lookElsewhere(): Promise<void> {
    // A second page in front puts the tablet's page in the background without closing it, so its
    // links and state stay.
    const other = await this.context.newPage();
    await other.bringToFront();
    await other.waitForTimeout(1500);
    await other.close();
    await this.page.bringToFront();
  }

  async end(): Promise<void> {
    // The order matters: the page first, then the Bluetooth it used, then the browser.
    await this.page.close();
    await this.bluetooth.end();
    await this.context.close();
  }
}

const tabletTest = test.extend<{ remembers: boolean; tablet: Tablet }>({
  remembers: [true, { option: true }],
  tablet: async ({ playwright, range, remembers, viewport }, use, info) => {
    // Without the second feature the browser forgets chosen devices, and a test has to choose them
    // again after a restart.
    const features = ['WebBluetooth', ...(remembers ? ['WebBluetoothNewPermissionsBackend'] : [])];
    // `args` replaces that of `bluetoothBrowser`, of which the executable remains. The array turns
    // into text joined by commas:
    // `--enable-features=WebBluetooth,WebBluetoothNewPermissionsBackend`.
    const options = { ...bluetoothBrowser, args: [`--enable-features=${features}`], viewport, locale: 'ru-RU' };
    // Every launch of one test uses this same directory, so what the browser stored, such as the
    // session, is there after a restart. That is why no test signs in twice.
    const profile = info.outputPath('profile');
    const tablet = new Tablet(range, () => playwright.chromium.launchPersistentContext(profile, options));
    await tablet.start();
    await use(tablet);
    await tablet.end();
  },
});

for (const remembers of [true, false]) {
  tabletTest.describe(remembers ? 'a browser that remembers its boards' : 'a browser that forgets its boards', () => {
    tabletTest.use({ remembers });

    tabletTest('is started again in the middle of a game, which goes on', async ({ tablet, range }) => {
      await tablet.chooseFirstBoard();
      await tap(card(tablet.page, 1).getByTestId('start-game-button'));
      await expect(card(tablet.page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible();
      await range.board(1, { fire: 3, intervalMs: 200 });
      await expect(card(tablet.page, 1).getByText('17', { exact: true })).toBeVisible();

      await tablet.end();
      // Fired while no browser runs. The board counts on from 17, and the new page has to show 15,
      // which it can only learn from the board.
      await range.board(1, { fire: 2, intervalMs: 200 });
      await tablet.start();
      // A browser that remembers needs the device only within hearing; the other one must have it
      // offered in the chooser and chosen again.
      if (remembers) tablet.bluetooth.bringNear(first);
      else await tablet.bluetooth.show(first, 'Kelo 1');
      await tablet.open();
      await tablet.showBoards();
      if (!remembers) await tablet.page.getByTestId('choose-board').click();
      const lane = card(tablet.page, 1);
      await expect(lane.getByText('15', { exact: true })).toBeVisible(slow);
      await tap(lane.getByTestId('stop-game-button'));
      await expect(lane.getByTestId('start-game-button')).toBeEnabled(slow);
      // The screen alone would not prove it: the board itself must have no shots left.
      expect((await range.board(1)).shots).toBe(0);
    });

    tabletTest('is started again while a target moves, which can still be stopped', async ({ tablet, range }) => {
      await tablet.bluetooth.show(hub, 'Kelo Target KTH-0001');
      await tablet.open();
      await range.at(tablet.page).signIn('tech');
      await tablet.showBoards();
      await tablet.chooseHub();
      await tablet.openTarget();
      await tablet.page.getByTestId('target-1-cycle').click(slow);
      // So many cycles that the target is still busy when the browser is back.
      await tablet.page.getByLabel('Количество циклов').fill('1000');
      await tap(tablet.page.getByTestId('target-1-cycle-start'));
      // Asks the range, not the page, and so also works across the restart.
      const position = async () => (await range.hubs())[0]?.targets[0]?.position;
      await expect.poll(position, slow).toBe('moving');

      await tablet.end();
      await tablet.start();
      if (remembers) tablet.bluetooth.bringNear(hub);
      else await tablet.bluetooth.show(hub, 'Kelo Target KTH-0001');
      await tablet.open();
      await tablet.showBoards();
      if (!remembers) await tablet.chooseHub();
      await tablet.openTarget();
      await tablet.page.getByTestId('target-1-stop').click(slow);
      await expect(tablet.page.getByTestId('target-1-raise')).toBeEnabled(slow);
      await tablet.page.waitForTimeout(2000);
      // A target that went on cycling could be caught at rest by a single look, so 20 looks in a
      // row must find it still.
      for (let look = 0; look < 20; look += 1) expect(await position()).not.toBe('moving');
    });
  });
}

tabletTest(
  'a live gun is blocked soon after its link has broken, whatever the tablet has shown before',
  async ({ tablet, range }) => {
    await tablet.chooseFirstBoard();
    const lane = card(tablet.page, 1);
    // A gun counts as live while its board has shots left.
    const isLive = async () => (await range.board(1)).shots > 0;
    const breakLink = async () => {
      // Matches both buttons, as the first round starts a game and the second resumes the one that
      // was interrupted.
      await tap(lane.getByTestId(/^(start|resume)-game-button$/));
      await expect.poll(isLive, slow).toBe(true);
      await tablet.page.waitForTimeout(2000);
      await range.board(1, { dropLink: true });
      // The tablet takes up to four of them to notice.
      await expect.poll(isLive, { timeout: 10_000, intervals: [100] }).toBe(false);
    };

    // Brings a second board onto the tablet, so the break is tested with more than one device in
    // use.
    await tablet.bluetooth.show('C4:5B:BE:00:00:02', 'Kelo 2');
    await tablet.page.getByTestId('choose-board').click();
    await expect(card(tablet.page, 2).getByTestId('start-game-button')).toBeEnabled(slow);
    await breakLink();
    // The second break comes after the page has been in the background, which must not slow down
    // the blocking.
    await tablet.lookElsewhere();
    await breakLink();
  },
);

tabletTest('Bluetooth is switched off and on in the middle of a game', async ({ tablet, range }) => {
  await tablet.chooseFirstBoard();
  const lane = card(tablet.page, 1);
  await tap(lane.getByTestId('start-game-button'));
  await expect(lane.getByText('Игра запущена · 20 выстрелов')).toBeVisible(slow);
  const isLive = async () => (await range.board(1)).shots > 0;

  // Switching off only makes the devices unheard and the radio absent; the link itself is dropped
  // by the next line.
  await tablet.bluetooth.switch(false);
  await range.board(1, { dropLink: true });
  await expect(tablet.page.getByText('Включите Bluetooth')).toBeVisible(slow);
  await tablet.bluetooth.switch(true);
  // Shots must be gone before the game is resumed; otherwise the last check would pass on a gun
  // that was never blocked.
  await expect.poll(isLive, slow).toBe(false);
  await tap(lane.getByTestId('resume-game-button'));
  await expect.poll(isLive, slow).toBe(true);
});
