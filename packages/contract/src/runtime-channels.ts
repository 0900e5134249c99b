/** The runtime's request channels: arguments and answer of each. Every answer travels in a `Wrapped` envelope. */
import { type MembersOf, membersOf, type RequestOf, wrapped } from './channel';
import type { EngineEvent } from './events';
import { fields, flag, listOf, maybeFlag, maybeNumber, maybeText, number, oneOf, type Reader, record, text, textOf, untouched } from './reading';
import type {
  Approval,
  ApprovalDecision,
  ApprovalScope,
  AppState,
  ConnectorView,
  FileChange,
  Health,
  HistoryPage,
  ModelRow,
  PreviewPayload,
  Question,
  RunningProgram,
  Session,
  StepLine,
  Todo,
  VantleSettings,
  Wrapped,
} from './records';
import type { SettingsDamage } from './settings-file';

/** In characters, of one text in the answer to a question. */
export const LONGEST_ANSWER = 2000;

/**
 * Read inside `promptOf`, where a prompt's file list has a limit of 20 entries. `path` goes
 * through the common path reader, and `name` shares the limit of 200 that ids have.
 */
export interface AttachedFile {
  path: string;
  name: string;
}

/**
 * What the page hands to `vantle:sessions:prompt`. The answer is just `{ accepted: true }`, so
 * nothing of the agent's reply can be expected from that call. `promptOf` reads these fields one
 * by one, so a field added here needs its reader there as well.
 */
export interface PromptRequest {
  /**
   * The chat that the prompt goes to, as in the other `vantle:sessions` channels.
   */
  id: string;
  text: string;
  files?: AttachedFile[];
  /**
   * Model and agent have the same limits here, 60 and 10, as in `setModel` and `setAgent`. Keep
   * them equal, or a name that one channel takes would not fit the other.
   */
  model?: string;
  agent?: string;
  mode?: string;
  /** A brand file's name, for video jobs; other work takes no notice of it. */
  brand?: string;
  designStyle?: string;
  /** Steer the running turn instead of waiting for its end. */
  now?: boolean;
  acceptAll?: boolean;
  /**
   * A stretch of an earlier message. `start` and `end` are whole numbers from 0 to 10,000,000, and
   * `end` may equal `start` but not lie before it. `quoteOf` turns a quote that breaks this into
   * none.
   */
  quote?: { messageId: string; start: number; end: number };
}

/** What an undo does to files, or would do. */
export interface Undone {
  /**
   * The same records that `vantle:sessions:diff` answers with. A moved file has its earlier place
   * in `from`, while the lists below hold bare paths.
   */
  files: FileChange[];
  /** Paths of those that others may have changed: something ran meanwhile that may change anything. */
  meanwhile?: string[];
  /** Commands ran, and what they changed elsewhere stays. */
  commands?: true;
  /** Some changes were never recorded, so nobody can name their files. */
  unrecorded?: true;
  /** They can't be brought back: nobody has stored them. */
  lost?: string[];
  /** Left as they are: somebody went on with them, or they may have been moved here from elsewhere. */
  stayed?: string[];
  /** Changed by an earlier version of the application, whose records are no longer read: they stay. */
  older?: string[];
  /** Newer versions of the person's own, and the names these are kept under. */
  asides?: { file: string; name: string }[];
  /** The agent committed something, and a repository's history is never rolled back. */
  history?: true;
}

/**
 * What `creation` reads for a new chat. The directory is the one field that must be given; each of
 * the others may be missing, and whoever takes the record has to handle that.
 */
export interface CreateSession {
  directory: string;
  model?: string;
  name?: string;
  /**
   * Absent is a third case beside the two words, so code that branches on it must not take "not
   * new" for "same".
   */
  placement?: 'new' | 'same';
  folderName?: string;
}

/**
 * The answer of both `vantle:run:thumbnail` and `vantle:run:capture`. Either may also answer null
 * in place of the whole record.
 */
export interface RunPicture {
  dataUrl: string;
  /**
   * Null while `dataUrl` still holds the picture, so test this apart from the null that stands for
   * no picture.
   */
  file: string | null;
}

/**
 * To go further back than one list reaches, ask again with the smallest `updatedAt` received so
 * far as `before`.
 */
export interface ListOptions {
  archived?: boolean;
  /** Only chats last changed before this time: a list holds only so many. */
  before?: number;
}

/**
 * Shared by the ids of chats, messages, requests, questions, programs and terminals, and by an
 * attached file's name. Another number here changes the limit for all of these at once.
 */
const id = textOf(200);
/**
 * Used for more than paths: the topic check's title and texts, the name of a zip and the address
 * of a website go through it too. A rule that fits paths alone would therefore break those
 * channels.
 */
const path = textOf();
/**
 * For the rectangle of a capture. 12.6 becomes 13, and the text "40" becomes 40. What is no
 * number, such as undefined or "abc", gives NaN and so falls to 0. Negative numbers stay negative
 * and Infinity stays as it is, because nothing here sets a range.
 */
const whole: Reader<number> = (value) => Math.round(Number(value) || 0);

const creation = fields<CreateSession>({
  directory: path,
  model: maybeText(60),
  name: maybeText(200),
  placement: oneOf(['new', 'same']),
  folderName: maybeText(200),
});

/**
 * Takes a quote whole or not at all: one bad field makes the result undefined instead of a
 * half-filled quote. As `quote` is optional, a prompt without one is still a valid prompt.
 */
function quoteOf(value: unknown): PromptRequest['quote'] {
  const { messageId, start, end } = record(value);
  // The text "5" fails, as does 2.5, because `Number.isInteger` converts nothing. The type guard
  // is needed below: it lets `start` and `end`, unknown until then, be compared and returned as
  // numbers.
  const position = (entry: unknown): entry is number => Number.isInteger(entry) && (entry as number) >= 0 && (entry as number) <= 10_000_000;
  // The comparison comes last, when both positions are known to be numbers. Start 5 with end 3
  // gives undefined, while 5 with 5 passes as an empty stretch. The id must consist of 1 to 200
  // letters, digits, underscores or hyphens from beginning to end.
  if (typeof messageId !== 'string' || !/^[A-Za-z0-9_-]{1,200}$/.test(messageId) || !position(start) || !position(end) || end < start) return undefined;
  // Built anew from the three checked fields, so anything else that came with the quote stays
  // behind.
  return { messageId, start, end };
}

/**
 * One reader for each field of `PromptRequest`. Most are the common ones with a limit;
 * `designStyle` and `quote` have rules of their own, and a value that breaks them becomes
 * undefined.
 */
const promptOf = fields<PromptRequest>({
  id,
  text: textOf(400_000),
  files: listOf(fields<AttachedFile>({ path, name: id }), 20),
  model: maybeText(60),
  agent: maybeText(10),
  mode: maybeText(20),
  brand: maybeText(80),
  // The limit of 41 is one above the 40 characters that the pattern admits, so a name of 41 still
  // fails rather than passing as its first 40. "dark-2" passes; "Dark" fails for its capital and
  // "a" for its length.
  designStyle: (value) => (/^[a-z0-9-]{2,40}$/.test(text(value, 41)) ? text(value) : undefined),
  now: flag,
  acceptAll: flag,
  quote: quoteOf,
});

/** Every channel of the runtime: its name in the bridge and how its arguments are read. */
export const ENGINE_CHANNELS = {
  'vantle:state': wrapped<
    () => {
      /**
       * Just `state` is sure to be there. The other fields may be missing altogether, which is not
       * the same as the null that some of them can hold in a full `Health`.
       */
      health: Partial<Health> & Pick<Health, 'state'>;
      appVersion: string;
      platform: string;
      settings: VantleSettings;
      /**
       * Both null and a missing field are possible, so test for a value and not for one of the
       * two.
       */
      settingsDamage?: SettingsDamage | null;
    }
  >()('state', []),
  'vantle:engine:restart': wrapped<() => boolean>()('restart', []),
  'vantle:sessions:list': wrapped<(options?: ListOptions) => Session[]>()('listSessions', [
    fields<ListOptions>({ archived: maybeFlag, before: maybeNumber() }),
  ]),
  'vantle:sessions:create': wrapped<(options: CreateSession) => Session>()('createSession', [creation]),
  'vantle:sessions:messages': wrapped<(id: string, before?: string) => HistoryPage>()('messages', [id, maybeText(300)]),
  'vantle:sessions:prompt': wrapped<(prompt: PromptRequest) => { accepted: true }>()('prompt', [promptOf]),
  'vantle:brands:list': wrapped<(folder: string) => string[]>()('brands', [path]),
  'vantle:sessions:abort': wrapped<(id: string) => unknown>()('abort', [id]),
  'vantle:sessions:remove': wrapped<(id: string, unsentFiles?: string[]) => boolean>()('removeSession', [id, listOf(text)]),
  'vantle:sessions:rename': wrapped<(id: string, title: string) => unknown>()('renameSession', [id, textOf(120)]),
  'vantle:sessions:flag': wrapped<(id: string, patch: { archived?: boolean; pinned?: boolean }) => unknown>()('flagSession', [
    id,
    fields<{ archived?: boolean; pinned?: boolean }>({ archived: maybeFlag, pinned: maybeFlag }),
  ]),
  'vantle:sessions:setModel': wrapped<(id: string, model: string) => unknown>()('setModel', [id, textOf(60)]),
  'vantle:sessions:setAgent': wrapped<(id: string, agent: string) => unknown>()('setAgent', [id, textOf(10)]),
  'vantle:sessions:compact': wrapped<(id: string) => unknown>()('compact', [id]),
  'vantle:topic:check': wrapped<(check: { title: string; recent: string[]; request: string }) => boolean>()('topicCheck', [
    fields<{ title: string; recent: string[]; request: string }>({ title: path, recent: listOf(path), request: path }),
  ]),
  'vantle:voice': wrapped<(step: string, body: Record<string, unknown>) => { status: number; body: Record<string, unknown> }>()('voice', [textOf(20), record]),
  'vantle:sessions:diff': wrapped<(id: string) => FileChange[]>()('diff', [id]),
  'vantle:sessions:undoPreview': wrapped<(id: string, messageId: string) => Undone>()('undoPreview', [id, id]),
  'vantle:sessions:undo': wrapped<(id: string, messageId: string, keepFiles?: boolean, leave?: string[]) => Undone>()('undo', [
    id,
    id,
    flag,
    listOf(path, 10_000),
  ]),
  'vantle:sessions:carryOn': wrapped<(id: string) => unknown>()('carryOn', [id]),
  'vantle:sessions:todos': wrapped<(id: string) => Todo[]>()('todos', [id]),
  'vantle:run:output': wrapped<(id: string, command: string) => { size: number; head: string; tail: string; startedAt: number | null } | null>()('runOutput', [
    id,
    textOf(20_000),
  ]),
  'vantle:run:list': wrapped<(id: string) => RunningProgram[]>()('programs', [id]),
  'vantle:run:end': wrapped<(id: string, program: string) => unknown>()('endProgram', [id, id]),
  'vantle:approvals:list': wrapped<(id: string) => Approval[]>()('approvals', [id]),
  'vantle:approvals:reply': wrapped<(id: string, requestId: string, decision: ApprovalDecision, message?: string, scope?: ApprovalScope) => unknown>()(
    'reply',
    [id, id, (value) => text(value, 10) as ApprovalDecision, maybeText(2500), oneOf(['tool', 'connector', 'chat', 'folder', 'site'])],
  ),
  'vantle:approvals:acceptAll': wrapped<(id: string, on: boolean) => boolean>()('setAcceptAll', [id, flag]),
  'vantle:steps:list': wrapped<(id: string) => StepLine[]>()('steps', [id]),
  'vantle:questions:list': wrapped<(id: string) => Question[]>()('questions', [id]),
  'vantle:questions:reply': wrapped<(id: string, questionId: string, answers: string[][]) => unknown>()('answer', [
    id,
    id,
    listOf(
      listOf((item) => String(item ?? '').slice(0, LONGEST_ANSWER), 20),
      10,
    ),
  ]),
  'vantle:questions:dismiss': wrapped<(id: string, questionId: string) => unknown>()('dismissQuestion', [id, id]),
  'vantle:pty:create': wrapped<(options: { directory: string; cols?: number; rows?: number }) => { id: string }>()('ptyCreate', [
    fields<{ directory: string; cols?: number; rows?: number }>({ directory: path, cols: maybeNumber(1), rows: maybeNumber(1) }),
  ]),
  'vantle:pty:write': wrapped<(id: string, data: string) => boolean>()('ptyWrite', [id, textOf(65_536)]),
  /** After each piece of output that the page has drawn: the terminal's programs wait for it. */
  'vantle:pty:drawn': wrapped<(id: string) => boolean>()('ptyDrawn', [id]),
  'vantle:pty:resize': wrapped<(id: string, size: { cols: number; rows: number }) => unknown>()('ptyResize', [
    id,
    fields<{ cols: number; rows: number }>({ cols: number(), rows: number() }),
  ]),
  'vantle:pty:close': wrapped<(id: string) => boolean>()('ptyClose', [id]),
  'vantle:skills:list': wrapped<(folder?: string) => { id: string; name: string; description: string }[]>()('skills', [maybeText()]),
  'vantle:mcp:status': wrapped<(folder?: string) => { name: string; status: string; error?: string }[]>()('mcpStatus', [maybeText()]),
  'vantle:connectors:list': wrapped<() => ConnectorView[]>()('connectors', []),
  'vantle:connectors:retry': wrapped<(id: string) => ConnectorView | null>()('connectorRetry', [textOf(65)]),
  'vantle:connectors:test': wrapped<(id: string) => { ok: boolean; tools?: string[]; read?: unknown; error?: string }>()('connectorTest', [textOf(65)]),
  'vantle:errors:report': wrapped<(report: { message: string; detail?: string; sessionId?: string; code?: string }) => boolean>()('reportError', [
    fields<{ message: string; detail?: string; sessionId?: string; code?: string }>({
      message: textOf(1000),
      detail: textOf(2000),
      sessionId: id,
      code: textOf(60),
    }),
  ]),
  'vantle:folders:recent': wrapped<() => { path: string; openedAt: number }[]>()('recentFolders', []),
  'vantle:folders:pick': wrapped<(options?: { app?: boolean; connect?: boolean }) => string | null>()('pickFolder', [
    (options) => {
      // Names the two options that count; other fields of the argument go no further.
      const { app, connect } = record(options);
      // At most one option is passed on, and `app` wins: `{ app: true, connect: false }` becomes
      // `{ app: true }`. Only the exact values true and false count, so `{ connect: true }` and a
      // missing argument both become an empty object.
      return app === true ? { app } : connect === false ? { connect } : {};
    },
  ]),
  'vantle:folders:connected': wrapped<() => { path: string; connectedAt: number; missing: boolean }[]>()('connectedFolders', []),
  'vantle:folders:disconnect': wrapped<(folder: string) => boolean>()('disconnectFolder', [path]),
  'vantle:folders:forget': wrapped<(folder: string) => boolean>()('forgetFolder', [path]),
  'vantle:files:preview': wrapped<(folder: string, file: string) => PreviewPayload>()('previewFile', [path, path]),
  /** Another text whenever the file has been written; empty without one. */
  'vantle:files:version': wrapped<(folder: string, file: string) => string>()('fileVersion', [path, path]),
  'vantle:files:open': wrapped<(folder: string, file: string) => boolean>()('openFile', [path, path]),
  'vantle:files:saveCopy': wrapped<(folder: string, file: string, choose: boolean) => string | null>()('saveFileCopy', [path, path, flag]),
  'vantle:media:url': wrapped<(folder: string, file: string) => { url: string; file: string; size: number }>()('mediaUrl', [path, path]),
  'vantle:files:zip': wrapped<(folder: string, files: string[], name: string, options?: { into?: 'project' }) => string>()('zipFiles', [
    path,
    listOf(path, 500),
    path,
    (options) => (record(options).into === 'project' ? { into: 'project' } : {}),
  ]),
  /** Those of the names that are files of the folder. */
  'vantle:files:there': wrapped<(folder: string, names: string[]) => string[]>()('filesThere', [path, listOf(path)]),
  'vantle:files:defaultApp': wrapped<(folder: string, file: string) => string>()('defaultApp', [path, path]),
  'vantle:documents:fromMarkdown': wrapped<(folder: string, markdown: string, kind: string, title: string) => { path: string; size: number }>()(
    'documentFromMarkdown',
    [path, textOf(2_000_000), textOf(20), textOf(200)],
  ),
  'vantle:folder:exists': wrapped<(folder: string) => boolean>()('folderExists', [path]),
  'vantle:folder:reveal': wrapped<(folder: string) => boolean>()('revealFolder', [path]),
  'vantle:folder:terminal': wrapped<(folder: string) => boolean>()('terminalAt', [path]),
  'vantle:sessions:move': wrapped<(id: string, folder: string) => unknown>()('moveSession', [id, path]),
  'vantle:files:reveal': wrapped<(folder: string, file: string) => boolean>()('revealFile', [path, path]),
  'vantle:reverse:enable': wrapped<() => boolean>()('reverseEnable', []),
  'vantle:reverse:website': wrapped<(address: string) => { endpoint?: string; browser?: string; error?: 'bad-url' | 'no-browser' | 'not-started' }>()(
    'reverseWebsite',
    [path],
  ),
  'vantle:models': wrapped<(force?: boolean) => ModelRow[]>()('models', [flag]),
  'vantle:app:start': wrapped<(folder: string, hint?: string, options?: { confirm?: boolean; restart?: boolean }) => AppState>()('appStart', [
    path,
    maybeText(),
    (options) => ({ confirm: record(options).confirm === true, restart: record(options).restart === true }),
  ]),
  'vantle:app:stop': wrapped<() => boolean>()('appStop', []),
  'vantle:app:state': wrapped<() => AppState | null>()('appState', []),
  'vantle:run:thumbnail': wrapped<(options: { command: string; cwd: string; since?: number }) => RunPicture | null>()('runThumbnail', [
    fields<{ command: string; cwd: string; since?: number }>({ command: textOf(20_000), cwd: path, since: maybeNumber() }),
  ]),
  'vantle:run:capture': wrapped<(rect: { x: number; y: number; width: number; height: number }) => RunPicture | null>()('runCapture', [
    fields<{ x: number; y: number; width: number; height: number }>({ x: whole, y: whole, width: whole, height: whole }),
  ]),
  'vantle:settings:get': wrapped<() => VantleSettings>()('settings', []),
  'vantle:settings:set': wrapped<(patch: Partial<VantleSettings>) => VantleSettings>()('saveSettings', [untouched]),
  'vantle:browser:install': wrapped<() => boolean>()('installBrowserExtension', []),
};

export type RuntimeChannel = keyof typeof ENGINE_CHANNELS;
/**
 * Derived from the rows of `ENGINE_CHANNELS`, so arguments and answer of a channel are changed in
 * its row and nowhere else.
 */
export type RuntimeRequests = { [C in RuntimeChannel]: RequestOf<(typeof ENGINE_CHANNELS)[C]> };

/**
 * There is no `kind` to tell the two apart: ask whether `exit` is in the record. Testing its value
 * would miss an exit code of 0, and `data` may be an empty text. After drawing a piece of `data`,
 * the page has to call `vantle:pty:drawn` with the same id.
 */
export type PtyPush = { id: string; data: string } | { id: string; exit: number };

/** The bridge's `engine` members and the channel that each asks. */
export const ENGINE_MEMBERS = membersOf(ENGINE_CHANNELS, 'app');
/**
 * Must name the same table and the same 'app' as `ENGINE_MEMBERS` above, or the types would
 * describe other members than the value holds.
 */
type Members = MembersOf<typeof ENGINE_CHANNELS, 'app'>;

/**
 * Keep the function that a subscription returns: the `on` members below offer no other way to take
 * a handler off again.
 */
export type Unsubscribe = () => void;

/**
 * What the page sees of the engine: one asking member for each entry of `Members`, and three
 * subscriptions, which are written out by hand because they have no row in the table.
 */
export type EngineApi = {
  [M in keyof Members]: (...args: Parameters<RuntimeRequests[Members[M]]>) => Promise<Wrapped<ReturnType<RuntimeRequests[Members[M]]>>>;
} & {
  /**
   * Handlers get the bare event, without the `Wrapped` envelope that answers have.
   */
  onEvent(handler: (event: EngineEvent) => void): Unsubscribe;
  onPty(handler: (push: PtyPush) => void): Unsubscribe;
  /**
   * A push carries a state and never null; that there is no app at all is told by the null that
   * `vantle:app:state` can answer.
   */
  onApp(handler: (state: AppState) => void): Unsubscribe;
};
