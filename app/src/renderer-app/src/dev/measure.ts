/** Measurements inside the page, driven by the bench. */
import type { EngineEvent } from '@agent-vantle/contract';
import { getState, handleEvent, newChat, openSession } from '../store';
import { createRowBuilder } from '../thread';
import type { RecordedChat } from './fixtures/recording';

const OPTIONS = { showReasoning: true, labels: { stopped: 'Stopped.', failed: 'Failed.', resumed: 'Resumed.' } };

const deltaOf = (sessionId: string, delta: string) =>
  ({
    type: 'turn.delta',
    sessionId,
    at: Date.now(),
    data: { messageId: 'msg_measured', kind: 'text', ordinal: 0, delta },
  }) as EngineEvent;

export function createMeasurements(chats: RecordedChat[]) {
  const { id } = chats.reduce((most, chat) => (chat.messages.length > most.messages.length ? chat : most)).session;

  return {
    /** Opens the longest chat; answers when its first rows are drawn, or null when the page draws none. */
    async open(): Promise<number | null> {
      newChat();
      const started = performance.now();
      void openSession(id);
      for (let frame = 0; frame < 300; frame++) {
        if (document.querySelector('[data-row]')) return performance.now() - started;
        await new Promise((resolve) => requestAnimationFrame(resolve));
      }
      return null;
    },
    /** Streams into the open chat with time to draw between the deltas. */
    async stream(deltas: number): Promise<void> {
      for (let number = 0; number < deltas; number++) {
        handleEvent(deltaOf(id, `word${number} `));
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    },
    /** Lets one piece of an answer arrive in the open chat. */
    say: (text: string) => handleEvent(deltaOf(id, text)),
    /** The store and the row model alone, without any view. */
    model(deltas: number): { firstMs: number; deltaMs: number } {
      const build = createRowBuilder();
      const rows = () => build(getState().messages[id] ?? [], getState().live[id] ?? [], OPTIONS);
      const started = performance.now();
      if (rows().length === 0) throw new Error('The chat holds no messages.');
      const firstMs = performance.now() - started;
      const streaming = performance.now();
      for (let number = 0; number < deltas; number++) {
        handleEvent(deltaOf(id, `word${number} `));
        rows();
      }
      return { firstMs, deltaMs: (performance.now() - streaming) / deltas };
    },
  };
}

export type Measurements = ReturnType<typeof createMeasurements>;
