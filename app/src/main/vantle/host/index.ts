/** The engine host: the one object through which the main process drives the agent engine. */
import { createScopeGuard } from '../agents/scope';
import { createChildRouter, createHelperWait } from '../child-sessions';
import { CARRY_ON_NOTE } from '../harness-notes';
import { createSessionMemory } from '../memory';
import { createApprovals } from './approval';
import { approvalPermission } from './approval/rules';
import { createChats } from './chats';
import { onOwnChats } from './chats/own-chats';
import { createPlans } from './chats/plans';
import { createPrompt } from './chats/prompt';
import { createRecall } from './chats/recall';
import { createResume } from './chats/resume';
import { createStepLog } from './chats/step-log';
import { createChatTitles } from './chats/title';
import { createTurnEnds } from './chats/turn-ends';
import { createCheckHost } from './check-host';
import { createConnectors } from './connectors';
import { createCalls, loc, sessionPath } from './engine/calls';
import { createFrames } from './engine/frames';
import { createLifecycle } from './engine/lifecycle';
import { createLiveSettings } from './engine/live-settings';
import { createServiceSteps } from './engine/service-steps';
import { createSmallModel } from './engine/small-model';
import { messageOf } from './errors';
import { createEvents } from './events';
import { HIDDEN_SKILLS } from './instructions/abilities';
import { createDesignStyle } from './instructions/design-style';
import { createPrograms } from './left-running';
import { API_VERSION, type EngineHost, type HostOptions } from './options';
import { createQuestions } from './questions';
import { createRunOutput } from './run-output';
import { createPrepareSkill } from './skill-needs';
import { createHostState } from './state';
import { createSteer } from './steer';
import { createStopping } from './stopping';
import { createTerminals } from './terminals';

export type * from './options';
export { API_VERSION };

export function createRuntimeHost(options: HostOptions): EngineHost {
  const state = createHostState(options);
  const events = createEvents(state);
  const calls = createCalls(state);
  const router = createChildRouter();
  const wait = createHelperWait(router);
  const memory = createSessionMemory(() => state.settings.accountMemory !== false, state.gateway, options.account.apiKey, state.fetch);
  const live = createLiveSettings(state, calls, memory);
  const steer = createSteer(state, calls, live);
  const steps = createStepLog(state, events);
  const chats = createChats(state, calls);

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
  const connectors = createConnectors({ state, events, calls, steer, steps });
  const recall = createRecall({ state, chats, approvals, plans, steps });
  const resume = createResume({ state, router, chats, connectors, approvals, recall, steer });
  const askSmall = createSmallModel(state);
  const titles = createChatTitles(state, calls, askSmall);
  const prepareSkill = createPrepareSkill(state, steps, steer, events);
  const programs = createPrograms(calls, router, events);
  const checks = options.turnChecks?.(createCheckHost({ state, events, chats, connectors, steer, steps, prepareSkill, router, memory, askSmall }));
  const service = createServiceSteps(state, steps, steer, checks);
  const interrupt = (chat: string) => calls.call<void>('POST', sessionPath(chat, '/interrupt'), { body: {} });
  const turnEnds = createTurnEnds({ state, checks, emit: events.emit, steer, interrupt });
  const frames = createFrames({
    state,
    events,
    router,
    wait,
    guard,
    chats,
    plans,
    approvals,
    questions,
    resume,
    steer,
    prepareSkill,
    programs,
    checks,
    turnEnds,
  });
  const stopping = createStopping({ state, events, calls, frames, router });
  const leaveChanged = () => {
    // Tried again with the next message.
    Promise.all([live.permissions(), live.agentSet()]).catch((error) => state.log(`permissions: ${messageOf(error)}`));
    for (const chat of state.busy) if (router.isChild(chat)) guard.renew(chat);
    approvals.reconsider();
  };
  function setAcceptAll(chat: string, on: boolean): boolean {
    const accepts = approvals.setAcceptAll(chat, on);
    resume.noteRunning();
    return accepts;
  }
  const { steady, ...lifecycle } = createLifecycle({ state, events, calls, frames, connectors, resume, memory, stopping, leaveChanged });
  const promptAsync = createPrompt({
    state,
    calls,
    chats,
    approvals,
    connectors,
    recall,
    titles,
    plans,
    service,
    stopping,
    steady,
    live,
    designStyle: createDesignStyle(state),
    checks,
    turnEnds,
  });

  // A chat keeps its first words as its title when no better one comes.
  events.on('turn.completed', ({ sessionId }) => sessionId && void titles.generate(sessionId).catch(() => {}));

  return {
    API_VERSION,
    ...lifecycle,
    on: events.on,
    busyCount: () => state.busy.size,
    activeFolder: () => state.activeFolder,
    openFolder: (folder) => void calls.call('POST', '/api/folder/open', { body: { directory: folder } }).catch(() => undefined), // its first chat does it, too
    leaveFolder: (folder) => void calls.call('POST', '/api/folder/leave', { body: { directory: folder } }).catch(() => undefined), // they leave by themselves later
    relayOrigin: () => state.relay?.origin ?? null,
    sessions: {
      list: chats.list,
      create: (options) => steady(() => chats.create(options)),
      ...onOwnChats(state, {
        own: () => {},
        get: chats.get,
        rename: chats.rename,
        move: chats.move,
        setModel: chats.setModel,
        setAgent: chats.setAgent,
        compact: chats.compact,
        diff: chats.diff,
        promptAsync,
        runOutput: createRunOutput(calls, chats),
        programs: programs.programs,
        endProgram: programs.endProgram,
        abort: stopping.stop,
        async history(chat: string, before?: string) {
          const page = await chats.history(chat, before);
          if (!before && !page.earlier) recall.learn(chat, page.messages);
          // After the answer: a page that was loaded anew has heard nothing yet.
          if (!before) setImmediate(turnEnds.remind, chat);
          return page;
        },
        messages: chats.messages,
        todos: async (chat: string) => state.mergedPlans.get(chat) ?? plans.of(chat),
        async remove(chat: string) {
          await chats.remove(chat);
          steps.forget(chat);
          options.owners.forget(chat);
        },
        undoPreview: chats.undoPreview,
        async carryOn(chat: string) {
          if (state.busy.has(chat)) return;
          const stoppedSince = stopping.watch(chat);
          await steady(() => resume.goOn(chat, CARRY_ON_NOTE));
          if (stoppedSince()) await stopping.stop(chat);
        },
        async undo(chat: string, options: { messageId: string; keepFiles?: boolean }) {
          const undone = await chats.undo(chat, options);
          await plans.reread(chat);
          return undone;
        },
      }),
    },
    approvals: onOwnChats(state, { list: approvals.list, reply: approvals.reply, send: approvals.send, setAcceptAll }),
    questions: onOwnChats(state, { list: questions.list, reply: questions.reply, dismiss: questions.dismiss }),
    pty: createTerminals(state, calls),
    skills: {
      async list(folder) {
        const rows = await calls.data<{ id?: unknown; name?: unknown; description?: unknown }[]>('GET', '/api/skill', { query: loc(folder) });
        return (Array.isArray(rows) ? rows : [])
          .map(({ id, name, description }) => ({ id: String(id ?? ''), name: String(name ?? ''), description: String(description ?? '').slice(0, 600) }))
          .filter(({ id, name }) => !HIDDEN_SKILLS.includes(id) && !HIDDEN_SKILLS.includes(name));
      },
    },
    steps: onOwnChats(state, { list: steps.read }),
    mcp: connectors.mcp,
    topicCheck: service.topicCheck,
    voice: service.voice,
    ...onOwnChats(state, { toolReady: service.toolReady }),
  };
}
