// The system's clipboard, through the page of any open window: the browser already speaks to every desktop's.
import { drawsNoWindows } from '../browsers';
import { readDisplayClipboard } from '../chromium/x11-clipboard';
import { toStandIn } from '../schemes';
import { BrowserWindow } from '../window';

const originOf = ({ webContents }: BrowserWindow) => (webContents.getURL() ? new URL(toStandIn(webContents.getURL())).origin : 'null');

async function inPage(permission: 'clipboard-read' | 'clipboard-write', expression: string): Promise<string> {
  // A page that came from a file has no origin that could be permitted anything.
  const window = [BrowserWindow.getFocusedWindow(), ...BrowserWindow.getAllWindows()].find((open) => open && originOf(open) !== 'null');
  if (!window) throw new Error('The clipboard needs an open window in this desktop layer.');
  const page = await window.webContents.target;
  const origin = originOf(window);
  const permit = (setting: 'granted' | 'denied') => page.send('Browser.setPermission', { permission: { name: permission }, setting, origin });
  const { frameTree } = await page.send('Page.getFrameTree');
  // In a world of its own the clipboard functions are the browser's, whatever the page has made of them.
  const { executionContextId: contextId } = await page.send('Page.createIsolatedWorld', { frameId: frameTree.frame.id, worldName: 'clipboard' });
  await permit('granted');
  // The browser serves only the page in front; here the program itself asks.
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  try {
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression,
      contextId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(`The clipboard could not be used: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
    return result.value;
  } finally {
    page.post('Emulation.setFocusEmulationEnabled', { enabled: false });
    // Pages may write, but not read what other programs left there.
    if (permission === 'clipboard-read') await permit('denied');
  }
}

export const clipboard = {
  async readText(): Promise<string> {
    const { DISPLAY } = process.env;
    const onDisplay = DISPLAY && process.platform === 'linux' && !drawsNoWindows(process.env);
    const text = onDisplay ? await readDisplayClipboard(DISPLAY).catch(() => undefined) : undefined;
    return text ?? inPage('clipboard-read', 'navigator.clipboard.readText()');
  },
  writeText: async (text: string): Promise<void> => {
    await inPage('clipboard-write', `navigator.clipboard.writeText(${JSON.stringify(String(text))})`);
  },
};
