// Takes the pictures that the window shows of the styles. From the project's root, for all styles or the named ones:
//   node --import tsx app/src/renderer-app/design-systems/make/capture.mts [ID ...]
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openBrowser } from './offline-browser';
import { FOLDER, readSources, type StyleSource } from './source';
import { studyPage } from './study';
import { templatePage } from './template';

/**
 * Every page is laid out at this width, and the pictures are scaled down from it.
 */
const WIDTH = 1440;
/** A card shows the top of the page, the details show all of it. */
const PICTURES = [
  { name: 'preview.webp', width: 800, height: 900, quality: 82 },
  { name: 'site.webp', width: 1180, height: Number.POSITIVE_INFINITY, quality: 72 },
];

/**
 * A template wins over a study. A style with neither gives null, and the loop below passes over
 * it.
 */
function pageOf(style: StyleSource): string | null {
  if (style.template) return templatePage(style);
  const study = join(FOLDER, style.id, 'study.html');
  return existsSync(study) ? studyPage(style, readFileSync(study, 'utf8')) : null;
}

const wanted = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), 'style-pictures-'));
const { browser, newPage } = await openBrowser();
for (const style of readSources()) {
  const html = pageOf(style);
  // Without IDs on the command line, each style that has a page gets its pictures.
  if (!html || (wanted.length > 0 && !wanted.includes(style.id))) continue;
  const file = join(folder, 'page.html');
  writeFileSync(file, html);
  const page = await newPage({ viewport: { width: WIDTH, height: 900 } });
  await page.goto(pathToFileURL(file).href);
  // The height is measured after this, because text in a fallback typeface can wrap differently
  // and change it.
  await page.evaluate('document.fonts.ready');
  const whole = await page.evaluate(() => document.documentElement.scrollHeight);
  const devtools = await page.context().newCDPSession(page);
  for (const { name, width, height, quality } of PICTURES) {
    // The clip counts in page pixels and the scale turns them into picture pixels. The preview has
    // 800 / 1440, so 900 pixels of page become 500 of picture; a page shorter than 900 gives a
    // lower picture.
    const clip = { x: 0, y: 0, width: WIDTH, height: Math.min(whole, height), scale: width / WIDTH };
    // The viewport is 900 pixels high, so the long picture needs captureBeyondViewport.
    const { data } = await devtools.send('Page.captureScreenshot', { format: 'webp', quality, clip, captureBeyondViewport: true });
    writeFileSync(join(FOLDER, style.id, name), Buffer.from(data, 'base64'));
  }
  await page.close();
}
await browser.close();
rmSync(folder, { recursive: true });
