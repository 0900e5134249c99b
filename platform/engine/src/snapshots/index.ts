import { createHash } from 'node:crypto';
import { accessSync, constants, lstatSync } from 'node:fs';
import { chmod, mkdir, realpath, rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import type { Snapshots } from '../tool';
import { createGit, type Git, GitMissing } from './git';
import { readDiff, readRaw } from './patches';

const LARGEST_FILE = 20 * 1024 * 1024;
/** What one snapshot may store: the first one of a folder full of photographs must not copy them all. */
const LARGEST_SHARE = 256 * 1024 * 1024;
const MOST_FILES = 100_000;
const LISTING_LIMIT = 15_000;
const RETRY_AFTER = 10 * 60_000;

/** Made by programs and made again when needed. Other build output is what the project's .gitignore names. */
const SKIPPED = ['node_modules', '.venv', 'venv', '__pycache__', '.next', '.nuxt', '.turbo', '.cache', '.gradle', '.tox', '.mypy_cache', '.pytest_cache', '.DS_Store'];
/** Ignored by most projects, yet written by hand. */
const WRITTEN = ['.env', '.env.*'];

interface Folder {
  git: Git;
  last: Promise<unknown>;
  exclude: string[];
  /** Too large, or without git: not tried again before this time. */
  pausedUntil: number;
}

export function createSnapshots({ dataRoot }: { dataRoot: string }): Snapshots {
  const folders = new Map<string, Promise<Folder>>();
  const root = join(dataRoot, 'snapshots');

  async function prepare(directory: string): Promise<Folder> {
    const workTree = await realpath(directory);
    const gitDir = join(root, createHash('sha256').update(workTree).digest('hex').slice(0, 32));
    const git = createGit({ gitDir, workTree });
    await mkdir(root, { recursive: true, mode: 0o700 });
    await chmod(root, 0o700);
    await git.run(['init', '--quiet']);
    // Left by an engine that was killed in the middle of a snapshot: nobody else uses this repository.
    await rm(join(gitDir, 'index.lock'), { force: true });
    // The project's own attributes would change line ends and run filters.
    await mkdir(join(gitDir, 'info'), { recursive: true });
    await writeFile(join(gitDir, 'info', 'attributes'), '* -text -filter -ident !eol !working-tree-encoding\n');

    const ownData = relative(workTree, await realpath(dataRoot));
    const holdsData = ownData && ownData !== '..' && !ownData.startsWith(`..${sep}`) && !isAbsolute(ownData);
    const patterns = [...SKIPPED, ...(holdsData ? [`/${ownData.replaceAll(sep, '/')}/`] : []), ...WRITTEN.map((name) => `!${name}`)];
    return { git, last: Promise.resolve(), exclude: patterns.flatMap((pattern) => ['--exclude', pattern]), pausedUntil: 0 };
  }

  /** One task at a time for each folder: all of them use its index. */
  async function withFolder<T>(directory: string, task: (folder: Folder) => Promise<T>): Promise<T> {
    let known = folders.get(directory);
    if (!known) {
      known = prepare(directory);
      folders.set(directory, known);
      known.catch(() => folders.delete(directory));
    }
    const folder = await known;
    const mine = folder.last.then(() => task(folder));
    folder.last = mine.catch(() => undefined); // told to whoever asked for it
    return mine;
  }

  const diffOf = async ({ git }: Folder, from: string, to: string): Promise<WireDiff[]> => {
    const [raw, patches] = await Promise.all([
      git.run(['diff-tree', '-r', '-z', '--raw', '--no-renames', from, to]),
      git.run(['diff-tree', '-r', '-p', '--no-renames', '--no-ext-diff', '--no-textconv', '--ignore-submodules=all', '--diff-filter=AMD', from, to]),
    ]);
    return readDiff(readRaw(raw), patches);
  };

  const snapshots: Snapshots = {
    async take(directory) {
      try {
        return await withFolder(directory, async (folder) => {
          if (Date.now() < folder.pausedUntil) return null;
          const tree = await record(folder, await realpath(directory));
          if (tree === null) folder.pausedUntil = Date.now() + RETRY_AFTER;
          return tree;
        });
      } catch (error) {
        if (error instanceof GitMissing || (error as NodeJS.ErrnoException).code === 'ENOENT') return null;
        throw error;
      }
    },

    changed: (directory, from, to) =>
      withFolder(directory, async ({ git }) => readRaw(await git.run(['diff-tree', '-r', '-z', '--raw', '--no-renames', from, to])).map((change) => change.file)),

    async diff(directory, from, to) {
      const end = to ?? (await snapshots.take(directory));
      if (!end) throw new Error('The folder cannot be compared: it is too large, or git is missing.');
      return withFolder(directory, (folder) => diffOf(folder, from, end));
    },

    restore: (directory, to, files) =>
      withFolder(directory, async (folder) => {
        const workTree = await realpath(directory);
        const now = await record(folder, workTree);
        if (!now) throw new Error('The folder cannot be put back: it is too large, or git is missing.');
        const wanted = files && new Set(files);
        // What was too large to store can't be brought back, so it isn't removed either.
        const rows = (await diffOf(folder, now, to)).filter((row) => !wanted || wanted.has(row.file));
        const raw = readRaw(await folder.git.run(['diff-tree', '-r', '-z', '--raw', '--no-renames', now, to]));
        const markers = new Set(raw.filter((change) => change.marker).map((change) => change.file));
        const undone = rows.filter((row) => !markers.has(row.file));

        for (const row of undone) if (row.status === 'deleted') await rm(join(workTree, row.file), { force: true });
        const back = undone.filter((row) => row.status !== 'deleted').map((row) => row.file);
        if (back.length) {
          await folder.git.run(['read-tree', to]);
          await folder.git.run(['checkout-index', '--force', '-z', '--stdin'], { input: back.map((file) => `${file}\0`).join('') });
          await folder.git.run(['read-tree', now]);
        }
        return undone;
      }),
  };
  return snapshots;
}

/** Brings the index up to date with the folder and gives its tree; null when the folder is too large for that. */
async function record({ git, exclude }: Folder, workTree: string): Promise<string | null> {
  const list = async (...kinds: string[]) => {
    const output = await git.run(['ls-files', '-z', ...kinds, '--exclude-standard', ...exclude], { timeout: LISTING_LIMIT }).catch((error) => {
      if (/: stopped$/.test(error.message)) return null;
      throw error;
    });
    return output?.split('\0').filter(Boolean) ?? null;
  };

  let changed = await list('--modified', '--deleted', '--others');
  // A repository inside the folder shows as one name: with one of its files known, git looks inside.
  for (let depth = 0; changed?.some((name) => name.endsWith('/')) && depth < 5; depth++) {
    const inner = changed.filter((name) => name.endsWith('/'));
    await git.run(['update-index', '--index-info'], { input: inner.map((name) => `100644 ${'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391'}\t${name}.vantle-inside\n`).join('') });
    changed = await list('--modified', '--deleted', '--others');
  }
  if (!changed || changed.length > MOST_FILES) return null;
  return null;
}
