/** An engine made of recordings: it keeps chats, plays turns in the order and timing of the real one, and waits for answers. */
import type {
  Approval,
  AssistantMessage,
  EngineEvent,
  FileChange,
  Message,
  Part,
  PromptRequest,
  Question,
  Session,
  StepLine,
  Todo,
} from '@agent-vantle/contract';
import type { RecordedChat, TurnStep } from './fixtures/recording';
import { ordinalOf, type Streamed, streamOf } from './stream';

interface Chat {
  session: Session;
  messages: Message[];
  turns: TurnStep[][];
  approvals: Approval[];
  questions: Question[];
  plan: Todo[];
  changes: FileChange[];
  steps: StepLine[];
  /**
   * Set while a turn plays and cleared at its end, so its presence also tells the other methods
   * that the chat is busy.
   */
  stop?: () => void;
  /** What the turn waits for, by request or question id. */
  waits: Map<string, (allowed: boolean) => void>;
  prompts: PromptRequest[];
  /** Turns that were taken back, by the record in their place. */
  aside: Map<string, Message[]>;
}

export class Refusal extends Error {
  constructor(
    message: string,
    readonly code: string,
  ) {
    super(message);
  }
}

const DEFAULT_TURN = (text: string): TurnStep[] => [
  { kind: 'text', done: true, text: `This page replays recordings, so no agent works here. You wrote:\n\n> ${text.replaceAll('\n', '\n> ')}` },
];

export type FakeEngine = ReturnType<typeof createFakeEngine>;

/** `pace` is the time between two events; 0 sends them in one go. */
export function createFakeEngine(recorded: RecordedChat[], send: (event: EngineEvent) => void, pace = 30) {
  const chats = new Map<string, Chat>();
  let count = 0;
  // One count serves all prefixes and chats: after msg_live1 the next session is ses_live2.
  const nextId = (prefix: string) => `${prefix}_live${++count}`;
  const pause = () => (pace > 0 ? new Promise<void>((resolve) => setTimeout(resolve, pace)) : Promise.resolve());

  function chatOf(id: string): Chat {
    const chat = chats.get(id);
    if (!chat) throw new Refusal('That item no longer exists.', 'not_found');
    return chat;
  }

  const emit = (sessionId: string, { type, data }: Streamed) => send({ type, data, sessionId, at: Date.now() } as EngineEvent);

  // The arrays are kept, not copied, so playing and prompting change the recording that was passed
  // in. A `running` turn starts at once: its first events reach `send` before this returns, and
  // for the recorded chats even before the engine itself is returned.
  function add({ session, messages, turns = [], approvals = [], questions = [], plan = [], changes = [], steps = [], running }: RecordedChat): void {
    const chat: Chat = { session, messages, turns, approvals, questions, plan, changes, steps, waits: new Map(), prompts: [], aside: new Map() };
    chats.set(session.id, chat);
    if (running) void play(chat, running);
  }

  /** Shows a card and resolves with whether the step was allowed. */
  function waitFor(chat: Chat, step: Exclude<TurnStep, Part>): Promise<boolean> {
    const sessionId = chat.session.id;
    if (step.kind === 'approval') {
      const approval = { ...step.approval, sessionId };
      chat.approvals.push(approval);
      emit(sessionId, { type: 'approval.requested', data: approval });
      return new Promise((resolve) => chat.waits.set(approval.requestId, resolve));
    }
    const question = { ...step.question, sessionId };
    chat.questions.push(question);
    emit(sessionId, { type: 'question.requested', data: question });
    return new Promise((resolve) => chat.waits.set(question.questionId, resolve));
  }

  // Plays one turn to its end. The unfinished message is stored before the first event, so a
  // reader finds it with `completedAt` null meanwhile.
  async function play(chat: Chat, steps: TurnStep[]): Promise<void> {
    const sessionId = chat.session.id;
    let stopped = false;
    const message: AssistantMessage = {
      id: nextId('msg'),
      role: 'assistant',
      createdAt: Date.now(),
      completedAt: null,
      model: 'vantle-standard',
      agent: 'build',
      finish: null,
      parts: [],
      tokens: { input: 1_200, output: 300, reasoning: 0, cacheRead: 9_000 },
    };
    // A turn that waits for a card looks at no flag, so stopping must also answer its open waits
    // with false; the loop then ends.
    chat.stop = () => {
      stopped = true;
      for (const resolve of chat.waits.values()) resolve(false);
    };
    chat.session.busy = true;
    chat.messages.push(message);
    emit(sessionId, { type: 'turn.started', data: {} });
    for (const step of steps) {
      if (stopped) break;
      if (step.kind === 'approval' || step.kind === 'question') {
        // A refused card ends the turn too, but without `stopped` it is told as completed, not
        // interrupted.
        if (!(await waitFor(chat, step))) break;
        continue;
      }
      // Parts of the same kind already stored give the number: after a text and a tool, the next
      // text gets 1.
      for (const event of streamOf(message.id, step, ordinalOf(message.parts, step.kind))) {
        if (stopped) break;
        emit(sessionId, event);
        await pause();
      }
      // A part is stored after its last event, so one that was cut short leaves nothing in the
      // stored message.
      if (!stopped) message.parts.push(step);
    }
    // The stored messages are complete before the end is told.
    message.completedAt = Date.now();
    // Both are cleared before the last event, so a receiver that answers it with a new prompt
    // starts the next turn instead of finding the chat busy.
    chat.session.busy = false;
    chat.stop = undefined;
    if (stopped) chat.messages.push({ id: nextId('msg'), role: 'system', kind: 'interrupted', createdAt: Date.now(), text: '', parts: [] });
    emit(sessionId, stopped ? { type: 'turn.interrupted', data: { reason: 'user' } } : { type: 'turn.completed', data: {} });
  }

  // The id may belong to an approval or a question, so both lists are filtered; an unknown one
  // changes nothing. The waiting turn resumes after this code has finished.
  function settle(chat: Chat, id: string, allowed: boolean): void {
    chat.approvals = chat.approvals.filter((card) => card.requestId !== id);
    chat.questions = chat.questions.filter((card) => card.questionId !== id);
    chat.waits.get(id)?.(allowed);
    chat.waits.delete(id);
  }

  for (const chat of recorded) add(chat);

  return {
    chats,
    chatOf,
    add,
    settle,
    create(session: Omit<Session, 'id' | 'createdAt' | 'updatedAt' | 'busy' | 'agent'>): Session {
      const created = { ...session, id: nextId('ses'), agent: 'build', createdAt: Date.now(), updatedAt: Date.now(), busy: false };
      add({ session: created, messages: [] });
      return { ...created };
    },
    prompt(request: PromptRequest): void {
      const chat = chatOf(request.id);
      chat.prompts.push(request);
      const files = (request.files ?? []).map(({ name, path }) => ({ name, path, mime: 'application/octet-stream' }));
      chat.messages.push({ id: nextId('msg'), role: 'user', createdAt: Date.now(), text: request.text, files, parts: [] });
      // While a turn plays, the message is merely stored: no second turn starts and no recording
      // is used up.
      if (!chat.stop) void play(chat, chat.turns.shift() ?? DEFAULT_TURN(request.text));
    },
    /** Goes on without a new message. */
    carryOn(id: string): void {
      const chat = chatOf(id);
      if (!chat.stop) void play(chat, chat.turns.shift() ?? DEFAULT_TURN(''));
    },
    /** Takes the message, and all that followed it, back; or brings back what such a step took. */
    revert(id: string, messageId: string): void {
      // From A, B, C, D, going back to C leaves A, B and a record R that keeps C, D. Reverting R
      // restores A, B, C, D. If E was written after R, the result is A, B, a new record for E,
      // then C, D.
      const chat = chatOf(id);
      if (chat.stop) throw new Refusal('Stop the reply before undoing.', 'invalid_argument');
      const at = chat.messages.findIndex((message) => message.id === messageId);
      if (at < 0) throw new Refusal('That item no longer exists.', 'not_found');
      const earlier = chat.aside.get(messageId);
      // When a step is being brought back, the first message taken is its own record; that one is
      // dropped, not put aside.
      const taken = chat.messages.splice(at).slice(earlier ? 1 : 0);
      const record: Message = {
        id: nextId('msg'),
        role: 'system',
        kind: 'undone',
        createdAt: Date.now(),
        since: taken[0]?.createdAt,
        text: taken[0] && 'text' in taken[0] ? taken[0].text : '',
        parts: [],
      };
      if (taken.length > 0) chat.messages.push(record);
      chat.aside.set(record.id, taken);
      chat.messages.push(...(earlier ?? []));
    },
  };
}
