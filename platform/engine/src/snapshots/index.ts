/** States of the folders that chats work in, so that their changes can be shown and undone. */
import { createHash } from 'node:crypto';
import { chmod, mkdir, realpath, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import type { Snapshots } from '../tool';
import { isWithin } from '../tools/places';
import { createGit, type Git, GitMissing } from './git';
import { mixWithLaterEdits } from './later-edits';
import { type RawChange, readDiff, readRaw } from './patches';
import { createRecorder, type Recorder } from './record';
import { forgetChat, keepState, removeOldStates } from './retention';

const RETRY_AFTER = 10 * 60_000;

/** Made by programs and made again when needed. Other build output is what the project's .gitignore names. */
const SKIPPED = [
  'node_modules',
  '.venv',
  'venv',
  '__pycache__',
  '.next',
  '.nuxt',
  '.turbo',
  '.cache',
  '.gradle',
  '.tox',
  '.mypy_cache',
  '.pytest_cache',
  '.DS_Store',
];
/** Ignored by most projects, yet written by hand. */
const WRITTEN = ['.env', '.env.*'];

export class StateGone extends Error {}

interface Folder {
  git: Git;
  gitDir: string;
  workTree: string;
  recorder: Recorder;
  last: Promise<unknown>;
  /** A snapshot that has not begun yet: it serves everybody who asks until then. */
  next: Promise<string | null> | null;
  /** Too large to record: not tried again before this time. */
  pausedUntil: number;
}

export function createSnapshots({ dataRoot }: { dataRoot: string }): Snapshots {
  const folders = new Map<string, Promise<Folder>>();
  const root = join(dataRoot, 'snapshots');

  async function prepare(workTree: string): Promise<Folder> {
    const gitDir = join(root, createHash('sha256').update(workTree).digest('hex').slice(0, 32));
    const git = createGit({ gitDir, workTree });
    await mkdir(root, { recursive: true, mode: 0o700 });
    await chmod(root, 0o700);
    // Left by an engine that was killed in the middle of a snapshot: nobody else uses this repository.
    await Promise.all(['index.lock', 'config.lock', 'HEAD.lock'].map((lock) => rm(join(gitDir, lock), { force: true })));
    await git.run(['init', '--quiet', '--template=']);
    // The project's own attributes would change line ends and run filters.
    await mkdir(join(gitDir, 'info'), { recursive: true });
    await writeFile(join(gitDir, 'info', 'attributes'), '* -text -filter -ident !eol !working-tree-encoding\n');

    const data = await realpath(dataRoot);
    const ownData = isWithin(data, workTree) && data !== workTree ? [`/${relative(workTree, data).replaceAll(sep, '/')}/`] : [];
    const exclude = [...SKIPPED, ...ownData, ...WRITTEN.map((name) => `!${name}`)].flatMap((pattern) => ['--exclude', pattern]);
    return { git, gitDir, workTree, recorder: createRecorder({ git, workTree, exclude }), last: Promise.resolve(), next: null, pausedUntil: 0 };
  }

  async function folderOf(directory: string): Promise<Folder> {
    const workTree = await realpath(directory);
    let known = folders.get(workTree);
    if (!known) {
      known = prepare(workTree);
      folders.set(workTree, known);
      known.catch(() => folders.delete(workTree));
    }
    return known;
  }

  /** One task at a time for each folder: all of them use its index. */
  function inTurn<T>(folder: Folder, task: () => Promise<T>): Promise<T> {
    const mine = folder.last.then(task);
    folder.last = mine.catch(() => undefined); // told to whoever asked for it
    return mine;
  }

  async function withFolder<T>(directory: string, task: (folder: Folder) => Promise<T>): Promise<T> {
    const folder = await folderOf(directory);
    return inTurn(folder, () => task(folder));
  }

  async function record(folder: Folder): Promise<string | null> {
    if (Date.now() < folder.pausedUntil) return null;
    const tree = await folder.recorder.record();
    if (tree === null) folder.pausedUntil = Date.now() + RETRY_AFTER;
    return tree;
  }

  const changes = async ({ git }: Folder, from: string, to: string): Promise<RawChange[]> => {
    try {
      return readRaw(await git.run(['diff-tree', '-r', '-z', '--raw', '--no-renames', from, to]));
    } catch (error) {
      throw /bad object/.test((error as Error).message) ? new StateGone('The earlier state of these files is no longer stored.') : error;
    }
  };

  const patches = ({ git }: Folder, from: string, to: string) =>
    git.run([
      'diff-tree',
      '-r',
      '-p',
      '--no-renames',
      '--no-ext-diff',
      '--no-textconv',
      '--no-color',
      '--ignore-submodules=all',
      '--diff-filter=AMD',
      from,
      to,
    ]);

  const present = async (folder: Folder) => {
    const tree = await record(folder);
    if (!tree) throw new Error('This folder is too large to keep track of its changes.');
    return tree;
  };

  async function putBack(folder: Folder, to: string, files?: readonly string[]): Promise<WireDiff[]> {
    const { git, gitDir, workTree } = folder;
    const now = await present(folder);
    const all = await changes(folder, now, to);
    const wanted = files && new Set(files);
    // What was too large to store can't be brought back, and isn't removed either: it could never return.
    const undone = new Set(
      all
        .filter((change) => !change.unstored.after && !(change.status === 'D' && change.unstored.before) && (!wanted || wanted.has(change.file)))
        .map((change) => change.file),
    );
    const rows = readDiff(all, await patches(folder, now, to)).filter((row) => undone.has(row.file));

    for (const row of rows) if (row.status === 'deleted') await removeFile(workTree, row.file);
    const back = rows.filter((row) => row.status !== 'deleted').map((row) => `${row.file}\0`);
    if (back.length) {
      // The index itself keeps what it knows of the folder's files, which makes the next snapshot quick.
      const index = join(gitDir, 'restore-index');
      await git.run(['read-tree', to], { index });
      await git.run(['checkout-index', '--force', '-z', '--stdin'], { index, input: back.join('') });
      await rm(index, { force: true });
    }
    return rows;
  }

  return {
    async take(directory) {
      try {
        const folder = await folderOf(directory);
        folder.next ??= inTurn(folder, () => {
          folder.next = null;
          return record(folder);
        });
        return await folder.next;
      } catch (error) {
        if (error instanceof GitMissing || (error as NodeJS.ErrnoException).code === 'ENOENT') return null;
        throw error;
      }
    },

    cover: (directory, files) =>
      withFolder(directory, async ({ recorder, pausedUntil }) => (files.length && Date.now() >= pausedUntil ? recorder.cover(files) : null)),

    keep: (directory, state, chat) => withFolder(directory, ({ gitDir }) => keepState(gitDir, chat, state)),
    forget: (chat) => forgetChat(root, chat),
    async removeOld() {
      const open = await Promise.all(folders.values());
      await removeOldStates(root, (gitDir) => open.some((folder) => folder.gitDir === gitDir));
    },

    changed: async (directory, from, to) => (await changes(await folderOf(directory), from, to)).map((change) => change.file),

    diff: (directory, from, to) =>
      withFolder(directory, async (folder) => {
        const end = to ?? (await present(folder));
        return readDiff(await changes(folder, from, end), await patches(folder, from, end));
      }),

    restore: (directory, to, files) => withFolder(directory, (folder) => putBack(folder, to, files)),

    takeBack: (directory, steps) =>
      withFolder(directory, async (folder) => {
        const { git, workTree } = folder;
        const now = await present(folder);
        const { settled, plain, stayed } = await mixWithLaterEdits(steps, now, {
          workTree,
          changes: (from, to) => changes(folder, from, to),
          textAt: (state, file) => git.run(['cat-file', 'blob', `${state}:${file}`]),
        });
        for (const [state, files] of plain) await putBack(folder, state, files);
        const undone = new Set([...settled, ...[...plain.values()].flat()]);
        const end = await present(folder);
        const rows = readDiff(await changes(folder, now, end), await patches(folder, now, end));
        return { files: rows.filter((row) => undone.has(row.file)), stayed };
      }),
  };
}

/** With the folders that held nothing else. */
async function removeFile(workTree: string, file: string): Promise<void> {
  await rm(join(workTree, file), { force: true });
  for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) {
    const isEmpty = await rmdir(join(workTree, folder)).then(
      () => true,
      () => false,
    );
    if (!isEmpty) return;
  }
}
