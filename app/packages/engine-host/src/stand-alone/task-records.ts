/** What the engine's plugin writes down about each chat's task; this host only reads it. */
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostSettings } from './options';

interface Routing {
  taskId: string;
  phase: string;
  runtimeEvidence?: object;
  taskDir?: string;
}

const MODES = ['auto', 'everyday', 'coding', 'premium'];

export type TaskRecords = ReturnType<typeof createTaskRecords>;

export function createTaskRecords(stateDir: string, settings: () => HostSettings) {
  /** The person's consent to a premium model, by chat. */
  const consents = new Map<string, string>();

  /** The name comes in with requests; as a path it could lead anywhere. */
  function fileOf(chat: string): string {
    if (!/^[\w-]{1,200}$/.test(chat)) throw new Error('not a chat');
    return join(stateDir, 'routing', `${chat}.json`);
  }

  return {
    setConsentReference(chat: string, reference?: string | null): void {
      if (reference) consents.set(chat, reference);
      else consents.delete(chat);
    },
    /** What the service is told of the task behind a request; null for a chat without one. */
    get(chat: string): object | null {
      const { mode, workRouting } = settings();
      try {
        const { taskId, phase, runtimeEvidence }: Routing = JSON.parse(readFileSync(fileOf(chat), 'utf8'));
        return {
          version: 2,
          sessionId: chat,
          taskId,
          mode: !workRouting && MODES.includes(mode) ? mode : 'auto',
          phase,
          consentReference: consents.get(chat) ?? null,
          runtimeEvidence,
        };
      } catch {
        // Most chats have no such record.
        return null;
      }
    },
    async todos(chat: string): Promise<unknown[]> {
      try {
        const { taskDir }: Routing = JSON.parse(await readFile(fileOf(chat), 'utf8'));
        const { todos } = JSON.parse(await readFile(join(taskDir!, 'todos.json'), 'utf8'));
        return Array.isArray(todos) ? todos : [];
      } catch {
        // As above.
        return [];
      }
    },
  };
}
