/** The words of a voice call, kept from the first one on: the application may end before the call does. */
import { isText } from '@agent-vantle/contract/reading';
import { recordOf, savedValue } from '../saved-value';
import { without } from './entries';
import type { Page } from './page';

export interface SpokenCall {
  /** The chat it was started from. */
  chatId: string | null;
  /** For the service. */
  report: Record<string, unknown> & { sessionId: string; conversationId: string | null; transcript: { role: 'user' | 'assistant'; text: string }[] };
}

/** The call whose words are not saved yet. */
export const spokenCalls = { account: { spokenCall: null as SpokenCall | null } };

/** From a chat to the service's conversation in which its calls go on. */
export const voiceChats = savedValue('av.voiceChats', recordOf(isText));

export type SpokenCalls = ReturnType<typeof createSpokenCalls>;

export function createSpokenCalls({ ask, getState, setState, onChatDeleted }: Page) {
  onChatDeleted((chatId) => {
    voiceChats.set(without(voiceChats.get(), chatId));
    if (getState().spokenCall?.chatId === chatId) setState({ spokenCall: null });
  });

  /** Writes the call into its chat. A call is written once, however often it is tried. */
  async function logCall(): Promise<void> {
    const { spokenCall } = getState();
    if (!spokenCall) return;
    const { chatId, report } = spokenCall;
    const { sessionId: call, transcript: lines, conversationId } = report;
    try {
      if (chatId) await ask((engine) => engine.voice('log', { sessionId: chatId, call, lines, conversationId }));
    } catch {
      return; // it stays for the next start
    }
    if (getState().spokenCall?.report.sessionId === call) setState({ spokenCall: null });
  }

  return {
    logCall,
    /** After a start: ends the call that the last run left open. */
    async endLastCall(): Promise<void> {
      const { spokenCall, voiceCall } = getState();
      if (!spokenCall || voiceCall) return;
      const told = await ask((engine) => engine.voice('end', spokenCall.report)).catch(() => null);
      // Without a chat only the service has its words.
      if (spokenCall.chatId || (told && told.status < 500)) await logCall();
    },
  };
}
