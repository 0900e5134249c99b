/** Requests about folders and the files that a chat names. */

import { existsSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { PreviewPayload } from '@agent-vantle/contract';
import { DRAWINGS, endsIn } from '@agent-vantle/contract/file-kinds';
import { messageOf } from '@agent-vantle/contract/reading';
import type { App, BrowserWindow, Dialog, OpenDialogOptions, Shell } from 'electron';
import type { Documents } from '../../../documents/documents';
import { kindOf } from '../../../documents/preview-kinds';
import { isSafeToOpenExternally } from '../../policies/safe-open';
import type { Artifacts } from '../../previews/artifacts';
import type { Thumbnail } from '../../previews/thumbnails';
import type { Requests } from '../../requests';
import type { ChatFiles } from '../files/chat-files';
import { copyInto, copyTo, zipFiles } from '../files/copies';
import { createFromAnswer } from '../files/from-answer';
import { previewFile, VIDEO, versionOf } from '../files/preview';
import { defaultAppName, openTerminal } from '../files/system-programs';
import type { SessionIndex } from '../session-index';
import { folderPath, isFolder } from './chats';

const DRAWING = endsIn(DRAWINGS);
/**
 * 314,572,800 bytes, the limit given to the download of a video from an https address. Files of
 * the project are not measured against it.
 */
const MAX_VIDEO_BYTES = 300 * 1024 * 1024;

export interface FileChannelsOptions {
  requests: Requests;
  index: SessionIndex;
  files: ChatFiles;
  documents: Documents;
  app: App;
  dialog: Dialog;
  shell: Shell;
  getWindow: () => BrowserWindow | null;
  mediaUrl: (file: string) => string;
  /** The video itself, or a copy that the window's player can stream. */
  playable: (file: string) => Promise<string>;
  thumbnail: Thumbnail;
  artifacts: Artifacts;
  /** The person has chosen a folder to work in. */
  onFolder: (folder: string) => void;
  onFolderLeft: (folder: string) => void;
}

/** What the system says of a full disk or a locked folder is no sentence for a person. */
async function saved(work: Promise<string>): Promise<string> {
  // Errors of Node's file system carry a syscall, such as "write" on a full disk, and get the
  // general sentence. Others pass unchanged, because their message may already be meant for the
  // person.
  return work.catch((error) => {
    throw error?.syscall ? new Error('Could not save the file. Check the destination and try again.') : error;
  });
}

/**
 * Serves as a handler for rejected promises and as a plain call. As it returns never, the compiler
 * knows that nothing follows it. The cause is cut to 200 characters.
 */
function notPreviewed(error: unknown): never {
  throw new Error(`This file could not be previewed: ${messageOf(error).slice(0, 200)}`);
}

export function installFileChannels(options: FileChannelsOptions): void {
  const { requests, index, files, documents, app, dialog, shell, getWindow, mediaUrl, artifacts } = options;
  const { handleRuntime } = requests;
  const downloads = () => app.getPath('downloads');
  // A video that can't be looked at plays as well as it may.
  const playable = (file: string) => options.playable(file).catch(() => file);

  // Null stands for a cancelled dialog and for an empty choice alike. With a window the dialog
  // belongs to it; without one it opens by itself.
  async function pickFolder(options: OpenDialogOptions): Promise<string | null> {
    const window = getWindow();
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
    return canceled ? null : (filePaths[0] ?? null);
  }

  // Throws instead of returning null, so the handlers that show a folder or open a terminal there
  // stop before they reach the system.
  function existingFolder(value: string): string {
    const path = folderPath(value);
    if (!isFolder(path)) throw new Error('That folder is not there any more. Locate it to reconnect.');
    return path;
  }

  // Recent folders that are gone are left out, while connected ones stay in their list and are
  // marked as missing, so the person can still see and locate them.
  handleRuntime('vantle:folders:recent', () => index.recentFolders().filter(({ path }) => existsSync(path)));
  handleRuntime('vantle:folders:connected', () => index.connectedFolders().map((folder) => ({ ...folder, missing: !existsSync(folder.path) })));
  // The index is changed before the listener hears of it, so a listener that reads the index finds
  // the folder already disconnected.
  handleRuntime('vantle:folders:disconnect', (folder) => {
    index.disconnectFolder(folder);
    options.onFolderLeft(folder);
    return true;
  });
  handleRuntime('vantle:folders:forget', (folder) => {
    index.forgetFolder(folder);
    return true;
  });
  // Has two uses. With app set, it only returns the path of a program to study, and the index
  // stays as it is. Otherwise the chosen folder is recorded as used, announced through onFolder
  // and, as a rule, connected.
  handleRuntime('vantle:folders:pick', async (wish = {}) => {
    if (wish.app) {
      const programs =
        process.platform === 'win32' ? process.env.ProgramFiles || 'C:\\Program Files' : process.platform === 'darwin' ? '/Applications' : undefined;
      // An application on macOS is a folder that the dialog shows as a file, so both kinds are
      // allowed there. Windows and Linux dialogs cannot offer both at once.
      const properties: OpenDialogOptions['properties'] = process.platform === 'darwin' ? ['openFile', 'openDirectory'] : ['openDirectory'];
      return pickFolder({ title: 'Choose the app to study', buttonLabel: 'Choose this app', defaultPath: programs, properties });
    }
    const folder = await pickFolder({ title: 'Open a project folder', properties: ['openDirectory', 'createDirectory'] });
    if (!folder) return null;
    index.touchFolder(folder);
    options.onFolder(folder);
    // Only an explicit false keeps the folder unconnected; a wish without the field connects it.
    if (wish.connect !== false) index.connectFolder(folder);
    return folder;
  });

  handleRuntime('vantle:folder:exists', (folder) => isFolder(folder));
  handleRuntime('vantle:folder:reveal', (folder) => {
    shell.showItemInFolder(existingFolder(folder));
    return true;
  });
  handleRuntime('vantle:folder:terminal', (folder) => {
    openTerminal(existingFolder(folder));
    return true;
  });

  handleRuntime('vantle:files:preview', async (folder, file): Promise<PreviewPayload> => {
    const path = files.projectFile(folder, file);
    try {
      // Documents come first. A path of no known document kind, one that is not a regular file, or
      // a preview without a result goes on to the general preview below. A missing file makes
      // statSync throw, which the catch below turns into a sentence.
      const document = kindOf(path) && statSync(path).isFile() ? await documents.preview(path).catch(notPreviewed) : undefined;
      if (document) return { path, size: statSync(path).size, ...document };
      // For a video this may be the path of a copy that the player can stream. The preview still
      // gets the original path, and only the media address is made from the copy.
      const shown = VIDEO.test(path) ? await playable(path) : path;
      const record = previewFile(path, () => mediaUrl(shown));
      // A few lines of a drawing may take all memory: the window draws only what a page that nobody sees could draw.
      if (record.kind === 'image' && DRAWING.test(path) && !(await options.thumbnail(path))) return { path, size: record.size, kind: 'binary' };
      return record;
    } catch (error) {
      // A failed document preview already has its sentence and carries no syscall, so it is thrown
      // on as it is and does not get the same opening words twice.
      if ((error as NodeJS.ErrnoException).syscall) notPreviewed(error);
      throw error;
    }
  });
  handleRuntime('vantle:files:version', (folder, file) => {
    try {
      return versionOf(files.projectFile(folder, file));
    } catch {
      return ''; // gone, for now or for good: the preview says so
    }
  });
  handleRuntime('vantle:files:open', async (folder, file) => {
    const path = files.projectFile(folder, file);
    if (!isSafeToOpenExternally(path)) throw new Error('That file type is not opened for safety.');
    // Electron's openPath does not reject when it fails: it resolves to a message, and to an empty
    // string on success. Without the check below, a failure would look like an opened file.
    const failure = await shell.openPath(path);
    if (failure) throw new Error(failure);
    return true;
  });
  handleRuntime('vantle:files:reveal', (folder, file) => {
    shell.showItemInFolder(files.projectFile(folder, file));
    return true;
  });
  // Without choose, the copy goes straight to the downloads folder. With it the person picks the
  // place, and null tells the caller that nothing was saved.
  handleRuntime('vantle:files:saveCopy', async (folder, file, choose) => {
    const path = files.projectFile(folder, file);
    if (!statSync(path).isFile()) throw new Error('That is not a file.');
    if (!choose) return saved(copyInto(downloads(), path));
    const window = getWindow();
    // This hides the options of the channels inside the handler, so nothing below it can reach
    // them by that name.
    const options = { title: 'Save a copy', defaultPath: join(downloads(), basename(path)) };
    const { canceled, filePath } = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options));
    return canceled || !filePath ? null : saved(copyTo(path, filePath));
  });
  handleRuntime('vantle:files:zip', async (folder, names, name, options) => {
    // The paths are resolved before any packing starts, so a name for which projectFile throws
    // fails the request without leaving an archive behind.
    const paths = names.map((entry) => files.projectFile(folder, entry));
    // For a project the archive goes into its output folder, otherwise into the downloads.
    const archive = await saved(options?.into === 'project' ? zipFiles(paths, join(folder, 'output'), name, folder) : zipFiles(paths, downloads(), name));
    shell.showItemInFolder(archive);
    return archive;
  });
  // Keeps the given order and drops names that cannot be resolved as well as folders, so one bad
  // name does not spoil the answer for the others.
  handleRuntime('vantle:files:there', (folder, names) =>
    names.filter((name) => {
      try {
        return statSync(files.projectFile(folder, name)).isFile();
      } catch {
        return false; // not there, or not of this project
      }
    }),
  );
  handleRuntime('vantle:files:defaultApp', async (folder, file) => {
    try {
      return await defaultAppName(files.projectFile(folder, file));
    } catch {
      // The name is a nicety of a button's label; without it the button says "Open".
      return '';
    }
  });
  handleRuntime('vantle:documents:fromMarkdown', (folder, markdown, kind, title) => {
    if (!isFolder(folder)) throw new Error('This conversation has no project folder.');
    return createFromAnswer(documents, folder, markdown, kind, title);
  });
  handleRuntime('vantle:media:url', async (folder, file) => {
    // An https address is first fetched into the cache and from then on treated like a local file.
    // Everything else must be a file that the project lookup accepts.
    const path = /^https:/i.test(file) ? (await artifacts.fetchToCache(file, MAX_VIDEO_BYTES)).file : files.projectFile(folder, file);
    if (!VIDEO.test(path)) throw new Error('That is not a video.');
    // The address may lead to a streamable copy, while file and size describe the video itself.
    return { url: mediaUrl(await playable(path)), file: path, size: statSync(path).size };
  });
}
