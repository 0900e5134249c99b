/**
 * Between the end of a turn and the end of the task: the person has the answer and may write on, while the checks look at it.
 * A question that they have the agent answer shows only when it leads to new steps.
 */
import type { EngineEvent } from '@agent-vantle/contract';
import { ENDED } from '../../child-sessions';
import { messageOf } from '../errors';
import type { TurnChecks, TurnVerdict } from '../options';
import type { HostState } from '../state';
import type { Steer } from '../steer';

/** The window takes a chat that is silent for long for one that hangs. */
const SIGN_OF_LIFE_MS = 60_000;

interface HeldEnd {
  event: EngineEvent;
  /** The agent is being sent back; its next turn may not have begun yet. */
  sent: boolean;
  /** With a question about its answer. */
  asked: boolean;
  /** The person sees that the agent works: the question has led to steps, or they have written on. */
  shown: boolean;
  /** They have written on: the turn is theirs by now. */
  joined: boolean;
  stopped: boolean;
}

export interface TurnEnds {
  /** Takes an event of a root chat, and emits it when and as the person is to hear of it. */
  follow(event: EngineEvent, chat: string): void;
  /** The person writes on. Answers whether the message may join what runs, which nobody sees. */
  join(chat: string): boolean;
  /** Tells a window that has just read the chat that its answer is being looked at. */
  remind(chat: string): void;
  /** The person stopped the chat. Answers whether an end was held back. */
  release(chat: string): boolean;
  /** The engine is gone. Answers the chats whose agent was sent back. */
  lost(): string[];
}

export interface TurnEndNeeds {
  state: HostState;
  checks: TurnChecks | undefined;
  emit(event: EngineEvent): void;
  steer: Steer;
  interrupt(chat: string): Promise<void>;
}

export function createTurnEnds({ state, checks, emit, steer, interrupt }: TurnEndNeeds): TurnEnds {
  const ends = new Map<string, HeldEnd>();
  /** Messages whose words aren't for the person, at least until the turn has ended. */
  const withheld = new Map<string, Set<string>>();

  const tell = (chat: string) => emit({ type: 'turn.checking', sessionId: chat, at: Date.now(), data: {} });

  /** Whether the agent works on. */
  async function sendBack(chat: string, { note = '', question }: TurnVerdict, held: HeldEnd): Promise<boolean> {
    Object.assign(held, { sent: true, asked: !!question });
    try {
      await steer(chat, note, question);
      // Stopped while the note was on its way.
      if (held.stopped) await interrupt(chat);
      return true;
    } catch (error) {
      state.log(`turn check: the note was not sent: ${messageOf(error)}`);
      if (!held.joined && !state.busy.has(chat)) return false;
      // Somebody was faster: another turn has taken the question's place.
      show(chat, held);
      return true;
    }
  }

  async function judge(event: EngineEvent, chat: string): Promise<void> {
    const held: HeldEnd = { event, sent: false, asked: false, shown: false, joined: false, stopped: false };
    ends.set(chat, held);
    tell(chat);
    const alive = setInterval(tell, SIGN_OF_LIFE_MS, chat).unref();
    const verdict = await checks?.completed?.(chat).catch((error) => void state.log(`turn check: ${messageOf(error)}`));
    clearInterval(alive);
    const isCurrent = () => ends.get(chat) === held;
    if (!isCurrent() || (verdict?.note && (await sendBack(chat, verdict, held))) || !isCurrent()) return;
    ends.delete(chat);
    emit(event);
  }

  function show(chat: string, held: HeldEnd): void {
    if (held.shown) return;
    held.shown = true;
    emit({ type: 'turn.started', sessionId: chat, at: Date.now(), data: {} });
  }

  function isWithheld({ type, data }: EngineEvent, chat: string): boolean {
    if (type === 'turn.step' && data.withheld) withheld.set(chat, (withheld.get(chat) ?? new Set()).add(data.messageId));
    return (type === 'turn.delta' || (type === 'turn.part' && data.part.kind !== 'tool')) && !!withheld.get(chat)?.has(data.messageId);
  }

  /** What the person hears of a turn that answers a question: its steps, and the words once it is over. */
  function overhear(event: EngineEvent, chat: string, held: HeldEnd): EngineEvent | null {
    switch (event.type) {
      case 'turn.started':
        return null;
      case 'turn.part':
        if (event.data.part.kind === 'tool') show(chat, held);
        return event;
      case 'turn.retrying':
        return held.shown ? event : null;
      case 'turn.failed':
      case 'turn.interrupted':
        if (held.shown) return event;
        // The answer is there, and a question that led to no step has changed nothing.
        return ENDED(event) ? held.event : null;
      default:
        return event;
    }
  }

  return {
    follow(event, chat) {
      if (isWithheld(event, chat)) return;
      const held = ends.get(chat);
      const told = held?.asked ? overhear(event, chat, held) : event;
      if (ENDED(event)) withheld.delete(chat);
      if (ENDED(event) || (event.type === 'turn.started' && !held?.asked)) ends.delete(chat);
      if (event.type === 'turn.completed' && checks?.completed) void judge(held?.event ?? event, chat);
      else if (told) emit(told);
    },
    join(chat) {
      const held = ends.get(chat);
      if (!held) return false;
      if (!held.sent) {
        ends.delete(chat);
        emit(held.event);
      }
      const isHidden = held.asked && !held.shown;
      held.joined = true;
      if (isHidden) show(chat, held);
      return isHidden;
    },
    remind(chat) {
      if (ends.get(chat)?.shown === false) tell(chat);
    },
    release(chat) {
      const held = ends.get(chat);
      // A turn that runs ends by itself.
      if (!held || state.busy.has(chat)) return false;
      held.stopped = true;
      checks?.broken?.(chat);
      return ends.delete(chat);
    },
    lost: () => [...ends].flatMap(([chat, { sent }]) => (sent ? [chat] : [])),
  };
}
