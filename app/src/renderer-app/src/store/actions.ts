/** Everything the page can ask of the store. Each group is built by the module of the same name. */
import type {
  AccountStatus,
  Approval,
  ApprovalDecision,
  ApprovalScope,
  AttachedFile,
  EngineEvent,
  Message,
  TextSize,
  VantleSettings,
} from '@agent-vantle/contract';
import type { FolderChoiceAnswer, Panel, PreviewTarget, Quote } from './state';
import type { TakeBackChoice } from './take-back';

export interface SendOptions {
  /** Send into the running turn instead of queueing. */
  now?: boolean;
  quote?: Quote;
  skipTopic?: boolean;
  /**
   * Asked when the message was not sent: whether the composer it came from is still on screen and puts the words back
   * itself. Without it the store keeps them in the composer, or in the draft, of the chat they belong to.
   */
  restores?: () => boolean;
}

export interface SendingActions {
  /**
   * False when the message was not sent; the person has then been told why, and the words are kept where they can be seen.
   * Null when the person took it back.
   */
  send(text: string, files?: AttachedFile[], options?: SendOptions): Promise<boolean | null>;
  withQuote(text: string, quote?: Quote | null): string;
  replyTo(quote: Quote): void;
  typedAnswer(chatId: string, text: string): boolean;
}

export interface QueueActions {
  /** Takes the messages typed before the engine was ready back into the composer. */
  cancelQueued(): void;
  removeQueued(chatId: string, itemId: string): void;
  moveQueued(chatId: string, from: number, to: number): void;
  clearQueued(chatId: string): void;
  editQueued(chatId: string, itemId: string): void;
  runQueuedNow(chatId: string, itemId: string): Promise<void>;
}

export interface ChatActions {
  openSession(chatId: string | null): Promise<void>;
  loadMessages(chatId: string): Promise<void>;
  /** Reads the page of the history before the oldest message shown. */
  loadEarlier(chatId: string): Promise<void>;
  loadChanges(chatId: string): Promise<void>;
  newChat(): void;
  newChatIn(folder: string): void;
  stop(): Promise<void>;
  renameSession(chatId: string, title: string): Promise<void>;
  archiveSession(chatId: string, archived: boolean): Promise<void>;
  deleteSession(chatId: string): Promise<void>;
  pinSession(chatId: string, pinned: boolean): Promise<void>;
  toggleArchived(): Promise<void>;
  compact(chatId: string): Promise<void>;
  openPreview(target: PreviewTarget): void;
  setPanel(panel: Panel): void;
}

export interface CardActions {
  replyApproval(chatId: string, requestId: string, decision: ApprovalDecision, message?: string, scope?: ApprovalScope): Promise<void>;
  chooseImage(chatId: string, requestId: string, choice: 'generate' | 'search', description: string, agentDescription: string): Promise<void>;
  isImageApproval(approval: Pick<Approval, 'action'>): boolean;
  answerQuestion(chatId: string, questionId: string, answers: string[][]): Promise<void>;
  dismissQuestion(chatId: string, questionId: string): Promise<void>;
  /** Null is the next new chat. */
  setAcceptAll(chatId: string | null, on: boolean): void;
  acceptAllFor(chatId: string | null): boolean;
}

export interface TurnActions {
  undoLastTurn(chatId: string): Promise<void>;
  /** Brings turns back that were taken back; what has come in their place can be brought back in turn. */
  bringBack(chatId: string, recordId: string): Promise<void>;
  /** The person's answer to what going back would change; null leaves all as it is. */
  answerTakeBack(chatId: string, choice: TakeBackChoice | null, leave?: string[]): void;
  /** "" once sent, else the sentence that says why not. */
  editMessage(chatId: string, messageId: string, text: string): Promise<string>;
  /** Keeps what is being typed into an old message; null once it has been sent or given up. What was `left` goes to the composer. */
  noteEdit(chatId: string, text: string | null, left?: boolean): void;
  retryLast(chatId: string, replacedAnswer: string): Promise<void>;
  /** Earlier answers of the chat's current turn, oldest first. */
  answerVersions(chatId: string): string[];
  recordFeedback(chatId: string, messageId: string, rating: 1 | -1, comment?: string, modelLabel?: string): void;
}

export interface FolderActions {
  chooseFolder(): Promise<string | null>;
  useFolder(folder: string): void;
  disconnectFolder(folder: string): Promise<void>;
  folderExists(folder: string): Promise<boolean>;
  revealFolder(folder: string): Promise<void>;
  terminalAt(folder: string): Promise<void>;
  copyFolderPath(folder: string): Promise<void>;
  relinkChat(chatId: string): Promise<void>;
  relinkFolder(folder: string): Promise<void>;
  savedPlacement(): 'new' | 'same' | null;
  setSavedPlacement(placement: 'ask' | 'new' | 'same'): void;
  suggestedFolderName(text: string): string;
  answerFolder(answer: FolderChoiceAnswer | null): void;
}

export interface ChoiceActions {
  /** Null is automatic. */
  chatModelFor(chatId: string | null): string | null;
  /** For the open chat unless another is named. */
  pickModel(model: string | null, chatId?: string | null): Promise<void>;
  workRouted(account: AccountStatus | null | undefined): boolean;
  workModeFor(chatId: string | null): string;
  chooseWorkMode(chatId: string | null, mode: string): void;
  saveSettings(patch: Partial<VantleSettings>): Promise<void>;
  setTextSize(size: TextSize): Promise<void>;
}

export interface CallActions {
  /** Writes the voice call that has just ended into its chat. */
  logCall(): Promise<void>;
}

export interface AccountActions {
  startSignIn(): Promise<void>;
  cancelSignIn(): Promise<void>;
  signOut(options?: { removeData?: boolean }): Promise<void>;
}

export interface EventActions {
  handleEvent(event: EngineEvent): void;
}

export interface CoreActions {
  boot(): Promise<void>;
  toast(message: string, action?: string, onAction?: () => void): void;
  refreshSessions(): Promise<void>;
  loadOlderChats(): Promise<void>;
  /** What a chat's commands left running. */
  loadPrograms(chatId: string): Promise<void>;
  endProgram(chatId: string, id: string): Promise<void>;
  refreshFolders(): Promise<void>;
  refreshModels(force?: boolean): Promise<void>;
  refreshAccount(): Promise<void>;
  loadConnectors(): Promise<void>;
}

export type Actions = CoreActions &
  EventActions &
  SendingActions &
  QueueActions &
  ChatActions &
  CardActions &
  TurnActions &
  FolderActions &
  ChoiceActions &
  CallActions &
  AccountActions;

export interface TokenUse {
  cached: number;
  fresh: number;
  output: number;
  used: number;
}

export type LatestTokens = (messages: readonly Message[]) => TokenUse | null;
