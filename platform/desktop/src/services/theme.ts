// Light or dark: what this layer draws looks like the window it belongs to, whatever the system prefers.
import type { BrowserWindow } from '../window';

const LOOK_AT_OWNER_MS = 500;

const THEME_OF_PAGE = `(() => {
  const colors = [document.body, document.documentElement].map((node) => getComputedStyle(node).backgroundColor.match(/[\\d.]+/g).map(Number));
  const [red, green, blue] = colors.find(([, , , alpha = 1]) => alpha > 0) ?? [];
  if (red === undefined) return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  return red * 0.3 + green * 0.6 + blue * 0.1 < 128 ? 'dark' : 'light';
})()`;

export async function themeOf(owner: BrowserWindow | undefined): Promise<'light' | 'dark' | undefined> {
  if (!owner) return undefined;
  const looked = owner.webContents.target
    .then((target) => target.send('Runtime.evaluate', { expression: THEME_OF_PAGE, returnByValue: true }))
    .then(({ result }) => (result.value === 'dark' || result.value === 'light' ? result.value : undefined))
    .catch(() => undefined);
  // A page that hangs can't answer, and must not keep its dialog away.
  return Promise.race([looked, new Promise<undefined>((resolve) => setTimeout(resolve, LOOK_AT_OWNER_MS))]);
}
