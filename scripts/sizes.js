// Prints what a tablet loads, compressed as a host sends it: before the sign-in can be used, and in all.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';

const folder = mkdtempSync(join(tmpdir(), 'release-'));
/**
 * The release build stops without these settings. They are spread last below, so they win over the
 * same names in the caller's environment.
 */
const settings = {
  KELO_API_ORIGIN: 'https://range.example',
  KELO_UPDATE_ORIGIN: 'https://update.example',
  KELO_TARGET_BOOT_WORD: 'demo',
};
try {
  const env = { ...process.env, NODE_ENV: 'production', ...settings };
  execFileSync('npx', ['vite', 'build', '--bypass-lock', '--outDir', folder, '--emptyOutDir', '--logLevel', 'error'], {
    env,
  });
  const kB = (path) => gzipSync(readFileSync(join(folder, path))).length / 1000;
  const scripts = readdirSync(join(folder, 'assets')).filter((name) => name.endsWith('.js'));
  const index = readFileSync(join(folder, 'index.html'), 'utf8');
  // A script counts towards the sign-in if the index names it, which takes in the preload links
  // that the release build adds.
  const sizes = scripts.map((name) => ({ name, size: kB(`assets/${name}`), isFirst: index.includes(name) }));
  const sum = (some) => some.reduce((total, { size }) => total + size, 0).toFixed(0);
  console.log(`Scripts of a release, compressed: ${sum(sizes.filter(({ isFirst }) => isFirst))} kB for the sign-in,`);
  console.log(`${sum(sizes)} kB in all. The largest:`);
  // Sorts in place, largest first, after both sums have been printed.
  for (const { name, size } of sizes.sort((a, b) => b.size - a.size).slice(0, 6)) {
    console.log(`${size.toFixed(0).padStart(5)} kB  ${name}`);
  }
} finally {
  // Runs after a failed build as well, so no temporary folder is left behind.
  rmSync(folder, { recursive: true, force: true });
}
