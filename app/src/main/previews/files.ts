/** Requests about single files: small pictures, copies, and what a name in a chat stands for. */
import { existsSync, statSync } from 'node:fs';
import { basename, isAbsolute, join, resolve } from 'node:path';
import type { WebContents } from 'electron';
import type { Parts } from '../subsystem';
import { copyIntoProject, copyTo } from '../vantle/files/copies';
import type { Artifacts } from './artifacts';
import { resolveFiles } from './chat-references';
import { classify } from './docked/kinds';
import type { Thumbnail } from './thumbnails';

/**
 * 32 MiB, for thumbnails alone: downloads and previews call fetchToCache without a limit of their
 * own.
 */
const MAX_PICTURED_BYTES = 32 * 1024 * 1024;
const NOT_SAVED = { ok: false as const, error: 'Could not save the file. Check the destination and try again.' };

const isRemote = (source: string) => /^https:/i.test(source);

export type FileParts = Pick<Parts, 'app' | 'config' | 'dialog' | 'requests' | 'runtime' | 'getWindow'> & {
  artifacts: Artifacts;
  thumbnail: Thumbnail;
  /** The chat and the file's name, when the docked preview's own page asks. */
  shownIn: (page: WebContents) => { chat: string | undefined; name: string | undefined } | null;
};

export function installFileRequests({ app, config, dialog, requests, runtime, getWindow, artifacts, thumbnail, shownIn }: FileParts) {
  const { handle } = requests;

  /** Without a chat: the folder that was worked in last. */
  function currentFolder(chat: string | undefined): string | null {
    // A chat that the index doesn't know gives null, not the last folder. So does a folder that
    // has been deleted since.
    const folder = chat === undefined ? config.read().vantleLastFolder : runtime.index.get(chat)?.directory;
    return typeof folder === 'string' && existsSync(folder) ? folder : null;
  }

  handle('file:thumbnail', async (source) => thumbnail(isRemote(source) ? (await artifacts.fetchToCache(source, MAX_PICTURED_BYTES)).file : source));
  // A local path gets null here; only https addresses are fetched.
  handle('file:image', (address) => (isRemote(address) ? artifacts.imageDataUrl(address) : null));
  handle('files:resolve', (names, hints, chat) => resolveFiles(names, currentFolder(chat), classify, hints));

  handle(
    'file:download',
    async (given, asked, saveAs, page) => {
      const shown = shownIn(page);
      // When the preview's page asks, the chat it passes is ignored and that of the shown document
      // counts, even if there is none.
      const chat = shown ? shown.chat : asked;
      // Without a chat there is no falling back on the last folder, so a copy can't land in a
      // project that has nothing to do with the request.
      const folder = chat ? currentFolder(chat) : null;
      if (!saveAs && !folder) return { ok: false, error: 'Select a project before downloading this file.' };
      // A downloaded preview has a cache path, so the name it was shown under comes before the
      // path's own.
      const { file, name } = isRemote(given) ? await artifacts.fetchToCache(given) : { file: given, name: shown?.name ?? basename(given) };
      // Other kinds of address, such as http, end here too, since they are no absolute path.
      if (!isAbsolute(file)) return { ok: false, error: 'This file could not be resolved.' };
      // A missing file gives undefined instead of throwing, and a folder is refused as well.
      if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return { ok: false };
      if (!saveAs && folder) return { ok: true, file: await copyIntoProject(file, folder, name) };
      const window = getWindow();
      const picker = { title: 'Download a copy', defaultPath: join(app.getPath('downloads'), name) };
      // The dialog belongs to the main window when there is one and otherwise stands alone.
      const { canceled, filePath } = await (window ? dialog.showSaveDialog(window, picker) : dialog.showSaveDialog(picker));
      if (canceled || !filePath) return { ok: false, canceled: true };
      await copyTo(file, resolve(filePath));
      return { ok: true };
    },
    () => NOT_SAVED,
  );

  return { currentFolder };
}
