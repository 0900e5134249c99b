// Pages of a service on this computer whose certificate this process was told to trust (NODE_EXTRA_CA_CERTS). No browser
// knows that certificate and would warn of it, so such a page gets an ordinary window here.
import { connect } from 'node:tls';
import { BrowserWindow } from '../window';

const SIZE = { width: 760, height: 820 };
const PATIENCE_MS = 2000;

let shown: BrowserWindow | undefined;
let origin = '';

/** Whether the address is one of this computer that proves itself to this process. */
export function isTrustedHere({ protocol, hostname, port }: URL, env: NodeJS.ProcessEnv = process.env): Promise<boolean> {
  if (!env.NODE_EXTRA_CA_CERTS || protocol !== 'https:' || hostname !== '127.0.0.1') return Promise.resolve(false);
  return new Promise((resolve) => {
    const socket = connect({ host: hostname, port: Number(port || 443), timeout: PATIENCE_MS });
    const settle = (trusted: boolean) => {
      resolve(trusted);
      socket.destroy();
    };
    socket.once('secureConnect', () => settle(socket.authorized));
    socket.on('error', () => settle(false));
    socket.once('timeout', () => settle(false));
  });
}

/** One window for them all, which never leaves the service that was checked: everything else goes to the browser. */
export async function showLocalPage(url: URL, openOutside: (url: string) => Promise<void>): Promise<void> {
  origin = url.origin;
  const window = shown ?? new BrowserWindow(SIZE);
  if (!shown) {
    shown = window;
    window.once('closed', () => {
      shown = undefined;
    });
    const leave = (address: string) => void openOutside(address).catch((error) => console.error(`[desktop] ${error.message}`));
    const stay = (event: { preventDefault(): void; isMainFrame: boolean }, address: string) => {
      if (!event.isMainFrame || new URL(address).origin === origin) return;
      event.preventDefault();
      leave(address);
    };
    window.webContents.on('will-navigate', stay);
    window.webContents.on('will-redirect', stay);
    window.webContents.setWindowOpenHandler(({ url: address }) => {
      leave(address);
      return { action: 'deny' };
    });
    // The certificate has been checked above, by this process.
    await (await window.webContents.target).send('Security.setIgnoreCertificateErrors', { ignore: true });
  }
  window.show();
  await window.loadURL(url.href);
}
