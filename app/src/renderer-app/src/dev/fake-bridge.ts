/**
 * A bridge without a main process behind it: the page runs on recorded chats, so that every view can be built, looked at
 * and tested alone. What a recording can't answer is refused, never made up.
 */
import {
  CHOICES,
  type Choices,
  ENGINE_MEMBERS,
  type EngineApi,
  type EngineEvent,
  HOST_MEMBERS,
  type HostApi,
  type RuntimeRequests,
  type VantleSettings,
  type Wrapped,
} from '@agent-vantle/contract';
import { createFakeEngine, type FakeEngine, Refusal } from './fake-engine';
import type { RecordedChat } from './fixtures/recording';

type EngineMembers = typeof ENGINE_MEMBERS;
/**
 * Every operation is optional and may answer directly or with a promise, since ask awaits either.
 */
export type EngineOperations = {
  -readonly [M in keyof EngineMembers]?: (
    ...args: Parameters<RuntimeRequests[EngineMembers[M]]>
  ) => ReturnType<RuntimeRequests[EngineMembers[M]]> | Promise<ReturnType<RuntimeRequests[EngineMembers[M]]>>;
};
type HostOperations = { -readonly [M in keyof typeof HOST_MEMBERS]?: HostApi[M] };

export interface FakeBridge {
  bridge: HostApi;
  engine: FakeEngine;
  emit(event: EngineEvent): void;
  /** The page hears nothing more, as when it is loaded anew. */
  endPage(): void;
  /** Replaces an operation, for a test or to see a failure. */
  operations: EngineOperations;
  host: HostOperations;
  /** Every engine operation asked for, oldest first. */
  calls: { name: keyof EngineMembers; args: unknown[] }[];
}

export interface FakeBridgeOptions {
  chats?: RecordedChat[];
  pace?: number;
}

const FOLDER = '/home/sam/projects/tides';

const SETTINGS: VantleSettings = {
  model: 'vantle-standard',
  ...(Object.fromEntries(Object.entries(CHOICES).map(([name, { of }]) => [name, of[0]])) as Choices),
  language: null,
  showReasoning: true,
  notifications: true,
  updateCheck: 'prompt',
  engine: 'v2',
  lastFolder: FOLDER,
  connectorApproval: {},
  spendLimit: 0,
  folderGrants: [],
  siteGrants: [],
  parallelAgents: true,
  accountMemory: true,
  shareInsights: false,
  brandDistinct: false,
};

const ACCOUNT: Awaited<ReturnType<HostApi['accountStatus']>> = {
  signedIn: true,
  email: 'sam@example.com',
  plan: { id: 'plus', name: 'Plus' },
  paid: true,
  github: null,
  renewsAt: '2026-11-04T00:00:00Z',
  providerId: 'agentvantle',
  provider: 'Agent Vantle',
  fetchedAt: null,
  stale: false,
  windows: [{ id: 'monthly', label: 'Monthly', kind: 'billing', used: 38, limit: 100, resetsAt: '2026-11-04T00:00:00Z' }],
  notices: [],
  features: [],
  images: { used: 4, limit: 40, remaining: 36, resetsAt: null },
  allowance: null,
  split: null,
  topUpDaily: null,
};

/** Messages in one page of a chat's history. */
export const PAGE = 200;

/**
 * Answers from the engine's chats and from settings that belong to this one bridge. What an
 * operation throws isn't caught here: ask turns it into a failed answer.
 */
function operationsOf(engine: FakeEngine): EngineOperations {
  let settings = SETTINGS;
  // A chat without the flag counts as not archived.
  const flags = (archived: boolean) => [...engine.chats.values()].filter(({ session }) => Boolean(session.archived) === archived);
  return {
    state: () => ({ health: { state: 'ready' }, appVersion: '0.1.0', platform: 'linux', settings }),
    listSessions: (options) => flags(options?.archived ?? false).map(({ session }) => ({ ...session })),
    // Placed as "new", the chat gets a folder of its own below the chosen one, such as
    // "/home/sam/projects/tides/New chat", while its project stays the chosen folder.
    createSession: ({ directory, name, placement, folderName }) =>
      engine.create({
        directory: placement === 'new' ? `${directory}/${folderName ?? 'New chat'}` : directory,
        project: directory,
        title: name ?? '',
        model: null,
      }),
    // Pages run backwards from the end, and the message given as "before" is not part of the page.
    // Of 450 messages the first page holds 250 to 449 and names message 250 as "earlier"; asking
    // before that one gives 50 to 249, and then 0 to 49 without an "earlier", which tells the page
    // that the beginning is reached.
    messages: (id, before) => {
      const all = engine.chatOf(id).messages;
      const end = before ? all.findIndex((message) => message.id === before) : all.length;
      const start = Math.max(0, end - PAGE);
      return structuredClone({ messages: all.slice(start, end), ...(start > 0 ? { earlier: all[start]!.id } : {}) });
    },
    prompt: (request) => {
      // Accepted doesn't mean answered: the call returns at once and whatever the engine gives
      // back is not awaited.
      engine.prompt(request);
      return { accepted: true };
    },
    // A chat without a stop function has nothing to abort, and the call passes quietly.
    abort: (id) => engine.chatOf(id).stop?.(),
    removeSession: (id) => {
      engine.chats.delete(id);
      return true;
    },
    renameSession: (id, title) => Object.assign(engine.chatOf(id).session, { title }),
    flagSession: (id, patch) => Object.assign(engine.chatOf(id).session, patch),
    moveSession: (id, directory) => Object.assign(engine.chatOf(id).session, { directory }),
    setModel: (id, model) => Object.assign(engine.chatOf(id).session, { model }),
    diff: (id) => engine.chatOf(id).changes,
    todos: (id) => engine.chatOf(id).plan,
    programs: () => [],
    steps: (id) => engine.chatOf(id).steps,
    approvals: (id) => engine.chatOf(id).approvals,
    questions: (id) => engine.chatOf(id).questions,
    // Approvals and questions end in the same settle call; the last argument tells whether they
    // were granted. Any decision other than "reject" grants.
    reply: (id, requestId, decision) => engine.settle(engine.chatOf(id), requestId, decision !== 'reject'),
    answer: (id, questionId) => engine.settle(engine.chatOf(id), questionId, true),
    dismissQuestion: (id, questionId) => engine.settle(engine.chatOf(id), questionId, false),
    undoPreview: () => ({ files: [] }),
    carryOn: (id) => engine.carryOn(id),
    undo: (id, messageId) => {
      engine.revert(id, messageId);
      return { files: [] };
    },
    setAcceptAll: (_id, on) => on,
    topicCheck: () => false,
    reportError: () => true,
    mcpStatus: () => [],
    connectors: () => [],
    skills: () => [],
    recentFolders: () => [{ path: FOLDER, openedAt: Date.now() }],
    connectedFolders: () => [{ path: FOLDER, connectedAt: Date.now(), missing: false }],
    disconnectFolder: () => true,
    pickFolder: () => FOLDER,
    folderExists: () => true,
    settings: () => settings,
    saveSettings: (patch) => {
      // Makes a new object instead of changing the old one, because the first one is the shared
      // SETTINGS that every new bridge begins with.
      settings = { ...settings, ...patch };
      return settings;
    },
    models: () => [
      { id: 'vantle-standard', label: 'Standard', note: 'Good at most things', tier: 1, supportsImages: true, availability: { available: true } },
      { id: 'vantle-deep', label: 'Deep', note: 'For hard problems', tier: 2, supportsImages: true, availability: { available: false, requiresPlan: 'Pro' } },
    ],
  };
}

export function createFakeBridge({ chats = [], pace = 30 }: FakeBridgeOptions = {}): FakeBridge {
  const listeners = new Set<(event: EngineEvent) => void>();
  // Each listener gets a copy of its own, so a page that changes an event touches neither the
  // engine's data nor what the next listener hears. Without listeners the event is lost; nothing
  // is queued.
  const emit = (event: EngineEvent) => {
    for (const listener of listeners) listener(structuredClone(event));
  };
  const engine = createFakeEngine(chats, emit, pace);
  // Handed out as it is. The ask function looks an operation up by name at each call, so one that
  // is replaced later takes effect at once.
  const operations = operationsOf(engine);
  const calls: FakeBridge['calls'] = [];
  // For subscriptions that never fire: it returns the function that would end them, as callers
  // expect one.
  const nothingToStop = () => () => undefined;

  // The one way for all engine operations. It never rejects: a missing operation and a thrown
  // error both come back as an answer with ok false.
  async function ask(name: keyof EngineMembers, args: unknown[]): Promise<Wrapped<unknown>> {
    // Noted before the lookup, so that refused and failing calls are on the list as well.
    calls.push({ name, args });
    const operation = operations[name] as ((...args: unknown[]) => unknown) | undefined;
    if (!operation) return { ok: false, error: `The recordings can't answer "${name}".` };
    try {
      // A copy, as if it had crossed between processes.
      return { ok: true, value: structuredClone(await operation(...args)) };
    } catch (error) {
      // Only a Refusal brings a code along; from other errors the page gets just the message.
      return { ok: false, error: (error as Error).message, ...(error instanceof Refusal ? { code: error.code } : {}) };
    }
  }

  // Drafts last as long as this bridge, so they can be read again after endPage.
  let kept = '';
  const host: HostOperations = {
    accountKnown: async () => ACCOUNT,
    accountStatus: async () => ACCOUNT,
    themeGet: async () => ({ appearance: 'system', sync: { state: 'off' } }),
    themeSet: async () => ({ ok: true }),
    appVersion: async () => ({ app: '0.1.0', engine: 'v2.0.0' }),
    announcementsFeed: async () => ({ items: [] }),
    connectBanner: async () => ({ ok: true, show: false }),
    keepDrafts: async (words) => {
      kept = words;
      return { ok: true };
    },
    keptDrafts: async () => kept,
    skillsList: async () => [{ name: 'pdf-report', description: 'Write a report as a PDF', enabled: true }],
    fileThumbnail: async () => null,
    fileImage: async () => null,
    openExternal: async (address) => console.info('[agent-vantle] would open', address),
  };

  // Makes one function for each name in ENGINE_MEMBERS that passes its arguments to ask. The
  // subscriptions stand after the spread, so they would win over a member of the same name.
  const engineApi = {
    ...Object.fromEntries(Object.keys(ENGINE_MEMBERS).map((name) => [name, (...args: unknown[]) => ask(name as keyof EngineMembers, args)])),
    onEvent(listener: (event: EngineEvent) => void) {
      listeners.add(listener);
      // Ends this listener's subscription only; endPage ends them all.
      return () => listeners.delete(listener);
    },
    onPty: nothingToStop,
    onApp: nothingToStop,
  } as unknown as EngineApi;

  // Being async, it rejects the promise instead of throwing at the call, so a page can handle it
  // like any failed host call.
  const refuse = (name: string) => async () => {
    throw new Error(`The recordings can't answer "${name}".`);
  };
  // The lookup happens at the call and not while the object is built. Operations that are put on
  // host afterwards, as addConnections does, are therefore found, and names without one are
  // refused.
  const hostApi = Object.fromEntries(
    Object.keys(HOST_MEMBERS).map((name) => [
      name,
      (...args: unknown[]) => ((host as Record<string, (...args: unknown[]) => unknown>)[name] ?? refuse(name))(...args),
    ]),
  );
  // What follows the spread has to stay behind it: a member of the same name would otherwise
  // answer with a refusing promise where a plain value or an unsubscribe function is expected.
  const bridge = {
    ...hostApi,
    engine: engineApi,
    platform: 'linux',
    droppedPath: () => '',
    onDeviceLogin: () => undefined,
    onUsageAlert: nothingToStop,
    onToolProgress: nothingToStop,
    onToolBackground: nothingToStop,
    onDictationProgress: nothingToStop,
    onDictationCancelled: nothingToStop,
  } as unknown as HostApi;

  // Clearing the listeners stops neither the engine nor its chats, so a page can subscribe again
  // and read on from the same state. Since operations and host are the live objects, changing them
  // changes the bridge.
  return { bridge, engine, emit, endPage: () => listeners.clear(), operations, host, calls };
}
