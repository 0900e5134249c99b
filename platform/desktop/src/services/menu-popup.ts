// Chromium's application windows have no menu bar. F10, which opens one elsewhere, shows the menu over the page.
import { readFileSync } from 'node:fs';
import type { MenuEntry } from '../control/requests';
import type { BrowserWindow } from '../window';
import { themeOf } from './theme';

let script: string | undefined;

/**
 * Evaluates the script in the page's main frame, followed by a call to panel.choose. awaitPromise
 * holds the answer back until the promise from that call settles.
 */
export async function chooseFromMenu(window: BrowserWindow, menu: MenuEntry[]): Promise<string[] | null> {
  script ??= readFileSync(new URL('./menu.js', import.meta.url), 'utf8');
  const theme = await themeOf(window);
  const page = await window.webContents.target;
  const { frameTree } = await page.send('Page.getFrameTree');
  // An isolated world shares the page's DOM but not its globals, so names in the script and in the
  // page cannot clash.
  const { executionContextId: contextId } = await page.send('Page.createIsolatedWorld', { frameId: frameTree.frame.id, worldName: 'menu' });
  const expression = `${script}\npanel.choose(${JSON.stringify(menu)}, ${JSON.stringify(theme)})`;
  const { result } = await page.send('Runtime.evaluate', { expression, contextId, awaitPromise: true, returnByValue: true });
  // Anything but an array counts as nothing chosen.
  return Array.isArray(result.value) ? result.value : null;
}
