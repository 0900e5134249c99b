/** What the engine keeps of a chat. */
import type { PermissionRule, WireMessage, WireSession, WireTokens } from '@agent-vantle/contract/wire';

/** A file that came with a prompt, copied aside so that the chat stays whole when the original goes. */
export interface KeptFile {
  name: string;
  mime: string;
  /** Name among the chat's kept files; absent for files that the agent opens by path. */
  copy?: string;
  path?: string;
}

/** State names of the folder before and after a step that may have changed it. */
export interface FolderStates {
  directory: string;
  from: string;
  /** Absent while the step runs. */
  to?: string;
  /** The engine was killed during the step: `to` is how the next start found the folder. */
  cutOff?: true;
  /** The step could change nothing but the files listed with it. */
  named?: true;
  /** Files that other chats wrote there in the meantime. */
  others?: string[];
}

/** The same of the project around the chat's folder, with the files there that the step's calls name, and then changed. */
export interface ProjectStates extends FolderStates {
  files: string[];
}

/** Files that were put back, with the folder's state before and after. */
export interface PutBack {
  directory: string;
  from: string;
  to: string;
  files: readonly string[];
}

export interface BegunUndo extends Omit<PutBack, 'to'> {
  /** Where the files were to go back to. */
  goal?: { from: string; files: string[] }[];
}

/** What the engine remembers beside a record; never sent out. */
export interface Kept {
  files?: KeptFile[];
  states?: FolderStates;
  project?: ProjectStates;
  /** The person ended the work here, so it is not to be carried on. */
  stopped?: true;
  /** On a summary: the step before it stays whole, as its results came last and nobody has read them. */
  unread?: true;
  /** The step may have changed files, and the folder's state could not be recorded. */
  unrecorded?: true;
  /** On turns that were taken back: their messages, and their files unless these were left as they are. */
  earlier?: StoredMessage[];
  putBack?: PutBack[];
}

export type StoredMessage = WireMessage & { kept?: Kept };
export type AssistantMessage = Extract<StoredMessage, { type: 'assistant' }>;
export type UndoneMessage = Extract<StoredMessage, { type: 'undone' }>;
export type UserMessage = Extract<StoredMessage, { type: 'user' }>;

export interface StoredSession extends WireSession {
  usage: WireTokens;
  /** The project folder around one that was made for this chat. */
  around?: string;
  /** The set of agents that works in this chat; the engine's first set when left out. */
  agentSet?: string;
  /** Files are being put back. Should that be cut off, they return to this state. */
  undoing?: BegunUndo[];
  /** What the staged undo has put back. */
  putBack?: PutBack[];
  /** What "always" answers allowed, in this chat and its helpers. */
  remembered?: PermissionRule[];
}

/** A message that was accepted while the chat worked. */
export interface Waiting {
  message: UserMessage;
  delivery: 'queue' | 'steer';
  /** Which set of agents is to answer it: null for the engine's first, and whichever answered before when left out. */
  agentSet?: string | null;
}

export function wireSession({
  usage: _,
  remembered: __,
  around: ___,
  agentSet: ____,
  undoing: _____,
  putBack: ______,
  ...session
}: StoredSession): WireSession {
  return session;
}

export function wireMessage({ kept: _, ...message }: StoredMessage): WireMessage {
  return message;
}
