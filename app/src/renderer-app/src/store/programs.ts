/** Programs that a chat's commands left running, such as a server that the person looks at. */
import type { RunningProgram } from '@agent-vantle/contract';
import type { Page } from './page';

export const programs = { chat: { programs: [] as RunningProgram[] } };

export function createPrograms({ onEvent, setChat, ask, fail }: Page) {
  onEvent('programs.running', ({ sessionId, data }) => {
    if (sessionId) setChat(sessionId, { programs: data.programs });
  });
  return {
    /** A page that was loaded later has not heard of them. */
    async loadPrograms(chatId: string): Promise<void> {
      const running = await ask((engine) => engine.programs(chatId)).catch(() => null); // The next change tells.
      if (running) setChat(chatId, { programs: running });
    },
    endProgram: (chatId: string, id: string): Promise<void> => ask((engine) => engine.endProgram(chatId, id)).then(() => {}, fail),
  };
}
