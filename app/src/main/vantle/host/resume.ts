/** Remembers which chats were working, so that the next start of the application carries them on. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeAtomic } from '../../atomic-file';
import type { ChildRouter } from '../child-sessions';
import { RESUME_NOTE } from '../harness-notes';
import type { Chats } from './chats';
import type { Connectors } from './connectors';
import { messageOf } from './errors';
import type { Steer } from './notes';
import type { Plans } from './plans';
import type { HostState } from './state';

export interface Resume {
  /** Writes the list anew when the working chats have changed. */
  noteRunning(): void;
  /** The chats of the former run; an old list counts for nothing. */
  take(): string[];
  /** The list is kept until here: a run that ends before its engine is up loses nothing. */
  carryOn(chats: unknown[]): Promise<void>;
}

const FRESH_MS = 6 * 3_600_000;
const MOST_CHATS = 5;

export interface ResumeNeeds {
  state: HostState;
  router: ChildRouter;
  chats: Chats;
  connectors: Connectors;
  plans: Pick<Plans, 'of'>;
  steer: Steer;
}

export function createResume({ state, router, chats, connectors, plans, steer }: ResumeNeeds): Resume {
  const file = join(state.options.dataRoot, 'resume.json');
  let written: string | null = null;

  return {
    noteRunning() {
      const ids = [...state.busy].filter((chat) => !router.isChild(chat)).sort();
      const list = ids.join(',');
      if (list === written) return;
      written = list;
      try {
        if (ids.length) writeAtomic(file, JSON.stringify({ at: Date.now(), ids }));
        else rmSync(file, { force: true });
      } catch (error) {
        state.log(`resume list: ${messageOf(error)}`);
      }
    },
    take() {
      let stored: { at?: unknown; ids?: unknown } | null = null;
      try {
        stored = JSON.parse(readFileSync(file, 'utf8'));
      } catch {
        // No list: nothing was running.
      }
      written = null;
      const fresh = typeof stored?.at === 'number' && Date.now() - stored.at <= FRESH_MS;
      if (fresh && Array.isArray(stored?.ids)) return stored.ids.slice(0, MOST_CHATS);
      rmSync(file, { force: true });
      return [];
    },
    async carryOn(ids) {
      for (const chat of ids) {
        if (typeof chat !== 'string' || !state.options.owners.mine(chat) || state.busy.has(chat)) continue;
        try {
          const folder = await chats.folderOf(chat);
          if (folder) await connectors.syncFolder(folder);
          // Its next update would otherwise pass for a new plan.
          await plans.of(chat).catch(() => []);
          await steer(chat, RESUME_NOTE);
          state.log(`resumed after restart: ${chat}`);
        } catch (error) {
          state.log(`resume ${chat}: ${messageOf(error)}`);
        }
      }
      // Unless a chat that works by now has replaced it.
      if (written === null) rmSync(file, { force: true });
    },
  };
}
