/*
 * Builds the console for production, hosts it locally and opens it in a Chromium whose profile
 * outlives a restart, to check what the service worker and the stored data make possible without a
 * network. The page's calls to the API origin are caught in the browser and passed on to the
 * simulated range, or aborted while the tablet is cut off. A release has to be published before
 * the console starts, because publishing sets the address that is opened. The tests wait for the
 * service worker before they rely on its files, and the fixture closes and deletes everything
 * afterwards.
 */
import { spawnSync } from 'node:child_process';
import { renameSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { type BrowserContext, test as base, chromium, type Page } from '@playwright/test';
import { type PreviewServer, preview } from 'vite';
import { findChromium } from '../scripts/chromium.js';
import { developmentTrustedKeysJson } from '../simulator/keys.ts';
import { VirtualBluetooth } from './bluetooth/virtual-bluetooth';
import { card, expect, password, tap } from './range';

/**
 * The API origin is built into the console and is also the pattern that startConsole intercepts,
 * so both have to come from here. With two different values the console's calls would pass the
 * interception by.
 */
const servers = { KELO_API_ORIGIN: 'https://range.example', KELO_UPDATE_ORIGIN: 'https://update.example' };
const bootWord = { KELO_TARGET_BOOT_WORD: 'demo' };

/** A release as a range hosts it, and one tablet that keeps its storage when the browser is closed. */
class Tablet {
  readonly folder: string;
  private readonly rangeOrigin: string;
  private readonly world: string;
  private host: PreviewServer | undefined;
  /**
   * Empty until the first publish. It is kept after cutOff, because the service worker and the
   * storage belong to this origin and a restarted console must open the same one.
   */
  address = '';
  /**
   * Governs the calls to the API alone. The host of the console is cut off by closing it.
   */
  private isOnline = true;
  private browser: BrowserContext | undefined;
  private bluetooth: VirtualBluetooth | undefined;

  constructor(folder: string, rangeOrigin: string, world: string) {
    this.folder = folder;
    this.rangeOrigin = rangeOrigin;
    this.world = world;
  }

  /**
   * The first call also starts the host. A later one replaces the files under the running host, so
   * the origin stays and the browser finds a new version of the same site. After cutOff the host
   * would get a new port, which is another origin to the browser, with no storage or service
   * worker of the old one.
   */
  async publish(build: string): Promise<void> {
    const release = `${this.folder}/release`;
    // Later entries win over process.env, so a NODE_ENV set by the test run does not reach the
    // build.
    const env = {
      ...process.env,
      ...servers,
      ...bootWord,
      NODE_ENV: 'production',
      KELO_BUILD_NUMBER: build,
      KELO_OFFLINE_TRUSTED_KEYS_JSON: developmentTrustedKeysJson(),
    };
    // Blocks until the build has ended, so the host never starts on a half-written folder. The
    // output of a failed build becomes the message of the assertion below.
    const built = spawnSync('npx', ['vite', 'build', '--bypass-lock', '--outDir', release, '--emptyOutDir'], {
      env,
      encoding: 'utf8',
    });
    expect(built.status, built.stderr).toBe(0);
    if (this.host) return;
    this.host = await preview({
      configFile: false,
      build: { outDir: release },
      preview: { port: 0 },
      logLevel: 'error',
    });
    this.address = `http://localhost:${(this.host.httpServer.address() as AddressInfo).port}`;
  }

  /** From now on neither the host of the console nor the range's server can be reached. */
  async cutOff(): Promise<void> {
    // Set before the host closes, so that a call made while it is closing is already refused.
    this.isOnline = false;
    await this.host?.close();
    this.host = undefined;
  }

  /** The range's server can be reached again. */
  reconnect(): void {
    // The host stays closed. A console that is open goes on with the files it has, and just its
    // calls to the API get through again.
    this.isOnline = true;
  }

  /** The games that the server has of today's play with the tablet, by their state. */
  async gamesOnServer(since: number): Promise<string[]> {
    // Asked from the test process and not through the page, so it answers while the tablet is cut
    // off too. Games that started before `since` are left out.
    const answer = await fetch(`${this.rangeOrigin}/__range/state`, { headers: { 'x-range-world': this.world } });
    const { games } = (await answer.json()) as { games: { status: string; startedAt: number }[] };
    return games.filter(({ startedAt }) => startedAt >= since).map(({ status }) => status);
  }

  /**
   * Goes to the range directly, as a shot needs no internet: it works after cutOff as well. Three
   * shots take a game of 20 down to 17.
   */
  async fire(shots: number): Promise<void> {
    await fetch(`${this.rangeOrigin}/__range/boards/PLX-0001`, {
      method: 'POST',
      headers: { 'x-range-world': this.world, 'content-type': 'application/json' },
      body: JSON.stringify({ fire: shots, intervalMs: 200 }),
    });
  }

  /**
   * Restarts the tablet: the old browser is closed first, since two cannot share one profile
   * folder. The same folder is opened again, so the session, the stored games and the service
   * worker survive. The page is loaded last, when the interception and the virtual radio are
   * already in place.
   */
  async startConsole(): Promise<Page> {
    await this.bluetooth?.end();
    await this.browser?.close();
    this.browser = await chromium.launchPersistentContext(`${this.folder}/profile`, {
      executablePath: findChromium(),
      locale: 'ru-RU',
      timezoneId: 'Europe/Moscow',
      viewport: { width: 1280, height: 800 },
      args: ['--enable-features=WebBluetooth'],
    });
    await this.browser.route(`${servers.KELO_API_ORIGIN}/**`, async (route) => {
      // An aborted request looks to the page like a lost network, not like an error answered by
      // the server.
      if (!this.isOnline) return route.abort();
      const { pathname, search } = new URL(route.request().url());
      const headers = { ...route.request().headers(), 'x-range-world': this.world };
      // The console may be closed meanwhile.
      const answer = await route.fetch({ url: this.rangeOrigin + pathname + search, headers }).catch(() => undefined);
      // The page comes from localhost and asks another origin, so without this header the browser
      // would withhold the answer from it.
      const allowed = { ...answer?.headers(), 'access-control-allow-origin': '*' };
      await route.fulfill({ response: answer, headers: allowed }).catch(() => undefined);
    });
    // A persistent context normally opens with a page. A new one is made just where the list is
    // empty.
    const [page = await this.browser.newPage()] = this.browser.pages();
    // Replacing "http" serves both schemes: http becomes ws, and https becomes wss.
    const radio = `${this.rangeOrigin.replace('http', 'ws')}/__range/radio?world=${this.world}`;
    this.bluetooth = await VirtualBluetooth.of(this.browser, page, radio);
    await this.bluetooth.show('C4:5B:BE:00:00:01', 'Kelo 1');
    await page.goto(this.address);
    return page;
  }

  /**
   * The folder holds the profile and the release, so it is deleted after the browser and the host
   * have let go of it. A host that cutOff has already closed is skipped.
   */
  async putAway(): Promise<void> {
    await this.bluetooth?.end();
    await this.browser?.close();
    await this.cutOff();
    rmSync(this.folder, { recursive: true, force: true });
  }
}

const test = base.extend<{ tablet: Tablet }>({
  tablet: async ({ baseURL }, use, info) => {
    // The time in the world's name gives a repeated run of the same test a fresh range.
    const tablet = new Tablet(info.outputPath('tablet'), baseURL ?? '', `${info.testId}-${Date.now()}`);
    await use(tablet);
    await tablet.putAway();
  },
});

async function signIn(page: Page): Promise<void> {
  await page.getByTestId('login-field').fill('operator@range.test');
  await page.getByTestId('password-field').fill(password);
  await page.getByTestId('login-submit').click();
}

/**
 * Waits until a service worker is active. The registration cannot be carried out of the page,
 * hence the `void`. Without any worker this never settles and the test runs into its timeout.
 */
const whole = (page: Page) => page.evaluate(async () => void (await navigator.serviceWorker.ready));

// Building a release takes its time.
test.setTimeout(180_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same build runs on both.');

test('a tablet that was restarted without the internet sells a game, which the server has once when it is back', async ({
  tablet,
}) => {
  const equipment = (page: Page) => page.getByRole('tab', { name: 'Управление, 2 из 4' });
  await tablet.publish('1');
  const first = await tablet.startConsole();
  await signIn(first);
  await expect(equipment(first)).toBeVisible({ timeout: 30_000 });
  // Cutting the tablet off earlier could leave it without the files that the next start needs.
  await whole(first);

  await tablet.cutOff();
  const since = Date.now();
  const page = await tablet.startConsole();
  // Nobody signs in this time: the session has to come from the profile.
  await equipment(page).click({ timeout: 30_000 });
  await page.getByTestId('choose-board').click();
  await tap(card(page, 1).getByTestId('start-game-button'));
  await expect(card(page, 1).getByText('Игра запущена · 20 выстрелов')).toBeVisible({ timeout: 30_000 });
  await tablet.fire(3);
  await expect(card(page, 1).getByText('17', { exact: true })).toBeVisible({ timeout: 30_000 });
  await tap(card(page, 1).getByTestId('stop-game-button'));
  await expect(card(page, 1).getByText('Результат сохранён на телефоне')).toBeVisible();
  // Still cut off, so the finished game may exist on the tablet alone.
  expect(await tablet.gamesOnServer(since)).toEqual([]);

  tablet.reconnect();
  await expect.poll(() => tablet.gamesOnServer(since), { timeout: 60_000 }).toEqual(['finished']);
  // The poll stops at the first match. A game sent twice could arrive later and would show here as
  // a second entry.
  await page.waitForTimeout(6000);
  expect(await tablet.gamesOnServer(since)).toEqual(['finished']);
});

test('where the host lacks a file, the console says that it would not start without the internet', async ({
  tablet,
}) => {
  await tablet.publish('1');
  const lost = `${tablet.folder}/release/images/kelo_text_icon.svg`;
  // Taken away after the build, so the release still counts on a file that the host no longer has.
  renameSync(lost, `${lost}.lost`);
  const page = await tablet.startConsole();
  await signIn(page);
  await page.getByRole('tab', { name: /^Настройки/ }).click({ timeout: 30_000 });
  const version = page.getByTestId('app-version-settings');
  await expect(version).toContainText('Загружены не все файлы: без интернета пульт не запустится');

  renameSync(`${lost}.lost`, lost);
  await page.reload();
  await page.getByRole('tab', { name: /^Настройки/ }).click({ timeout: 30_000 });
  await whole(page);
  // Checked before the negative below, which would also pass on a text that has not been filled in
  // yet.
  await expect(version).toContainText('1.0.0');
  await expect(version).not.toContainText('без интернета');
});

test('the sign-in comes although every script gets lost twice on the first visit', async ({ tablet, page }) => {
  await tablet.publish('1');
  const asked = new Map<string, number>();
  await page.route('**/assets/*.js', (route) => {
    const times = (asked.get(route.request().url()) ?? 0) + 1;
    asked.set(route.request().url(), times);
    // Counted by full address: the first and second request for a script are aborted, the third
    // goes through.
    return times > 2 ? route.continue() : route.abort();
  });
  await page.goto(tablet.address);
  await expect(page.getByTestId('login-submit')).toBeVisible({ timeout: 60_000 });
});

test('a new version is loaded beside the open console and used from the next start on', async ({ tablet }) => {
  // The name of a built script changes with its content, so its address tells which build the page
  // runs.
  const script = (page: Page) => page.locator('script[type=module]').last().getAttribute('src');
  await tablet.publish('1');
  const first = await tablet.startConsole();
  await whole(first);
  const old = await script(first);

  await tablet.publish('2');
  await first.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready;
    await registration.update();
    // A worker is waiting once it is installed while the old one still serves the page. Reloading
    // before that would prove nothing about the new version.
    while (!registration.waiting) await new Promise((resolve) => setTimeout(resolve, 100));
  });
  await first.reload();
  // A reload does not free the page from the old worker, so the old build is served although the
  // host has the new one.
  expect(await script(first)).toBe(old);

  // With the host gone, the new script can come from the waiting worker's files alone. Closing the
  // browser ended the last page of the old worker and let the new one take over.
  await tablet.cutOff();
  const second = await tablet.startConsole();
  await expect(second.getByTestId('login-submit')).toBeVisible();
  expect(await script(second)).not.toBe(old);
});
