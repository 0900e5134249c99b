/** The host as the checks of turns see it. */

import type { ChildRouter } from '../child-sessions';
import type { SessionMemory } from '../memory';
import type { Chats } from './chats';
import type { StepLog } from './chats/step-log';
import type { Connectors } from './connectors';
import { modelMap } from './engine/configuration';
import type { AskSmall } from './engine/small-model';
import type { Events } from './events';
import type { CheckHost } from './options';
import type { PrepareSkill } from './skill-needs';
import type { HostState } from './state';
import type { Steer } from './steer';

/**
 * The Pick types keep the dependency small: of the step log, the router and the memory, one
 * function each is enough here.
 */
export interface CheckHostNeeds {
  state: HostState;
  events: Events;
  chats: Chats;
  connectors: Connectors;
  steer: Steer;
  steps: Pick<StepLog, 'log'>;
  prepareSkill: PrepareSkill;
  router: Pick<ChildRouter, 'rootOf'>;
  memory: Pick<SessionMemory, 'persona'>;
  askSmall: AskSmall;
}

export function createCheckHost({ state, events, chats, connectors, steer, steps, prepareSkill, router, memory, askSmall }: CheckHostNeeds): CheckHost {
  return {
    log: state.log,
    now: Date.now,
    // A function, so that a check gets the settings as they are when it asks. The models and the
    // relay below are read late for the same reason.
    settings: () => state.settings,
    rootOf: router.rootOf,
    isBusy: (chat) => state.busy.has(chat),
    hasTool: (name) => (state.options.builtinMcp ?? []).some(({ tools }) => tools.includes(name)),
    folder: chats.folderOf,
    history: chats.history,
    // While at least one planning helper is registered for the chat, its plan reads as empty, even
    // if one is stored.
    plan: (chat) => (state.planningHelpers.get(chat)?.size ? [] : (state.plans.get(chat) ?? [])),
    steer,
    models: () => modelMap(state.catalog, state.settings),
    profile: () => memory.persona(''),
    askSmall,
    relay: () => state.relay,
    setModel: chats.setModel,
    prepareSkill: (chat, skill) => void prepareSkill(chat, skill),
    note: steps.log,
    // Does nothing for an id without a tool kit. The words are spread last, so a field of theirs
    // named id or size would win.
    needTool(chat, id, words) {
      const kit = state.options.toolKits?.get(id);
      if (kit) events.emit({ type: 'tool.needed', sessionId: chat, at: Date.now(), data: { id, size: kit.size, ...words } });
    },
    // The sync comes first, so that the poll asks about servers that the folder already has. If
    // another poll is running or the engine isn't ready, the poll returns at once and the answer
    // is the last known state.
    async connectors(folder) {
      await connectors.syncFolder(folder);
      await connectors.poll();
      return connectors.mcp.connectors();
    },
  };
}
