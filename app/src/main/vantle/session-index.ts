/** What the person decides about chats and folders and the engine does not know: pins, archive, recent and connected folders. */

import { isAbsolute } from 'node:path';
import type { Session } from '@agent-vantle/contract';
import { isRecord } from '@agent-vantle/contract/reading';
import { createStateFile } from './state-file';

export const MAX_RECENT = 12;
/**
 * Connected folders are appended, newest last, so this cap cuts from the front: a 51st folder
 * pushes out the one at the head of the list. The recent list runs the other way, newest first,
 * and is cut at its end.
 */
const MAX_CONNECTED = 50;
/**
 * One pattern for both the key of an entry and its engineSessionId.
 */
const CONVERSATION_ID = /^[A-Za-z0-9_.:-]{1,200}$/;

export interface Conversation {
  /**
   * Equals the key of the entry until upsert stores another one.
   */
  engineSessionId: string;
  archived: boolean;
  pinned: boolean;
  createdAt: number;
  directory?: string;
  project?: string;
}

export interface RecentFolder {
  path: string;
  openedAt: number;
}

export interface ConnectedFolder {
  path: string;
  connectedAt: number;
}

export interface SessionIndex {
  get(id: string): Conversation | null;
  upsert(id: string, patch: Partial<Conversation>): Conversation;
  remove(id: string): void;
  engineSessionId(id: string): string;
  /** The sessions with their flags and project; unknown ones get an entry. */
  decorate(sessions: Session[]): Session[];
  recentFolders(): RecentFolder[];
  touchFolder(path: string): void;
  forgetFolder(path: string): void;
  connectedFolders(): ConnectedFolder[];
  connectFolder(path: string): void;
  disconnectFolder(path: string): void;
}

interface IndexFile {
  version: 1;
  conversations: Record<string, Conversation>;
  recentFolders: RecentFolder[];
  connectedFolders: ConnectedFolder[];
}

/**
 * The parser accepts any array for the folder lists, so entries may be null or lack a path; the
 * optional chaining lets null through as a plain no.
 */
const hasPath = (entry: unknown): entry is { path: string } => typeof (entry as { path?: unknown } | null)?.path === 'string';

export function createSessionIndex(file: string, { now = Date.now }: { now?: () => number } = {}): SessionIndex {
  function parse(stored: unknown): IndexFile | null {
    // Rejects the document as a whole. A bad entry inside a valid document does not: entries are
    // only cast, and find and hasPath test them when they are read.
    if (!isRecord(stored) || stored.version !== 1 || !isRecord(stored.conversations)) return null;
    const recentFolders = Array.isArray(stored.recentFolders) ? (stored.recentFolders as RecentFolder[]) : [];
    // A file from before folders were connected: the recent ones were all in use, so they count as connected.
    const connectedFolders = Array.isArray(stored.connectedFolders)
      ? (stored.connectedFolders as ConnectedFolder[])
      : recentFolders.filter(hasPath).map(({ path, openedAt }) => ({ path, connectedAt: openedAt ?? now() }));
    return { version: 1, conversations: stored.conversations as Record<string, Conversation>, recentFolders, connectedFolders };
  }

  const stored = createStateFile<IndexFile>(file, {
    parse,
    // Must build new objects on each call, because the methods below change the document in place.
    empty: () => ({ version: 1, conversations: {}, recentFolders: [], connectedFolders: [] }),
    indent: 1,
  });

  // A bad conversation id throws, while a bad folder path is silently ignored by touchFolder and
  // connectFolder.
  function checked(id: string): string {
    if (typeof id !== 'string' || !CONVERSATION_ID.test(id)) throw new Error('Invalid conversation id');
    return id;
  }

  function find(id: string): Conversation | null {
    const { conversations } = stored.read();
    // Names such as "constructor" pass the id pattern, so a plain lookup would find what the
    // object inherits; hasOwn limits it to stored entries.
    return Object.hasOwn(conversations, id) && isRecord(conversations[id]) ? conversations[id] : null;
  }

  // Changes the document in memory only; the caller has to save. The returned object is the stored
  // one itself, so later edits to it are written with the next save.
  function add(id: string, entry: Partial<Conversation> = {}): Conversation {
    const made: Conversation = { engineSessionId: id, archived: false, pinned: false, createdAt: now(), ...entry };
    stored.read().conversations[id] = made;
    return made;
  }

  return {
    get: (id) => find(checked(id)),
    upsert(id, patch) {
      // Either branch yields the live entry, which the lines below edit in place before the save.
      // Fields of the wrong type are skipped, a createdAt in the patch is ignored, and undefined
      // cannot clear a directory or project.
      const entry = find(checked(id)) ?? add(id);
      if (typeof patch.directory === 'string') entry.directory = patch.directory;
      if (typeof patch.project === 'string') entry.project = patch.project;
      if (typeof patch.archived === 'boolean') entry.archived = patch.archived;
      if (typeof patch.pinned === 'boolean') entry.pinned = patch.pinned;
      if (typeof patch.engineSessionId === 'string' && CONVERSATION_ID.test(patch.engineSessionId)) entry.engineSessionId = patch.engineSessionId;
      stored.save();
      return entry;
    },
    remove(id) {
      delete stored.read().conversations[checked(id)];
      stored.save();
    },
    // Falls back to the id itself, the same value a new entry would start with, and creates no
    // entry.
    engineSessionId: (id) => find(checked(id))?.engineSessionId ?? id,
    decorate(sessions) {
      // Collects the need to save, so a list with many unknown sessions is written once and a list
      // of known ones not at all.
      let added = false;
      const decorated = sessions.map((session) => {
        let entry = find(session.id);
        if (!entry) {
          // The "||" also replaces a creation time of 0 with the current time.
          entry = add(session.id, { directory: session.directory, createdAt: session.createdAt || now() });
          added = true;
        }
        // Stored flags were never checked, so only a real true counts. Without a project nothing
        // is spread, and the session keeps its own fields.
        return { ...session, archived: entry.archived === true, pinned: entry.pinned === true, ...(entry.project && { project: entry.project }) };
      });
      if (added) stored.save();
      return decorated;
    },
    recentFolders: () => stored.read().recentFolders.filter(hasPath).slice(0, MAX_RECENT),
    touchFolder(path) {
      if (typeof path !== 'string' || !isAbsolute(path)) return;
      const record = stored.read();
      // Moves the folder to the front instead of listing it twice: touching C in [A, B, C] gives
      // [C, A, B], with a new time for C.
      record.recentFolders = [{ path, openedAt: now() }, ...record.recentFolders.filter((entry) => entry?.path !== path)].slice(0, MAX_RECENT);
      stored.save();
    },
    forgetFolder(path) {
      const record = stored.read();
      record.recentFolders = record.recentFolders.filter((entry) => entry?.path !== path);
      stored.save();
    },
    connectedFolders: () => stored.read().connectedFolders.filter(hasPath).slice(-MAX_CONNECTED),
    connectFolder(path) {
      if (typeof path !== 'string' || !isAbsolute(path)) return;
      const record = stored.read();
      // A folder already connected keeps its place and its connectedAt, and nothing is written.
      if (record.connectedFolders.some((entry) => entry?.path === path)) return;
      record.connectedFolders = [...record.connectedFolders, { path, connectedAt: now() }].slice(-MAX_CONNECTED);
      stored.save();
    },
    disconnectFolder(path) {
      const record = stored.read();
      record.connectedFolders = record.connectedFolders.filter((entry) => entry?.path !== path);
      stored.save();
    },
  };
}
