/**
 * Brings the running engine what the person chose since it was started: what the agents may do, and whether one of them
 * works or a team. A restart would keep the choice waiting for every chat that works, and end the programs they left running.
 */
import type { SessionMemory } from '../../memory';
import type { EngineHandle, HostState } from '../state';
import type { Calls } from './calls';
import { agentsFor, permissionsOf } from './configuration';

const TEAM = 'team';

export interface LiveSettings {
  permissions(): Promise<void>;
  /** Makes sure that the engine knows the chosen agents, and names their set: null for the single agent's. */
  agentSet(): Promise<typeof TEAM | null>;
}

export function createLiveSettings(state: HostState, { call }: Calls, memory: SessionMemory): LiveSettings {
  /** Sends what `make` gives when the engine has something else; one after another, so that the latest choice stays. */
  function keeper(path: string, make: () => object): () => Promise<void> {
    let holder: EngineHandle | null = null;
    let given = '';
    let last: Promise<void> = Promise.resolve();
    async function bring(): Promise<void> {
      const { engine } = state;
      const body = make();
      const text = JSON.stringify(body);
      if (!engine || (engine === holder && text === given)) return;
      await call('PUT', path, { body });
      holder = engine;
      given = text;
    }
    return () => {
      const bringing = last.then(bring);
      last = bringing.catch(() => {});
      return bringing;
    };
  }

  const team = keeper(`/api/agent-set/${TEAM}`, () => ({ agents: agentsFor(state, memory, TEAM) }));
  return {
    permissions: keeper('/api/permission', () => ({ permission: permissionsOf(state) })),
    async agentSet() {
      if (state.settings.agentsMode !== TEAM) return null;
      await team();
      return TEAM;
    },
  };
}
