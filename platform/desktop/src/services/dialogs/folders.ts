// The disk as the file picker shows it. Failures are sentences for the person who is looking.
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import type { FileEntry, PickerRequests, Place } from '../../panel/notes';

/** Beyond this many entries their dates would cost more time than they are worth. */
const DATED = 3000;

/**
 * Chooses the sentence by the system's error code. The root folder has an empty basename, so there
 * the whole path is named instead.
 */
function explain(error: unknown, path: string): Error {
  const name = basename(path) || path;
  switch ((error as NodeJS.ErrnoException).code) {
    case 'EACCES':
    case 'EPERM':
      return new Error(`You don't have permission to open “${name}”.`);
    case 'ENOENT':
      return new Error(`“${name}” is not there any more.`);
    case 'ENOTDIR':
      return new Error(`“${name}” is not a folder.`);
    default:
      return new Error(`“${name}” could not be read.`);
  }
}

/**
 * Rejects with a readable sentence when the folder itself can't be read; trouble with a single
 * entry never fails the whole list.
 */
async function list(path: string): ReturnType<PickerRequests['list']> {
  const found = await readdir(path, { withFileTypes: true }).catch((error) => {
    throw explain(error, path);
  });
  const describe = async (item: (typeof found)[number]): Promise<FileEntry | null> => {
    const plain = { name: item.name, folder: item.isDirectory() };
    // In large folders the type that readdir reported has to do, and the date is left out. Links
    // are still looked up, since readdir doesn't say whether they lead to a folder.
    if (found.length > DATED && !item.isSymbolicLink()) return plain;
    // stat follows links, so a link to a folder is listed as a folder, with the date of its
    // target.
    const details = await stat(join(path, item.name)).catch(() => null);
    // A link that leads nowhere can't be chosen.
    if (!details) return item.isSymbolicLink() ? null : plain;
    return { name: item.name, folder: details.isDirectory(), modified: details.mtimeMs };
  };
  return { path, entries: (await Promise.all(found.map(describe))).filter((entry) => entry !== null) };
}

/**
 * Answers with the trimmed name, not the full path: " notes " makes and returns "notes".
 */
async function makeFolder(parent: string, name: string): Promise<string> {
  const wanted = name.trim();
  if (!wanted) throw new Error('Give the folder a name.');
  // The name must stay a single step below the parent. The slash is tested besides the system's
  // own separator because Windows accepts both.
  if (wanted === '.' || wanted === '..' || wanted.includes('/') || wanted.includes(sep)) throw new Error(`A folder can't be called “${wanted}”.`);
  try {
    // Without the recursive option mkdir refuses a name that is taken, which is what leads to the
    // EEXIST sentence below.
    await mkdir(join(parent, wanted));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EEXIST') throw new Error(`There is already something called “${wanted}” here.`);
    if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS') throw new Error("You don't have permission to make a folder here.");
    if (code === 'ENAMETOOLONG') throw new Error('That name is too long.');
    throw new Error('The folder could not be made.');
  }
  return wanted;
}

function fullPath(text: string, from: string): string {
  // "~/work" becomes "./work" and is resolved from the home folder. Without the dot, "/work" would
  // count as absolute and the home folder would be lost. "~ann" is taken as an ordinary name.
  if (text === '~' || text.startsWith(`~${sep}`)) return resolve(homedir(), `.${text.slice(1)}`);
  return isAbsolute(text) ? resolve(text) : resolve(from, text);
}

/**
 * Never rejects because of the path: whatever stat can't reach, be it absent or forbidden, is
 * reported as missing. For the root, the parent is the root itself and the name is empty.
 */
async function find(text: string, from: string): ReturnType<PickerRequests['find']> {
  const path = fullPath(text.trim(), from);
  const details = await stat(path).catch(() => null);
  return { path, parent: dirname(path), name: basename(path), kind: !details ? 'missing' : details.isDirectory() ? 'folder' : 'file' };
}

/**
 * Extends what was typed as far as the entries agree, and returns the text unchanged when nothing
 * fits or the folder can't be read. "src/se" splits into "src/" and "se"; with "server" and
 * "services" there, the answer is "src/serv".
 */
async function complete(text: string, from: string): Promise<string> {
  const cut = text.lastIndexOf(sep) + 1;
  const [folder, start] = [text.slice(0, cut), text.slice(cut)];
  const { entries } = await list(fullPath(folder || '.', from)).catch(() => ({ entries: [] }));
  // Hidden entries don't take part until something is typed after the last separator, such as the
  // dot itself.
  const fitting = entries.filter(({ name }) => name.startsWith(start) && (start !== '' || !name.startsWith('.')));
  if (fitting.length === 0) return text;
  // A folder gets its separator too, so that the next completion already looks inside it.
  if (fitting.length === 1) return folder + fitting[0].name + (fitting[0].folder ? sep : '');
  let shared = fitting[0].name;
  // Shortens the candidate until each name begins with it. It can't become shorter than what was
  // typed, because all the fitting names begin with that.
  for (const { name } of fitting) while (!name.startsWith(shared)) shared = shared.slice(0, -1);
  return folder + shared;
}

export const folderRequests: PickerRequests = { list, makeFolder, find, complete };

/**
 * Follows links, and answers false for anything that can't be looked up instead of rejecting.
 */
export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (details) => details.isDirectory(),
    () => false,
  );

/** Where people look first: their own folders, then what is plugged in, then everything. */
export async function listPlaces(folderOf: (name: 'desktop' | 'documents' | 'downloads') => string): Promise<Place[]> {
  const home = homedir();
  const own = (['desktop', 'documents', 'downloads'] as const).map((icon): Place => ({ icon, path: folderOf(icon), name: basename(folderOf(icon)) }));
  const user = userInfo().username;
  const mounts = await Promise.all(
    [`/media/${user}`, `/run/media/${user}`, '/Volumes'].map(async (folder) => {
      // A mount folder that doesn't exist on this system simply adds nothing, so the paths for
      // Linux and macOS can be tried side by side.
      const names = await readdir(folder).catch(() => []);
      return names.map((name): Place => ({ icon: 'drive', path: join(folder, name), name }));
    }),
  );
  // Checked together but kept in the order of own, so that the index in the filter below picks the
  // right answer. A folder that is set to the home folder itself is left out, as Home already
  // stands there.
  const there = await Promise.all(own.map(({ path }) => isFolder(path)));
  return [
    { icon: 'home', path: home, name: 'Home' },
    ...own.filter(({ path }, index) => there[index] && path !== home),
    ...mounts.flat(),
    { icon: 'drive', path: resolve('/'), name: 'Computer' },
  ];
}
