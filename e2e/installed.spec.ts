import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { type BrowserContext, test as base, chromium, type Page } from '@playwright/test';
import { type PreviewServer, preview } from 'vite';
import { findChromium } from '../scripts/chromium.js';
import { developmentTrustedKeysJson } from '../simulator/keys.ts';
import { expect, password } from './range';

const servers = { KELO_API_ORIGIN: 'https://range.example', KELO_UPDATE_ORIGIN: 'https://update.example' };

/** A release as a range hosts it, and one tablet that keeps its storage when the browser is closed. */
class Tablet {
  readonly folder: string;
  private readonly rangeOrigin: string;
  private readonly world: string;
  private host: PreviewServer | undefined;
  private address = '';
  private browser: BrowserContext | undefined;

  constructor(folder: string, rangeOrigin: string, world: string) {
    this.folder = folder;
    this.rangeOrigin = rangeOrigin;
    this.world = world;
  }

  async publish(build: string): Promise<void> {
    const release = `${this.folder}/release`;
    const env = {
      ...process.env,
      ...servers,
      NODE_ENV: 'production',
      KELO_BUILD_NUMBER: build,
      KELO_OFFLINE_TRUSTED_KEYS_JSON: developmentTrustedKeysJson(),
    };
    const built = spawnSync('npx', ['vite', 'build', '--outDir', release, '--emptyOutDir'], { env, encoding: 'utf8' });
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
    await this.host?.close();
    this.host = undefined;
  }

  async startConsole(): Promise<Page> {
    await this.browser?.close();
    this.browser = await chromium.launchPersistentContext(`${this.folder}/profile`, {
      executablePath: findChromium(),
      locale: 'ru-RU',
      timezoneId: 'Europe/Moscow',
    });
    await this.browser.route(`${servers.KELO_API_ORIGIN}/**`, async (route) => {
      if (!this.host) return route.abort();
      const { pathname, search } = new URL(route.request().url());
      const headers = { ...route.request().headers(), 'x-range-world': this.world };
      const answer = await route.fetch({ url: this.rangeOrigin + pathname + search, headers });
      await route.fulfill({ response: answer, headers: { ...answer.headers(), 'access-control-allow-origin': '*' } });
    });
    const [page = await this.browser.newPage()] = this.browser.pages();
    await page.goto(this.address);
    return page;
  }

  async putAway(): Promise<void> {
    await this.browser?.close();
    await this.cutOff();
    rmSync(this.folder, { recursive: true, force: true });
  }
}

const test = base.extend<{ tablet: Tablet }>({
  tablet: async ({ baseURL }, use, info) => {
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

const whole = (page: Page) => page.evaluate(async () => void (await navigator.serviceWorker.ready));

// Building a release takes its time.
test.setTimeout(180_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same build runs on both.');

test('a tablet that was restarted without the internet opens its location', async ({ tablet }) => {
  await tablet.publish('1');
  const first = await tablet.startConsole();
  await signIn(first);
  await expect(first.getByRole('tab', { name: 'Управление, 2 из 4' })).toBeVisible({ timeout: 15_000 });
  await whole(first);

  await tablet.cutOff();
  const second = await tablet.startConsole();
  await expect(second.getByRole('tab', { name: 'Управление, 2 из 4' })).toBeVisible({ timeout: 15_000 });
});
