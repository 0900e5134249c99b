/** The call that the person has asked for, and the chat that its words go to. */
import { isText } from '@agent-vantle/contract/reading';
import { useState } from 'react';
import { host } from '../bridge';
import { recordOf, savedValue } from '../saved-value';
import { setState } from '../store';
import { LiveCall } from './live-call';
import type { Line } from './transport';

/** From a chat to the service's conversation in which its calls go on. */
const conversations = savedValue('av.voiceChats', recordOf(isText));

export function VoiceCall({ sessionId: asked }: { sessionId: string | null }) {
  // The chat it was started from, whatever is asked for while it runs.
  const [sessionId] = useState(asked);
  const known = () => (sessionId ? conversations.get()[sessionId] : undefined) ?? null;
  const remember = (conversationId: string | null) => {
    if (sessionId && conversationId) conversations.set({ ...conversations.get(), [sessionId]: conversationId });
  };
  const keep = (lines: Line[]) => {
    if (!sessionId) return;
    void host()
      .engine.voice('log', { sessionId, lines, conversationId: known() })
      .catch(() => undefined); // the service has the transcript too
  };
  return (
    <LiveCall
      conversationId={known()}
      fromChat={sessionId !== null}
      onChat={remember}
      onTranscript={keep}
      onClose={(conversationId) => {
        remember(conversationId);
        setState({ voiceCall: null });
      }}
    />
  );
}
