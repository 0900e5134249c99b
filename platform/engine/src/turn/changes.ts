/** Which files the steps of a chat have changed, and the way back. */
import { existsSync } from 'node:fs';
import type { WireDiff } from '@agent-vantle/contract/wire';
import type { FolderStates, StoredMessage } from '../store/records';
import type { Store } from '../store/store';
import type { Snapshots, Step, TakenBack } from '../tool';
import { locate } from '../tools/places';

/** Notes the folder's state around the steps that may change it. */
export interface StepChanges {
  /**
   * Starts recording the state before; tools must wait for it. `written`: paths that the step's calls name;
   * `onlyThese`: nothing else the step does can change a file, so what does change is somebody else's.
   */
  before(written?: string[], onlyThese?: boolean): Promise<FolderStates | null>;
  /** Records it anew: while the person decided about the step, they may have worked on. */
  again(): Promise<FolderStates | null>;
  after(): Promise<{ states: FolderStates; files: string[]; unrecorded?: true } | null>;
}

export function watchStep(snapshots: Snapshots, directory: string, sessionID: string): StepChanges {
  let from: Promise<string | null> | null = null;
  let named: string[] = [];
  let isOwn: ((file: string) => boolean) | null = null;
  return {
    async again() {
      from = snapshots.take(directory);
      const start = await from;
      return start ? { directory, from: start } : null;
    },
    async before(written = [], onlyThese = false) {
      from ??= snapshots.take(directory);
      const start = await from;
      if (!start) return null;
      if (!written.length) return { directory, from: start };
      // What the agent writes by name can be undone, also where the project's .gitignore looks away.
      const places = await Promise.all(written.map((path) => locate(directory, path).catch(() => null))); // the tool says what is wrong with it
      named = places.flatMap((place) => (place?.inside ? place.name : []));
      if (onlyThese) {
        // Some disks take capitals and small letters for the same.
        const own = new Set(named.map((name) => name.toLowerCase()));
        isOwn = (file) => own.has(file.toLowerCase());
      }
      const state = await snapshots.cover(directory, named);
      if (state) from = Promise.resolve(state);
      return { directory, from: state ?? start };
    },
    async after() {
      const start = await from;
      if (start) await snapshots.cover(directory, named).catch(() => null); // the others still count
      const to = start && (await snapshots.take(directory));
      if (!start || !to) return null;
      const changed = start === to ? [] : await snapshots.changed(directory, start, to, named);
      const files = isOwn ? changed.filter(isOwn) : changed;
      if (start !== to) for (const state of [start, to]) await snapshots.keep(directory, state, sessionID);
      const isPart = !isOwn && !(await snapshots.isWhole(directory));
      return { states: { directory, from: start, to, ...(isOwn && { named: true }) }, files, ...(isPart && { unrecorded: true }) };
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
  log.update(message.id, { kept: { states: { ...states, to, cutOff: true } }, ...(files.length ? { snapshot: { files } } : {}) });
}

export interface UndoneChanges extends TakenBack {
  /** Some of the changes can't be taken back: their folder is gone, or its state was never recorded as a whole. */
  unrecorded: boolean;
}

interface Span {
  directory: string;
  from: string;
  files: string[];
}

/** Each file that steps changed, grouped under the state of the folder just before its first change. */
export function spans(messages: readonly StoredMessage[]): Span[] {
  const seen = new Set<string>();
  const found: Span[] = [];
  for (const message of messages) {
    const states = message.kept?.states;
    if (!states || message.type !== 'assistant') continue;
    const files = (message.snapshot?.files ?? []).filter((file) => !seen.has(`${states.directory}\n${file}`));
    for (const file of files) seen.add(`${states.directory}\n${file}`);
    if (files.length) found.push({ directory: states.directory, from: states.from, files });
  }
  return found;
}

/** Only files that the chat's own steps changed are looked at: the person and other chats work in the same folder. */
export function createChanges({ store, snapshots }: { store: Store; snapshots: Snapshots }) {
  return {
    async diff(sessionID: string, withPatches: boolean): Promise<WireDiff[]> {
      const folders = new Map<string, Span[]>();
      for (const span of spans(store.log(sessionID).messages)) folders.set(span.directory, [...(folders.get(span.directory) ?? []), span]);
      return (await Promise.all([...folders].map(([directory, each]) => snapshots.diff(directory, each, withPatches)))).flat();
    },
    /** `isPreview`: only tells what would be done. */
    async undo(sessionID: string, messageID: string, isPreview = false): Promise<UndoneChanges> {
      const { messages } = store.log(sessionID);
      const steps = new Map<string, Step[]>();
      const undone: UndoneChanges = { files: [], lost: [], stayed: [], asides: [], unrecorded: false };
      for (const message of messages.slice(messages.findIndex((each) => each.id === messageID))) {
        undone.unrecorded ||= message.kept?.unrecorded === true;
        const states = message.kept?.states;
        if (!states?.to || states.from === states.to || message.type !== 'assistant') continue;
        const { directory, from, to, cutOff, named } = states;
        steps.set(directory, [...(steps.get(directory) ?? []), { from, to, cutOff, named, files: message.snapshot?.files ?? [] }]);
      }
      for (const [directory, each] of steps) {
        if (!existsSync(directory)) {
          undone.unrecorded = true;
          continue;
        }
        const taken = await (isPreview ? snapshots.preview : snapshots.takeBack)(directory, each);
        undone.files.push(...taken.files);
        undone.lost.push(...taken.lost);
        undone.stayed.push(...taken.stayed);
        undone.asides.push(...taken.asides);
      }
      return undone;
    },
  };
}
