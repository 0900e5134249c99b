/**
 * Keeps every folder that the engine serves in step with the current tool servers. The engine runs a set of servers
 * for each folder, and a running one is told only what changed.
 */
import { type Calls, loc } from '../engine/calls';
import { messageOf } from '../errors';
import type { HostState, ServerMap } from '../state';
import { changedServers } from './tool-servers';

/** The engine's default location. */
export const DEFAULT_LOCATION = '';
const CONNECT_TIMEOUT_MS = 20_000;

export interface ServerSync {
  /** Brings the folder's servers up to date and answers the ids that changed. */
  sync(folder: string): Promise<string[]>;
  connect(id: string, folder: string): Promise<void>;
  disconnect(id: string, folder: string): Promise<void>;
  /** The default location and every chat folder in use. */
  folders(): string[];
  /** A fresh engine has in every folder what it was started with. */
  reset(): void;
}

export function createServerSync(state: HostState, { call }: Calls, onAdding: (id: string, at: number) => void): ServerSync {
  const perFolder = new Map<string, ServerMap>();
  const path = (id: string, step = '') => `/api/experimental/mcp/${encodeURIComponent(id)}${step}`;

  async function remove(id: string, folder: string): Promise<void> {
    try {
      await call('DELETE', path(id), { query: loc(folder) });
    } catch (error) {
      state.log(`connector ${id}: remove failed (${messageOf(error)})`);
    }
  }

  async function add(id: string, folder: string, config: ServerMap[string]): Promise<void> {
    const started = Date.now();
    onAdding(id, started);
    try {
      await call('PUT', path(id), { query: loc(folder), body: { config }, timeoutMs: CONNECT_TIMEOUT_MS });
      state.log(`connector ${id}: added to the running engine in ${Date.now() - started} ms${folder ? '' : ' (default location)'}`);
    } catch (error) {
      state.log(`connector ${id}: could not be added (${messageOf(error)})`);
    }
  }

  return {
    folders: () => [...new Set([DEFAULT_LOCATION, ...state.folders.values()])],
    reset: () => perFolder.clear(),
    async sync(folder) {
      if (!state.engine) return [];
      const before = perFolder.get(folder) ?? state.launchServers;
      const now = state.servers;
      const changed = changedServers(before, now);
      // Noted first, so that a second prompt to the folder doesn't add the same servers again.
      perFolder.set(folder, now);
      for (const id of changed) {
        const config = now[id];
        if (before[id]) await remove(id, folder);
        if (config) await add(id, folder, config);
      }
      return changed;
    },
    async connect(id, folder) {
      await call('POST', path(id, '/connect'), { query: loc(folder), timeoutMs: CONNECT_TIMEOUT_MS });
    },
    async disconnect(id, folder) {
      await call('POST', path(id, '/disconnect'), { query: loc(folder) });
    },
  };
}
