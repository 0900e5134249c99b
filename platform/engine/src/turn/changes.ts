/** Which files the steps of a chat have changed, and the way back. */
import { existsSync, realpathSync, type Stats } from 'node:fs';
import { join, relative } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import { FolderGone } from '../snapshots/record';
import type { StoredMessage, StoredSession } from '../store/records';
import type { Store } from '../store/store';
import { versionsAt } from '../store/undone';
import type { BegunStep, PutBackFiles, Snapshots, Step, StepOptions, TakenBack } from '../tool';
import { locate, real, slashes } from '../tools/places';

interface Services {
  store: Store;
  snapshots: Snapshots;
}

/** The chat that a helper works for. */
function rootOf(store: Store, id: string): string {
  const parent = store.session(id)?.parentID;
  return parent ? rootOf(store, parent) : id;
}

/** How the chat's folder names a file of another. */
const seenFrom = (home: string, directory: string) => (file: string) => slashes(relative(home, join(directory, file)));

const homeOf = ({ location: { directory } }: StoredSession) => (existsSync(directory) ? realpathSync(directory) : directory);

type Kept = NonNullable<StoredMessage['kept']>;

/** `tells`: it works, and says of each file that it writes. `waits`: for the person's answer, or for a helper. */
export type CallState = 'works' | 'tells' | 'waits' | 'over';

/** Notes the folder's state around the steps that may change it. */
export interface StepChanges {
  /** Looks at the folder while the model still writes. */
  prepare(): void;
  /** Tools must wait for it. `written`: paths that the step's calls write to; `isOpen`: others may change anything, `targets` most likely. */
  begin(written: string[], isOpen: boolean, targets?: string[]): Promise<Kept>;
  /**
   * What one of its calls does: as long as all wait, changes are not the step's. `isNext`: others may have changed its file
   * while calls before it worked. Gives what is to be noted of the step anew.
   */
  follow(call: string, state: CallState, isNext: boolean): Promise<Kept | null>;
  /** What one of its calls has just written. */
  wrote(paths: readonly string[] | null): Promise<void>;
  /** One of its calls may make something of these files and folders elsewhere. */
  uses(sources: ReadonlyMap<string, Stats>): void;
  /** Null when nothing was begun. */
  end(): Promise<{ kept: Kept; files: string[] } | null>;
}

export function watchStep({ store, snapshots }: Services, session: StoredSession): StepChanges {
  const { location, around } = session;
  const folders = [...(around && existsSync(around) ? [around] : []), location.directory];
  let step: BegunStep | null = null;
  let unrecorded = false;
  const calls = new Map<string, CallState>();
  let isWaiting = false;
  return {
    prepare: () => snapshots.open(folders[0]!),
    async begin(written, isOpen, targets = []) {
      const home = homeOf(session);
      // The tool says what is wrong with a path.
      const pathsOf = async (names: string[]) =>
        (await Promise.all(names.map((path) => locate(home, path).catch(() => null)))).flatMap((place) => place?.path ?? []);
      const files = await pathsOf(written);
      const options: StepOptions = {
        chat: rootOf(store, session.id),
        home,
        targets: await pathsOf(targets),
        ...(!isOpen && { files, tellsFiles: true }),
      };
      step = await snapshots.begin(folders, options);
      const { directory, from, isPart } = step;
      unrecorded = isPart || files.some((path) => relative(directory, path).startsWith('..'));
      return { states: { directory, from } };
    },
    async follow(call, state, isNext) {
      if (state === 'over') calls.delete(call);
      else calls.set(call, state);
      if (!step || !calls.size) return null;
      const { directory, from } = step;
      const states = new Set(calls.values());
      const isResting = !states.has('works');
      const hadWaited = isWaiting;
      isWaiting = isResting && !states.has('tells');
      await (isResting ? step.rest(isNext) : step.work(isNext));
      return isWaiting === hadWaited ? null : { states: { directory, from }, ...(isWaiting && { isResting: true }) };
    },
    async wrote(paths) {
      if (step && !(await step.wrote(paths))) unrecorded = true;
    },
    uses: (sources) => step?.uses(sources),
    async end() {
      if (!step) return null;
      const { directory, from } = step;
      const { to, files } = await step.end();
      return { kept: { states: { directory, from, to }, ...(unrecorded && { unrecorded }) }, files: files.map(seenFrom(homeOf(session), directory)) };
    },
  };
}

/** What a step had changed when the engine was killed, as far as it can be told at the next start. */
export async function noteCutOffStep({ store, snapshots }: Services, sessionID: string): Promise<void> {
  const log = store.log(sessionID);
  const message = log.messages.findLast((each) => each.type === 'assistant');
  const session = store.session(sessionID);
  const { states } = message?.kept ?? {};
  if (!session || !message || !isStep(states) || states.to !== undefined) return;
  const { directory, from } = states;
  // When the engine ended while the person was asked, what they did until this start is theirs.
  const options = { chat: rootOf(store, sessionID), home: homeOf(session), ...(message.kept?.isResting && { files: [] }) };
  const { to, files } = await snapshots.settle({ directory, from, since: message.time.created }, options);
  const { isResting: _, ...earlier } = message.kept ?? {};
  const kept = { ...earlier, states: { directory, from, to } };
  log.update(message.id, { kept, ...(files.length && { snapshot: { files: files.map(seenFrom(options.home, directory)) } }) });
}

export interface UndoneChanges extends TakenBack {
  /** Some of the changes can't be taken back: their folder is gone, or nobody recorded them. */
  unrecorded: boolean;
  /** Changed by an earlier version of the engine, whose records are no longer read. */
  older: string[];
  /** Commands ran, which may have changed something outside the folder. */
  commands: boolean;
}

export interface UndoChoice {
  /** Leaves what was made since as it is. */
  keep?: boolean;
  /** Single files that stay as they are. */
  leave?: readonly string[];
}

/** Earlier versions of the engine named states by texts, and what they stand for is no longer read. */
const isStep = <T extends { from: unknown }>(states: T | undefined): states is T & { from: number } => typeof states?.from === 'number';

/** The messages of a history whose changes still stand: also of turns that were taken back without their files. */
function standingIn(messages: readonly StoredMessage[]): StoredMessage[] {
  return messages.flatMap((message) => {
    const { putBack, earlier = [] } = message.kept ?? {};
    if (message.type !== 'undone') return message;
    return putBack ? [] : standingIn(earlier);
  });
}

/** Their steps, the earliest first. */
function stepsIn(messages: readonly StoredMessage[]): Step[] {
  return standingIn(messages).flatMap(({ kept }): Step[] => {
    const states = kept?.states;
    return isStep(states) && states.to !== undefined ? [{ ...states, to: states.to }] : [];
  });
}

/** Files of steps that nobody can take back, and whether there are others without names. */
function unknownIn(messages: readonly StoredMessage[]): { files: string[]; unrecorded: boolean } {
  const standing = standingIn(messages);
  const old = standing.filter(({ kept }) => kept?.states && !isStep(kept.states));
  const files = old.flatMap((message) => (message.type === 'assistant' ? (message.snapshot?.files ?? []) : []));
  // Earlier versions noted under `project` what a step had changed around the chat's own folder.
  const isUnrecorded = ({ kept }: StoredMessage) => kept && (kept.unrecorded || 'project' in kept || (kept.states && kept.states.to === undefined));
  return { files: [...new Set(files)], unrecorded: standing.some(isUnrecorded) };
}

const RUNNING = new Set(['shell', 'subagent']);
const hasRun = (message: StoredMessage) => message.type === 'assistant' && message.content.some((part) => part.type === 'tool' && RUNNING.has(part.name));

interface WayBack {
  since: StoredMessage[];
  /** What an earlier undo had put back. */
  putBack: Step[];
  /** Turns that were taken back without their files. */
  kept: Step[];
  older?: StoredMessage[];
}

/** What going back to a message means for files. */
function wayBack(messages: readonly StoredMessage[], id: string): WayBack {
  const target = messages.find((each) => each.id === id);
  if (target?.type === 'undone') {
    const { putBack = [], earlier } = target.kept ?? {};
    const steps = putBack.filter(isStep);
    const { present, row } = versionsAt(messages, id);
    return { since: present, putBack: steps, kept: stepsIn(row), ...(steps.length < putBack.length && { older: earlier }) };
  }
  return { since: messages.slice(messages.findIndex((each) => each.id === id)), putBack: [], kept: [] };
}

function byFolder(steps: readonly Step[]): Step[][] {
  const folders = new Map<string, Step[]>();
  for (const step of steps) folders.set(step.directory, [...(folders.get(step.directory) ?? []), step]);
  return [...folders.values()].map((each) => each.sort((a, b) => a.from - b.from));
}

/** What lay in a folder that is gone can't be told, nor taken back. */
const unlessGone = <T>(work: Promise<T>): Promise<T | null> =>
  work.catch((error) => {
    if (error instanceof FolderGone) return null;
    throw error;
  });

/** The folders that steps changed, also those of turns that were taken back. */
const foldersIn = (messages: readonly StoredMessage[]): string[] =>
  messages.flatMap(({ kept: { states, putBack = [], earlier = [] } = {} }) => [
    ...[states ?? [], putBack].flat().map(({ directory }) => directory),
    ...foldersIn(earlier),
  ]);

/** What is kept of a message whose folder has another place now. */
function movedTo(to: string, from: string, kept: Kept): Kept {
  const moved = <T extends { directory: string }>(step: T): T => (step.directory === from ? { ...step, directory: to } : step);
  const { states, putBack, earlier } = kept;
  return {
    ...kept,
    ...(states && { states: moved(states) }),
    ...(putBack && { putBack: putBack.map(moved) }),
    ...(earlier && { earlier: earlier.map((message) => (message.kept ? { ...message, kept: movedTo(to, from, message.kept) } : message)) }),
  };
}

export function createChanges({ store, snapshots }: Services) {
  const namesOf = (sessionID: string, directory: string) => seenFrom(homeOf(store.session(sessionID)!), directory);

  function joined(sessionID: string, since: readonly StoredMessage[], taken: readonly (TakenBack & { directory: string })[], isGone: boolean): UndoneChanges {
    const { files, unrecorded } = unknownIn(since);
    const folders = taken.map((each) => ({ each, seen: namesOf(sessionID, each.directory) }));
    return {
      files: folders.flatMap(({ each, seen }) => each.files.map((row) => ({ ...row, file: seen(row.file), ...(row.from && { from: seen(row.from) }) }))),
      meanwhile: folders.flatMap(({ each, seen }) => each.meanwhile.map(seen)),
      lost: folders.flatMap(({ each, seen }) => each.lost.map(seen)),
      stayed: folders.flatMap(({ each, seen }) => each.stayed.map(seen)),
      asides: folders.flatMap(({ each, seen }) => each.asides.map(({ file, name }) => ({ file: seen(file), name: seen(name) }))),
      history: folders.flatMap(({ each, seen }) => each.history.map((folder) => seen(folder) || '.')),
      older: files,
      unrecorded: unrecorded || isGone,
      commands: since.some(hasRun),
    };
  }

  /** Before an earlier undo the folder was as it is without all that the chat did since, later undos among it. */
  async function stepsBack(chat: string, { since, putBack, kept }: WayBack): Promise<Step[]> {
    const isKept = (step: Step) => kept.some(({ directory, from, to }) => directory === step.directory && step.from < to && from < step.to);
    const later = await Promise.all(putBack.map((step) => snapshots.since(chat, step)));
    return [
      ...later.flat().filter((step) => !isKept(step)),
      ...stepsIn(since).filter(({ directory }) => !putBack.some((step) => step.directory === directory)),
    ];
  }

  return {
    async diff(sessionID: string, withPatches: boolean): Promise<WireDiff[]> {
      const folders = byFolder(stepsIn(store.log(sessionID).messages)).filter(([first]) => existsSync(first!.directory));
      const rows = folders.map(async (steps) => {
        const seen = namesOf(sessionID, steps[0]!.directory);
        const found = await snapshots.diff(rootOf(store, sessionID), steps, withPatches);
        return found.map((row) => ({ ...row, file: seen(row.file), ...(row.from && { from: seen(row.from) }) }));
      });
      return (await Promise.all(rows)).flat();
    },

    /** A chat has another folder now. When that is one of its former folders, moved or renamed, the undo goes on there for all its chats. */
    async follow({ id, location, around }: StoredSession): Promise<void> {
      const foldersOf = (each: Pick<StoredSession, 'location' | 'around'>) =>
        Promise.all([each.location.directory, each.around ?? []].flat().map((path) => real(path)));
      const places = await foldersOf({ location, around });
      const former = new Set(foldersIn(store.log(id).messages));
      for (const from of former) {
        for (const to of places) {
          if (!(await snapshots.follow(from, to))) continue;
          for (const session of [...store.sessions()]) {
            if (session.id !== id && !(await foldersOf(session)).some((folder) => folder === from || folder === to)) continue;
            const log = store.log(session.id);
            for (const { id: message, kept } of log.messages) if (kept) log.update(message, { kept: movedTo(to, from, kept) });
          }
        }
      }
    },

    /** What `undo` would do just now. */
    async preview(sessionID: string, id: string): Promise<UndoneChanges> {
      const way = wayBack(store.log(sessionID).messages, id);
      const { since, older = [] } = way;
      const chat = rootOf(store, sessionID);
      const folders = byFolder(await stepsBack(chat, way));
      const taken = await Promise.all(folders.map((steps) => unlessGone(snapshots.preview(chat, steps))));
      const there = taken.flatMap((each, index) => (each ? { ...each, directory: folders[index]![0]!.directory } : []));
      return joined(sessionID, [...since, ...older], there, there.length < folders.length);
    },

    /**
     * Puts the files back to what they were at a message, or before an earlier undo. What this does is a step itself, which
     * can be taken back in turn. It counts once `save` has noted it; when anything fails, it was never begun.
     */
    async undo(
      sessionID: string,
      id: string,
      { keep, leave = [] }: UndoChoice,
      save: (putBack: Step[] | undefined, removed: number) => void,
    ): Promise<UndoneChanges> {
      const way = wayBack(store.log(sessionID).messages, id);
      const { since, putBack, older = [] } = way;
      const chat = rootOf(store, sessionID);
      const later = stepsIn(since);
      const folders = byFolder(keep ? putBack : await stepsBack(chat, way));
      const home = homeOf(store.session(sessionID)!);
      const done: PutBackFiles[] = [];
      try {
        for (const steps of folders) {
          const { directory } = steps[0]!;
          const files = leave.map((file) => slashes(relative(directory, join(home, file))));
          const kept = keep ? later.filter((step) => step.directory === directory) : [];
          const taken = await unlessGone(snapshots.takeBack(chat, steps, { files, steps: kept }));
          if (taken) done.push(taken);
        }
        const removed = done.flatMap(({ files }) => files).filter(({ status }) => status === 'deleted').length;
        save(keep ? undefined : done.map(({ step }) => step), removed);
      } catch (error) {
        for (const each of done.toReversed()) await each.cancel();
        throw error;
      }
      for (const { finish } of done) await finish();
      const taken = done.map((each) => ({ ...each, directory: each.step.directory }));
      return joined(sessionID, keep ? older : [...since, ...older], taken, done.length < folders.length);
    },
  };
}
