// Draws the icons of the installed console from public/icons/console.svg. Run it again after changing the drawing.
import { readFileSync } from 'node:fs';
import { chromium } from 'playwright';
import { findChromium } from './chromium.js';

const folder = new URL('../public/icons/', import.meta.url).pathname;
const drawing = readFileSync(`${folder}console.svg`, 'utf8');

// A launcher may cut a maskable icon down to its middle four fifths; the others get round corners of their own.
const icons = [
  { name: 'console-192', size: 192, style: 'border-radius: 20%' },
  { name: 'console-512', size: 512, style: 'border-radius: 20%' },
  { name: 'console-maskable-512', size: 512, style: 'transform: scale(0.85)' },
];

const browser = await chromium.launch({ executablePath: findChromium() });
for (const { name, size, style } of icons) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  const background = name.includes('maskable') ? '#060520' : 'transparent';
  await page.setContent(
    `<style>*{margin:0;background:${background}}svg{display:block;width:100vw;${style}}</style>${drawing}`,
  );
  await page.screenshot({ path: `${folder}${name}.png`, omitBackground: true });
}
await browser.close();
