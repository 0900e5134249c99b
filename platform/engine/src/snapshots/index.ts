/** States of the folders that chats work in, so that their changes can be shown and undone. */
import { createHash } from 'node:crypto';
import { chmod, mkdir, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import { Refusal } from '../refusal';
import type { Snapshots, Step } from '../tool';
import { isWithin } from '../tools/places';
import { createGit, type Git, GitMissing, isDiskFull } from './git';
import { MARKER, markOf } from './marks';
import { freeName, putBack } from './put-back';
import { createRecorder, ignoredOf, LARGEST_FILE, MOST_FILES, type Recorder } from './record';
import { forgetChat, keepState, removeOldStates } from './retention';
import { createTrees, type Entry, StateGone, type Trees } from './trees';
import { type Plan, planUndo } from './undo-plan';
import { canRead, createLook, STAGING } from './walk';

interface Folder {
  git: Git;
  gitDir: string;
  workTree: string;
  recorder: Recorder;
  trees: Trees;
  last: Promise<unknown>;
  /** A snapshot that has not begun yet: it serves everybody who asks until then. */
  next: Promise<string> | null;
}

export function createSnapshots({ dataRoot, most = MOST_FILES }: { dataRoot: string; most?: number }): Snapshots {
  const folders = new Map<string, Promise<Folder>>();
  const root = join(dataRoot, 'snapshots');

  async function prepare(workTree: string): Promise<Folder> {
    const gitDir = join(root, createHash('sha256').update(workTree).digest('hex').slice(0, 32));
    const git = createGit({ gitDir, workTree });
    await mkdir(root, { recursive: true, mode: 0o700 });
    await chmod(root, 0o700);
    // Left by an engine that was killed in the middle of a snapshot: nobody else uses this repository.
    const left = (await readdir(gitDir).catch(() => [])).filter((name) => /\.lock$|^index-|^staging$/.test(name)); // a new one is made below
    await Promise.all(left.map((name) => rm(join(gitDir, name), { recursive: true, force: true })));
    await git.run(['init', '--quiet', '--template=']);
    // The project's own attributes would change line ends and run filters.
    await mkdir(join(gitDir, 'info'), { recursive: true });
    await writeFile(join(gitDir, 'info', 'attributes'), '* -text -filter -ident !eol !working-tree-encoding\n');
    // Copies that a killed undo had not put in place yet; the originals are stored here.
    await rm(join(workTree, STAGING), { recursive: true, force: true });

    const data = await realpath(dataRoot);
    const own = isWithin(data, workTree) && data !== workTree ? data : null;
    const recorder = createRecorder({ git, gitDir, workTree, own, most });
    return { git, gitDir, workTree, recorder, trees: createTrees({ git, gitDir }), last: Promise.resolve(), next: null };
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

  /** The files as they are now, as far as they can be stored, without the folder's own record: nobody waits for that. */
  const present = ({ git, workTree, trees }: Folder, files: readonly string[]) =>
    trees.withIndex(async (index) => {
      const lookAt = createLook(workTree);
      const marks: [string, Entry][] = [];
      let input = '';
      for (const file of files) {
        const found = lookAt(file);
        if (found && (found.isSymbolicLink() || (found.size <= LARGEST_FILE && canRead(join(workTree, file))))) input += `${file}\0`;
        else if (found) marks.push([file, { mode: MARKER, id: markOf(found) }]);
      }
      await git.run(['update-index', '-z', '--index-info'], { input: trees.indexInfo(marks), index });
      await git.run(['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input, index });
      return (await git.run(['write-tree'], { index })).trim();
    });

  /** The rows of a plan. */
  async function rowsOf({ trees }: Folder, plan: Plan): Promise<WireDiff[]> {
    const before: [string, Entry][] = plan.removals.map(({ file, now }) => [file, now]);
    const after: [string, Entry][] = [];
    for (const { file, now, entry } of plan.writes) {
      if (now) before.push([file, now]);
      after.push([file, entry]);
    }
    const [from, to] = await Promise.all([trees.treeOf(before), trees.treeOf(after)]);
    const rows = await trees.diffTrees(from, to);
    const seen = new Set(rows.map(({ file }) => file));
    const plain = { additions: 0, deletions: 0, patch: '' };
    const moved = plan.moves.map(({ from: left, to: file }) => ({ ...plain, file, from: left, status: 'moved' as const }));
    const rights = plan.rights.flatMap(({ file }) => (seen.has(file) ? [] : { ...plain, file, status: 'modified' as const }));
    return [...rows, ...moved, ...rights].sort((a, b) => (a.file < b.file ? -1 : 1));
  }

  async function takeBack(folder: Folder, steps: readonly Step[], { isPreview = false, known = false }) {
    try {
      const plan = await planUndo(steps, await folder.recorder.record(known), folder);
      const files = await rowsOf(folder, plan);
      if (!isPreview) return { files, ...(await putBack(plan, folder)) };
      const asides = plan.asides.map((file) => ({ file, name: freeName(join(folder.workTree, file)).slice(folder.workTree.length + 1) }));
      return { files, asides, lost: plan.lost, stayed: plan.stayed };
    } catch (error) {
      if (isDiskFull(error)) throw new Refusal(507, 'The disk is full, so not every file could be put back. Free some space, then undo again.', 'disk_full');
      throw error;
    }
  }

  const opened = new Set<string>();

  async function take(directory: string, known = false): Promise<string | null> {
    try {
      const folder = await folderOf(directory);
      if (known) return await inTurn(folder, () => folder.recorder.record(true));
      folder.next ??= inTurn(folder, () => {
        folder.next = null;
        return folder.recorder.record();
      });
      return await folder.next;
    } catch (error) {
      if (error instanceof GitMissing || (error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  }

  return {
    take,
    open(directory) {
      if (opened.has(directory)) return;
      opened.add(directory);
      void take(directory).catch(() => opened.delete(directory)); // the step that needs it tells
    },
    cover: (directory, files, exact) => withFolder(directory, async ({ recorder }) => (files.length ? recorder.cover(files, exact) : null)),
    isWhole: async (directory) => (await folderOf(directory)).recorder.isWhole(),

    async keep(directory, state, chat) {
      const { gitDir } = await folderOf(directory);
      for (const tree of state.split('-')) await keepState(gitDir, chat, tree);
    },
    forget: (chat) => forgetChat(root, chat),
    async removeOld() {
      const open = await Promise.all(folders.values());
      await removeOldStates(root, (gitDir) => open.some((folder) => folder.gitDir === gitDir));
    },

    async changed(directory, from, to, named = []) {
      const { git, trees } = await folderOf(directory);
      const changes = (await trees.changes(from, to)).files.filter(({ made }) => !made);
      const ignored = await ignoredOf(
        git,
        changes.map(({ file }) => file),
      );
      for (const file of named) ignored.delete(file);
      return changes.flatMap(({ file }) => (ignored.has(file) ? [] : file));
    },

    async diff(directory, spans, withPatches) {
      const folder = await folderOf(directory);
      const former = new Map<string, Entry>();
      const shown: string[] = [];
      let gone: Error | undefined;
      for (const { from, files } of spans) {
        const entries = await folder.trees.entries(from, files).catch((error) => {
          if (!(error instanceof StateGone)) throw error;
          gone = error;
          return null;
        });
        for (const [file, entry] of entries ?? []) former.set(file, entry);
        if (entries) shown.push(...files);
      }
      // As long as any can be told, the other changes are worth showing.
      if (gone && shown.length === 0) throw gone;
      const [from, to] = await Promise.all([folder.trees.treeOf(former), present(folder, shown)]);
      return folder.trees.diffTrees(from, to, { withPatches, withMoves: true });
    },

    takeBack: (directory, steps, known) => withFolder(directory, (folder) => takeBack(folder, steps, { known })),
    restore: (directory, from, files, known) =>
      withFolder(directory, async (folder) => takeBack(folder, [{ from, to: await folder.recorder.record(known), files, named: true }], { known })),
    preview: (directory, steps, known) => withFolder(directory, (folder) => takeBack(folder, steps, { isPreview: true, known })),
  };
}
