/** Remembers which chats were working, so that the next start of the application carries them on. */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { listOf, record, text } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../../../../base/atomic-file';
import type { ChildRouter } from '../../child-sessions';
import { RESUME_NOTE } from '../../harness-notes';
import type { Approvals } from '../approval';
import type { Connectors } from '../connectors';
import { messageOf } from '../errors';
import type { HostState } from '../state';
import type { Steer } from '../steer';
import type { Chats } from '.';
import type { Recall } from './recall';

export interface Resume {
  /** Writes the list anew when the working chats have changed. */
  noteRunning(): void;
  /** The application ends: what works now is for the next run. */
  freeze(frozen: boolean): void;
  /** The chats of the former run; an old list counts for nothing. */
  take(): string[];
  /** The list is kept until here: a run that ends before its engine is up loses nothing. */
  carryOn(chats: unknown[]): Promise<void>;
  /** Has the agent go on with a task that was cut off. */
  goOn(chat: string, note: string): Promise<void>;
}

const FRESH_MS = 6 * 3_600_000;
const MOST_CHATS = 5;

export interface ResumeNeeds {
  state: HostState;
  router: ChildRouter;
  chats: Pick<Chats, 'folderOf' | 'latest'>;
  connectors: Pick<Connectors, 'syncFolder'>;
  approvals: Pick<Approvals, 'acceptsAll' | 'setAcceptAll'>;
  recall: Pick<Recall, 'chat'>;
  steer: Steer;
}

const texts = listOf((entry) => text(entry, 200), 200);

export function createResume({ state, router, chats, connectors, approvals, recall, steer }: ResumeNeeds): Resume {
  const file = join(state.options.dataRoot, 'resume.json');
  let written: string | null = null;
  let accepting: string[] = [];
  let frozen = false;

  /** Whether the chat still stands where its work was cut off: meanwhile the person may have undone it. */
  async function isCutOff(chat: string): Promise<boolean> {
    const last = (await chats.latest(chat)).findLast(({ role }) => role !== 'user');
    return last?.role === 'system' && last.kind === 'interrupted';
  }

  async function goOn(chat: string, note: string): Promise<void> {
    const folder = await chats.folderOf(chat);
    if (folder) await connectors.syncFolder(folder);
    // Its next update would otherwise pass for a new plan, and its steps be asked for again.
    await recall.chat(chat);
    await steer(chat, note);
  }

  return {
    goOn,
    noteRunning() {
      if (frozen) return;
      const ids = [...state.busy].filter((chat) => !router.isChild(chat)).sort();
      const list = { ids, acceptAll: ids.filter(approvals.acceptsAll) };
      const text = JSON.stringify(list);
      if (text === written) return;
      written = text;
      try {
        if (ids.length) writeAtomic(file, JSON.stringify({ at: Date.now(), ...list }));
        else rmSync(file, { force: true });
      } catch (error) {
        state.log(`resume list: ${messageOf(error)}`);
      }
    },
    freeze(now) {
      frozen = now;
    },
    take() {
      let stored: Record<string, unknown> = {};
      try {
        stored = record(JSON.parse(readFileSync(file, 'utf8')));
      } catch {
        // No list: nothing was running.
      }
      written = null;
      accepting = texts(stored.acceptAll);
      const fresh = typeof stored.at === 'number' && Date.now() - stored.at <= FRESH_MS;
      const ids = fresh ? texts(stored.ids).slice(0, MOST_CHATS) : [];
      if (!ids.length) rmSync(file, { force: true });
      return ids;
    },
    async carryOn(ids) {
      for (const chat of ids) {
        if (typeof chat !== 'string' || !state.options.owners.mine(chat) || state.busy.has(chat)) continue;
        try {
          if (!(await isCutOff(chat))) continue;
          if (accepting.includes(chat)) approvals.setAcceptAll(chat, true);
          await goOn(chat, RESUME_NOTE);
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
