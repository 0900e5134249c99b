/** The window's one record. Every field names its owner module by what writes it; views only read. */
import type {
  AccountStatus,
  AccountAction as ActionKind,
  Approval,
  ApprovalDecision,
  ApprovalScope,
  AppState,
  AttachedFile,
  ConnectorView,
  FileChange,
  Health,
  Message,
  ModelRow,
  Question,
  Session,
  StepLine,
  Todo,
  ToolNeed,
  VantleSettings,
} from '@agent-vantle/contract';
import type { LiveMessage } from '../thread/live';

export type { ApprovalDecision, ApprovalScope, AttachedFile };

/** Values of the chats, by chat id. */
export type PerChat<T> = Readonly<Record<string, T>>;

export type View = { name: 'chat' } | { name: 'settings'; page: string } | { name: 'design' };
export type Panel = 'plan' | 'changes' | 'preview' | null;
export type Theme = 'light' | 'dark' | 'system';

export interface PreviewTarget {
  directory: string;
  path: string;
  name: string;
  /** Show the page or app running, not the file. */
  app?: boolean;
}

/** An account problem that the person must act on. */
export interface AccountAction {
  code: string;
  action: ActionKind;
  message: string;
  sessionId?: string;
}

export interface SignInState {
  phase: 'idle' | 'starting' | 'waiting' | 'approved' | 'error';
  code?: string;
  url?: string;
  error?: string;
}

/** A passage of an answer that the next message replies to. */
export interface Quote {
  text: string;
  messageId: string;
  start: number;
  end: number;
  sessionId?: string;
}

export type BubbleKind = 'done' | 'action' | 'error';

export interface Bubble {
  key: string;
  chatId: string;
  title: string;
  kind: BubbleKind;
}

export interface FolderChoiceAnswer {
  directory: string;
  placement: 'new' | 'same';
  folderName?: string;
}

/** A message that waits in a chat's queue. */
export interface QueuedMessage {
  id: string;
  text: string;
  files: AttachedFile[];
  /** Kept so that the message goes out as it was written. */
  quote?: Quote;
}

/** A message written before the engine was ready. */
export interface OfflineMessage {
  text: string;
  files: AttachedFile[];
  /** The chat it was written in; null for the new-chat screen. */
  sessionId: string | null;
  /** Where a new chat was to work. */
  folder?: string;
  quote?: Quote;
}

/** Asks the open composer to take a text, before what it holds already; a new nonce makes the same text count again. */
export interface DraftRequest {
  text: string;
  nonce: number;
  files?: AttachedFile[];
}

/** A message on its way out, with the chat it is for; null is a new one. */
export interface UnderwayMessage {
  chatId: string | null;
  text: string;
  files: AttachedFile[];
}

export interface TopicHold {
  sessionId: string;
  text: string;
  files: AttachedFile[];
  quote: Quote | null;
}

export interface ToastState {
  message: string;
  action?: string;
  onAction?: () => void;
}

export interface UsageAlertState {
  level: number;
  label: string;
  message?: string;
  /** The chat where the notice appeared first; other chats don't repeat it. */
  seenIn?: string;
  action?: 'payment';
  url?: string;
}

export interface State {
  /** Start-up has finished. */
  ready: boolean;
  health: Pick<Health, 'state'> & Partial<Health>;
  appVersion: string;
  platform: string;
  theme: Theme;

  account: AccountStatus | null;
  signIn: SignInState;
  settings: VantleSettings | null;
  models: ModelRow[];
  action: AccountAction | null;
  usageAlert: UsageAlertState | null;

  sessions: Session[];
  archived: Session[] | null;
  showArchived: boolean;
  /** The open chat; null is the new-chat screen. */
  activeId: string | null;
  folder: string | null;
  recentFolders: { path: string; openedAt: number }[];
  connectedFolders: string[];
  folderAsk: { project: string; suggested: string } | null;

  messages: PerChat<Message[]>;
  /** What streams now and is not yet in `messages`, and the bubble of a message just sent. */
  live: PerChat<LiveMessage[]>;
  busy: PerChat<boolean>;
  errors: PerChat<string | null>;
  compacting: PerChat<boolean>;
  approvals: PerChat<Approval[]>;
  questions: PerChat<Question[]>;
  /** The person's own words to a question, by tool call id or question text. */
  answers: Readonly<Record<string, string>>;
  plans: PerChat<Todo[]>;
  changes: PerChat<FileChange[]>;
  steps: PerChat<StepLine[]>;
  runProgress?: PerChat<number | null>;
  unseen?: PerChat<'done' | 'error'>;
  drafted?: PerChat<boolean>;

  sendQueue?: PerChat<QueuedMessage[]>;
  /** Messages that wait for the engine, one for each place they were written in. */
  queued: OfflineMessage[];
  /** What a page that ends too early would lose; the next one finds it among the drafts. */
  underway: UnderwayMessage[];
  draft: DraftRequest | null;
  quote?: Quote | null;
  topicHold: TopicHold | null;
  topicSkip: PerChat<true>;
  designStyle?: string | null;
  chatStyles?: PerChat<string>;
  /** Changes whenever a saved choice of a chat does, so that the pickers read it again. */
  workModeNonce?: number;

  connectors: ConnectorView[];
  /** Connectors whose sign-in has lapsed. */
  reconnect: string[];
  toolNeed: (ToolNeed & { sessionId?: string }) | null;

  panel: Panel;
  terminalOpen: boolean;
  preview: PreviewTarget | null;
  app: AppState | null;
  view: View;
  voiceCall?: { sessionId: string | null } | null;
  bubbles: Bubble[];
  toast: ToastState | null;
}

export const INITIAL_STATE: State = {
  ready: false,
  health: { state: 'starting' },
  appVersion: '',
  platform: 'win32',
  theme: 'system',
  account: null,
  signIn: { phase: 'idle' },
  settings: null,
  models: [],
  action: null,
  usageAlert: null,
  sessions: [],
  archived: null,
  showArchived: false,
  activeId: null,
  folder: null,
  recentFolders: [],
  connectedFolders: [],
  folderAsk: null,
  messages: {},
  live: {},
  busy: {},
  errors: {},
  compacting: {},
  approvals: {},
  questions: {},
  answers: {},
  plans: {},
  changes: {},
  steps: {},
  queued: [],
  underway: [],
  draft: null,
  topicHold: null,
  topicSkip: {},
  connectors: [],
  reconnect: [],
  toolNeed: null,
  panel: null,
  terminalOpen: false,
  preview: null,
  app: null,
  view: { name: 'chat' },
  bubbles: [],
  toast: null,
};
