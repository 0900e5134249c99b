/**
 * Holds the end of a turn back until the checks are content with it. What they send the agent back for is still the same
 * task: the person hears of one end, and messages that wait for it go on waiting.
 */
import type { EngineEvent } from '@agent-vantle/contract';
import { messageOf } from '../errors';
import type { TurnChecks, TurnVerdict } from '../options';
import type { HostState } from '../state';
import type { Steer } from '../steer';

/** The window takes a chat that is silent for long for one that hangs. */
const SIGN_OF_LIFE_MS = 60_000;

interface HeldEnd {
  /** The agent is being sent back; its next turn has not begun yet. */
  sent: boolean;
  stopped: boolean;
}

export interface TurnEnds {
  /** Takes the end of a root chat's turn, to emit it once it counts. */
  judge(event: EngineEvent, chat: string): void;
  /** The chat works again, or has ended otherwise: the held end is part of that. */
  overtaken(chat: string): void;
  /** The person stopped the chat. Answers whether an end was held back. */
  release(chat: string): boolean;
  /** The engine is gone. Answers the chats whose agent was sent back and never began. */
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

  /** Whether the agent works on. */
  async function sendBack(chat: string, { note, replaced }: TurnVerdict & { note: string }, held: HeldEnd): Promise<boolean> {
    held.sent = true;
    try {
      const at = Date.now();
      if (replaced) emit({ type: 'turn.failed', sessionId: chat, at, data: { error: { code: 'replaced', message: '' }, step: true, messageId: replaced } });
      await steer(chat, note);
      // Stopped while the note was on its way.
      if (held.stopped) await interrupt(chat);
      return true;
    } catch (error) {
      state.log(`turn check: the note was not sent: ${messageOf(error)}`);
      return false;
    }
  }

  async function decide(event: EngineEvent, chat: string, held: HeldEnd): Promise<void> {
    const alive = setInterval(
      () => emit({ type: 'session.updated', sessionId: chat, at: Date.now(), data: { session: { id: chat } } }),
      SIGN_OF_LIFE_MS,
    ).unref();
    const verdict = await checks?.completed?.(chat).catch((error) => void state.log(`turn check: ${messageOf(error)}`));
    clearInterval(alive);
    const isCurrent = () => ends.get(chat) === held;
    if (!isCurrent()) return;
    if (verdict?.note && (await sendBack(chat, { ...verdict, note: verdict.note }, held))) return;
    if (!isCurrent()) return;
    ends.delete(chat);
    emit(event);
  }

  return {
    judge(event, chat) {
      if (!checks?.completed) {
        emit(event);
        return;
      }
      const held = { sent: false, stopped: false };
      ends.set(chat, held);
      void decide(event, chat, held);
    },
    overtaken: (chat) => void ends.delete(chat),
    release(chat) {
      const held = ends.get(chat);
      if (!held) return false;
      held.stopped = true;
      checks?.broken?.(chat);
      return ends.delete(chat);
    },
    lost() {
      const sent = [...ends].filter(([, held]) => held.sent).map(([chat]) => chat);
      for (const chat of sent) ends.delete(chat);
      return sent;
    },
  };
}
