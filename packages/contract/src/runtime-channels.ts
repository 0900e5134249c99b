/** The runtime's request channels: arguments and answer of each. Every answer travels in a `Wrapped` envelope. */
import type { EngineEvent } from './events';
import type {
  Approval,
  ApprovalDecision,
  ApprovalScope,
  AppState,
  ConnectorView,
  FileChange,
  Health,
  Message,
  ModelRow,
  PreviewPayload,
  Question,
  Session,
  StepLine,
  Todo,
  VantleSettings,
  Wrapped,
} from './records';

export interface AttachedFile {
  path: string;
  name: string;
}

export interface PromptRequest {
  id: string;
  text: string;
  files?: AttachedFile[];
  model?: string;
  agent?: string;
  mode?: string;
  /** A brand file's name, for video jobs; other work takes no notice of it. */
  brand?: string;
  designStyle?: string;
  /** Steer the running turn instead of waiting for its end. */
  now?: boolean;
  acceptAll?: boolean;
  quote?: { messageId: string; start: number; end: number };
}

export interface Undone {
  files: FileChange[];
  /** Some files stay as they are: nobody had recorded their changes, or somebody went on with them. */
  unrecorded?: true;
}

export interface CreateSession {
  directory: string;
  model?: string;
  name?: string;
  placement?: 'new' | 'same';
  folderName?: string;
}

export interface RunPicture {
  dataUrl: string;
  file: string | null;
}

export interface RuntimeRequests {
  'vantle:state': () => { health: Partial<Health> & Pick<Health, 'state'>; appVersion: string; platform: string; settings: VantleSettings };
  'vantle:engine:restart': () => boolean;
  'vantle:sessions:list': (options?: { archived?: boolean }) => Session[];
  'vantle:sessions:create': (options: CreateSession) => Session;
  'vantle:sessions:messages': (id: string) => Message[];
  'vantle:sessions:prompt': (prompt: PromptRequest) => { accepted: true };
  'vantle:brands:list': (folder: string) => string[];
  'vantle:sessions:abort': (id: string) => unknown;
  'vantle:sessions:remove': (id: string) => boolean;
  'vantle:sessions:rename': (id: string, title: string) => unknown;
  'vantle:sessions:flag': (id: string, patch: { archived?: boolean; pinned?: boolean }) => unknown;
  'vantle:sessions:setModel': (id: string, model: string) => unknown;
  'vantle:sessions:setAgent': (id: string, agent: string) => unknown;
  'vantle:sessions:compact': (id: string) => unknown;
  'vantle:topic:check': (check: { title: string; recent: string[]; request: string }) => boolean;
  'vantle:voice': (step: string, body: Record<string, unknown>) => { status: number; body: Record<string, unknown> };
  'vantle:sessions:diff': (id: string) => FileChange[];
  'vantle:sessions:undo': (id: string, messageId: string) => Undone;
  'vantle:sessions:todos': (id: string) => Todo[];
  'vantle:run:output': (id: string, command: string) => { size: number; head: string; tail: string; startedAt: number | null } | null;
  'vantle:approvals:list': (id: string) => Approval[];
  'vantle:approvals:reply': (id: string, requestId: string, decision: ApprovalDecision, message?: string, scope?: ApprovalScope) => unknown;
  'vantle:approvals:acceptAll': (id: string, on: boolean) => boolean;
  'vantle:steps:list': (id: string) => StepLine[];
  'vantle:questions:list': (id: string) => Question[];
  'vantle:questions:reply': (id: string, questionId: string, answers: string[][]) => unknown;
  'vantle:questions:dismiss': (id: string, questionId: string) => unknown;
  'vantle:pty:create': (options: { directory: string; cols?: number; rows?: number }) => { id: string };
  'vantle:pty:write': (id: string, data: string) => boolean;
  'vantle:pty:resize': (id: string, size: { cols: number; rows: number }) => unknown;
  'vantle:pty:close': (id: string) => boolean;
  'vantle:skills:list': (folder?: string) => { id: string; name: string; description: string }[];
  'vantle:mcp:status': (folder?: string) => { name: string; status: string; error?: string }[];
  'vantle:connectors:list': () => ConnectorView[];
  'vantle:connectors:retry': (id: string) => ConnectorView | null;
  'vantle:connectors:test': (id: string) => { ok: boolean; tools?: string[]; read?: unknown; error?: string };
  'vantle:errors:report': (report: { message: string; detail?: string; sessionId?: string; code?: string }) => boolean;
  'vantle:folders:recent': () => { path: string; openedAt: number }[];
  'vantle:folders:pick': (options?: { app?: boolean; connect?: boolean }) => string | null;
  'vantle:folders:connected': () => { path: string; connectedAt: number; missing: boolean }[];
  'vantle:folders:disconnect': (folder: string) => boolean;
  'vantle:folders:forget': (folder: string) => boolean;
  'vantle:files:preview': (folder: string, file: string) => PreviewPayload;
  'vantle:files:open': (folder: string, file: string) => boolean;
  'vantle:files:saveCopy': (folder: string, file: string, choose: boolean) => string | null;
  'vantle:media:url': (folder: string, file: string) => { url: string; file: string; size: number };
  'vantle:files:zip': (folder: string, files: string[], name: string, options?: { into?: 'project' }) => string;
  'vantle:files:defaultApp': (folder: string, file: string) => string;
  'vantle:documents:fromMarkdown': (folder: string, markdown: string, kind: string, title: string) => { path: string; size: number };
  'vantle:folder:exists': (folder: string) => boolean;
  'vantle:folder:reveal': (folder: string) => boolean;
  'vantle:folder:terminal': (folder: string) => boolean;
  'vantle:sessions:move': (id: string, folder: string) => unknown;
  'vantle:files:reveal': (folder: string, file: string) => boolean;
  'vantle:reverse:enable': () => boolean;
  'vantle:reverse:website': (address: string) => { endpoint?: string; browser?: string; error?: 'bad-url' | 'no-browser' | 'not-started' };
  'vantle:models': (force?: boolean) => ModelRow[];
  'vantle:app:start': (folder: string, hint?: string, options?: { confirm?: boolean; restart?: boolean }) => AppState;
  'vantle:app:stop': () => boolean;
  'vantle:app:state': () => AppState | null;
  'vantle:run:thumbnail': (options: { command: string; cwd: string; since?: number }) => RunPicture | null;
  'vantle:run:capture': (rect: { x: number; y: number; width: number; height: number }) => RunPicture | null;
  'vantle:settings:get': () => VantleSettings;
  'vantle:settings:set': (patch: Partial<VantleSettings>) => VantleSettings;
  'vantle:browser:install': () => boolean;
}

export type RuntimeChannel = keyof RuntimeRequests;

export type PtyPush = { id: string; data: string } | { id: string; exit: number };

/** The bridge's `engine` members and the channel that each asks. */
export const ENGINE_MEMBERS = {
  state: 'vantle:state',
  restart: 'vantle:engine:restart',
  listSessions: 'vantle:sessions:list',
  createSession: 'vantle:sessions:create',
  messages: 'vantle:sessions:messages',
  prompt: 'vantle:sessions:prompt',
  brands: 'vantle:brands:list',
  abort: 'vantle:sessions:abort',
  removeSession: 'vantle:sessions:remove',
  renameSession: 'vantle:sessions:rename',
  flagSession: 'vantle:sessions:flag',
  setModel: 'vantle:sessions:setModel',
  setAgent: 'vantle:sessions:setAgent',
  compact: 'vantle:sessions:compact',
  diff: 'vantle:sessions:diff',
  undo: 'vantle:sessions:undo',
  todos: 'vantle:sessions:todos',
  moveSession: 'vantle:sessions:move',
  runOutput: 'vantle:run:output',
  runThumbnail: 'vantle:run:thumbnail',
  runCapture: 'vantle:run:capture',
  mediaUrl: 'vantle:media:url',
  approvals: 'vantle:approvals:list',
  reply: 'vantle:approvals:reply',
  setAcceptAll: 'vantle:approvals:acceptAll',
  steps: 'vantle:steps:list',
  questions: 'vantle:questions:list',
  answer: 'vantle:questions:reply',
  dismissQuestion: 'vantle:questions:dismiss',
  ptyCreate: 'vantle:pty:create',
  ptyWrite: 'vantle:pty:write',
  ptyResize: 'vantle:pty:resize',
  ptyClose: 'vantle:pty:close',
  skills: 'vantle:skills:list',
  mcpStatus: 'vantle:mcp:status',
  connectors: 'vantle:connectors:list',
  connectorRetry: 'vantle:connectors:retry',
  connectorTest: 'vantle:connectors:test',
  recentFolders: 'vantle:folders:recent',
  pickFolder: 'vantle:folders:pick',
  forgetFolder: 'vantle:folders:forget',
  connectedFolders: 'vantle:folders:connected',
  disconnectFolder: 'vantle:folders:disconnect',
  previewFile: 'vantle:files:preview',
  openFile: 'vantle:files:open',
  revealFile: 'vantle:files:reveal',
  folderExists: 'vantle:folder:exists',
  revealFolder: 'vantle:folder:reveal',
  terminalAt: 'vantle:folder:terminal',
  zipFiles: 'vantle:files:zip',
  defaultApp: 'vantle:files:defaultApp',
  documentFromMarkdown: 'vantle:documents:fromMarkdown',
  saveFileCopy: 'vantle:files:saveCopy',
  appStart: 'vantle:app:start',
  appStop: 'vantle:app:stop',
  appState: 'vantle:app:state',
  models: 'vantle:models',
  reverseEnable: 'vantle:reverse:enable',
  topicCheck: 'vantle:topic:check',
  voice: 'vantle:voice',
  reverseWebsite: 'vantle:reverse:website',
  settings: 'vantle:settings:get',
  saveSettings: 'vantle:settings:set',
  installBrowserExtension: 'vantle:browser:install',
  reportError: 'vantle:errors:report',
} as const satisfies Record<string, RuntimeChannel>;

export type Unsubscribe = () => void;

export type EngineApi = {
  [M in keyof typeof ENGINE_MEMBERS]: (
    ...args: Parameters<RuntimeRequests[(typeof ENGINE_MEMBERS)[M]]>
  ) => Promise<Wrapped<ReturnType<RuntimeRequests[(typeof ENGINE_MEMBERS)[M]]>>>;
} & {
  onEvent(handler: (event: EngineEvent) => void): Unsubscribe;
  onPty(handler: (push: PtyPush) => void): Unsubscribe;
  onApp(handler: (state: AppState) => void): Unsubscribe;
};
