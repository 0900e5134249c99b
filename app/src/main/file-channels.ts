/** Files and links that the window opens or shows in their folder. */
import { existsSync } from 'node:fs';
import type { OpenDialogOptions } from 'electron';
import { createAttachments } from '../documents/attachments';
import type { Documents } from '../documents/documents';
import { mayOpenExternally } from './policies/addresses';
import { isSafeToOpenExternally } from './policies/safe-open';
import type { Parts } from './subsystem';

const NOT_OPENED = 'That file type is not opened for safety.';

type FileParts = Pick<Parts, 'requests' | 'config' | 'dialog' | 'shell' | 'getWindow'> & {
  documents: Documents;
  externalOrigins: ReadonlySet<string>;
};

export function installFileChannels({ requests, config, dialog, shell, getWindow, documents, externalOrigins }: FileParts): void {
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
}
