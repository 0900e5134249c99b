/** The call that the person has asked for, and the chat that its words go to. */
import { useState } from 'react';
import { logCall, setState, voiceChats } from '../store';
import type { CallReport } from './call';
import { LiveCall } from './live-call';

export function VoiceCall({ sessionId: asked }: { sessionId: string | null }) {
  // The chat it was started from, whatever is asked for while it runs.
  const [sessionId] = useState(asked);
  const known = () => (sessionId ? voiceChats.get()[sessionId] : undefined) ?? null;
  const remember = (conversationId: string | null) => {
    if (sessionId && conversationId) voiceChats.set({ ...voiceChats.get(), [sessionId]: conversationId });
  };
  const keep = (report: CallReport) => setState({ spokenCall: { chatId: sessionId, report: { ...report, conversationId: known() ?? report.conversationId } } });
  return (
    <LiveCall
      conversationId={known()}
      fromChat={sessionId !== null}
      onChat={remember}
      onSpoken={keep}
      onTranscript={() => void logCall()}
      onClose={(conversationId) => {
        remember(conversationId);
        setState({ voiceCall: null });
      }}
    />
  );
}
