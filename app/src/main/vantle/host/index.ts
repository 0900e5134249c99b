/** The engine host: the one object through which the main process drives the agent engine. */
import { createScopeGuard } from '../agents/scope';
import { createChildRouter, createHelperWait } from '../child-sessions';
import { createSessionMemory } from '../memory';
import { HIDDEN_SKILLS } from '../normalize';
import { approvalPermission } from './approval-policy';
import { createApprovals } from './approvals';
import { createCalls, loc, sessionPath } from './calls';
import { createChatTitles } from './chat-title';
import { createChats } from './chats';
import { createConnectors } from './connectors';
import { createDesignStyle } from './design-style';
import { checkId } from './errors';
import { createEvents } from './events';
import { createFrames } from './frames';
import { createLifecycle } from './lifecycle';
import { createSteer } from './notes';
import { API_VERSION, type EngineHost, type HostOptions } from './options';
import { createPlans } from './plans';
import { createPrompt } from './prompt';
import { createQuestions } from './questions';
import { createResume } from './resume';
import { createRunOutput } from './run-output';
import { createServiceSteps } from './service-steps';
import { createPrepareSkill } from './skill-needs';
import { createHostState } from './state';
import { createStepLog } from './step-log';
import { createStopping } from './stopping';
import { createTerminals } from './terminals';

export { EngineHostError, EngineStartError } from './errors';
export type * from './options';
export { API_VERSION };

export function createEngineHost(options: HostOptions): EngineHost {
  const state = createHostState(options);
  const events = createEvents(state);
  const calls = createCalls(state);
  const router = createChildRouter();
  const wait = createHelperWait(router);
  const steer = createSteer(state, calls);
  const steps = createStepLog(state, events);
  const chats = createChats(state, calls);
  const memory = createSessionMemory(() => state.settings.accountMemory !== false, state.gateway, options.account.apiKey, state.fetch);

  const guard = createScopeGuard({
    enabled: () => state.settings.parallelAgents === true,
    edits: () => approvalPermission(state.settings.approval).edit,
    patch: (chat, permissions) => calls.call('PATCH', sessionPath(chat), { body: { permissions } }),
    log: state.log,
  });
  events.on(guard.observe);

  const plans = createPlans(state, router, chats, events);
  const approvals = createApprovals({ state, events, calls, steer, steps, router });
  const questions = createQuestions(state, calls, steps, router);
  const connectors = createConnectors({ state, events, calls, steer, steps, router });
  const resume = createResume({ state, router, chats, connectors, plans, steer });
  const service = createServiceSteps(state, steps, steer);
  const titles = createChatTitles(state, calls);
  const prepareSkill = createPrepareSkill(state, steps);
  const frames = createFrames({ state, events, router, wait, guard, chats, plans, approvals, questions, resume, steer, prepareSkill });
  const stopping = createStopping({ state, events, calls, frames, router });
  const lifecycle = createLifecycle({ state, events, calls, frames, connectors, resume, memory, stopping });
  const promptAsync = createPrompt({
    state,
    calls,
    chats,
    approvals,
    connectors,
    titles,
    plans,
    service,
    stopping,
    designStyle: createDesignStyle(state),
  });

  // A chat keeps its first words as its title when no better one comes.
  events.on('turn.completed', ({ sessionId }) => sessionId && void titles.generate(sessionId).catch(() => {}));

  return {
    API_VERSION,
    ...lifecycle,
    on: events.on,
    busyCount: () => state.busy.size,
    activeFolder: () => state.activeFolder,
    relayOrigin: () => state.relay?.origin ?? null,
    sessions: {
      ...chats,
      async messages(chat) {
        const messages = await chats.messages(chat);
        plans.learn(chat, messages);
        return messages;
      },
      promptAsync,
      runOutput: createRunOutput(calls, chats),
      todos: async (chat) => state.mergedPlans.get(checkId(chat)) ?? plans.of(chat),
      abort: stopping.stop,
      async remove(chat) {
        await chats.remove(chat);
        steps.forget(chat);
      },
      async undo(chat, options) {
        const undone = await chats.undo(chat, options);
        await plans.reread(chat);
        return undone;
      },
    },
    approvals,
    questions,
    pty: createTerminals(state, calls),
    skills: {
      async list(folder) {
        const rows = await calls.data<{ id?: unknown; name?: unknown; description?: unknown }[]>('GET', '/api/skill', { query: loc(folder) });
        return (Array.isArray(rows) ? rows : [])
          .map(({ id, name, description }) => ({ id: String(id ?? ''), name: String(name ?? ''), description: String(description ?? '').slice(0, 600) }))
          .filter(({ id, name }) => !HIDDEN_SKILLS.includes(id) && !HIDDEN_SKILLS.includes(name));
      },
    },
    steps: { list: steps.read },
    mcp: connectors.mcp,
    topicCheck: service.topicCheck,
    voice: service.voice,
    toolReady: service.toolReady,
  };
}
