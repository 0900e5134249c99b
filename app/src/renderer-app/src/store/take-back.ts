/** Going back in a chat: what leaves the conversation or the folder with it is shown first, and the person chooses. */
import type { Undone } from '@agent-vantle/contract';
import { isPending } from '../thread/live';
import { isHarnessNote } from '../thread/person-text';
import type { Page } from './page';
import type { Turns } from './turns';
import { hasNotes } from './undone';

export type TakeBackReason = 'undo' | 'edit' | 'retry' | 'bringBack';
export type TakeBackChoice = 'restore' | 'keep';
/** `leave`: files that stay as they are. */
type Answer = { choice: TakeBackChoice; leave: string[] };

export interface TakeBack {
  reason: TakeBackReason;
  /** What it would do to files. */
  undone: Undone;
  /** How many messages of the person leave with it, beside the one that the step is about. */
  messages: number;
  /** Files that the person has chosen to leave as they are when they were asked before. */
  left?: string[];
}

export const takeBacks = { chat: { takeBack: null as TakeBack | null } };

const STOP_WAIT_MS = 8_000;
const STOP_STEP_MS = 100;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export type TakeBacks = ReturnType<typeof createTakeBacks>;

export function createTakeBacks(page: Page, turns: Turns) {
  const { ask } = page;
  const waiting = page.notes<(answer: Answer | null) => void>();

  function answerTakeBack(chatId: string, choice: TakeBackChoice | null, leave: string[] = []): void {
    page.setChat(chatId, { takeBack: null });
    waiting.get(chatId)?.(choice && { choice, leave });
    waiting.delete(chatId);
  }

  function question(chatId: string, takeBack: TakeBack): Promise<Answer | null> {
    page.setChat(chatId, { takeBack });
    return new Promise((resolve) => waiting.set(chatId, resolve));
  }

  async function stopTurn(chatId: string): Promise<void> {
    await ask((engine) => engine.abort(chatId)).catch(() => undefined); // the undo says so when the turn still runs
    for (let waited = 0; page.chat(chatId).busy && waited < STOP_WAIT_MS; waited += STOP_STEP_MS) await pause(STOP_STEP_MS);
  }

  async function look(chatId: string, messageId: string, reason: TakeBackReason): Promise<TakeBack> {
    const undone = await ask((engine) => engine.undoPreview(chatId, messageId));
    const { messages, live } = page.chat(chatId);
    const later = [...messages.slice(messages.findIndex(({ id }) => id === messageId) + 1), ...live.filter(({ id }) => isPending(id))];
    return { reason, undone, messages: later.filter((message) => message.role === 'user' && !isHarnessNote(message.text)).length };
  }

  /** What comes back costs nothing; an undo is always asked about, as one click brings it up. */
  const isHarmless = ({ reason, undone, messages }: TakeBack) => {
    if (reason === 'undo' || hasNotes(undone)) return false;
    return reason === 'bringBack' ? undone.files.every(({ status }) => status === 'added') : undone.files.length + messages === 0;
  };

  const covers = (seen: TakeBack, now: TakeBack) => {
    const known = new Map(seen.undone.files.map(({ path, status }) => [path, status]));
    return now.messages <= seen.messages && now.undone.files.every(({ path, status }) => known.get(path) === status);
  };

  return {
    answerTakeBack,
    /**
     * Goes back to a message or to turns taken back, after the person's consent; null when they would rather not.
     * A running turn goes on until they have chosen, and may have done more by then: that is asked about, too.
     */
    async goBack(chatId: string, messageId: string, reason: TakeBackReason) {
      let seen: TakeBack | undefined;
      let answer: Answer = { choice: 'restore', leave: [] };
      for (;;) {
        const now = await look(chatId, messageId, reason);
        if (!isHarmless(now) && !(seen && (answer.choice === 'keep' || covers(seen, now)))) {
          const given = await question(chatId, answer.leave.length > 0 ? { ...now, left: answer.leave } : now);
          if (!given) return null;
          answer = given;
          seen = now;
        }
        if (!page.chat(chatId).busy) break;
        await stopTurn(chatId);
        if (page.chat(chatId).busy) break;
      }
      const undone = await ask((engine) => engine.undo(chatId, messageId, answer.choice === 'keep', answer.leave));
      turns.ended(chatId);
      page.setChat(chatId, { live: [], error: null });
      return undone;
    },
  };
}
