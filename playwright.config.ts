import { defineConfig } from '@playwright/test';
import { findChromium } from './scripts/chromium.js';

const port = Number(process.env.E2E_PORT ?? 5199);

/** Every test has a simulated range of its own, so all of them share one development server. */
export default defineConfig({
  testDir: 'e2e',
  timeout: 120_000,
  // Generous, because a machine that does something else beside is slow; what never comes is still found.
  expect: { timeout: 20_000 },
  fullyParallel: true,
  // A journey lasts seconds of real time, and some measure them: where nobody waits for the result, few run at once.
  workers: process.env.CI ? 2 : 4,
  retries: process.env.CI ? 2 : 0,
  reporter: process.env.CI ? 'line' : 'list',
  use: {
    baseURL: `http://localhost:${port}`,
    locale: 'ru-RU',
    timezoneId: 'Europe/Moscow',
    launchOptions: { executablePath: findChromium() },
  },
  projects: [
    { name: 'phone', use: { viewport: { width: 412, height: 915 }, hasTouch: true } },
    { name: 'tablet', use: { viewport: { width: 1280, height: 800 }, hasTouch: true } },
  ],
  // Somebody may have the console open beside the tests: Vite would refuse a second server.
  webServer: {
    // Bundled: each journey opens the console anew, which would otherwise load a thousand modules.
    command: `npx vite --port ${port} --bypass-lock --force --experimentalBundle`,
    // React as in a release: what the journeys wait for and measure is what an operator gets.
    env: { NODE_ENV: 'production', VITE_CACHE_DIR: 'node_modules/.vite-e2e' },
    port,
    reuseExistingServer: !process.env.CI,
  },
});
