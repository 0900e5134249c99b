/** The window's records: what the main process builds from the engine's and the page draws. */

export type EngineState = 'stopped' | 'starting' | 'ready' | 'restarting' | 'failed';

export interface Health {
  state: EngineState;
  engineVersion: string | null;
  apiVersion: number;
  pid: number | null;
  restarts: number;
  readyMs: number | null;
  lastError: string | null;
}

export interface Session {
  id: string;
  directory: string;
  title: string;
  model: string | null;
  agent: string;
  createdAt: number;
  updatedAt: number;
  busy: boolean;
  reverted?: true;
  parentId?: string;
  archived?: boolean;
  pinned?: boolean;
  /** The project folder that the chat's own folder sits in. */
  project?: string;
}

export interface StepError {
  code: string;
  message: string;
  status?: number;
}

export interface TextPart {
  kind: 'text' | 'reasoning';
  text: string;
  done: boolean;
  durationMs?: number;
  /** Live parts only: the part's number within its message and kind. */
  ordinal?: number;
  /** Live reasoning only: the time of its first delta. */
  startedAt?: number;
  /** Live parts only: how much of the text came before the page listened. */
  from?: number;
}

export type ToolStatus = 'running' | 'completed' | 'error';

export interface ToolFile {
  uri: string;
  mime: string;
  name: string | null;
}

export interface ToolPart {
  kind: 'tool';
  id: string;
  tool: string;
  status: ToolStatus;
  input: Record<string, unknown>;
  output?: string;
  files?: ToolFile[];
  error?: StepError;
  startedAt?: number;
  endedAt?: number;
  exit?: number;
  truncated?: boolean;
}

export type Part = TextPart | ToolPart;

export interface TokenCounts {
  input: number;
  output: number;
  reasoning: number;
  cacheRead: number;
}

/** A chat's messages in the order they were written, from some point on. */
export interface HistoryPage {
  messages: Message[];
  /** Asks for the page before this one; absent at the chat's beginning. */
  earlier?: string;
}

export interface UserMessage {
  id: string;
  role: 'user';
  createdAt: number;
  text: string;
  /** `path` when the attachment still is a file on this computer. */
  files: { name: string; mime: string; path?: string }[];
  /** The application asks the agent about its answer: what came of it. */
  question?: 'open' | 'stands' | 'answered' | 'failed';
  parts: Part[];
}

export interface AssistantMessage {
  id: string;
  role: 'assistant';
  createdAt: number;
  completedAt: number | null;
  model: string | null;
  agent: string | null;
  finish: string | null;
  parts: Part[];
  tokens?: TokenCounts;
  changed?: string[];
  /** The person has this answer, whatever work follows it. */
  stands?: true;
  /** Its text goes on where the one before was cut off. */
  continues?: true;
}

export interface SystemMessage {
  id: string;
  role: 'system';
  /** `undone`: turns that were taken back, and can be brought back; `text` is what the person had asked first, of a failure its cause. */
  kind: 'compaction' | 'failed' | 'interrupted' | 'undone';
  /** Nobody stopped it: the engine ended in the middle. */
  cutOff?: true;
  /** When the turns that were taken back began. */
  since?: number;
  /** How many files went with them. */
  removed?: number;
  createdAt: number;
  text: string;
  parts: Part[];
}

export type Message = UserMessage | AssistantMessage | SystemMessage;

export interface FileChange {
  path: string;
  status: 'added' | 'modified' | 'deleted' | 'moved';
  /** Where a moved file was. */
  from?: string;
  additions: number;
  deletions: number;
  patch?: string;
}

/** The file that a step would write, and what becomes of one that is there. */
export interface WrittenFile {
  /** Relative to the chat's folder. */
  path: string;
  how: 'create' | 'change' | 'replace';
  /** Of a text that is replaced: how long it is, and how long the new one as far as that is known. */
  lines?: { before: number; after?: number };
}

export type PlaceUse = 'read' | 'run' | 'change';

export interface ApprovalDetails {
  files?: { path: string; status: string; additions: number; deletions: number; patch: string }[];
  /** The exact paths behind a question for their folders. */
  places?: string[];
  /** What a command does with each of them, as far as its text tells; unknown is a change. */
  uses?: PlaceUse[];
  /** All that would run: of a long command the step holds only the beginning. */
  command?: string;
  /** The name that its server has for the tool: the action may hold only the beginning of it. */
  tool?: string;
  /** A tool server says so of its tool. */
  destructive?: true;
  /** What a tool server's tool is called with. */
  input?: string;
  file?: WrittenFile;
}

export interface Approval {
  requestId: string;
  sessionId: string;
  action: string;
  resources: string[];
  save: string[];
  title: string;
  metadata: ApprovalDetails;
  toolCallId?: string;
  /** The helper chat that asks, when the card shows in its root chat. */
  fromSessionId?: string;
  /** The tool call behind it: neither the root chat's messages hold a helper's, nor does another computer know any. */
  step?: { tool: string; input: Record<string, unknown> };
}

export type ApprovalDecision = 'once' | 'always' | 'reject';
export type ApprovalScope = 'tool' | 'connector' | 'chat' | 'folder' | 'site';

export interface QuestionOption {
  label: string;
  value: string;
  description?: string;
  recommended?: boolean;
  /** The agent says that choosing it changes nothing lasting: only such an answer may be taken where nobody gives one. */
  harmless?: boolean;
}

export interface QuestionItem {
  question: string;
  header?: string;
  options: QuestionOption[];
  multiple: boolean;
  custom: boolean;
}

export interface Question {
  questionId: string;
  sessionId: string;
  questions: QuestionItem[];
  /** The engine's field keys; the host removes them before the record reaches the window. */
  keys?: string[];
  toolCallId?: string;
  fromSessionId?: string;
}

/** What a finished command of a chat left running, such as a server. */
export interface RunningProgram {
  id: string;
  command: string;
  startedAt: number;
}

export type TodoStatus = 'pending' | 'in_progress' | 'completed' | 'cancelled';

export interface Todo {
  id: string;
  content: string;
  status: TodoStatus;
  /** True for a helper agent's step inside the chat's plan. */
  sub?: boolean;
}

/** One line that the application itself writes into a chat's steps. */
/** What is wrong with a film, and from and to which second: "black", "silence" ... */
export type FilmFault = [fault: string, from?: number, to?: number];

export type StepLine = { at: number } & (
  | {
      kind: 'connectors';
      loaded: { id: string; name: string; tools: number | null }[];
      empty: { id: string; name: string }[];
      failed: { id: string; name: string; reason: string }[];
    }
  | { kind: 'connection'; connector: string; name: string; state: string; reason: string | null }
  | {
      kind: 'approval';
      action: string;
      toolCallId?: string;
      input: Record<string, unknown> | null;
      resources: string[];
      decision: 'allowed' | 'denied';
      scope: string;
      mode: 'ask' | 'accept-all';
      automatic: boolean;
    }
  | { kind: 'answered'; answers: string[][]; reason: 'timeout' | 'accept-all' }
  /** What the last check of a film found; `more` counts what stands only in its report. */
  | { kind: 'film'; file: string; faults: FilmFault[]; more: number }
  | { kind: 'requirements'; skill: string; ok: boolean; text: string }
  | { kind: 'voice'; lines: { role: 'user' | 'assistant'; text: string }[]; conversationId: string | null; call?: string }
);

export interface ConnectorView {
  /** The tool server's, which begins the names of its tools. */
  id: string;
  /** The app's in the catalog, however it was connected; else the same as `id`. */
  app: string;
  name: string;
  status: 'connected' | 'no-tools' | 'starting' | 'failed' | 'expired';
  error: string | null;
  tools: string[] | null;
  retrying: boolean;
  since: number | null;
}

export interface ModelRow {
  id: string;
  label: string;
  note: string;
  tier: number;
  supportsImages: boolean;
  /** In tokens, where the service tells it. */
  contextWindow?: number;
  availability: { available: boolean; requiresPlan?: string; reason?: string };
}

export type ConnectorApproval = 'ask' | 'allow' | 'never';
export type Appearance = 'system' | 'light' | 'dark';

/** The interface languages, in the order the window lists them. Beside its row here, a language is one file of texts. */
export const LANGUAGES = [
  { id: 'en', name: 'English' },
  { id: 'ar', name: 'العربية', rtl: true },
  { id: 'fr', name: 'Français' },
  { id: 'es', name: 'Español' },
  { id: 'de', name: 'Deutsch' },
  { id: 'pt-BR', name: 'Português (Brasil)' },
  { id: 'tr', name: 'Türkçe' },
  { id: 'ru', name: 'Русский' },
  { id: 'hi', name: 'हिन्दी' },
  { id: 'ja', name: '日本語' },
  { id: 'ko', name: '한국어' },
] as const;
export type LanguageId = (typeof LANGUAGES)[number]['id'];

/**
 * Settings that are on or off. Such a setting is one row here and its switch on a page: its place in the settings file, what
 * the window sees and what the agent's host hears follow from the row.
 */
export const SWITCHES = {
  parallelAgents: { byDefault: false, forHost: true },
  accountMemory: { byDefault: true, forHost: true },
  shareInsights: { byDefault: true, forHost: true },
  brandDistinct: { byDefault: false, forHost: false },
} as const;
export type Switch = keyof typeof SWITCHES;
/** Its name in the settings file. */
export type SwitchKey<Name extends Switch = Switch> = `vantle${Capitalize<Name>}`;

/**
 * Settings with a few choices, of which the first holds until a person takes another; `key` is the name in the settings file.
 * `forHost`: the agent's host has the choice among its settings, under the row's name.
 */
export const CHOICES = {
  mode: { key: 'vantleMode', of: ['auto', 'manual'], forHost: true },
  approval: { key: 'vantleApproval', of: ['ask', 'edit', 'full'], forHost: true },
  textSize: { key: 'textSize', of: ['small', 'medium', 'large'], forHost: false },
  agentsMode: { key: 'vantleAgentsMode', of: ['single', 'team'], forHost: true },
} as const;
type ChoiceRows = typeof CHOICES;
export type Choices = { [Name in keyof ChoiceRows]: ChoiceRows[Name]['of'][number] };
export type StoredChoices = { [Name in keyof ChoiceRows as ChoiceRows[Name]['key']]?: Choices[Name] };
export type ApprovalMode = Choices['approval'];
export type TextSize = Choices['textSize'];

export interface VantleSettings extends Record<Switch, boolean>, Choices {
  model: string;
  language: LanguageId | null;
  showReasoning: boolean;
  notifications: boolean;
  updateCheck: 'prompt' | 'never';
  engine: string;
  lastFolder: string | null;
  connectorApproval: Record<string, ConnectorApproval>;
  spendLimit: number;
  folderGrants: string[];
  siteGrants: string[];
}

/** The state of the project app preview. */
export interface AppState {
  root: string;
  dir: string;
  kind: 'static' | 'node';
  phase: 'starting' | 'installing' | 'confirm' | 'ready' | 'failed';
  url: string | null;
  message: string;
  log?: string[];
  /** What will run once the person agrees, word for word. */
  commands?: string[];
}

/** Of an office file, the words and pictures of a slide. */
export interface PreviewSlide {
  number: number;
  blocks: ({ type: 'text'; text: string; dir: 'rtl' | 'auto' } | { type: 'image'; url: string; alt: string })[];
}

/** Of an office file, the first rows and columns of a sheet. */
export interface PreviewSheet {
  name: string;
  rows: string[][];
  totalRows: number;
  totalColumns: number;
  rtl?: boolean;
}

export type PreviewPayload = { path: string; size: number } & PreviewContent;

export type PreviewContent =
  | { kind: 'web' | 'text'; text: string; truncated?: boolean }
  | { kind: 'video' | 'sound'; url: string }
  | { kind: 'image'; mime: string; dataUrl: string }
  | { kind: 'too-large' | 'binary' }
  | { kind: 'pdf'; data: Uint8Array }
  | { kind: 'html'; html: string }
  | { kind: 'slides'; slides: PreviewSlide[]; limitation?: string }
  | { kind: 'sheet'; sheets: PreviewSheet[]; rowLimit: number; columnLimit: number };

/** The answer of every runtime request channel. */
export type Wrapped<T> = { ok: true; value: T } | { ok: false; error: string; code?: string };

export type HostErrorCode = 'invalid_argument' | 'not_started' | 'engine_unavailable' | 'engine_error' | 'not_found' | 'forbidden';
