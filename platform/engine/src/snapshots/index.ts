/** What happened to the files of the folders that chats work in, so that it can be shown and undone. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Refusal } from '../refusal';
import type { BegunStep, Leave, PutBackFiles, Snapshots, Step, StepOptions, TakenBack } from '../tool';
import { isWithin, slashes } from '../tools/places';
import { isDiskFull } from './carry';
import { createIgnored } from './ignored';
import { holdsFiles, identityOf, isFolder, isOthersFolder, lookAt } from './look';
import { deletedByOthers, ownChanges, stepsSince, tracesOf } from './own-changes';
import { AWAY, actsOf, mend, Outdated, putBack } from './put-back';
import { createRecord, FolderGone, type Record, type Source, type Worker } from './record';
import { changesSince, rowsOfPlan } from './rows';
import { folderOf } from './settle';
import { type Plan, planUndo } from './undo-plan';

/** In a larger folder only the files that the agent names are recorded. */
const MOST_FILES = 200_000;
/** How long a step waits at most, and of that for a project that is looked over for the first time, in ms. */
const PATIENCE = 1500;
const FIRST_LOOK = 1000;
const TRIES = 20;
/**
 * Fourteen days in milliseconds, measured from when a former record's `index` was last written.
 */
const LONGEST_FORMER = 14 * 24 * 3_600_000;

/** What earlier versions kept is of use only to them, should the person go back to one. */
async function removeFormer(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const used = await stat(join(folder, name, 'index')).catch(() => null); // half made
    // Without an `index` there is no time to judge by, so such a folder goes at once; with one it
    // goes after the fourteen days.
    if (!used || Date.now() - used.mtimeMs > LONGEST_FORMER) await rm(join(folder, name), { recursive: true, force: true });
  }
}

interface Parts {
  dataRoot: string;
  most?: number;
  log?(message: string): void;
}

/**
 * The maps and the set below are shared by all calls on the returned object. Records go by the
 * real path of their folder, while workers are common to all records, since a step that began in
 * one folder can write into another.
 */
export function createSnapshots({ dataRoot, most = MOST_FILES, log = () => {} }: Parts): Snapshots {
  const base = join(dataRoot, 'undo');
  // Holds promises rather than finished records, so that two calls for the same folder share one
  // preparation instead of opening its place twice.
  const records = new Map<string, Promise<Record>>();
  const workers = new Set<Worker>();
  // The latest undo of each folder; the next one waits for it.
  const undoing = new Map<string, Promise<void>>();
  /** Records that are being tidied, and those that were since the start. */
  const closing = new Map<string, Promise<unknown>>();
  // Replaced by `mend`. Preparing a record waits for it, because both work in the same places
  // under `undo`.
  let ready: Promise<unknown> = Promise.resolve();

  // The first 32 hex digits of a SHA-256 give a name of fixed length that suits any disk. The path
  // can't be read back from it, which is why the place also holds a `folder` note.
  const placeOf = (root: string) => join(base, createHash('sha256').update(root).digest('hex').slice(0, 32));

  async function prepare(root: string): Promise<Record> {
    await ready;
    const place = placeOf(root);
    await mkdir(place, { recursive: true, mode: 0o700 });
    // Written once: a full disk or a power cut would leave it empty, and the record nobody's.
    const note = join(place, 'folder');
    if ((await readFile(note, 'utf8').catch(() => '')) !== root) await writeFile(note, root);
    // If the data folder is itself the recorded one, naming it whole would cover every file, so
    // just its `undo` is named.
    const data = await realpath(dataRoot);
    return createRecord({ root, place, own: new Set([data === root ? join(data, 'undo') : data, join(root, AWAY)]), most, workers, log });
  }

  async function recordOf(directory: string): Promise<Record> {
    // A step may have removed the whole folder.
    const root = await realpath(directory).catch(() => directory);
    let known = records.get(root);
    if (!known) {
      // Tidying opens a record on the same place and may delete that place, so a new one has to
      // wait until it is through.
      known = Promise.resolve(closing.get(root)).then(() => prepare(root));
      records.set(root, known);
      // A failed preparation is forgotten, so that the next call tries again instead of getting
      // the same error.
      known.catch(() => records.delete(root));
    }
    return known;
  }

  /** Files that a step changed, as people want to hear of them. */
  function changedIn(record: Record, chat: string, span: { from: number; to: number }): string[] {
    const isIgnored = createIgnored(record.root);
    return [...tracesOf(ownChanges(record, chat, [span]))].flatMap(([file, { was, last, isNamed }]) => {
      // A missing side counts as a folder here: a new folder (nothing, then a folder) is left out,
      // while a file that became a folder is still listed.
      const isFolders = [was, last].every((look) => !look || isFolder(look));
      // A file written and then brought back to its old contents is no change, unless its mode
      // differs.
      const isSame = was && last && record.contents.isSame(was, last) && was.mode === last.mode;
      return isFolders || isSame || (!isNamed && isIgnored(file)) ? [] : file;
    });
  }

  async function end(record: Record, worker: Worker, from: number) {
    worker.isOver = true;
    const to = await record.update();
    const loaded = await Promise.all(records.values());
    // A worker outlives its step until every open record has noted it, because its changes may lie
    // in folders other than the one just updated.
    for (const each of workers) if (each.isOver && loaded.every(({ root }) => each.noted.has(root))) workers.delete(each);
    return { to, files: changedIn(record, worker.chat, { from, to }) };
  }

  // A missing `files` is not the same as an empty one: `rest` sets the empty list while nothing
  // may be written, and `work` removes the field when the step named no files.
  const workerOf = ({ chat, home, files }: StepOptions): Worker => ({ chat, home, ...(files && { files }), since: Date.now(), noted: new Set() });

  // Null sends `begin` on to the next folder: the first look took too long, or the record isn't
  // whole. The last folder never gives null.
  async function beginIn(record: Record, step: StepOptions, until: number, isLast: boolean): Promise<Omit<BegunStep, 'isPart'> | null> {
    const { root } = record;
    // Paths outside the folder drop out, the others become relative: in `/a`, `/a/b/c.txt` turns
    // into `b/c.txt`.
    const [files = [], targets = []] = [step.files, step.targets].map((paths = []) =>
      paths.flatMap((path) => (isWithin(path, root) ? slashes(relative(root, path)) : [])),
    );
    record.name(files);
    // Read before the update starts, as it is the step's starting point if the update doesn't
    // finish in time.
    const known = record.last;
    const updating = record.update();
    // The last folder gets what is left of the common deadline. If the first of two used up its
    // 1000 ms, about 500 of the 1500 remain; a deadline already past gives 0. Null means that time
    // ran out.
    const from = await Promise.race([updating, wait(Math.max(0, isLast ? until - Date.now() : FIRST_LOOK), null)]);
    if (!isLast && (from === null || !record.isWhole)) {
      // The update goes on after the step has turned elsewhere, so a later failure would otherwise
      // reach no log.
      void updating.catch((error: Error) => log(`folder record: ${error.message}`));
      return null;
    }
    const guard = async (latest: number) => {
      await record.copyAll(files.map((file) => [file, record.now.get(file) ?? null]));
      await record.guard(latest, targets);
    };
    if (from !== null) await guard(until);
    const worker = workerOf(step);
    if (from === null) worker.isLate = true;
    else if (step.tellsFiles && record.isWhole) worker.files = [];
    workers.add(worker);
    // What the step may write, kept for `work` to restore after `rest` has emptied the list.
    const { files: reach } = worker;
    let hasWorked = false;
    let isResting = false;
    let turn = Promise.resolve();
    // `rest` and `work` run strictly one after another, however quickly they are called. A failure
    // is logged and doesn't stop those that follow.
    const inTurn = (task: () => Promise<void>) => {
      turn = turn.then(task).catch((error: Error) => log(`folder record: ${error.message}`));
      return turn;
    };
    return {
      directory: root,
      from: from ?? known,
      rest: (isNext) =>
        inTurn(async () => {
          // Has to come before the list is emptied below, so that what was just written is still
          // recorded while the worker has its reach.
          if (hasWorked || isNext) await record.update();
          if (isNext) await guard(Date.now() + PATIENCE);
          hasWorked = false;
          isResting = true;
          worker.files = [];
        }),
      work: (isNext) =>
        inTurn(async () => {
          hasWorked = true;
          // Already at work and nothing new begins, so there is nothing to look at.
          if (!isResting && !isNext) return;
          // Changes made during the rest are recorded while the worker's list is still empty,
          // before it gets its reach back.
          await record.update();
          await guard(Date.now() + PATIENCE);
          if (isResting) worker.since = Date.now();
          isResting = false;
          if (reach) worker.files = reach;
          else delete worker.files;
        }),
      async wrote(paths) {
        // Without paths, nobody knows what was written: the limit falls away, and the next `rest`
        // looks over the folder.
        if (!paths) {
          delete worker.files;
          hasWorked = true;
        } else await record.wrote(worker, paths).catch((error: Error) => log(`folder record: ${error.message}`));
        // True if the record can vouch for these paths: it is whole, or each path was named at the
        // start or lies outside the folder. Unknown paths in a record that isn't whole give false.
        return record.isWhole || paths?.every((path) => step.files?.includes(path) || !isWithin(path, root)) === true;
      },
      uses(sources) {
        const outside = [...sources].filter(([path]) => !isWithin(path, root) && holdsFiles(path));
        // Inode and time of birth still match after a move, when the path no longer does.
        const found = outside.map(([path, { ino: inode, birthtimeMs: born }]): Source => [path, identityOf({ inode, born })]);
        if (found.length) worker.sources = [...(worker.sources ?? []), ...found];
      },
      // Waits for queued `rest` and `work` calls, so that the last update comes after theirs.
      end: () => turn.then(() => end(record, worker, from ?? known)),
    };
  }

  async function planned(record: Record, chat: string, steps: readonly Step[], leave?: Leave) {
    await record.update();
    // Leaving a step means leaving each file that it changed.
    const left = new Set([...(leave?.files ?? []), ...ownChanges(record, chat, leave?.steps ?? []).map(({ file }) => file)]);
    const changes = ownChanges(record, chat, steps);
    // A missing folder is fine when these steps removed it themselves: the empty name stands for
    // the folder, and no `after` means that it went.
    if (!existsSync(record.root) && !changes.some(({ file, after }) => file === '' && !after))
      throw new FolderGone(`The folder ${record.root} is no longer there.`);
    await record.copyAll(changes.flatMap(({ file, before, after }) => [before, after, record.now.get(file) ?? null].map((look) => [file, look] as const)));
    const sizes = new Set(changes.map(({ after }) => after?.size));
    // Contents of another size can't be equal, so files of sizes that no step left behind aren't
    // copied.
    await record.copyAll(deletedByOthers(record, chat, steps).filter(([, { size }]) => sizes.has(size)));
    const closed = new Set([...new Set(changes.map(({ file }) => folderOf(file)))].filter((folder) => isOthersFolder(join(record.root, folder))));
    for (const { file } of changes) if (closed.has(folderOf(file))) left.add(file);
    const plan = planUndo(record, chat, steps, left);
    // A closed folder inside another closed one isn't reported separately.
    plan.stayed.push(...[...closed].filter((folder) => !closed.has(folderOf(folder))));
    return plan;
  }

  /** In the words of those who asked. */
  async function told(record: Record, plan: Plan): Promise<TakenBack> {
    const { lost, stayed, asides, history, unnamed } = plan;
    const files = await rowsOfPlan(record, plan);
    const meanwhile = files.flatMap(({ file, from }) => (unnamed.has(file) || (from !== undefined && unnamed.has(from)) ? file : []));
    return { files, meanwhile, lost, stayed, asides, history };
  }

  async function takeBack(record: Record, chat: string, steps: readonly Step[], leave?: Leave): Promise<PutBackFiles> {
    const plan = await planned(record, chat, steps, leave);
    const worker: Worker = { ...workerOf({ chat, home: record.root, files: [] }) };
    // Worked out before `putBack` changes the files that it describes.
    const undone = await told(record, plan);
    const from = record.last;
    workers.add(worker);
    try {
      // The worker starts with no files and learns from this call which paths the undo writes.
      const { asides, finish } = await putBack(plan, record, chat, (paths) => {
        worker.files = paths;
      });
      const { to } = await end(record, worker, from);
      return {
        ...undone,
        asides: [...plan.asides, ...asides],
        step: { directory: record.root, from, to },
        finish,
        cancel: () => mend(record.place),
      };
    } catch (error) {
      // Even a failed undo may have changed files; ending the worker records them as its own and
      // keeps it from staying active.
      await end(record, worker, from);
      throw error;
    }
  }

  // Repeats the undo with a fresh plan when files change underneath. A file that does so once gets
  // another chance; the second time it is left. A log written during tries 1 and 2 is thus skipped
  // in try 3.
  async function attempt(record: Record, chat: string, steps: readonly Step[], leave?: Leave): Promise<PutBackFiles> {
    const changing = new Set<string>();
    /** Servers write their logs all the time: such files are left, so that all others can go back. */
    const restless: string[] = [];
    for (let count = 1; ; count++) {
      try {
        const done = await takeBack(record, chat, steps, { steps: leave?.steps ?? [], files: [...(leave?.files ?? []), ...restless] });
        return { ...done, stayed: [...done.stayed, ...restless] };
      } catch (error) {
        const isFull = isDiskFull(error);
        if (isFull && count > 1)
          throw new Refusal(507, 'The disk is full, so not every file could be put back. Free some space, then undo again.', 'disk_full');
        // A full disk on the first try gets one more chance after this; on any later try the
        // person is told.
        if (isFull) await record.inTurn(() => record.rest(true));
        else if (!(error instanceof Outdated) || count === TRIES) throw error;
        else if (changing.has(error.file)) restless.push(error.file);
        else changing.add(error.file);
      }
    }
  }

  return {
    open(directory) {
      void recordOf(directory)
        .then((record) => record.update())
        .catch(() => undefined); // the step that needs it tells
    },

    async follow(from, to) {
      if (existsSync(from) || !existsSync(placeOf(from))) return false;
      const [old, record] = [await recordOf(from), await recordOf(to)];
      // The latest entry for the folder itself. If it records the removal, `after` is null and the
      // look before it counts.
      const [, before, after] = old.batches.flatMap(({ changes }) => changes).findLast(([file]) => file === '') ?? [];
      const [was, is] = [after ?? before, lookAt(to)];
      if (!was || !is || identityOf(was) !== identityOf(is)) return false;
      // The new folder's record may be replaced only if no step has its home there and tidying
      // finds nothing in it worth keeping.
      const isUsed = [...workers].some(({ home }) => home === to) || !(await record.inTurn(() => record.tidy(() => true)));
      if (isUsed) return false;
      await rm(record.place, { recursive: true });
      await rename(old.place, record.place);
      // The place was moved to the name made from the new path, so its note must give that path
      // too.
      await writeFile(join(record.place, 'folder'), to);
      for (const each of [old, record]) {
        each.close();
        records.delete(each.root);
      }
      return true;
    },

    async begin(folders, step) {
      // One deadline for all folders together, not one for each.
      const until = Date.now() + PATIENCE;
      for (const [index, folder] of folders.entries()) {
        const isLast = index === folders.length - 1;
        const begun = await beginIn(await recordOf(folder), step, until, isLast);
        if (!begun) continue;
        const { isWhole } = await recordOf(folder);
        return { ...begun, isPart: index > 0 || (!isWhole && !step.files) };
      }
      throw new Error('No folder was given.');
    },

    async settle({ directory, from, since }, step) {
      const worker: Worker = { ...workerOf(step), since, isCutOff: true };
      // At once: other steps may have been cut off with it, and none of them knows which changes are its own.
      workers.add(worker);
      return end(await recordOf(directory), worker, from);
    },

    async diff(chat, steps, withPatches) {
      const record = await recordOf(steps[0]!.directory);
      await record.update();
      return changesSince(record, chat, steps, withPatches);
    },

    async since(chat, { directory, from }) {
      return stepsSince(await recordOf(directory), chat, from).map((span) => ({ directory, ...span }));
    },

    async preview(chat, steps): Promise<TakenBack> {
      const record = await recordOf(steps[0]!.directory);
      const plan = await planned(record, chat, steps);
      const { asides } = actsOf(plan, record, join(record.place, 'undo'));
      return { ...(await told(record, plan)), asides: [...plan.asides, ...asides] };
    },

    async takeBack(chat, steps, leave) {
      const record = await recordOf(steps[0]!.directory);
      // One at a time: until it counts, its note is the only way back.
      const before = undoing.get(record.root);
      let free = () => {};
      const over = new Promise<void>((done) => {
        free = done;
      });
      // Set before waiting, so that a third undo queues behind this one rather than beside it.
      undoing.set(record.root, over);
      await before;
      try {
        const done = await attempt(record, chat, steps, leave);
        // The caller must call `finish` or `cancel`: until then, the next undo in this folder
        // waits. Either one frees it, even when it fails.
        return { ...done, finish: () => done.finish().finally(free), cancel: () => done.cancel().finally(free) };
      } catch (error) {
        free();
        throw error;
      }
    },

    mend(counts) {
      // Assigned at once, without waiting, so that records asked for right after this call wait
      // for the mending. One place that fails is logged and the others still get their turn.
      ready = (async () => {
        for (const name of await readdir(base).catch(() => [])) {
          await mend(join(base, name), counts).catch((error: Error) => log(`undo: ${error.message}`));
        }
      })();
    },

    async removeOld(hasChat) {
      await ready;
      await removeFormer(join(dataRoot, 'snapshots'));
      for (const record of await Promise.all(records.values())) await record.inTurn(() => record.tidy(hasChat));
      for (const name of await readdir(base).catch(() => [])) {
        const place = join(base, name);
        const root = await readFile(join(place, 'folder'), 'utf8').catch(() => '');
        // Open records were tidied above, and the others need it just once after a start.
        if (records.has(root) || closing.has(root)) continue;
        const tidying = (async () => {
          const record = root ? await prepare(root) : null;
          // A place whose note is missing or empty belongs to no known folder and counts as
          // unused.
          const isUnused = (await record?.tidy(hasChat)) ?? true;
          record?.close();
          if (isUnused) await rm(place, { recursive: true, force: true });
        })();
        // Entered before the wait, so that `recordOf` holds back if a step asks for this folder
        // meanwhile.
        closing.set(root, tidying);
        await tidying;
      }
    },
  };
}
