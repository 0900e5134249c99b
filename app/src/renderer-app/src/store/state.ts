/** What the window's modules keep: for as long as the page is open, for one account, for one chat. Views only read it. */
import type {
  AccountStatus,
  AccountAction as ActionKind,
  Approval,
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
import type { BegunAnswer } from '@agent-vantle/ui';
import type { LiveMessage } from '../thread/live';

export type { AttachedFile };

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
  place?: FolderChoiceAnswer;
  quote?: Quote;
}

/** Asks the open composer to take a text, before what it holds already; a new nonce makes the same text count again. */
export interface DraftRequest {
  text: string;
  nonce: number;
  files?: AttachedFile[];
  /** Messages that are back in the conversation: the box no longer needs them. */
  gone?: { text: string; files: AttachedFile[] }[];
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

interface WindowState {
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
  folder: string | null;
  recentFolders: { path: string; openedAt: number }[];
  connectedFolders: string[];
  connectors: ConnectorView[];
  /** Connectors whose sign-in has lapsed. */
  reconnect: string[];
  /** Changes whenever a saved choice of a chat does, so that the pickers read it again. */
  workModeNonce: number;
  app: AppState | null;
  toast: ToastState | null;
  /** Why the person's unsent words have no copy on disk, in English; null where they have one. */
  unsaved: string | null;
}

const WINDOW: WindowState = {
  ready: false,
  health: { state: 'starting' },
  appVersion: '',
  platform: 'win32',
  theme: 'system',
  account: null,
  signIn: { phase: 'idle' },
  settings: null,
  models: [],
  folder: null,
  recentFolders: [],
  connectedFolders: [],
  connectors: [],
  reconnect: [],
  workModeNonce: 0,
  app: null,
  toast: null,
  unsaved: null,
};

interface AccountState {
  action: AccountAction | null;
  usageAlert: UsageAlertState | null;
  sessions: Session[];
  archived: Session[] | null;
  showArchived: boolean;
  /** The open chat; null is the new-chat screen. */
  activeId: string | null;
  folderAsk: { project: string; suggested: string } | null;
  /** Messages that wait for the engine, one for each place they were written in. */
  queued: OfflineMessage[];
  /** What a page that ends too early would lose; the next one finds it among the drafts. */
  underway: UnderwayMessage[];
  draft: DraftRequest | null;
  quote: Quote | null;
  topicHold: TopicHold | null;
  /** `background`: an install that the application has started by itself. */
  toolNeed: (ToolNeed & { sessionId?: string; background?: boolean }) | null;
  panel: Panel;
  terminalOpen: boolean;
  preview: PreviewTarget | null;
  view: View;
  voiceCall: { sessionId: string | null } | null;
  bubbles: Bubble[];
}

const ACCOUNT: AccountState = {
  action: null,
  usageAlert: null,
  sessions: [],
  archived: null,
  showArchived: false,
  activeId: null,
  folderAsk: null,
  queued: [],
  underway: [],
  draft: null,
  quote: null,
  topicHold: null,
  toolNeed: null,
  panel: null,
  terminalOpen: false,
  preview: null,
  view: { name: 'chat' },
  voiceCall: null,
  bubbles: [],
};

interface OneChat {
  /** The history was read; until then `messages` holds what the window itself put there. */
  loaded: boolean;
  messages: Message[];
  /** Asks for what was written before `messages`; null when they are all. */
  earlier: string | null;
  /** What streams now and is not yet in `messages`, and the bubble of a message just sent. */
  live: LiveMessage[];
  busy: boolean;
  /** The busy chat has its answer, and the application looks whether the task is done: the person may write on. */
  checking: boolean;
  /** The message with that answer: it stays in its place while more work is done for it. */
  answered: string | null;
  error: string | null;
  compacting: boolean;
  approvals: Approval[];
  questions: Question[];
  /** The person's own words to a question, by tool call id or question text. */
  answers: Readonly<Record<string, string>>;
  /** Answers that were begun on cards and not yet sent when those left the screen, by question. */
  begun: Readonly<Record<string, BegunAnswer>>;
  /** How the person words the pictures that the agent asks about, by request. */
  described: Readonly<Record<string, string>>;
  plan: Todo[];
  changes: FileChange[];
  /** What is listed may be old, or nothing. */
  changesUnread: boolean;
  steps: StepLine[];
  runProgress: number | null;
  /** A turn is being taken back. */
  held: boolean;
  /** How a turn ended that the person has not looked at yet. */
  unseen: 'done' | 'error' | null;
  drafted: boolean;
  sendQueue: QueuedMessage[];
  /** The person keeps new subjects in this chat. */
  topicSkip: boolean;
}

const CHAT: OneChat = {
  loaded: false,
  messages: [],
  earlier: null,
  live: [],
  busy: false,
  checking: false,
  answered: null,
  error: null,
  compacting: false,
  approvals: [],
  questions: [],
  answers: {},
  begun: {},
  described: {},
  plan: [],
  changes: [],
  changesUnread: false,
  steps: [],
  runProgress: null,
  held: false,
  unseen: null,
  drafted: false,
  sendQueue: [],
  topicSkip: false,
};

export const chatScreen = { window: WINDOW, account: ACCOUNT, chat: CHAT };
