// The system's clipboard, through the page of any open window: the browser already speaks to every desktop's.
import { toStandIn } from '../schemes';
import { BrowserWindow } from '../window';

async function inPage(permission: 'clipboard-read' | 'clipboard-write', expression: string): Promise<string> {
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0];
  if (!window) throw new Error('The clipboard needs an open window in this desktop layer.');
  const page = await window.webContents.target;
  const origin = new URL(toStandIn(window.webContents.getURL())).origin;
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
  readText: (): Promise<string> => inPage('clipboard-read', 'navigator.clipboard.readText()'),
  writeText: async (text: string): Promise<void> => {
    await inPage('clipboard-write', `navigator.clipboard.writeText(${JSON.stringify(String(text))})`);
  },
};
