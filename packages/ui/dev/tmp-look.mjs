/*
 * Drives the sample page through its confirm dialog, menu, picture viewer, streamed text and
 * right-to-left layout in one Chromium page, saving pictures and printing focus, positions and
 * dialog counts for a person to read. Nothing is asserted: a wrong value is merely printed, while
 * an element that can't be clicked ends the run with a timeout, after which the finally block
 * closes browser and server. The order of steps matters, as the menu, viewer and streaming steps
 * share one page load and each starts from the state the last one left.
 */
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { createServer } from 'vite';

const server = await createServer({ configFile: join(import.meta.dirname, '../vite.config.ts'), logLevel: 'warn', server: { port: 0 } });
await server.listen();
const base = `http://127.0.0.1:${server.httpServer.address().port}/`;
const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
const shot = (p, n) => p.screenshot({ path: `/tmp/ui-shots/x-${n}.png` });
try {
  const p = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  p.on('pageerror', (e) => console.log('ERR', e.message));
  await p.goto(`${base}?theme=light&confirm&toast`);
  // The load event that goto waits for may come before scripts have drawn the dialog, so a fixed
  // pause stands before the picture.
  await p.waitForTimeout(400);
  await shot(p, 'confirm');
  console.log('focus', await p.evaluate(() => document.activeElement.textContent));
  await p.keyboard.press('Escape');
  await p.waitForTimeout(100);
  console.log('dialog gone', await p.locator('dialog').count());
  await p.goto(`${base}?theme=dark&drop`);
  await p.waitForTimeout(400);
  await shot(p, 'drop');
  await p.goto(`${base}?theme=light`);
  await p.waitForTimeout(300);
  // menu
  await p.getByText('Open menu').click();
  await p.waitForTimeout(200);
  await shot(p, 'menu');
  console.log('menu focus', await p.evaluate(() => document.activeElement.textContent));
  await p.keyboard.press('ArrowUp');
  console.log('up ->', await p.evaluate(() => document.activeElement.textContent));
  await p.keyboard.press('Tab');
  await p.waitForTimeout(50);
  console.log('tab ->', await p.evaluate(() => document.activeElement.outerHTML.slice(0, 80)));
  // viewer
  await p.getByRole('button', { name: 'View shots/wave-1.svg' }).click();
  await p.waitForTimeout(400);
  await shot(p, 'viewer');
  const img = p.locator('.av-viewer__stage img');
  // Gives x, y, width and height in whole pixels, so that a zoom shows as a new size and a pan as
  // a new position.
  const box = async () => {
    const b = await img.boundingBox();
    return [b.x, b.y, b.width, b.height].map(Math.round).join(',');
  };
  console.log('focus', await p.evaluate(() => document.activeElement.ariaLabel), await box());
  await p.keyboard.press('+');
  console.log('+', await box());
  await p.mouse.move(640, 350);
  await p.mouse.down();
  // The drag asks for 1360 pixels to the right, more than the 1280 of the window, in four moves so
  // that the page sees the way and not just its end.
  await p.mouse.move(2000, 350, { steps: 4 });
  await p.mouse.up();
  console.log('pan', await box());
  await shot(p, 'viewer-zoom');
  await p.mouse.move(400, 300);
  await p.mouse.wheel(0, -300);
  await p.waitForTimeout(80);
  console.log('wheel', await box());
  await p.keyboard.press('0');
  await p.keyboard.press('ArrowLeft');
  await p.waitForTimeout(200);
  console.log('left', await p.locator('.av-viewer__title').textContent());
  await p.getByRole('button', { name: 'Copy image' }).click();
  await p.waitForTimeout(300);
  console.log('copy:', await p.locator('.av-viewer [role=status]').last().textContent());
  const b = await img.boundingBox();
  await p.mouse.click(b.x + 20, b.y + 20);
  console.log('after click on picture', await p.locator('dialog').count());
  await p.keyboard.press('Home');
  await p.keyboard.press('ArrowRight');
  await p.waitForTimeout(200);
  // Measured again because the arrow key may have brought a picture of another size; the click
  // below must land 25 pixels left of this one's edge.
  const b2 = await img.boundingBox();
  console.log(b2);
  await p.mouse.click(b2.x - 25, b2.y + 100);
  await p.waitForTimeout(100);
  console.log('after click beside', await p.locator('dialog').count());
  console.log('focus back', await p.evaluate(() => document.activeElement.ariaLabel));
  // streaming
  await p.getByText('Stream it').click();
  await p.waitForTimeout(900);
  await p.locator('.av-reveal').scrollIntoViewIfNeeded();
  await shot(p, 'stream');
  for (const q of ['theme=light&dir=rtl&size=large', 'theme=dark&dir=rtl']) {
    await p.setViewportSize({ width: 1280, height: 1000 });
    await p.goto(`${base}?${q}`);
    await p.waitForTimeout(400);
    // The length of the query tells the pictures apart, here rtl-30 and rtl-18. Two queries of
    // equal length would overwrite each other's files.
    await shot(p, `rtl-${q.length}`);
    await p.evaluate(() => scrollTo(0, 1000));
    await shot(p, `rtl-${q.length}b`);
  }
} finally {
  await browser.close();
  await server.close();
}
