/** Looks over a folder: which files there are and how they look, without reading them. */
import { accessSync, constants, lstatSync, readdirSync, type Stats } from 'node:fs';
import { dirname, join } from 'node:path';
import { markOf } from './marks';

/** Made by programs and made again when needed. */
const MADE = new Set(['node_modules', '__pycache__', '.next', '.nuxt', '.turbo', '.cache', '.gradle']);
/** Files by which programs mark such a folder themselves. */
const SIGNS = ['CACHEDIR.TAG', 'pyvenv.cfg'];
const LEFT_OUT = new Set(['.git', '.DS_Store']);
/** Stands for a folder itself among the marks of its files. */
export const FOLDER_ENTRY = '.vantle-folder';
/** Where an undo prepares files before it puts them in place. */
export const STAGING = '.vantle-undo';
const BATCH = 400;

export function look(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null; // gone meanwhile
  }
}

/** Looks at single files; what a folder that became a link leads to is none of this folder's. */
export function createLook(root: string): (file: string) => Stats | null {
  const links = new Map<string, boolean>([['.', false]]);
  const isBeyondLink = (folder: string): boolean => {
    const is = links.get(folder) ?? (isBeyondLink(dirname(folder)) || look(join(root, folder))?.isSymbolicLink() === true);
    links.set(folder, is);
    return is;
  };
  return (file) => {
    const found = isBeyondLink(dirname(file)) ? null : look(join(root, file));
    return found?.isFile() || found?.isSymbolicLink() ? found : null;
  };
}

export function canRead(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

export interface Walk {
  /** The application's data, left out. */
  own: string | null;
  most: number;
  /** Folders whose files were looked at before stay open, whatever programs put into them. */
  known: ReadonlyMap<string, string>;
}

/** Marks by path (forward slashes); null when there are too many. */
export async function walk(root: string, { own, most, known }: Walk): Promise<Map<string, string> | null> {
  const marks = new Map<string, string>();
  const folders: [path: string, mark: string][] = [['', '']];
  let looked = 0;
  for (let next = folders.pop(); next; next = folders.pop()) {
    const [folder, mark] = next;
    let names: string[] = [];
    try {
      names = readdirSync(join(root, folder));
    } catch {
      // Gone meanwhile, or closed to us.
    }
    if (folder) {
      const entry = `${folder}/${FOLDER_ENTRY}`;
      const isMade = MADE.has(folder.slice(folder.lastIndexOf('/') + 1)) || SIGNS.some((sign) => names.includes(sign));
      marks.set(isMade && !known.has(entry) ? folder : entry, mark);
      if (marks.has(folder)) continue;
    }
    for (const name of names) {
      // Other chats are streaming meanwhile.
      if (++looked % BATCH === 0) await new Promise((done) => setImmediate(done));
      if (LEFT_OUT.has(name) || name === FOLDER_ENTRY || (!folder && name === STAGING)) continue;
      const path = folder ? `${folder}/${name}` : name;
      const full = join(root, path);
      const found = full === own ? null : look(full);
      if (found?.isDirectory()) folders.push([path, markOf(found)]);
      else if (found?.isFile() || found?.isSymbolicLink()) marks.set(path, markOf(found));
    }
    if (marks.size > most) return null;
  }
  return marks;
}
