import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import packageJson from './package.json' with { type: 'json' };
import { licenseFile, releaseBuild, sqliteScript } from './scripts/release-build.ts';
import { simulatedBootWord } from './simulator/hub/boot-word.ts';
import { developmentTrustedKeysJson } from './simulator/keys.ts';
import { rangeSimulator } from './simulator/vite-plugin.ts';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** Set by playwright.config.ts. */
const isReleaseReact = process.env.NODE_ENV === 'production';

export default defineConfig(({ command }) => ({
  plugins: [react(), rangeSimulator(), releaseBuild(process.env)],
  resolve: {
    alias: {
      '@': folder('./src'),
      '@sim': folder('./simulator'),
      ...(command === 'build' && { '@sqlite.org/sqlite-wasm': sqliteScript }),
    },
  },
  // With React as in a release a changed file would reload the page, in the middle of a journey.
  server: { port: 5173, strictPort: true, watch: isReleaseReact ? null : undefined },
  // Two servers that share one cache make each other's pages fail.
  cacheDir: process.env.VITE_CACHE_DIR ?? 'node_modules/.vite',
  worker: { format: 'es' },
  // What reads the session is one small script, so that it can begin before the screens are here.
  build: {
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] } } },
    license: { fileName: licenseFile },
    // `npm run bench` tells what a tablet loads.
    chunkSizeWarningLimit: 1000,
  },
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  define: {
    // Also with React as in a release.
    'import.meta.env.DEV': JSON.stringify(command === 'serve'),
    __APP_VERSION__: JSON.stringify(packageJson.version),
    __APP_BUILD__: JSON.stringify(process.env.KELO_BUILD_NUMBER ?? '1'),
    __API_ORIGIN__: JSON.stringify(process.env.KELO_API_ORIGIN ?? 'https://range.invalid'),
    __UPDATE_ORIGIN__: JSON.stringify(process.env.KELO_UPDATE_ORIGIN ?? 'https://update.invalid'),
    __OFFLINE_TRUSTED_KEYS_JSON__: JSON.stringify(
      process.env.KELO_OFFLINE_TRUSTED_KEYS_JSON ?? (command === 'serve' ? developmentTrustedKeysJson() : ''),
    ),
    __TARGET_BOOT_WORD__: JSON.stringify(
      process.env.KELO_TARGET_BOOT_WORD ?? (command === 'serve' ? simulatedBootWord : ''),
    ),
  },
}));
