/** What the engine keeps of a chat. */
import type { PermissionRule, WireMessage, WireSession, WireTokens } from '@agent-vantle/contract/wire';
import type { Step } from '../tool';

/** A file that came with a prompt, copied aside so that the chat stays whole when the original goes. */
export interface KeptFile {
  name: string;
  mime: string;
  /** Name among the chat's kept files; absent for files that the agent opens by path. */
  copy?: string;
  path?: string;
}

/** The time of a step in the record of a folder; earlier versions named states by texts. */
export interface FolderStates {
  directory: string;
  from: number | string;
  /** Absent while the step runs. */
  to?: number;
}

/** What the engine remembers beside a record; never sent out. */
export interface Kept {
  files?: KeptFile[];
  states?: FolderStates;
  /** None of the step's calls is at work: the person is asked, or a helper works. */
  isResting?: boolean;
  /** The person ended the work here, so it is not to be carried on. */
  stopped?: true;
  /** On a summary: the step before it stays whole, as its results came last and nobody has read them. */
  unread?: true;
  /** The step may have changed files that nobody recorded. */
  unrecorded?: true;
  /** On turns that were taken back: their messages, and their files unless these were left as they are. */
  earlier?: StoredMessage[];
  putBack?: Step[];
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
  /** What the staged undo has put back. */
  putBack?: Step[];
  /** How many files it took away. */
  removed?: number;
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
  putBack: _____,
  removed: ______,
  ...session
}: StoredSession): WireSession {
  return session;
}

export function wireMessage({ kept: _, ...message }: StoredMessage): WireMessage {
  return message;
}
