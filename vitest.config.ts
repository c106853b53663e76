import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { findChromium } from './scripts/chromium.js';
import { contractServerPlugin } from './src/platform/contracts/http-server.ts';
import viteConfig from './vite.config.ts';

const base = viteConfig({ command: 'serve', mode: 'test' });

export default mergeConfig(
  base,
  defineConfig({
    test: {
      silent: 'passed-only',
      // Generous, because a machine that builds and tests at once is slow; a hanging test is still found.
      testTimeout: 30_000,
      projects: [
        {
          extends: true,
          test: {
            name: 'unit',
            environment: 'node',
            include: ['src/**/*.test.ts', 'simulator/**/*.test.ts'],
            exclude: ['src/**/*.browser.test.ts'],
            benchmark: { include: ['src/**/*.bench.ts'] },
          },
        },
        {
          extends: true,
          plugins: [contractServerPlugin()],
          // A library that only newer code uses would otherwise be found in the middle of a test, which reloads it.
          optimizeDeps: { force: true },
          test: {
            name: 'screens',
            include: ['src/**/*.screen.test.tsx', 'src/**/*.browser.test.ts'],
            browser: {
              enabled: true,
              headless: true,
              screenshotFailures: false,
              // Somebody may run tests beside these.
              api: { strictPort: false },
              provider: playwright({
                launchOptions: {
                  executablePath: findChromium(),
                  args: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
                },
              }),
              instances: [{ browser: 'chromium', viewport: { width: 412, height: 915 } }],
            },
          },
        },
      ],
    },
  }),
);
