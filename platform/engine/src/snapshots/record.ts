import { createHash } from 'node:crypto';
import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { join } from 'node:path';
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
    const output = await git.run(['ls-files', '-z', '--modified', '--deleted', '--others', '--exclude-standard', ...exclude], { timeout: LISTING_LIMIT });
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

  return {
    async record() {
      markers ??= await loadMarkers();
      let names: string[];
      try {
        names = await listChanged();
      } catch (error) {
        if (error instanceof GitStopped) return null;
        throw error;
      }
      if (names.length > MOST_FILES) return null;

      const contents: string[] = [];
      const stamps: string[] = [];
      let share = 0;
      for (const [index, name] of names.entries()) {
        // Other chats are streaming meanwhile.
        if (index % BATCH === BATCH - 1) await new Promise((done) => setImmediate(done));
        const path = join(workTree, name);
        const found = look(path);
        const stamp = found && stampOf(found);
        if (stamp && markers.get(name) === stamp) continue;
        const isStored = !found || found.isSymbolicLink() || (found.size <= LARGEST_FILE && share + found.size <= LARGEST_SHARE && canRead(path));
        if (isStored) {
          contents.push(name);
          markers.delete(name);
          share += found?.size ?? 0;
        } else {
          stamps.push(`${MARKER} ${stamp}\t${name}`);
          markers.set(name, stamp!);
        }
      }

      try {
        if (stamps.length) await git.run(['update-index', '-z', '--index-info'], { input: `${stamps.join('\0')}\0` });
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
    },
  };
}
