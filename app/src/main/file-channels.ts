/** Files and links that the window opens, shows in their folder, copies or draws small. */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { basename, extname, isAbsolute, join, resolve } from 'node:path';
import type { OpenDialogOptions } from 'electron';
import { createAttachments } from '../documents/attachments';
import type { Documents } from '../documents/documents';
import { mayOpenExternally } from './policies/addresses';
import { isSafeToOpenExternally } from './policies/safe-open';
import type { Parts } from './subsystem';
import { copyIntoProject, copyTo } from './vantle/files/copies';

const THUMBNAIL_BYTES = 64 * 1024 * 1024;
const THUMBNAIL = { width: 480, height: 270 };
const NOT_OPENED = 'That file type is not opened for safety.';

type FileParts = Pick<Parts, 'requests' | 'app' | 'config' | 'dialog' | 'shell' | 'nativeImage' | 'runtime' | 'getWindow'> & {
  documents: Documents;
  externalOrigins: ReadonlySet<string>;
};

export function installFileChannels({ requests, app, config, dialog, shell, nativeImage, runtime, getWindow, documents, externalOrigins }: FileParts): void {
  const { handle } = requests;

  handle('setup:openExternal', async (address) => {
    if (mayOpenExternally(address, externalOrigins)) await shell.openExternal(address);
  });
  const prepareAttachment = createAttachments({ home: config.HOME, extract: documents.extract });
  handle('attachment:prepare', (attachment) => prepareAttachment(attachment));
  handle('workspace:pick', async () => {
    const window = getWindow();
    const picker: OpenDialogOptions = { title: 'Choose a project folder', properties: ['openDirectory', 'createDirectory'] };
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, picker) : dialog.showOpenDialog(picker));
    return canceled ? null : (filePaths[0] ?? null);
  });

  function thumbnail(path: string): string | null {
    if (!isAbsolute(path) || statSync(path).size > THUMBNAIL_BYTES || !/\.(png|jpe?g|gif|webp|bmp)$/i.test(extname(path))) return null;
    const picture = nativeImage.createFromBuffer(readFileSync(path));
    if (picture.isEmpty()) return null;
    const { width, height } = picture.getSize();
    const scale = Math.min(1, THUMBNAIL.width / width, THUMBNAIL.height / height);
    return picture.resize({ width: Math.max(1, Math.round(width * scale)), quality: 'good' }).toDataURL();
  }
  handle('file:thumbnail', (source) => thumbnail(source));
  handle('file:reveal', (path) => {
    if (path.trim() && existsSync(path)) shell.showItemInFolder(path);
    return undefined;
  });
  handle('preview:openExternal', async (path) => {
    if (!path.trim()) return { ok: false };
    if (!isSafeToOpenExternally(path)) return { ok: false, error: NOT_OPENED };
    if (!existsSync(path)) return { ok: false };
    const error = await shell.openPath(path);
    return error ? { ok: false, error } : { ok: true };
  });

  const notSaved = { ok: false as const, error: 'Could not save the file. Check the destination and try again.' };
  handle(
    'file:download',
    async (source, chat, saveAs) => {
      const folder = chat && runtime.index.get(chat)?.directory;
      if (!saveAs && !(folder && existsSync(folder))) return { ok: false, error: 'Select a project before downloading this file.' };
      if (!isAbsolute(source)) return { ok: false, error: 'This file could not be resolved.' };
      if (!statSync(source, { throwIfNoEntry: false })?.isFile()) return { ok: false };
      if (!saveAs && folder) return { ok: true, file: await copyIntoProject(source, folder) };
      const window = getWindow();
      const picker = { title: 'Download a copy', defaultPath: join(app.getPath('downloads'), basename(source)) };
      const { canceled, filePath } = await (window ? dialog.showSaveDialog(window, picker) : dialog.showSaveDialog(picker));
      if (canceled || !filePath) return { ok: false, canceled: true };
      await copyTo(source, resolve(filePath));
      return { ok: true };
    },
    () => notSaved,
  );
}
