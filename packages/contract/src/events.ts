/** Everything the main process pushes to the window on `vantle:event`. */
import type {
  Approval,
  ConnectorView,
  FileChange,
  Health,
  Part,
  Question,
  RunningProgram,
  Session,
  StepError,
  StepLine,
  Todo,
  TokenCounts,
  VantleSettings,
} from './records';

export interface EventData {
  'session.created': { session: Partial<Session> & { id: string } };
  'session.updated': { session: Partial<Session> & { id: string } };
  'session.deleted': Record<string, never>;
  'turn.started': Record<string, never>;
  /** `from` is the length of the part's text before this piece: a page that was opened late can tell what it missed. */
  'turn.delta': { messageId: string; kind: 'text' | 'reasoning'; ordinal: number; delta: string; from?: number };
  'turn.part': { messageId: string; part: Part };
  /** `withheld`: the words of this message aren't for the person until the turn has ended. */
  /** `continues`: with the text that the last answer broke off at its size limit. */
  'turn.step': { messageId: string; model: string | null; withheld?: true; continues?: true };
  /** The answer is there, and the person may write on; whether the task is done is being looked at. */
  'turn.checking': Record<string, never>;
  'turn.completed': Record<string, never>;
  /** With `step` only one attempt at an answer failed, the message named: the turn goes on, and the next attempt takes its place. */
  'turn.failed': { error: StepError; step?: true; messageId?: string };
  'turn.interrupted': { reason: string };
  'turn.retrying': { attempt: number; delayMs: number; error: StepError };
  'plan.updated': { taskId: string; todos: Todo[] };
  'files.changed': { files: FileChange[] };
  'file.produced': { path: string };
  'context.compacting': { reason: string };
  'context.compacted': { handoffPath: null; failed?: true; error?: StepError };
  'usage.updated': TokenCounts;
  'approval.requested': Approval;
  'approval.resolved': { requestId: string; decision: string };
  'question.requested': Question;
  'question.resolved': { questionId: string; dismissed: boolean };
  /** All programs that the chat's commands left running; none when the last has ended. */
  'programs.running': { programs: RunningProgram[] };
  'engine.state': Health;
  'step.logged': StepLine;
  'connectors.state': { connectors: ConnectorView[] };
  'tool.needed': ToolNeed;
  'account.action_required': { code: string; action: AccountAction; message: string };
  'settings.updated': VantleSettings;
  'connector.auth_required': { id: string };
  'app.appearance': Record<string, never>;
  'app.navigate': { page: string };
  'app.seed': { text: string; title: string };
}

export type AccountAction = 'billing' | 'upgrade' | 'consent' | 'support' | 'sign-in' | 'compact';

export interface ToolNeed {
  id: string;
  title: string;
  purpose: string;
  size: string;
}

export type EngineEventType = keyof EventData;

export type EngineEvent =
  | { [T in EngineEventType]: { type: T; sessionId?: string; at: number; data: EventData[T]; child?: true } }[EngineEventType]
  /** A clicked notification: the one event without time and data. */
  | { type: 'ui.open_session'; sessionId: string; at?: undefined; data?: undefined; child?: undefined };

export type EventOf<T extends EngineEventType> = Extract<EngineEvent, { type: T }>;
