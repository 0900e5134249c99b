/** The docked preview: a view over the right part of the main window, with one file or one local web page in it. */
import type { PreviewSelection, PreviewWebState, RenderPayload } from '@agent-vantle/contract';
import type { BrowserWindow, WebContents } from 'electron';
import type { Documents } from '../../../documents/documents';
import type { AssetScope } from './page-files';
import { type Built, buildPayload } from './payload';
import { createWebView, type WebView, type WebViewParts } from './web-view';

/**
 * Holds for windows from 700 to about 905 pixels wide. Above that the fraction gives more; below
 * it the panel gets the window less 320, though at least 240.
 */
const PANEL_MIN = 380;
const PANEL_FRACTION = 0.42;
/**
 * Holds unknown values so that an unchecked one can be looked up; the cast in `webAction` relies
 * on this test.
 */
const VIEWPORTS = new Set<unknown>([null, 390, 768, 1280]);

export interface DockedParts extends Pick<WebViewParts, 'WebContentsView' | 'fromPartition' | 'ipcMain' | 'inspector'> {
  documents: Documents;
  /** The panel's bridge script and its page. */
  bridge: string;
  page: string;
  assetScopeForFile: (file: string) => AssetScope;
  push: {
    (channel: 'preview:render', payload: RenderPayload): void;
    (channel: 'preview:webState', state: PreviewWebState): void;
  };
  /** Web links on the panel's page open in the person's browser. */
  denyNewWindows: (page: WebContents) => void;
}

/** As wide as its share of the window, with room left for the chat. */
export const panelWidth = (window: number): number => Math.min(Math.max(PANEL_MIN, Math.round(window * PANEL_FRACTION)), Math.max(240, window - 320));

export type Docked = ReturnType<typeof createDocked>;

/**
 * Keeps one panel view and at most one current web preview, both held in the variables below.
 * Opening waits several times, so whatever resumes later must first compare its request number, or
 * its preview, with the current one before it touches this state.
 */
export function createDocked(parts: DockedParts) {
  const { WebContentsView, documents, push } = parts;
  let view: InstanceType<typeof WebContentsView> | null = null;
  let owner: BrowserWindow | null = null;
  // Settles once the panel's page has loaded or failed; it never rejects, so waiting for it needs
  // no catch.
  let loaded: Promise<unknown> = Promise.resolve();
  let visible = false;
  let suspended = false;
  // Raised by `open`, `close` and `destroy`. An opening still under way sees a different number
  // and gives up.
  let requests = 0;
  let web: WebView | null = null;
  let shown: { documentId: string | null; source: string | null } = { documentId: null, source: null };
  let selection: PreviewSelection | null = null;
  let status: PreviewWebState['status'] = 'loading';
  let viewport: number | null = null;
  // The place for the web page within the panel. Until `contentBounds` reports one, it starts 100
  // pixels down, and a width or height of 0 means all the space left.
  let content = { x: 0, y: 100, width: 0, height: 0 };

  const alive = () => view !== null && !view.webContents.isDestroyed() && owner !== null && !owner.isDestroyed();
  const webState = (): PreviewWebState => ({ ...shown, status, selection });
  const pushState = () => push('preview:webState', webState());

  function layout(): void {
    if (!alive()) return;
    const [w = 0, h = 0] = owner!.getContentSize();
    const width = panelWidth(w);
    // A hidden or suspended panel is moved just past the right edge instead of being removed, so
    // its page stays loaded.
    const x = visible && !suspended ? w - width : w;
    view!.setBounds({ x, y: 0, width, height: h });
    const left = Math.min(Math.max(content.x, 0), width - 1);
    const top = Math.min(Math.max(content.y, 0), h - 1);
    // With a window of 1000 by 800 and the initial `content`, the panel starts at 580 and is 420
    // wide, so the page gets x 580, y 100, width 420 and height 700. The limits keep each side at
    // least 1 pixel long.
    const area = {
      x: x + left,
      y: top,
      width: Math.max(1, Math.min(width - left, content.width || width)),
      height: Math.max(1, Math.min(h - top, content.height || h - top)),
    };
    web?.setBounds(area, viewport);
  }

  function stopWeb(): void {
    web?.destroy();
    // Once this is null, late callbacks of the old preview no longer match `web` and are ignored.
    web = null;
    shown = { documentId: null, source: null };
    selection = null;
  }

  function create(window: BrowserWindow): void {
    // The same living view is reused; another window, or a view that has been destroyed, leads to
    // a new one.
    if (alive() && owner === window) return;
    destroyView();
    owner = window;
    view = new WebContentsView({ webPreferences: { preload: parts.bridge, contextIsolation: true, nodeIntegration: false, sandbox: true, plugins: true } });
    view.setBackgroundColor('#00000000');
    parts.denyNewWindows(view.webContents);
    loaded = view.webContents.loadFile(parts.page).catch(() => {}); // it then shows nothing, and the next opening tries again
    window.contentView.addChildView(view);
    layout();
  }

  function destroyView(): void {
    // Either side may already be gone, for instance after the window was closed, so each is
    // checked before it is touched.
    if (view && owner && !owner.isDestroyed()) owner.contentView.removeChildView(view);
    if (view && !view.webContents.isDestroyed()) view.webContents.close();
    view = null;
    owner = null;
  }

  /** Null when a newer request came meanwhile. */
  async function openWeb(payload: Built, request: number): Promise<RenderPayload | null> {
    const preview = createWebView({
      ...parts,
      parent: owner!,
      onSelection(documentId, source, picked) {
        if (preview !== web) return;
        shown = { documentId, source };
        selection = picked;
        pushState();
      },
      onStatus(documentId, next) {
        if (preview !== web) return;
        shown = { ...shown, documentId };
        status = next;
        if (next === 'loading') selection = null;
        pushState();
      },
    });
    // Set before the page opens, because the callbacks above drop anything from a preview that
    // isn't `web`, including the first loading status.
    web = preview;
    layout();
    const { file, name, size, url } = payload;
    try {
      const opened = await preview.open(file ? { file, assetScope: parts.assetScopeForFile(file) } : { url: url! });
      // Destroys only its own preview: after a newer request, `web` may already belong to that
      // one.
      if (request !== requests || 'canceled' in opened) {
        preview.destroy();
        return null;
      }
      shown = opened;
      pushState();
      return { kind: 'web', file, name, size, url, documentId: opened.documentId };
    } catch {
      preview.destroy();
      // The shared state is cleared only if no other preview has taken this one's place.
      if (web === preview) stopWeb();
      return { kind: 'error', file, name, message: 'Could not load this local web preview.' };
    }
  }

  // The payload goes both to the caller and, once the panel's page is ready, to that page. An
  // overtaken call still returns a payload, but neither shows the panel nor pushes anything.
  async function open(window: BrowserWindow, target: string): Promise<RenderPayload> {
    requests += 1;
    const request = requests;
    create(window);
    // Done before the first wait, so the old web page doesn't stay up while the new file is read.
    stopWeb();
    const built: Built = /^http:\/\//i.test(target)
      ? { kind: 'html', file: null, name: 'Local web preview', url: target }
      : await buildPayload(target, documents);
    // `html` exists only between the builder and the web preview; callers know that kind as `web`.
    const stale = { ...built, kind: built.kind === 'html' ? ('web' as const) : built.kind };
    if (request !== requests) return stale;
    const payload = built.kind === 'html' ? await openWeb(built, request) : (built as RenderPayload);
    if (!payload || request !== requests || !alive()) return payload ?? stale;
    visible = true;
    layout();
    // A message sent before the page has loaded could find nobody listening. The number is
    // compared again because a newer request may come during this wait.
    void loaded.then(() => {
      if (request === requests) push('preview:render', payload);
    });
    return payload;
  }

  return {
    open,
    layout,
    webState,
    isOpen: () => visible,
    /** What the main page leaves free at its right. */
    reservedWidth: () => (visible && owner && !owner.isDestroyed() ? panelWidth(owner.getContentSize()[0] ?? 0) : 0),
    pages: () => (alive() ? [view!.webContents] : []),
    close(): void {
      // Keeps an opening still under way from showing the panel again after it was closed. The
      // view itself is kept for the next file.
      requests += 1;
      visible = false;
      suspended = false;
      stopWeb();
      layout();
    },
    suspend(): void {
      // Suspending a closed panel changes nothing. `visible` stays as it was, so `reservedWidth`
      // still counts a suspended panel.
      suspended = visible;
      layout();
    },
    resume(): void {
      suspended = false;
      layout();
    },
    destroy(): void {
      requests += 1;
      stopWeb();
      destroyView();
      visible = false;
    },
    // False means that no web page is open, or that the action or its value isn't known.
    webAction(kind: string, value: unknown): boolean {
      if (!web) return false;
      if (kind === 'inspect') web.setInspector(value === true);
      else if (kind === 'viewport' && VIEWPORTS.has(value)) {
        // Kept when the page changes, so the next web preview is laid out with the same viewport.
        viewport = value as number | null;
        layout();
      } else if (kind === 'reload') {
        selection = null;
        pushState();
        web.reload();
      } else return false;
      return true;
    },
    // Takes an unchecked value: null or a missing number gives false and leaves the old bounds.
    // Negative or too large numbers are accepted, since `layout` limits them.
    contentBounds(value: unknown): boolean {
      const { x, y, width, height } = (value ?? {}) as Record<string, unknown>;
      const numbers = [x, y, width, height];
      if (!numbers.every((entry): entry is number => typeof entry === 'number' && Number.isFinite(entry))) return false;
      const [left, top, wide, high] = numbers as [number, number, number, number];
      content = { x: left, y: top, width: wide, height: high };
      layout();
      return true;
    },
  };
}
