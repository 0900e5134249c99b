/**
 * The seam between the agent loop and everything it can do: the loop offers tools to the model and runs them,
 * tools know nothing of the loop but this context.
 */
import type { Stats } from 'node:fs';
import type {
  WireDiff,
  WireForm,
  WireMcpServer,
  WireMcpStatus,
  WirePermissionRequest,
  WirePty,
  WireShell,
  WireSkill,
  WireToolContent,
} from '@agent-vantle/contract/wire';

/** Thrown by a tool to fail its call; the message is written for the model. */
export class ToolError extends Error {
  constructor(
    message: string,
    readonly type = 'tool_error',
    readonly content?: WireToolContent[],
    readonly metadata?: Record<string, unknown>,
  ) {
    super(message);
    this.name = 'ToolError';
  }
}

export interface ToolResult {
  content: WireToolContent[];
  metadata?: { exit?: number; truncated?: boolean; [key: string]: unknown };
}

export interface Answered {
  /** By the fields' keys. */
  answer: Record<string, string | string[]>;
  /** Nobody was there: the application took what was recommended. */
  automatic: boolean;
}

export interface ToolContext {
  sessionID: string;
  /** The chat that the person sees: for a helper the one that it works for. */
  chat: string;
  /** When the chat, or the helper, began. */
  began: number;
  /** The call's id, as in the stream frames. */
  callID: string;
  agent: string;
  /** The chat's folder, absolute. */
  directory: string;
  /** Aborted when the turn is interrupted: stop at once and leave no process behind. */
  signal: AbortSignal;
  /** Asks the rules, and the person when they say so. Resolves when allowed, throws a ToolError when refused. */
  permit(request: Pick<WirePermissionRequest, 'action' | 'resources'> & Partial<Pick<WirePermissionRequest, 'save' | 'message' | 'metadata'>>): Promise<void>;
  /** Says which files the call has just written or deleted, by their whole paths: an undo tells them from what others did meanwhile. Null when the call broke off and nobody knows. */
  wrote(paths: readonly string[] | null): Promise<void>;
  /** Says which files and folders elsewhere the call may move, copy or convert: once they are gone, an undo keeps what may be made of them. */
  uses(sources: ReadonlyMap<string, Stats>): void;
  /** Shows a form and waits for the answer; throws a ToolError when it is dismissed. */
  ask(form: Pick<WireForm, 'title' | 'fields'>): Promise<Answered>;
  /** Runs a helper chat to its end and gives its last text. */
  runHelper(options: { agent: string; description: string; prompt: string }): Promise<string>;
}

export interface Tool {
  name: string;
  description: string;
  /** JSON schema of the input. */
  parameters: Record<string, unknown>;
  /** What models trained on other tools call this one's parameters. */
  otherNames?: Record<string, string[]>;
  /** The permission action that governs the tool: a tool whose last rule for "*" is deny is not offered. */
  action: string;
  /** The tool server that it belongs to. */
  server?: string;
  /** It says of each file that it writes or deletes, and changes no others. */
  tellsFiles?: boolean;
  run(input: Record<string, unknown>, context: ToolContext): Promise<ToolResult>;
}

/** What a set of native tools needs from the engine around it. */
export interface ToolEnvironment {
  /** Environment for commands, terminals and tool servers, without the engine's own secrets. */
  childEnv: NodeJS.ProcessEnv;
  shell?: string;
  skillPaths: string[];
}

/** What the tools say of themselves depends on the agent that gets them. */
export interface ToolUser {
  /** Subagents that it may start: name and when to use it. */
  helpers: { name: string; description: string }[];
  /** Whether the rules leave it a use of an action: skills it may not load are not named to it. */
  allows?(action: string, resource: string): boolean;
}

/** Running commands and the lasting programs they left, readable while they run. */
export interface ShellRegistry {
  list(directory?: string): WireShell[];
  output(id: string, cursor: number, limit: number): { size: number; output: string } | null;
  /** How many commands were started so far, by all chats. */
  readonly started: number;
  /** Ends what a chat (or all chats) started, or only what came after the first so many commands; resolves when it is gone. */
  stop(sessionID?: string, after?: number): Promise<void>;
  /** Ends one command or lasting program; false when there is none. */
  end(id: string): Promise<boolean>;
}

export interface NativeTools {
  /** The tools for one agent; descriptions may depend on it. */
  for(agent: ToolUser): Promise<Tool[]>;
  shells: ShellRegistry;
  skills(directory: string): Promise<WireSkill[]>;
  /** The chat was deleted: what its tools had kept for it goes, too. */
  forget(chat: string): Promise<void>;
}

/** Tool servers: one set of connections for each folder, started in that folder. */
export interface McpHub {
  tools(directory: string): Promise<Tool[]>;
  status(directory: string): WireMcpStatus[];
  /** Adds or replaces a server in one folder; answers at once, the connection follows. */
  put(directory: string, name: string, server: WireMcpServer): void;
  remove(directory: string, name: string): Promise<void>;
  connect(directory: string, name: string): void;
  disconnect(directory: string, name: string): Promise<void>;
  /** Ends the programs of a folder that nobody needs now; the next call of a tool starts them again. */
  rest(directory: string): Promise<void>;
  onChange(listener: (directory: string, server: string) => void): void;
  close(): Promise<void>;
}

/** A time in the record of a folder. */
export interface Step {
  directory: string;
  from: number;
  to: number;
}

/** A step that may be changing files just now. */
export interface BegunStep {
  directory: string;
  from: number;
  /** Not all that it can reach is recorded. */
  isPart: boolean;
  /** Until `work` only what its tools tell is its own: what else changes is others' doing. */
  rest(isNext?: boolean): Promise<void>;
  /** `isNext`: others may have changed files that it is about to write, while calls before it worked or waited. */
  work(isNext: boolean): Promise<void>;
  /** Some of what it did, by these whole paths; null: it may have changed anything. False when that can't be taken back. */
  wrote(paths: readonly string[] | null): Promise<boolean>;
  /** It may make something of these files and folders elsewhere. */
  uses(sources: ReadonlyMap<string, Stats>): void;
  /** Records the end, and gives the files that the step changed, without what programs make. */
  end(): Promise<{ to: number; files: string[] }>;
}

export interface StepOptions {
  /** The chat that answers for it: helpers work for theirs. */
  chat: string;
  /** The chat's own folder. */
  home: string;
  /** Whole paths; left out when the step may change anything. What its tools say that they wrote comes to them. */
  files?: string[];
  /** They say so whenever they write to these files: all else that happens to them is others' work. */
  tellsFiles?: boolean;
  /** Whole paths that it may well write over: also large files are copied before. */
  targets?: string[];
}

/** What taking steps back does, or would do. Paths are relative, with forward slashes. */
export interface TakenBack {
  files: WireDiff[];
  /** Of these, what changed while something ran that may change anything: some of it may be others' work. */
  meanwhile: string[];
  /** They can't be brought back: nobody has stored them. */
  lost: string[];
  /** Left as they are: somebody went on with them, or they may have been moved here from elsewhere. */
  stayed: string[];
  /** Newer versions of others that the old ones can't take in, and the names these are kept under. */
  asides: { file: string; name: string }[];
  /** Repositories in which the steps committed something, which stays. */
  history: string[];
}

/** What an undo doesn't touch: single files, and all that these steps changed. */
export interface Leave {
  files: readonly string[];
  steps: readonly Step[];
}

/** An undo that is done, and counts once the chat knows of it. */
export interface PutBackFiles extends TakenBack {
  /** Can be taken back in turn. */
  step: Step;
  finish(): Promise<void>;
  cancel(): Promise<void>;
}

/** What happened to the files of folders, commands' changes included, and the way back. */
export interface Snapshots {
  /** Begins the first record of a folder, which takes longest, before a step has to wait for it. */
  open(directory: string): void;
  /** Records the first of these folders that isn't too large for it. Nobody waits longer than a moment. */
  begin(folders: readonly string[], step: StepOptions): Promise<BegunStep>;
  /** The end of a step that was cut off with the engine. */
  settle(begun: { directory: string; from: number; since: number }, step: StepOptions): Promise<{ to: number; files: string[] }>;
  /** What has become of the files that steps in one folder changed, without what programs make. */
  diff(chat: string, steps: readonly Step[], withPatches: boolean): Promise<WireDiff[]>;
  /** A step of the chat and all that it did in that folder since, undos among it. */
  since(chat: string, step: Step): Promise<Step[]>;
  /** What `takeBack` would do just now. */
  preview(chat: string, steps: readonly Step[]): Promise<TakenBack>;
  /** Takes steps in one folder back, the earliest first, and keeps what others wrote into the same files since. */
  takeBack(chat: string, steps: readonly Step[], leave?: Leave): Promise<PutBackFiles>;
  /** Takes the record of a folder along that is the other one now, moved or renamed. False when it isn't, or chats have worked there already. */
  follow(from: string, to: string): Promise<boolean>;
  /** Takes back what the end of the engine left half done of an undo, unless the chat has noted it. */
  mend(counts: (chat: string) => boolean): void;
  /** Forgets what no chat can go back to. */
  removeOld(hasChat: (id: string) => boolean): Promise<void>;
}

export interface TerminalListener {
  /** Called again only after `done`; the programs in the terminal wait for a slow listener. */
  data(text: string, done: () => void): void;
  exit(code: number): void;
}

export interface Terminals {
  create(options: { directory: string; cwd?: string; title?: string; command?: string; args?: string[] }): WirePty;
  list(directory?: string): WirePty[];
  resize(id: string, size: { cols: number; rows: number }): boolean;
  remove(id: string): boolean;
  /** Recent output is replayed to the listener first. Null for an unknown terminal. */
  attach(id: string, listener: TerminalListener): { write(text: string): void; detach(): void } | null;
  close(): void;
}
