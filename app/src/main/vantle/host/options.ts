/** What the host is given, and what it offers: the contract between the runtime and the engine host. */
import type {
  Approval,
  ApprovalDecision,
  ApprovalMode,
  ApprovalScope,
  Choices,
  ConnectorApproval,
  ConnectorView,
  EngineEvent,
  EngineEventType,
  EventOf,
  FileChange,
  Health,
  HistoryPage,
  Message,
  PromptRequest,
  Question,
  RunningProgram,
  Session,
  StepLine,
  Switch,
  Todo,
  ToolNeed,
  ToolPart,
  Undone,
  Unsubscribe,
} from '@agent-vantle/contract';
import type { EngineFrame, ReplyWords } from '@agent-vantle/contract/wire';
import type { ModelMap } from '@agent-vantle/engine-host/configuration';
import type { ModeId } from '../modes';
import type { Owners } from '../owners';

export const API_VERSION = 1;

/** A tool server of the person's (or one the application adds), as the settings hand it over. */
export interface McpServerEntry {
  id: string;
  type?: 'local' | 'remote';
  command?: string[];
  /** Without it a program starts in the chat's folder. */
  cwd?: string;
  env?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
  enabled?: boolean;
}

export interface BuiltinServer {
  id: string;
  /** Its tools by their own names: the agent's instructions speak only of those that are there. */
  tools: readonly string[];
  command: string[];
  env?: Record<string, string>;
}

export interface CatalogRow {
  id: string;
  label?: string;
  name?: string;
  contextWindow?: number;
  context?: number;
  maxOutputTokens?: number;
  output?: number;
  supportsImages?: boolean;
  locked?: boolean;
  hidden?: boolean;
}

export interface HostSettings extends Partial<Record<Switch, boolean>>, Partial<Omit<Choices, 'mode'>> {
  model: string;
  mode: 'auto' | 'everyday';
  workRouting?: boolean;
  /** Tokens after which a chat is summarised; also caps the models' context window. */
  compactAt?: number;
  videoInput?: boolean;
  externalSkills: boolean;
  disabledSkills: string[];
  skillsRoot?: string;
  mcpServers: McpServerEntry[];
  /** Environment that lets git inside the engine sign in. */
  gitEnv?: Record<string, string>;
  workDir?: string;
  shell?: string;
  approval: ApprovalMode;
  connectorApproval?: Record<string, ConnectorApproval>;
  toolGrants?: string[];
  folderGrants?: string[];
  siteGrants?: string[];
  spendLimit?: number;
}

export type HostPatch = Partial<HostSettings> & { catalog?: CatalogRow[] | null };

/** An "always" answer that outlives the run; the runtime stores it. */
export type GrantRecord =
  { kind: 'tool'; action: string } | { kind: 'connector'; id: string } | { kind: 'folder'; folders: string[] } | { kind: 'site'; site: string };

export interface ConnectionCheck {
  ok: boolean;
  tools?: string[];
  read?: unknown;
  error?: string;
}

export interface ConnectorRow {
  id: string;
  /** The catalog id of the app, where its tools stand under another: all the person's choices for the app hold there, too. */
  app?: string;
  name?: string;
  aliases?: string[];
  /** Its name is an ordinary word, too. */
  isWord?: boolean;
  /** Steps of this connector can spend the person's money at that service. */
  paid?: boolean;
}

/** Tool kits that the person can install from the application. */
export interface ToolKits {
  get(id: string): (ToolNeed & { name: string }) | undefined;
  /** The kit whose absence a finished tool call shows. */
  neededBy(part: ToolPart): string | null;
}

export interface SkillRequirements {
  /** Installs what the skill needs, asking the person first; null for a skill that needs nothing. */
  ensure(skill: string, onLine: (line: string) => void): Promise<SkillInstall | null>;
}

export interface SkillInstall {
  ok: boolean;
  installed: string[];
  failed: { id: string; title: string; reason: string }[];
  declined?: boolean;
  /** The command that runs Python with the skill's packages, where it needs any. */
  python?: string;
}

/** What checks of turns get of the host: its view of a chat, and ways to act on it. */
export interface CheckHost {
  log(line: string): void;
  now(): number;
  settings(): HostSettings;
  /** The chat of the person that a helper's chat works for; any other is its own. */
  rootOf(chat: string): string;
  /** Whether a turn of the chat runs. */
  isBusy(chat: string): boolean;
  /** Whether a built-in server offers the tool, by its short name. */
  hasTool(name: string): boolean;
  folder(chat: string): Promise<string | null>;
  /** The newest messages, or those before an earlier page. */
  history(chat: string, before?: string): Promise<HistoryPage>;
  /** The chat's own plan; empty while helpers' steps are part of it. */
  plan(chat: string): Todo[];
  /** Posts a hidden note while the agent works; at a turn's end the verdict carries it. */
  steer(chat: string, note: string): Promise<void>;
  /** The models that the account can use; undefined while the catalog names none. */
  models(): ModelMap | undefined;
  /** What the account knows of the person; empty when it may not. */
  profile(): string;
  /** A short question to the small model that also writes titles; null when no answer comes in time. */
  askSmall(chat: string, system: string, text: string, timeoutMs: number): Promise<string | null>;
  relay(): RelayHandle | null;
  setModel(chat: string, model: string): Promise<void>;
  /** Installs what a skill needs, once for each chat; not waited for. */
  prepareSkill(chat: string, skill: string): void;
  /** Adds a line of the application's own to the chat's steps. */
  note(chat: string, line: Omit<Extract<StepLine, { kind: 'film' }>, 'at'>): void;
  /** Offers a kit for a reason that `words` tell. */
  needTool(chat: string, kit: string, words: Pick<ToolNeed, 'title' | 'purpose'>): void;
  /** The person's connectors as they are now in the folder. */
  connectors(folder: string): Promise<ConnectorView[]>;
}

/** A person's message on its way to the agent. */
export interface SentPrompt {
  chat: string;
  /** Their words, without the notes for the agent. */
  text: string;
  folder: string | null;
  /** The attached files, as placed in the folder. */
  files: string[];
  /** As the person chose it. */
  mode: ModeId;
  /** Chosen with this message. */
  model: string | null;
  brand?: string;
}

/** Given for a finished turn by the check whose job it is; later ones are not asked. */
export interface TurnVerdict {
  /** Sends the agent back with a hidden note: the task goes on. */
  note?: string;
  /** The note only asks about the answer, which the person keeps meanwhile. */
  question?: ReplyWords;
}

/** A part that judges finished turns or keeps records of them: gates, ledger, versions, video. Each takes only the moments it needs. */
export interface TurnChecks {
  /** Every event before routing, with the frame that caused it (none for an engine restart). */
  observe?(event: EngineEvent, frame: EngineFrame | null): void;
  /** Before a message is sent: what the agent is told with it, if anything. */
  prepare?(prompt: SentPrompt): Promise<string>;
  /** The message goes out now; `opens` when it starts a job of its own. */
  prompted?(prompt: SentPrompt, opens: boolean): void;
  /** A turn of a root chat has ended well. The person has its answer; what waits for the end goes on when this answers. */
  completed?(chat: string): Promise<TurnVerdict | undefined>;
  /** The turn was interrupted or lost, or a step of it failed. */
  broken?(chat: string): void;
  /** The person has installed a tool kit that the chat's work lacked. */
  toolReady?(chat: string, kit: string): void;
}

/** Made anew with each host. */
export type TurnChecksFactory = (host: CheckHost) => TurnChecks;

export interface TaskRecord {
  version: 2;
  sessionId: string;
  taskId: string;
  mode: 'auto' | 'everyday';
  phase: 'route' | 'execute' | 'verify';
  consentReference: null;
  runtimeEvidence?: {
    version: 1;
    source: 'runtime-reported';
    toolSuccesses: number;
    toolFailures: number;
    consecutiveFailures: number;
    repeatedErrorFingerprint: null;
    progress: 'unknown';
    plan: { revision: number; stepCount: number; completedSteps: number; state: 'unknown' | 'active' | 'complete' };
    verification: 'unknown';
  };
}

/** What the host asks of the model relay. */
export interface RelayRequest {
  account: { apiKey(): string; expiresAt(): number };
  /** This client as the gateway knows it. */
  client: string;
  usageFile: string;
  taskState: { get(chat: string, purpose?: string): TaskRecord | null };
  onTerminal(report: { code: string; action: string; chat: string | null }): void;
}

export interface RelayHandle {
  origin: string;
  token: string;
  /** An answer will be asked for in a moment. */
  warm?(): void;
  close(): Promise<void>;
}

export interface HostOptions {
  /** The verified engine program. */
  binary: string;
  /** The host's own folder, absolute. */
  dataRoot: string;
  surface?: 'desktop' | 'cli';
  clientVersion?: string;
  resourcesDir?: string;
  appResources?: string;
  account: { apiKey(): string; expiresAt?(): number };
  gatewayOrigin?: string;
  log?: (line: string) => void;
  builtinMcp?: BuiltinServer[];
  /** The application shows pages live and starts projects by itself. */
  livePreview?: boolean;
  persona?: string;
  /** Starts the model relay; called by `start`, closed by `stop`. */
  startRelay(request: RelayRequest): Promise<RelayHandle>;
  owners: Owners;
  settings?: Partial<HostSettings>;
  catalog?: CatalogRow[] | null;
  envOverrides?: Record<string, string>;
  questionWaitMs?: number;
  /** The application's own folders that the agent may read, and whose programs it may run. */
  appRoots?: string[];
  /** Copies of what people attached, which the agent may work on. */
  attachmentsFolder?: string;
  connectedFolders?: () => string[];
  onGrant?: (grant: GrantRecord) => void;
  listTools?: (entry: McpServerEntry) => Promise<ConnectionCheck>;
  connectorCatalog?: ConnectorRow[];
  toolKits?: ToolKits;
  skillRequirements?: SkillRequirements;
  /** Without it every turn end counts as the engine reports it. */
  turnChecks?: TurnChecksFactory;
  /** Engine tool names that read only and never ask, besides the built-in servers' own. */
  readTools?: string[];
  /** For requests to the service; the engine is called directly. */
  fetchImpl?: typeof fetch;
}

export interface ConfigureResult {
  restarted: boolean;
  /** Tool servers changed in the running engine. */
  live?: boolean;
  /** The engine restarts once no chat is working. */
  pending?: boolean;
}

export interface RunOutput {
  size: number;
  head: string;
  tail: string;
  startedAt: number | null;
}

export interface PtyConnection {
  onData(listener: (text: string) => void): Unsubscribe;
  onExit(listener: (exit: { code: number }) => void): Unsubscribe;
  write(text: string): void;
  /** The oldest piece that the listener got is on the screen. Without it no further ones come. */
  drawn(): void;
  close(): void;
}

export type PromptInput = Omit<PromptRequest, 'id' | 'files'> & { files?: (string | { path: string; name?: string })[] };

export interface ListedChats {
  folder?: string;
  /** Only chats that were last changed before this time, in ms: for the page after the one that ended there. */
  before?: number;
  /** Which of them count for the page. */
  only?: (session: Session) => boolean;
}

/** Every operation on a chat refuses another account's. */
export interface ChatOperations {
  /** A page of at most 200, the latest first; a shorter one is the last. */
  list(options?: ListedChats): Promise<Session[]>;
  /** Only checks whose chat it is: for what others than the host keep about chats. */
  own(chat: string): Promise<void>;
  /** `project`: the folder that the chat's own was made in. */
  create(options: { directory: string; project?: string; model?: string; agent?: string }): Promise<Session>;
  get(chat: string): Promise<Session>;
  /** The newest messages, or those before an earlier page. */
  history(chat: string, before?: string): Promise<HistoryPage>;
  messages(chat: string): Promise<Message[]>;
  promptAsync(chat: string, input: PromptInput): Promise<{ accepted: true }>;
  abort(chat: string): Promise<void>;
  remove(chat: string): Promise<void>;
  rename(chat: string, title: string): Promise<void>;
  move(chat: string, folder: string): Promise<void>;
  setModel(chat: string, model: string): Promise<void>;
  setAgent(chat: string, agent: string): Promise<void>;
  compact(chat: string): Promise<void>;
  diff(chat: string): Promise<FileChange[]>;
  todos(chat: string): Promise<Todo[]>;
  runOutput(chat: string, command?: string): Promise<RunOutput | null>;
  /** What its commands left running. */
  programs(chat: string): Promise<RunningProgram[]>;
  endProgram(chat: string, id: string): Promise<void>;
  /** Goes on with a task that a failure cut off; what is done stands. */
  carryOn(chat: string): Promise<void>;
  /** What taking back everything since a message would change, or bringing back what was taken: both are named by the record they go to. */
  undoPreview(chat: string, messageId: string): Promise<Undone>;
  undo(chat: string, options: { messageId: string; keepFiles?: boolean; leave?: string[] }): Promise<Undone>;
}

export interface ApprovalOperations {
  list(chat: string): Promise<Approval[]>;
  reply(chat: string, requestId: string, decision: ApprovalDecision, message?: string, scope?: ApprovalScope): Promise<void>;
  send(chat: string, requestId: string, decision: ApprovalDecision, message?: string): Promise<void>;
  setAcceptAll(chat: string, on: boolean): Promise<boolean>;
}

export interface QuestionOperations {
  list(chat: string): Promise<Question[]>;
  reply(chat: string, questionId: string, answers: string[][]): Promise<void>;
  dismiss(chat: string, questionId: string): Promise<void>;
}

export interface TerminalOperations {
  create(options: { directory: string; cols?: number; rows?: number }): Promise<{ id: string; pid: number | null }>;
  connect(id: string): Promise<PtyConnection>;
  resize(id: string, size: { cols?: number; rows?: number }): Promise<void>;
  remove(id: string): Promise<void>;
  list(): Promise<{ id: string; status: string; cwd: string }[]>;
}

export interface ConnectorOperations {
  status(folder?: string): Promise<{ name: string; status: string; error?: string }[]>;
  connectors(): ConnectorView[];
  probe(id: string, folder?: string): Promise<string>;
  reconnect(id: string): Promise<ConnectorView | null>;
  test(id: string): Promise<ConnectionCheck>;
  authExpired(id: string): void;
}

export interface EngineHost {
  API_VERSION: typeof API_VERSION;
  start(): Promise<void>;
  stop(): Promise<void>;
  configure(patch: HostPatch): Promise<ConfigureResult>;
  health(): Health;
  on(listener: (event: EngineEvent) => void): Unsubscribe;
  on<T extends EngineEventType>(type: T, listener: (event: EventOf<T>) => void): Unsubscribe;
  busyCount(): number;
  activeFolder(): string | null;
  /** Has the engine look over a folder that will be worked in soon. */
  openFolder(folder: string): void;
  /** Has programs that nobody needs now leave a folder: on Windows it can't be moved or removed while they work there. */
  leaveFolder(folder: string): void;
  relayOrigin(): string | null;
  sessions: ChatOperations;
  approvals: ApprovalOperations;
  questions: QuestionOperations;
  pty: TerminalOperations;
  skills: { list(folder?: string): Promise<{ id: string; name: string; description: string }[]> };
  steps: { list(chat: string): Promise<StepLine[]> };
  mcp: ConnectorOperations;
  /** True when the service says the new request belongs to another subject than the chat. */
  topicCheck(check: { title: string; recent: string[]; request: string }): Promise<boolean>;
  voice(step: string, payload?: Record<string, unknown>): Promise<{ status: number; body: Record<string, unknown> }>;
  toolReady(chat: string, kit: string): Promise<boolean>;
}
