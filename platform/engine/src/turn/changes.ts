/** Which files the steps of a chat have changed, and the way back. */
import { existsSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import type { AssistantMessage, BegunUndo, FolderStates, ProjectStates, PutBack, StoredMessage, StoredSession } from '../store/records';
import type { Store } from '../store/store';
import { versionsAt } from '../store/undone';
import type { Snapshots, Step, TakenBack } from '../tool';
import { isWithin, locate, slashes } from '../tools/places';
import { afterInProject, beforeInProject, lookAround, seenFrom } from './project-changes';
import { touchedBy } from './touched';

type States = Pick<NonNullable<StoredMessage['kept']>, 'states' | 'project'>;

/** Notes the folder's state around the steps that may change it. */
export interface StepChanges {
  /**
   * Starts recording the state before; tools must wait for it. `written`: paths that the step's calls write to;
   * `others`: inputs of calls that may change anything. Without any, what else changes is somebody else's.
   */
  before(written?: string[], others?: unknown[]): Promise<States | null>;
  /** Records it anew: while the person decided about the step, they may have worked on. */
  again(): Promise<States | null>;
  after(): Promise<(States & { states: FolderStates; files: string[]; unrecorded?: true }) | null>;
}

/** How a place outside the folder looks, which nothing records: enough to tell that a step has changed it. */
function lookAt(path: string): string {
  try {
    const { ctimeMs, size, ino, mode } = statSync(path);
    return [ctimeMs, size, ino, mode].join();
  } catch {
    return '';
  }
}
/** Any program may write there, and nobody misses it. */
const isPassing = (path: string) => /^\/(?:dev|proc|sys)(?:\/|$)/.test(path) || path === tmpdir();

/**
 * Whole paths that steps of other chats have written since, as far as that is certain: by name, or in a folder of their own.
 * `withHelpers`: also those of the chat's own helpers.
 */
function writtenByOthers(store: Store, sessionID: string, directory: string, since: number, withHelpers = false): string[] {
  const rootOf = (id: string): string => (store.session(id)?.parentID ? rootOf(store.session(id)!.parentID!) : id);
  const root = rootOf(sessionID);
  const others = [...store.sessions()].filter(({ id, time }) => time.updated >= since && (withHelpers ? id !== sessionID : rootOf(id) !== root));
  return others.flatMap(({ id }) =>
    store.log(id).messages.flatMap((message) => {
      if (message.type !== 'assistant' || (message.time.completed ?? since) < since) return [];
      const { states, project } = message.kept ?? {};
      const isCertain = states && (states.named || (states.directory !== directory && isWithin(states.directory, directory)));
      const own = isCertain ? (message.snapshot?.files ?? []).map((file) => join(states.directory, file)) : [];
      return [...own, ...(project?.to ? project.files.map((file) => join(project.directory, file)) : [])];
    }),
  );
}

export function watchStep(
  { store, snapshots }: { store: Store; snapshots: Snapshots },
  { id: sessionID, location, around: project }: StoredSession,
): StepChanges {
  const { directory } = location;
  const begun = Date.now();
  let from: Promise<string | null> | null = null;
  let named: string[] = [];
  let made: string[] = [];
  let isOwn: ((file: string) => boolean) | null = null;
  let outside = new Map<string, string>();
  let inputs: unknown[] = [];
  let around: ProjectStates | null = null;
  let projectLook: Map<string, string> | null = null;
  let mayReachAll = false;

  /** Whether files of the project changed that the step's calls don't name, as by "find .. -delete": nothing recorded them. */
  async function missedInProject(recorded: readonly string[]): Promise<boolean> {
    if (!project || !projectLook) return false;
    const now = await lookAround(project, directory);
    if (!now) return false;
    const changed = [...projectLook].flatMap(([file, look]) => (now.get(file) === look || recorded.includes(file) ? [] : join(project, file)));
    if (!changed.length) return false;
    const others = new Set(writtenByOthers(store, sessionID, project, begun, true));
    // What other chats do in folders of their own is theirs.
    const homes = [...store.sessions()].flatMap(({ location: { directory: home } }) => (home !== project && isWithin(home, project) ? home : []));
    return changed.some((path) => !others.has(path) && !homes.some((home) => isWithin(path, home)));
  }

  async function states(start: string): Promise<States> {
    projectLook = project && mayReachAll ? await lookAround(project, directory) : null;
    around = project && inputs.length ? await beforeInProject(snapshots, project, directory, inputs) : null;
    return { states: { directory, from: start }, ...(around && { project: around }) };
  }
  return {
    async again() {
      from = snapshots.take(directory);
      const start = await from;
      return start ? states(start) : null;
    },
    async before(written = [], others = []) {
      from ??= snapshots.take(directory);
      const start = await from;
      if (!start) return null;
      if (!written.length && !others.length) return { states: { directory, from: start } };
      inputs = [...written, ...others];
      mayReachAll = others.length > 0;
      // What the agent writes by name can be undone, also where the project's .gitignore looks away.
      const places = await Promise.all(written.map((path) => locate(directory, path).catch(() => null))); // the tool says what is wrong with it
      const elsewhere = places.flatMap((place) => (place && !place.inside ? place.path : []));
      named = places.flatMap((place) => (place?.inside ? place.name : []));
      if (!others.length) {
        // Some disks take capitals and small letters for the same.
        const own = new Set(named.map((name) => name.toLowerCase()));
        isOwn = (file) => own.has(file.toLowerCase());
      }
      const isWhole = await snapshots.isWhole(directory);
      const touched = others.length ? touchedBy(directory, others, !isWhole) : null;
      outside = new Map(
        [...elsewhere, ...(touched?.outside ?? [])].flatMap((path) => (isPassing(path) || (project && isWithin(path, project)) ? [] : [[path, lookAt(path)]])),
      );
      made = isWhole || !touched ? [] : touched.free;
      const state = await snapshots.cover(directory, [...named, ...(touched?.files ?? [])]);
      if (state) from = Promise.resolve(state);
      return states(state ?? start);
    },
    async after() {
      const start = await from;
      if (start) await snapshots.cover(directory, [...named, ...made]).catch(() => null); // the others still count
      const to = start && (await snapshots.take(directory));
      if (!start || !to) return null;
      const changed = start === to ? [] : await snapshots.changed(directory, start, to, named);
      const written = isOwn || start === to ? [] : writtenByOthers(store, sessionID, directory, begun);
      const others = written.flatMap((path) => (isWithin(path, directory) ? slashes(relative(directory, path)) : []));
      const files = isOwn ? changed.filter(isOwn) : changed.filter((file) => !others.includes(file));
      if (start !== to) for (const state of [start, to]) await snapshots.keep(directory, state, sessionID);
      const inProject = around && (await afterInProject(snapshots, around, sessionID));
      const isPart =
        (!isOwn && !(await snapshots.isWhole(directory))) ||
        [...outside].some(([path, look]) => lookAt(path) !== look) ||
        (await missedInProject(inProject?.files ?? []));
      return {
        states: { directory, from: start, to, ...(isOwn && { named: true }), ...(others.length && { others }) },
        files,
        ...(inProject && { project: inProject }),
        ...(isPart && { unrecorded: true }),
      };
    },
  };
}

/** What a step had changed when the engine was killed, as far as it can be told at the next start. */
export async function noteCutOffStep({ store, snapshots }: { store: Store; snapshots: Snapshots }, sessionID: string): Promise<void> {
  const log = store.log(sessionID);
  const message = log.messages.findLast((each) => each.type === 'assistant');
  const states = message?.kept?.states;
  if (!states || states.to) return;
  const to = await snapshots.take(states.directory);
  if (!to) return;
  const files = await snapshots.changed(states.directory, states.from, to);
  for (const state of [states.from, to]) await snapshots.keep(states.directory, state, sessionID);
  const project = message.kept?.project && (await afterInProject(snapshots, message.kept.project, sessionID));
  const kept = { states: { ...states, to, cutOff: true as const }, ...(project && { project: { ...project, cutOff: true as const } }) };
  log.update(message.id, { kept, ...(files.length ? { snapshot: { files } } : {}) });
}

export interface UndoneChanges extends TakenBack {
  /** Some of the changes can't be taken back: their folder is gone, or its state was never recorded as a whole. */
  unrecorded: boolean;
}

type FolderStep = Step & { directory: string };

/** Each file that steps changed, by folder, under the state just before its first change. */
function firstStates(steps: readonly FolderStep[]): Map<string, { from: string; files: string[] }[]> {
  const seen = new Set<string>();
  const folders = new Map<string, { from: string; files: string[] }[]>();
  for (const { directory, from, files } of steps) {
    const first = files.filter((file) => !seen.has(`${directory}\n${file}`));
    for (const file of first) seen.add(`${directory}\n${file}`);
    if (first.length) folders.set(directory, [...(folders.get(directory) ?? []), { from, files: first }]);
  }
  return folders;
}

/** What going back to a message means for files: the steps since, and what an earlier undo had put back. */
function wayBack(messages: readonly StoredMessage[], id: string) {
  const target = messages.find((each) => each.id === id);
  if (target?.type === 'undone') return { since: versionsAt(messages, id).present, putBack: target.kept?.putBack ?? [] };
  return { since: messages.slice(messages.findIndex((each) => each.id === id)), putBack: [] };
}

const NOTHING: UndoneChanges = { files: [], lost: [], stayed: [], asides: [], unrecorded: false };

/** The second is done after the first, and has the last word on a file. */
function joined(first: UndoneChanges, second: UndoneChanges): UndoneChanges {
  const settled = new Set(second.files.map(({ file }) => file));
  return {
    files: [...first.files.filter(({ file }) => !settled.has(file)), ...second.files],
    lost: [...first.lost, ...second.lost],
    stayed: [...first.stayed, ...second.stayed],
    asides: [...first.asides, ...second.asides],
    unrecorded: first.unrecorded || second.unrecorded,
  };
}

/** Only files that the chat's own steps changed are looked at: the person and other chats work in the same folder. */
export function createChanges({ store, snapshots }: { store: Store; snapshots: Snapshots }) {
  /** Helpers that a step called: what they did in the chat's folder is part of the step, but not what they did around it. */
  function helpersOf(sessionID: string, { content, time }: AssistantMessage): string[] {
    if (!store.session(sessionID)?.around || !content.some((part) => part.type === 'tool' && part.name === 'subagent')) return [];
    const { created, completed = Number.POSITIVE_INFINITY } = time;
    const helpers = [...store.sessions()].filter(({ parentID, time: { created: begun } }) => parentID === sessionID && begun >= created && begun <= completed);
    return helpers.map(({ id }) => id);
  }

  /** The steps of a history whose changes still stand, the earliest first. */
  function stepsOf(sessionID: string, messages: readonly StoredMessage[]): FolderStep[] {
    return messages.flatMap((message): FolderStep[] => {
      if (message.type === 'undone') return message.kept?.putBack ? [] : stepsOf(sessionID, message.kept?.earlier ?? []);
      if (message.type !== 'assistant') return [];
      const { states, project } = message.kept ?? {};
      const own = [states && { ...states, files: message.snapshot?.files ?? [] }, project];
      const helped = helpersOf(sessionID, message).flatMap((helper) => stepsOf(helper, store.log(helper).messages));
      return [
        ...own.flatMap((step) => (step?.to && step.from !== step.to ? [{ ...step, to: step.to }] : [])),
        ...helped.filter(({ directory }) => isAround(sessionID, directory)),
      ];
    });
  }

  const isAround = (sessionID: string, directory: string) => store.session(sessionID)?.around === directory;
  const namesIn = (sessionID: string, directory: string) => seenFrom(store.session(sessionID)!.location.directory, directory);

  async function inFolders(
    sessionID: string,
    steps: readonly FolderStep[],
    run: (directory: string, steps: FolderStep[]) => Promise<TakenBack>,
  ): Promise<UndoneChanges> {
    const folders = new Map<string, FolderStep[]>();
    for (const step of steps) folders.set(step.directory, [...(folders.get(step.directory) ?? []), step]);
    let undone = NOTHING;
    for (const [directory, each] of folders) {
      const taken = existsSync(directory) ? await run(directory, each) : NOTHING;
      const seen = namesIn(sessionID, directory);
      const named = {
        files: taken.files.map((row) => ({ ...row, file: seen(row.file), ...(row.from && { from: seen(row.from) }) })),
        lost: taken.lost.map(seen),
        stayed: taken.stayed.map(seen),
        asides: taken.asides.map(({ file, name }) => ({ file: seen(file), name: seen(name) })),
      };
      undone = joined(undone, { ...named, unrecorded: taken === NOTHING });
    }
    return undone;
  }

  /** The folder's state with these files in it, kept for the way back. */
  async function stateWith(sessionID: string, directory: string, files: readonly string[]): Promise<string | null> {
    await snapshots.cover(directory, [...files]).catch(() => null); // the others still count
    const state = await snapshots.take(directory, isAround(sessionID, directory));
    if (state) await snapshots.keep(directory, state, sessionID);
    return state;
  }

  return {
    async diff(sessionID: string, withPatches: boolean): Promise<WireDiff[]> {
      const folders = [...firstStates(stepsOf(sessionID, store.log(sessionID).messages))];
      const rows = folders.map(async ([directory, each]) => {
        const seen = namesIn(sessionID, directory);
        return (await snapshots.diff(directory, each, withPatches)).map((row) => ({ ...row, file: seen(row.file), ...(row.from && { from: seen(row.from) }) }));
      });
      return (await Promise.all(rows)).flat();
    },

    /** What `undo` would do just now. */
    async preview(sessionID: string, id: string): Promise<UndoneChanges> {
      const { since, putBack } = wayBack(store.log(sessionID).messages, id);
      const preview = (directory: string, steps: Step[]) => snapshots.preview(directory, steps, isAround(sessionID, directory));
      const taken = await inFolders(sessionID, stepsOf(sessionID, since), preview);
      const returned = await inFolders(sessionID, putBack, preview);
      // What the present version made of a file is out of the way by then.
      const own = new Set(stepsOf(sessionID, since).flatMap(({ directory, files }) => files.map(namesIn(sessionID, directory))));
      const isClear = (file: string) => !own.has(file);
      return joined(
        { ...taken, unrecorded: taken.unrecorded || since.some((message) => message.kept?.unrecorded) },
        { ...returned, stayed: returned.stayed.filter(isClear), asides: returned.asides.filter(({ file }) => isClear(file)) },
      );
    },

    /**
     * Puts the files back to what they were at a message, or before an earlier undo; `keep` leaves what was made since as
     * it is. What this does is a step itself, which can be taken back in turn. When it fails, it was never begun.
     */
    async undo(sessionID: string, id: string, keep: boolean): Promise<UndoneChanges & { putBack?: PutBack[] }> {
      const { since, putBack } = wayBack(store.log(sessionID).messages, id);
      const begun: BegunUndo[] = [];
      const done: PutBack[] = [];
      const takeBack = async (directory: string, steps: FolderStep[]) => {
        const files = [...new Set(steps.flatMap((step) => step.files))];
        const from = await stateWith(sessionID, directory, files);
        if (from) {
          begun.push({ directory, from, files, goal: firstStates(steps).get(directory) });
          store.save({ ...store.session(sessionID)!, undoing: begun });
        }
        const taken = await snapshots.takeBack(directory, steps, isAround(sessionID, directory));
        const changed = [...new Set([...files, ...taken.files.map(({ file }) => file)])];
        const to = from && (await stateWith(sessionID, directory, changed));
        if (from && to && from !== to) done.push({ directory, from, to, files: changed });
        return taken;
      };
      try {
        const taken = keep ? NOTHING : await inFolders(sessionID, stepsOf(sessionID, since), takeBack);
        const own = [...done];
        const returned = await inFolders(sessionID, putBack, takeBack);
        const unrecorded = taken.unrecorded || (!keep && since.some((message) => message.kept?.unrecorded === true));
        return { ...joined({ ...taken, unrecorded }, returned), ...(!keep && { putBack: own }) };
      } catch (error) {
        try {
          for (const { directory, from, files } of begun.toReversed()) await snapshots.restore(directory, from, files, isAround(sessionID, directory));
          store.save({ ...store.session(sessionID)!, undoing: undefined });
        } catch {
          // On a full disk, say: it is noted with the chat, and mended before the next undo or at the next start.
        }
        throw error;
      }
    },

    /** Files that the end of the engine left half put back return to how they were before. */
    async mendUndo(sessionID: string): Promise<void> {
      for (const { directory, from, files, goal = [] } of store.session(sessionID)?.undoing?.toReversed() ?? []) {
        const changedSince = async () => {
          const to = existsSync(directory) && (await stateWith(sessionID, directory, files));
          const own = new Set(files);
          return to ? { from, to, files: (await snapshots.changed(directory, from, to, files)).filter((file) => own.has(file)) } : null;
        };
        const step = await changedSince();
        if (!step?.files.length) continue;
        const putBack = new Set(goal.flatMap((part) => part.files));
        for (const part of goal) for (const file of await snapshots.changed(directory, part.from, step.to, part.files)) putBack.delete(file);
        const own = step.files.filter((file) => putBack.has(file));
        if (own.length) await snapshots.takeBack(directory, [{ ...step, files: own, named: true }], isAround(sessionID, directory));
        // The person may have gone on with the others since.
        const rest = own.length ? await changedSince() : step;
        if (rest?.files.length) await snapshots.takeBack(directory, [{ ...rest, cutOff: true }], isAround(sessionID, directory));
      }
      store.save({ ...store.session(sessionID)!, undoing: undefined });
    },
  };
}
