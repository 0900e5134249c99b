/** Records a folder as it is now, within limits of time and size. */
import { createHash } from 'node:crypto';
import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Git, GitStopped } from './git';
import { MARKER } from './patches';

const LARGEST_FILE = 20 * 1024 * 1024;
/** What one snapshot may store: the first one of a folder full of photographs must not copy them all. */
const LARGEST_SHARE = 256 * 1024 * 1024;
const MOST_FILES = 100_000;
const LISTING_LIMIT = 15_000;
const BATCH = 500;
const PROBE = '.vantle-probe';
const EMPTY = 'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391';

export interface Recorder {
  /** Brings the index up to date with the folder and gives its tree; null when the folder is too large for that. */
  record(): Promise<string | null>;
  /** Takes in files that are otherwise left out; null when none of these is one. */
  cover(files: readonly string[]): Promise<string | null>;
}

const stampOf = (found: Stats) => createHash('sha1').update(`${found.size} ${found.mtimeMs}`).digest('hex');

function look(path: string): Stats | null {
  try {
    const found = lstatSync(path);
    return found.isFile() || found.isSymbolicLink() ? found : null;
  } catch {
    return null; // gone meanwhile
  }
}

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

function canRead(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

export function createRecorder({ git, workTree, exclude }: { git: Git; workTree: string; exclude: readonly string[] }): Recorder {
  /** Files known by size and time only. */
  let markers: Map<string, string> | null = null;

  async function loadMarkers(): Promise<Map<string, string>> {
    const entries = (await git.run(['ls-files', '-s', '-z'])).split('\0').filter((entry) => entry.startsWith(MARKER));
    return new Map(entries.map((entry) => [entry.slice(entry.indexOf('\t') + 1), entry.split(' ')[1]!]));
  }

  const list = async () => {
    const output = await git.run(['ls-files', '-z', '--modified', '--deleted', '--others', '--exclude-standard', ...exclude], {
      timeout: LISTING_LIMIT,
      most: MOST_FILES * 150,
    });
    return [...new Set(output.split('\0').filter(Boolean))];
  };

  async function listChanged(): Promise<string[]> {
    let names = await list();
    // A repository inside the folder shows as one name: git looks inside once it knows one of its files.
    for (let depth = 0; depth < 10 && names.some((name) => name.endsWith('/')); depth++) {
      const inner = names.filter((name) => name.endsWith('/'));
      await git.run(['update-index', '-z', '--index-info'], { input: inner.map((name) => `100644 ${EMPTY}\t${name}${PROBE}\0`).join('') });
      names = await list();
    }
    return names.filter((name) => !name.endsWith('/'));
  }

  async function store(names: readonly string[]): Promise<string | null> {
    markers ??= await loadMarkers();
    const contents: string[] = [];
    const entries: string[] = [];
    let share = 0;
    /** A folder that became a link: what it leads to is none of this folder's files, and git refuses all when asked for one. */
    const links = new Map<string, boolean>([['.', false]]);
    const isBeyondLink = (folder: string): boolean => {
      const known = links.get(folder) ?? (isBeyondLink(dirname(folder)) || isLink(join(workTree, folder)));
      links.set(folder, known);
      return known;
    };
    for (const [index, name] of names.entries()) {
      // Other chats are streaming meanwhile.
      if (index % BATCH === BATCH - 1) await new Promise((done) => setImmediate(done));
      const path = join(workTree, name);
      const found = isBeyondLink(dirname(name)) ? null : look(path);
      if (!found) {
        // First of all: a folder may have come in the place of a file, which git takes only when the file is gone.
        entries.push(`0 ${'0'.repeat(40)}\t${name}`);
        markers.delete(name);
        continue;
      }
      const stamp = stampOf(found);
      if (markers.get(name) === stamp) continue;
      const isStored = found.isSymbolicLink() || (found.size <= LARGEST_FILE && share + found.size <= LARGEST_SHARE && canRead(path));
      if (isStored) {
        contents.push(name);
        markers.delete(name);
        share += found.size;
      } else {
        entries.push(`${MARKER} ${stamp}\t${name}`);
        markers.set(name, stamp);
      }
    }

    try {
      if (entries.length) await git.run(['update-index', '-z', '--index-info'], { input: `${entries.join('\0')}\0` });
      if (contents.length) {
        // Many files at once go into one pack instead of as many small files.
        const packed = contents.length > BATCH ? ['-c', 'core.bigFileThreshold=1'] : [];
        await git.run([...packed, 'update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input: `${contents.join('\0')}\0` });
      }
      return (await git.run(['write-tree'])).trim();
    } catch (error) {
      markers = null; // what the index holds now has to be read again
      if (error instanceof GitStopped) return null;
      throw error;
    }
  }

  return {
    async record() {
      let names: string[];
      try {
        names = await listChanged();
      } catch (error) {
        if (error instanceof GitStopped) return null;
        throw error;
      }
      return names.length > MOST_FILES ? null : store(names);
    },
    async cover(files) {
      const hidden = await git.run(['ls-files', '-z', '--others', '--ignored', '--exclude-standard', ...exclude, '--', ...files]);
      const names = hidden.split('\0').filter((name) => name && !name.endsWith('/'));
      return names.length ? store(names) : null;
    },
  };
}
