/**
 * Shows an HTML file or a page of a local server in a view of its own, without any way to the application: a store that is
 * thrown away with it, no permissions, no windows, and of this computer nothing but its own files or its own server.
 */
import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { PreviewSelection, PreviewWebState } from '@agent-vantle/contract';
import type { BrowserWindow, IpcMain, IpcMainEvent, Session, WebContentsView as View } from 'electron';
import { leadsHere } from '../app/window-requests';
import { isLocalWebUrl } from './kinds';
import { type AssetScope, answerPage } from './page-files';
import { SCHEME } from './scheme';
import { selectionData } from './selection';

const ABORTED = -3;
const MAX_PLACE = 32_768;
const MAX_SIDE = 8192;

export interface WebViewParts {
  parent: BrowserWindow;
  WebContentsView: typeof View;
  fromPartition: (name: string, options?: { cache: boolean }) => Session;
  ipcMain: Pick<IpcMain, 'on' | 'removeListener'>;
  /** Runs beside the page and reports the element that the person picks. */
  inspector: string;
  onSelection: (documentId: string, source: string, selection: PreviewSelection) => void;
  onStatus: (documentId: string, status: PreviewWebState['status']) => void;
}

/**
 * startOf tells the two apart by the `url` key. A file without a scope gets 'directory'.
 */
export type WebSpec = { file: string; assetScope?: AssetScope } | { url: string };

interface Shown {
  id: string;
  source: string;
  origin: string;
  /** Ties the inspector's messages to the page that is showing. */
  nonce: string;
  /**
   * The real folder of the HTML file, null for a local server. It decides how `source` is worked
   * out and whether the scheme's handler has to be removed at the end.
   */
  root: string | null;
  session: Session;
  view: View;
}

interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Built by hand because URL.origin is the text "null" for a scheme of one's own, which would make
 * all such pages equal. An address with a user name or password has no origin here and so belongs
 * to no page.
 */
const originOf = (address: string): string | null => {
  if (!URL.canParse(address)) return null;
  const { protocol, host, username, password } = new URL(address);
  return username || password ? null : `${protocol}//${host}`;
};
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, Math.round(value)));

export function createWebView({ parent, WebContentsView, fromPartition, ipcMain, inspector, onSelection, onStatus }: WebViewParts) {
  // The one page that is showing. Handlers of earlier pages compare themselves with it and do
  // nothing once it has changed.
  let current: Shown | null = null;
  // Goes up with each open and with destroy, so an open that waited for the disk can tell that it
  // has been overtaken.
  let opened = 0;
  let destroyed = false;
  let inspecting = false;
  let bounds: Bounds = { x: 0, y: 0, width: 1, height: 1 };
  let viewport: number | null = null;

  const owns = (shown: Shown, address: string) => originOf(address) === shown.origin;
  const report = (shown: Shown, status: PreviewWebState['status']) => {
    if (shown === current) onStatus(shown.id, status);
  };
  // The inspector needs this after each change of the nonce, or its picks are turned down in
  // onPicked.
  const configure = (shown: Shown) => shown.view.webContents.send('av-preview-content:configure', { nonce: shown.nonce, enabled: inspecting });

  function place(): void {
    if (!current) return;
    const { view } = current;
    view.setBounds(bounds);
    // A view without an address has nothing to scale yet; arrive calls place again after the load.
    if (!view.webContents.getURL()) return;
    view.webContents.setZoomFactor(1);
    if (viewport === null) {
      view.webContents.disableDeviceEmulation();
      return;
    }
    // The page is laid out at the wanted width and shrunk or enlarged to fit. Bounds of 600 by 400
    // with a viewport of 1200 give a scale of 0.5 and an emulated height of 800.
    const scale = Math.min(4, Math.max(0.1, bounds.width / viewport));
    view.webContents.enableDeviceEmulation({
      screenPosition: 'desktop',
      screenSize: { width: viewport, height: Math.round(bounds.height / scale) },
      viewPosition: { x: 0, y: 0 },
      viewSize: { width: viewport, height: Math.round(bounds.height / scale) },
      deviceScaleFactor: 0,
      scale,
    });
  }

  function drop(): void {
    if (!current) return;
    const { view, session, root } = current;
    // Cleared before the view goes, so events that fire while it closes report nothing.
    current = null;
    if (!parent.isDestroyed()) parent.contentView.removeChildView(view);
    if (!view.webContents.isDestroyed()) view.webContents.close();
    // Only pages from files had a handler registered.
    if (root) session.protocol.unhandle(SCHEME);
    session.clearStorageData().catch(() => {}); // it is gone for good in any case
    session.clearCache().catch(() => {});
  }

  function fence(shown: Shown): void {
    const { session } = shown;
    session.setPermissionRequestHandler((_page, _permission, done) => done(false));
    session.setPermissionCheckHandler(() => false);
    session.on('will-download', (event) => event.preventDefault());
    session.webRequest.onBeforeRequest(({ url, resourceType }, done) => {
      const frame = resourceType === 'mainFrame' || resourceType === 'subFrame';
      // What a page may load besides its own origin: data and blob addresses, and web addresses
      // for which leadsHere is false. One with a user name or password has no origin and is left
      // out.
      const outside = /^(?:data|blob):/.test(url) || (/^(?:https?|wss?):/.test(url) && originOf(url) !== null && !leadsHere(url));
      // Frames have to stay within the page's own origin, while pictures, scripts and the like may
      // also come from outside: an image of another site loads, the same site in a frame doesn't.
      // A page that has been replaced gets nothing more.
      done({ cancel: shown !== current || !(owns(shown, url) || (!frame && outside)) });
    });
  }

  function follow(shown: Shown): void {
    const { webContents } = shown.view;
    webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    const stay = (event: { preventDefault(): void }, url: string) => {
      if (!owns(shown, url)) event.preventDefault();
    };
    webContents.on('will-navigate', (event) => stay(event, event.url));
    webContents.on('will-redirect', (event) => stay(event, event.url));
    // Frames inside the page may not navigate whatever the address; the page itself follows the
    // same rule as above.
    webContents.on('will-frame-navigate', (event) => (event.isMainFrame ? stay(event, event.url) : event.preventDefault()));
    webContents.on('will-attach-webview', (event) => event.preventDefault());

    // A pick that was sent with the earlier nonce no longer matches, so it can't be taken for one
    // from the new page.
    const renew = () => {
      shown.nonce = randomUUID();
    };
    const locate = () => {
      const address = webContents.getURL();
      if (!owns(shown, address)) return;
      const url = new URL(address);
      // With the root /site, a path of /a%20b.html becomes /site/a b.html. For a server, query and
      // fragment are left out.
      shown.source = shown.root ? join(shown.root, decodeURIComponent(url.pathname)) : url.origin + url.pathname;
    };
    // True from the start of a main-frame navigation until it ends. After did-finish-load it is
    // false, so did-stop-loading doesn't run arrive a second time.
    let leaving = false;
    const arrive = () => {
      leaving = false;
      if (shown !== current) return;
      locate();
      place();
      configure(shown);
      report(shown, 'ready');
    };
    webContents.on('did-start-navigation', (event) => {
      // Moves within a document come through did-navigate-in-page instead.
      if (!event.isMainFrame || event.isSameDocument) return;
      leaving = true;
      renew();
      report(shown, 'loading');
    });
    webContents.on('did-finish-load', arrive);
    // A navigation that was stopped leaves the page where it is.
    webContents.on('did-stop-loading', () => leaving && arrive());
    // No load follows a move within the page that would run arrive, so the nonce, the source and
    // the status are renewed here.
    webContents.on('did-navigate-in-page', (_event, _url, isMainFrame) => {
      if (shown !== current || !isMainFrame) return;
      renew();
      locate();
      report(shown, 'loading');
      configure(shown);
      report(shown, 'ready');
    });
    webContents.on('did-fail-load', (_event, code, _text, _address, isMainFrame) => {
      // Parts that a page embeds from elsewhere are kept out, and the page itself stands.
      if (code === ABORTED || !isMainFrame) return;
      // Otherwise a did-stop-loading that follows would report the failed page as ready.
      leaving = false;
      report(shown, 'error');
    });
  }

  // A message counts only when the main frame of the showing view sent it from the page's own
  // origin; one from an inner frame or a dropped view gives null.
  const fromPage = ({ sender, senderFrame }: IpcMainEvent): Shown | null =>
    current && sender === current.view.webContents && senderFrame === sender.mainFrame && owns(current, senderFrame?.url ?? '') ? current : null;
  const onReady = (event: IpcMainEvent) => {
    const shown = fromPage(event);
    if (shown) configure(shown);
  };
  // A pick needs the inspector to be on, the present nonce and data that selectionData accepts.
  // Anything else is dropped without an answer.
  const onPicked = (event: IpcMainEvent, data: { nonce?: unknown; selection?: unknown } | null) => {
    const shown = inspecting ? fromPage(event) : null;
    const selection = shown && data?.nonce === shown.nonce ? selectionData(data.selection) : null;
    if (shown && selection) onSelection(shown.id, shown.source, selection);
  };
  ipcMain.on('av-preview-content:ready', onReady);
  ipcMain.on('av-preview-content:selection', onPicked);

  async function startOf(spec: WebSpec, id: string) {
    if ('url' in spec) {
      if (!isLocalWebUrl(spec.url)) throw new Error('Web preview requires a local development server without URL credentials.');
      const { href, origin, pathname } = new URL(spec.url);
      return { address: href, source: origin + pathname, entry: null };
    }
    // The ending is checked on the real file, so a link page.html that leads to notes.txt is
    // refused. `source` keeps the path as given until the page has loaded.
    const entry = await realpath(spec.file);
    if (!/\.html?$/i.test(entry)) throw new Error('Choose an HTML file for web preview.');
    // The id serves as host, which gives each opened file an origin of its own.
    return { address: `${SCHEME}://${id}/${encodeURIComponent(basename(entry))}`, source: spec.file, entry };
  }

  async function open(spec: WebSpec): Promise<{ documentId: string; source: string } | { canceled: true }> {
    if (destroyed) throw new Error('Preview has closed.');
    opened += 1;
    const request = opened;
    // The old page goes before the new one is checked, so a refused file leaves no page showing.
    drop();
    const id = randomUUID();
    const { address, source, entry } = await startOf(spec, id);
    // Nothing has been made yet at this point, so there is nothing to take down.
    if (request !== opened) return { canceled: true };

    // A partition without the "persist:" prefix lives in memory, and the id makes it a new one for
    // each document.
    const session = fromPartition(`${SCHEME}-${id}`, { cache: false });
    const view = new WebContentsView({
      webPreferences: {
        preload: inspector,
        session,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        nodeIntegrationInSubFrames: false,
        webviewTag: false,
      },
    });
    const shown: Shown = { id, source, origin: originOf(address)!, nonce: randomUUID(), root: entry && dirname(entry), session, view };
    if (entry) {
      const scope = ('assetScope' in spec && spec.assetScope) || 'directory';
      const files = { entry, scope, belongs: (url: string) => owns(shown, url), current: () => shown === current };
      session.protocol.handle(SCHEME, (asked) => answerPage(files, asked));
    }
    fence(shown);
    // This has to come before loadURL: the request filter and the file handler's current() both
    // compare with it, and the page's first request would be canceled.
    current = shown;
    follow(shown);
    parent.contentView.addChildView(view);
    place();
    report(shown, 'loading');
    try {
      await view.webContents.loadURL(address);
    } catch {
      // Another open or destroy closed the view during the load, which is no error of this page.
      if (shown !== current) return { canceled: true };
      report(shown, 'error');
      throw new Error('Could not load this preview.');
    }
    return { documentId: id, source: shown.source };
  }

  return {
    open,
    setBounds({ x, y, width, height }: Bounds, wanted: number | null): void {
      // Bounds with NaN or an infinite value are ignored as a whole and the last ones stay.
      if (![x, y, width, height].every(Number.isFinite)) return;
      bounds = { x: clamp(x, -MAX_PLACE, MAX_PLACE), y: clamp(y, -MAX_PLACE, MAX_PLACE), width: clamp(width, 1, MAX_SIDE), height: clamp(height, 1, MAX_SIDE) };
      // A width outside 240 to 2560 counts as none, and the page then takes the width of its view.
      viewport = wanted !== null && wanted >= 240 && wanted <= 2560 ? wanted : null;
      place();
    },
    setInspector(on: boolean): void {
      // Kept even while no page shows; the next one hears of it when it arrives.
      inspecting = on;
      if (current) configure(current);
    },
    reload: () => current?.view.webContents.reload(),
    destroy(): void {
      destroyed = true;
      // An open that still waits in startOf finds its number outdated and makes no view.
      opened += 1;
      drop();
      ipcMain.removeListener('av-preview-content:ready', onReady);
      ipcMain.removeListener('av-preview-content:selection', onPicked);
    },
  };
}

export type WebView = ReturnType<typeof createWebView>;
