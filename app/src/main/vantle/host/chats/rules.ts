/**
 * What a single chat may do, on top of the rules for all: connected apps work only where a message named them or a turn
 * used them.
 */
import { join } from 'node:path';
import type { PermissionRule } from '@agent-vantle/contract/wire';
import { createStateFile } from '../../state-file';
import { connectorsOf, isNamedIn } from '../connectors/list';
import { type Calls, sessionPath } from '../engine/calls';
import { messageOf } from '../errors';
import { type HostState, RecentMap } from '../state';

const LONGEST_REQUEST = 4000;

export interface ChatRules {
  /** Takes in the chat's latest message and answers the ids of its apps. */
  scope(chat: string, text: string): Promise<Set<string>>;
  /** Works the rules out again: an app has come, or work is about to begin. */
  rescope(chat: string): Promise<Set<string>>;
  forget(chat: string): void;
}

function parse(stored: unknown): Record<string, string[]> | null {
  return stored && typeof stored === 'object' && !Array.isArray(stored) ? (stored as Record<string, string[]>) : null;
}

export function createChatRules(state: HostState, { call }: Calls): ChatRules {
  const stored = createStateFile<Record<string, string[]>>(join(state.options.dataRoot, 'chat-connectors.json'), { parse, empty: () => ({}) });
  const requests = new Map<string, string>();
  /** What the engine has of each chat, as text. */
  const written = new RecentMap<string, string>(500);

  function save(): void {
    try {
      stored.save();
    } catch (error) {
      state.log(`chat apps: ${messageOf(error)}`);
    }
  }

  function remember(chat: string, apps: Set<string>): void {
    const known = stored.read()[chat] ?? [];
    if (apps.size === known.length) return;
    stored.read()[chat] = [...apps];
    save();
  }

  async function write(chat: string, apps: Set<string>): Promise<void> {
    // `mail_*` would shut the tools of `mail_team`, too.
    const coversOther = (id: string) => [...apps].some((app) => app.startsWith(`${id}_`));
    const closed = connectorsOf(state).filter(({ id }) => !apps.has(id) && !coversOther(id));
    const permissions = closed.map(({ id }): PermissionRule => ({ action: `${id}_*`, resource: '*', effect: 'deny' }));
    const text = JSON.stringify(permissions);
    if (written.get(chat) === text) return;
    await call('PATCH', sessionPath(chat), { body: { permissions } });
    written.set(chat, text);
  }

  async function rescope(chat: string): Promise<Set<string>> {
    const request = requests.get(chat) ?? '';
    const named = connectorsOf(state).filter((connector) => isNamedIn(request, connector));
    const apps = new Set([...(stored.read()[chat] ?? []), ...named.map(({ id }) => id), ...(state.usedConnectors.get(chat) ?? [])]);
    remember(chat, apps);
    try {
      await write(chat, apps);
    } catch (error) {
      state.log(`chat rules: ${messageOf(error)}`);
    }
    return apps;
  }

  return {
    rescope,
    forget(chat) {
      requests.delete(chat);
      if (!Object.hasOwn(stored.read(), chat)) return;
      delete stored.read()[chat];
      save();
    },
    scope(chat, text) {
      requests.set(chat, text.slice(0, LONGEST_REQUEST));
      return rescope(chat);
    },
  };
}
