/** Tells while a turn runs that its answers fail and are asked for again: otherwise the person looks at "Thinking" until the last attempt. */
import type { EngineEventType } from '@agent-vantle/contract';
import type { Page } from './page';
import type { Refreshes } from './refreshes';

export const retries = { chat: { retrying: false } };

const ENDINGS: readonly EngineEventType[] = ['turn.started', 'turn.delta', 'turn.part', 'turn.completed', 'turn.interrupted'];

export function createRetries({ onEvent, chat, setChat }: Page, { refreshAccount }: Refreshes): void {
  const over = (chatId: string | undefined) => {
    if (chatId && chat(chatId).retrying) setChat(chatId, { retrying: false });
  };
  onEvent('turn.retrying', ({ sessionId }) => {
    if (sessionId) setChat(sessionId, { retrying: true });
    // Whether the service can be reached at all shows there first.
    void refreshAccount();
  });
  for (const type of ENDINGS) onEvent(type, ({ sessionId }) => over(sessionId));
  onEvent('turn.failed', ({ sessionId, data }) => data?.step || over(sessionId));
}
