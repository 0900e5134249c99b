/** Programs that a chat's commands left running, such as a server: shown to the person for as long as they run. */
import type { RunningProgram } from '@agent-vantle/contract';
import type { WireShell } from '@agent-vantle/contract/wire';
import type { ChildRouter } from '../child-sessions';
import type { Calls } from './engine/calls';
import { checkId, EngineHostError } from './errors';
import type { Events } from './events';
import type { ChatOperations } from './options';

export interface Programs extends Pick<ChatOperations, 'programs' | 'endProgram'> {
  /** A command or a turn has ended, and may have left or taken something. */
  look(): void;
}

/** They also end by themselves. */
const LOOK_AGAIN_MS = 5000;

export function createPrograms({ call, data }: Calls, router: ChildRouter, { emit }: Events): Programs {
  /** Chat to the programs that the window knows of. */
  let shown = new Map<string, RunningProgram[]>();
  let timer: NodeJS.Timeout | undefined;
  let looking = false;

  async function all(): Promise<Map<string, RunningProgram[]>> {
    const rows = await data<WireShell[]>('GET', '/api/shell');
    const lasting = (Array.isArray(rows) ? rows : []).filter((row) => row.lasting);
    const found = new Map<string, RunningProgram[]>();
    for (const { id, command, metadata, time } of lasting) {
      const chat = router.rootOf(metadata.sessionID);
      found.set(chat, [...(found.get(chat) ?? []), { id, command, startedAt: time.started }]);
    }
    return found;
  }

  async function look(): Promise<void> {
    if (looking) return;
    looking = true;
    clearTimeout(timer);
    // Without an engine nothing runs.
    const now = await all().catch(() => new Map<string, RunningProgram[]>());
    const before = shown;
    shown = now;
    looking = false;
    for (const chat of new Set([...before.keys(), ...now.keys()])) {
      const programs = now.get(chat) ?? [];
      if (JSON.stringify(programs) !== JSON.stringify(before.get(chat) ?? [])) {
        emit({ type: 'programs.running', sessionId: chat, at: Date.now(), data: { programs } });
      }
    }
    if (now.size) timer = setTimeout(() => void look(), LOOK_AGAIN_MS).unref();
  }

  return {
    look: () => void look(),
    programs: async (chat) => (await all()).get(chat) ?? [],
    async endProgram(chat, id) {
      if (!(await all()).get(chat)?.some((program) => program.id === id)) throw new EngineHostError('not_found', 'That program has already ended.');
      await call('DELETE', `/api/shell/${encodeURIComponent(checkId(id, 'program'))}`);
      await look();
    },
  };
}
