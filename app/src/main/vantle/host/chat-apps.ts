/** Which connected apps a chat may use: those that its messages named or its turns used. The engine refuses the others there. */
import { join } from 'node:path';
import type { PermissionRule } from '@agent-vantle/contract/wire';
import { createStateFile } from '../state-file';
import { type Calls, sessionPath } from './calls';
import { connectorsOf, isNamedIn } from './connector-list';
import { messageOf } from './errors';
import type { HostState } from './state';

const LONGEST_REQUEST = 4000;

export interface ChatApps {
  /** Takes in the chat's latest message and answers the ids of its apps. */
  scope(chat: string, text: string): Promise<Set<string>>;
  /** Works the apps out again, after one has come. */
  rescope(chat: string): Promise<Set<string>>;
}

function parse(stored: unknown): Record<string, string[]> | null {
  return stored && typeof stored === 'object' && !Array.isArray(stored) ? (stored as Record<string, string[]>) : null;
}

export function createChatApps(state: HostState, { call }: Calls): ChatApps {
  const stored = createStateFile<Record<string, string[]>>(join(state.options.dataRoot, 'chat-connectors.json'), { parse, empty: () => ({}) });
  const requests = new Map<string, string>();

  function remember(chat: string, apps: Set<string>): void {
    const known = stored.read()[chat] ?? [];
    if (apps.size === known.length) return;
    stored.read()[chat] = [...apps];
    try {
      stored.save();
    } catch (error) {
      state.log(`chat apps: ${messageOf(error)}`);
    }
  }

  async function rescope(chat: string): Promise<Set<string>> {
    const connectors = connectorsOf(state);
    const request = requests.get(chat) ?? '';
    const named = connectors.filter((connector) => isNamedIn(request, connector)).map(({ id }) => id);
    const apps = new Set([...(stored.read()[chat] ?? []), ...named, ...(state.usedConnectors.get(chat) ?? [])]);
    remember(chat, apps);
    // `mail_*` would shut the tools of `mail_team`, too.
    const coversOther = (id: string) => [...apps].some((app) => app.startsWith(`${id}_`));
    const closed = connectors.filter(({ id }) => !apps.has(id) && !coversOther(id));
    const permissions = closed.map(({ id }): PermissionRule => ({ action: `${id}_*`, resource: '*', effect: 'deny' }));
    try {
      await call('PATCH', sessionPath(chat), { body: { permissions } });
    } catch (error) {
      state.log(`chat apps scope: ${messageOf(error)}`);
    }
    return apps;
  }

  return {
    rescope,
    scope(chat, text) {
      requests.set(chat, text.slice(0, LONGEST_REQUEST));
      return rescope(chat);
    },
  };
}
