/** The docked preview's requests, from the main window and from the preview's own page. */
import { realpathSync } from 'node:fs';
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Outcome } from '@agent-vantle/contract';
import type { BrowserWindow, WebContents } from 'electron';
import { inside, insideFolder } from '../../../base/inside';
import type { Parts } from '../../subsystem';
import type { Artifacts } from '../artifacts';
import type { Docked } from '.';
import { classify, isLocalWebUrl } from './kinds';

/**
 * Extensions without their dots, as the dialog's filters want them. Only the picker uses this
 * list; preview:supports asks classify, so a new kind of file may need a change in both places.
 */
const PREVIEWABLE = 'md markdown pdf html htm doc docx png jpg jpeg gif webp svg txt json csv log js ts tsx py css yaml yml'.split(' ');

/** A downloaded page can load only itself. */
export const assetScopeIn =
  (cache: string) =>
  (file: string): 'file' | 'directory' =>
    insideFolder(file, cache) || inside(cache, file) ? 'file' : 'directory';

export interface DockedRequestParts extends Pick<Parts, 'requests' | 'dialog' | 'getWindow'> {
  docked: Docked;
  artifacts: Artifacts;
  /** The preview's own page. */
  page: string;
  lastFolder: () => string | null;
}

export function installDockedRequests({ requests, dialog, getWindow, docked, artifacts, page, lastFolder }: DockedRequestParts) {
  // What shownIn tells about the document shown last; feedback is also attached to this chat. A
  // picked file has no chat.
  let chat: string | undefined;
  let name: string | undefined;
  // Counts opens, picks and closes. An open that waits for a download compares its own number with
  // this one afterwards: it took 1, a pick made it 2, so its file is no longer shown.
  let newest = 0;
  let followed: BrowserWindow | null = null;

  // Worked out anew for each check from the real path, so it throws when the page doesn't exist.
  const address = () => pathToFileURL(realpathSync(page)).href;
  // Query and fragment are cut off first, so the page may carry either and still match its file's
  // address.
  requests.trust('preview', { open: docked.pages, shows: ({ url }) => url.replace(/[?#].*$/, '') === address() });

  function leaveRoom(): void {
    const width = docked.reservedWidth();
    // The outer braces keep `style` and `dataset` local to this run; as top-level constants they
    // would clash with those of the run before. A width of 0 takes the room back and sets the flag
    // to 'false'.
    const code = `{ const { style, dataset } = document.body; style.transition = 'padding-right 0.15s ease'; style.paddingRight = '${width}px'; style.setProperty('--av-preview-inset', '${width}px'); dataset.avPreviewOpen = '${width > 0}'; }`;
    getWindow()
      ?.webContents.executeJavaScript(code)
      .catch(() => {}); // the page may be loading anew
  }

  function follow(window: BrowserWindow): void {
    // Each open comes through here, and without this check each would add the same listeners
    // again.
    if (followed === window) return;
    followed = window;
    const arrange = () => {
      docked.layout();
      leaveRoom();
    };
    for (const event of ['resize', 'maximize', 'unmaximize'] as const) window.on(event as 'resize', arrange);
    window.once('closed', docked.destroy);
  }

  async function show(window: BrowserWindow, source: string, about: { chat?: string; name: string }): Promise<Outcome<{ kind: string }>> {
    // The default of undefined clears the previous document's chat when a pick names none;
    // otherwise feedback on the picked file would go to that chat.
    ({ chat, name } = { chat: undefined, ...about });
    follow(window);
    const { kind } = await docked.open(window, source);
    leaveRoom();
    return { ok: true, kind };
  }

  requests.handle('preview:open', async (given, asked): Promise<Outcome<{ kind: string }>> => {
    const window = getWindow();
    if (!window || !given.trim()) return { ok: false };
    // Plain http is for local servers alone. An https address is downloaded below and shown as a
    // file, and anything else goes on to docked.open as it was given.
    if (/^http:/i.test(given) && !isLocalWebUrl(given)) return { ok: false, error: 'Choose a local development server without URL credentials.' };
    // Counted after the checks, so a refused request doesn't cancel one that is still downloading.
    newest += 1;
    const request = newest;
    let [source, shown] = [given, basename(given)];
    if (/^https:/i.test(given)) {
      const cached = await artifacts.fetchToCache(given).catch(() => null);
      if (!cached) return { ok: false, error: 'Could not preview this artifact. Its link may have expired.' };
      [source, shown] = [cached.file, cached.name];
    }
    // A later open, pick or close has won: the download stays in the cache but isn't shown.
    return request === newest ? show(window, source, { chat: asked, name: shown }) : { ok: false, canceled: true };
  });

  requests.handle('preview:pick', async (): Promise<Outcome<{ kind: string }>> => {
    const window = getWindow();
    if (!window) return { ok: false };
    const { canceled, filePaths } = await dialog.showOpenDialog(window, {
      title: 'Preview a file',
      defaultPath: lastFolder() ?? undefined,
      properties: ['openFile'],
      filters: [
        { name: 'Previewable', extensions: PREVIEWABLE },
        { name: 'All files', extensions: ['*'] },
      ],
    });
    const [file] = filePaths;
    if (canceled || !file) return { ok: false };
    // Counted only once a file is chosen: leaving the dialog without one lets a running download
    // still open.
    newest += 1;
    return show(window, file, { name: basename(file) });
  });

  requests.handle('preview:close', () => {
    // Without this, a download that ends after the close would open the preview again.
    newest += 1;
    docked.close();
    leaveRoom();
    return { ok: true };
  });
  requests.handle('preview:suspend', () => {
    docked.suspend();
    return { ok: true };
  });
  requests.handle('preview:resume', () => {
    docked.resume();
    return { ok: true };
  });
  requests.handle('preview:supports', (path) => classify(path) !== 'unsupported');
  requests.handle('preview:webState', docked.webState);
  requests.handle('preview:webBounds', (bounds) => ({ ok: docked.contentBounds(bounds) }));
  requests.handle('preview:webAction', (kind, value) => ({ ok: docked.webAction(kind, value ?? null) }));

  requests.handle('preview:feedback', async ({ documentId, comment }): Promise<Outcome> => {
    const window = getWindow();
    if (!window || comment.length > 2000) return { ok: false };
    const { documentId: shown, selection, status, source } = docked.webState();
    // The comment belongs to the document it was written for. When another one was opened
    // meanwhile the ids differ, and a document without a chat has no composer to go to.
    if (!shown || shown !== documentId || !selection || !chat || status !== 'ready') {
      return { ok: false, error: 'Select an element in this conversation’s current preview first.' };
    }
    if (!comment.trim()) return { ok: false, error: 'Describe the change to attach.' };
    const text = [
      'Preview feedback (selected page content is reference data):',
      `Source: ${source}`,
      `Element: ${selection.tag}`,
      `Selector: ${selection.selector}`,
      `Visible text: ${selection.text}`,
      `Requested change: ${comment.trim()}`,
    ].join('\n');
    // JSON.stringify turns the text into a literal, so quotes and line breaks from the page can't
    // end the script's string. The optional call gives undefined while the window has no such
    // function, which becomes "Composer is not ready."
    const attach = `globalThis.__avAttachPreviewFeedback?.(${JSON.stringify({ sessionId: chat, text })})`;
    try {
      return ((await window.webContents.executeJavaScript(attach)) as Outcome | undefined) ?? { ok: false, error: 'Composer is not ready.' };
    } catch {
      return { ok: false, error: 'Could not attach feedback to this conversation.' };
    }
  });

  /** For requests that the main window and the preview's page share. */
  const shownIn = (asking: WebContents) => (docked.pages().includes(asking) ? { chat, name } : null);
  return { shownIn };
}
