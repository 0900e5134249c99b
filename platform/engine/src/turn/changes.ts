import type { WireDiff } from '@agent-vantle/contract/wire';
import { StateGone } from '../snapshots';
import type { FolderStates, StoredMessage } from '../store/records';
import type { Store } from '../store/store';
import type { Snapshots } from '../tool';

/** Notes the folder's state around the steps that may change it. */
export interface StepChanges {
  /** Starts recording the state before; tools must wait for it. */
  before(): Promise<void>;
  after(): Promise<{ states: FolderStates; files: string[] } | null>;
}

export function watchStep(snapshots: Snapshots, directory: string, sessionID: string): StepChanges {
  let from: Promise<string | null> | null = null;
  return {
    async before() {
      from ??= snapshots.take(directory);
      await from;
    },
    async after() {
      const start = await from;
      const to = start && (await snapshots.take(directory));
      if (!start || !to) return null;
      const files = start === to ? [] : await snapshots.changed(directory, start, to);
      if (files.length) await snapshots.keep(directory, start, sessionID);
      return { states: { directory, from: start, to }, files };
    },
  };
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
    async diff(sessionID: string): Promise<WireDiff[]> {
      const rows = await Promise.all(
        spans(store.log(sessionID).messages).map(async ({ directory, from, files }) => {
          const own = new Set(files);
          const changed = await snapshots.diff(directory, from).catch((error) => {
            if (error instanceof StateGone) return []; // the other changes are still worth showing
            throw error;
          });
          return changed.filter((row) => own.has(row.file));
        }),
      );
      return rows.flat();
    },
    async undo(sessionID: string, messageID: string): Promise<WireDiff[]> {
      const { messages } = store.log(sessionID);
      const undone = spans(messages.slice(messages.findIndex((each) => each.id === messageID)));
      const rows: WireDiff[] = [];
      for (const { directory, from, files } of undone) rows.push(...(await snapshots.restore(directory, from, files)));
      return rows;
    },
  };
}
