/** Measurements inside the page, driven by the bench. */
import type { EngineEvent } from '@agent-vantle/contract';
import { chatOf, getState, handleEvent, loadEarlier, newChat, openSession } from '../store';
import { createRowBuilder } from '../thread';
import type { RecordedChat } from './fixtures/recording';

const OPTIONS = { showReasoning: true, labels: { stopped: 'Stopped.', cutOff: 'Cut off.', failed: 'Failed.', resumed: 'Resumed.' } };

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

export function createMeasurements(chats: RecordedChat[]) {
  const idOf = (title: string) => chats.find(({ session }) => session.title === title)!.session.id;
  const emit = (sessionId: string, type: string, data: object) => handleEvent({ type, sessionId, at: Date.now(), data } as EngineEvent);
  const say = (title: string, delta: string) => emit(idOf(title), 'turn.delta', { messageId: 'msg_measured', kind: 'text', ordinal: 0, delta });

  return {
    /** Opens a chat; answers when its first rows are drawn, or null when the page draws none. */
    async open(title: string): Promise<number | null> {
      newChat();
      await frame();
      const started = performance.now();
      void openSession(idOf(title));
      for (let frames = 0; frames < 300; frames++) {
        if (document.querySelector('[data-row], .av-activity')) return performance.now() - started;
        await frame();
      }
      return null;
    },
    /** Reads the open chat back to its first message, and waits until it is all drawn. */
    async whole(title: string): Promise<void> {
      while (chatOf(getState(), idOf(title)).earlier) await loadEarlier(idOf(title));
      for (let undrawn = true; undrawn; await frame()) undrawn = document.querySelector('.av-thread__stretch:empty') !== null;
    },
    /** Streams into the open chat with time to draw between the deltas. */
    async stream(title: string, deltas: number): Promise<void> {
      emit(idOf(title), 'turn.started', {});
      for (let number = 0; number < deltas; number++) {
        say(title, `word${number} `);
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    },
    /** Lets one piece of an answer arrive in the open chat. */
    say,
    /** The store and the row model alone, without any view. */
    model(title: string, deltas: number): { firstMs: number; deltaMs: number } {
      const build = createRowBuilder();
      const rows = () => build(chatOf(getState(), idOf(title)).messages, chatOf(getState(), idOf(title)).live, OPTIONS);
      const started = performance.now();
      if (rows().length === 0) throw new Error('The chat holds no messages.');
      const firstMs = performance.now() - started;
      const streaming = performance.now();
      for (let number = 0; number < deltas; number++) {
        say(title, `word${number} `);
        rows();
      }
      return { firstMs, deltaMs: (performance.now() - streaming) / deltas };
    },
  };
}

export type Measurements = ReturnType<typeof createMeasurements>;
