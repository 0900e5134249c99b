// Puts a dialog in front of the person: the desktop's own one if there is any, else a window of this layer.
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron';
import { app } from '../../app';
import type { PickerSettings, Place } from '../../panel/notes';
import type { BrowserWindow } from '../../window';
import { cancelButton, type MessageOutcome } from './answers';
import { folderRequests, isFolder, listPlaces } from './folders';
import { openPanel } from './panel';
import { createRecentFolders } from './recent-folders';
import { askSystem } from './system-dialogs';

const PICKER = { width: 800, height: 560 };
const MESSAGE = { width: 460, height: 190 };

/**
 * The path is given as a function, so the userData folder is asked for at each use and not while
 * this module loads.
 */
const recentFolders = createRecentFolders(() => join(app.getPath('userData'), 'recent-folders.json'));

/** The folder to begin in, and the name that stands there already. */
async function startOf(kind: 'open' | 'save', folders: boolean, defaultPath: string | undefined, recent: string[]): Promise<{ start: string; name: string }> {
  if (defaultPath) {
    // A relative path counts from the home folder; an absolute one stands as it is.
    const path = resolve(homedir(), defaultPath);
    if (await isFolder(path)) return { start: path, name: '' };
    // For "/work/report.txt" the dialog begins in "/work" with "report.txt" filled in. If "/work"
    // is gone too, it begins at home, and only saving keeps the name.
    if (await isFolder(dirname(path))) return { start: dirname(path), name: basename(path) };
    return { start: homedir(), name: kind === 'save' ? basename(path) : '' };
  }
  // Projects tend to lie side by side.
  const last = recent[0] && (folders ? dirname(recent[0]) : recent[0]);
  // With "/work/app" chosen last, looking for a folder begins in "/work" and looking for a file in
  // "/work/app". Without any recent folder it is the home folder.
  return { start: last || homedir(), name: '' };
}

/**
 * Builds one set of settings that serves the desktop's dialog as well as the layer's own picker.
 * An empty list means that the person cancelled.
 */
export async function showFiles(
  kind: 'open' | 'save',
  options: Omit<OpenDialogOptions | SaveDialogOptions, 'properties'> & { properties?: string[] },
  owner: BrowserWindow | undefined,
  signal: AbortSignal,
): Promise<string[]> {
  const properties = new Set(options.properties ?? []);
  const folders = kind === 'open' && properties.has('openDirectory');
  // Folders that have since vanished are left out here but stay in the stored list, as they may
  // lie on a drive that comes back. The order, latest first, is kept.
  const known = await Promise.all(recentFolders.read().map(async (path) => ((await isFolder(path)) ? path : '')));
  const recent = known.filter(Boolean);
  const settings: PickerSettings = {
    view: 'picker',
    kind,
    title: options.title ?? (kind === 'save' ? 'Save' : folders ? 'Choose a folder' : 'Choose a file'),
    buttonLabel: options.buttonLabel ?? (kind === 'save' ? 'Save' : 'Open'),
    message: options.message ?? '',
    ...(await startOf(kind, folders, options.defaultPath, recent)),
    home: homedir(),
    places: await listPlaces(app.getPath),
    recent: recent.map((path): Place => ({ icon: 'recent', path, name: basename(path) || path })),
    filters: options.filters ?? [],
    files: !folders || properties.has('openFile'),
    folders,
    multiple: kind === 'open' && properties.has('multiSelections'),
    showHidden: properties.has('showHiddenFiles'),
  };
  // Under control the desktop's programs are skipped and the layer's own picker is shown.
  const tested = process.env.AV_CONTROL === '1';
  // Undefined from askSystem means that there was no usable dialog, and the picker takes over. An
  // empty list means cancelled and has to pass as it is; testing for length instead would ask the
  // person a second time.
  const paths =
    (tested ? undefined : await askSystem(settings, signal)) ??
    (await openPanel<string[]>({ settings, ...PICKER, owner, signal, requests: folderRequests })) ??
    [];
  // Only the first path counts. For a file, its folder is remembered; a file that is yet to be
  // saved isn't a folder either, so it is treated the same way.
  if (paths[0] && !properties.has('dontAddToRecent')) recentFolders.add((await isFolder(paths[0])) ? paths[0] : dirname(paths[0]));
  return paths;
}

export async function showMessage(options: MessageBoxOptions, owner: BrowserWindow | undefined, signal: AbortSignal): Promise<MessageOutcome> {
  const { type = 'none', title, message, detail = '', defaultId = 0, checkboxLabel = '', checkboxChecked = false } = options;
  // An empty list of buttons becomes a single OK, the same rule by which a test's answer is
  // checked in outcomeOf.
  const buttons = options.buttons?.length ? options.buttons : ['OK'];
  // Without a cancelId, ["Save", "Cancel"] gives 1 and ["Retry", "Ignore"] gives 0.
  const cancelId = cancelButton(options);
  const answer = await openPanel<MessageOutcome>({
    settings: { view: 'message', kind: type, title: title || app.name, message, detail, buttons, defaultId, cancelId, checkboxLabel, checkboxChecked },
    ...MESSAGE,
    owner,
    signal,
  });
  // Closing the window counts as the cancel button, with the checkbox as it was at the start, not
  // as the person left it.
  return answer ?? { response: cancelId, checkboxChecked };
}
