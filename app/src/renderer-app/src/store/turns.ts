/**
 * Which chats the agent works in. A prompt's acceptance and the turn's own events travel separately and may
 * overtake each other, so the mark follows from what was seen of both.
 */
import type { Page } from './page';

interface Turn {
  running: boolean;
  /** How many turns have started since the page loaded. */
  starts: number;
  /** Prompts on their way to the engine. */
  sending: number;
  /** A prompt was accepted and its turn has not started yet. */
  expected: boolean;
  endedAt: number;
}

export interface Turns {
  started(chatId: string): void;
  /** The host listed the chat as busy. The answer may be older than the turn's end. */
  listed(chatId: string, askedAt: number): void;
  ended(chatId: string): void;
  /** Marks the chat busy from now on; settle with the outcome of the prompt. */
  sending(chatId: string): (accepted: boolean) => void;
  isRunning(chatId: string): boolean;
  /** While a turn is being taken back, the chat's queue waits. Call the answer to let it go. */
  hold(chatId: string): () => void;
  isHeld(chatId: string): boolean;
  /** The engine is gone: what it accepted without beginning it will not begin any more. */
  engineLost(): void;
}

export function createTurns(page: Page): Turns {
  const turns = page.notes<Turn>();
  const holds = page.notes<number>();
  const of = (chatId: string) => {
    const turn = turns.get(chatId) ?? { running: false, starts: 0, sending: 0, expected: false, endedAt: 0 };
    turns.set(chatId, turn);
    return turn;
  };
  const show = (chatId: string, { running, sending, expected }: Turn) => page.setChat(chatId, { busy: running || sending > 0 || expected });
  return {
    listed(chatId, askedAt) {
      const turn = of(chatId);
      if (turn.running || turn.endedAt >= askedAt) return;
      turn.running = true;
      show(chatId, turn);
    },
    started(chatId) {
      const turn = of(chatId);
      Object.assign(turn, { running: true, starts: turn.starts + 1, expected: false });
      show(chatId, turn);
    },
    ended(chatId) {
      const turn = of(chatId);
      Object.assign(turn, { running: false, expected: false, endedAt: Date.now() });
      show(chatId, turn);
    },
    sending(chatId) {
      const turn = of(chatId);
      const { starts, running } = turn;
      turn.sending++;
      show(chatId, turn);
      return (accepted) => {
        if (turns.get(chatId) !== turn) return;
        turn.sending--;
        // The turn may have come and gone, or have been running already, before the acceptance arrived.
        if (accepted && !turn.running && !running && turn.starts === starts) turn.expected = true;
        show(chatId, turn);
      };
    },
    isRunning: (chatId) => turns.get(chatId)?.running ?? false,
    hold(chatId) {
      const change = (by: number) => {
        const count = (holds.get(chatId) ?? 0) + by;
        holds.set(chatId, count);
        page.setChat(chatId, { held: count > 0 });
      };
      change(1);
      return () => void (holds.has(chatId) && change(-1));
    },
    isHeld: (chatId) => (holds.get(chatId) ?? 0) > 0,
    engineLost() {
      for (const [chatId, turn] of turns) {
        turn.expected = false;
        show(chatId, turn);
      }
    },
  };
}
