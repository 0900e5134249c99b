/**
 * A complete engine host without a desktop: relay, supervised engine, event stream, chats, approvals and terminals. It is
 * leaner than the application's own host, which checks turns and keeps connectors besides.
 */
import { dirname, isAbsolute, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Health, PRODUCTION_API } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { EngineHostError } from '../errors';
import type { EngineProcess } from '../launch';
import { type EngineSupervisor, supervise } from '../supervise';
import { createApprovals, createChats, createQuestions } from './chats';
import { createCall, inFolder } from './engine-calls';
import { type BridgeEvent, createEventBridge } from './event-bridge';
import { openStream } from './event-stream';
import { launchOnce, resourcesFor } from './launch';
import type { ClientIdentity, EngineHostOptions, HostSettings, HostState, Relay } from './options';
import { pickerModels } from './package-models';
import { redact } from './redact';
import { createTaskRecords } from './task-records';
import { createTerminals } from './terminals';

export { EngineHostError } from '../errors';
export type * from './options';

export const API_VERSION = 1;

type Listener = (event: BridgeEvent) => void;

const CATALOG_TIMEOUT_MS = 15_000;
const TOOLS_CHANGED_MS = 6_000;
const SERVERS_READY_MS = 10_000;
const LOOK_MS = 100;

const ACCOUNT_MESSAGES: Record<string, string> = {
  billing: 'Your allowance is used up. Top up or upgrade to continue.',
  upgrade: 'This model is not included in your plan.',
  consent: 'Premium models need your approval before use.',
  support: 'This account needs attention. Contact Agent Vantle support.',
  'sign-in': 'Sign in to Agent Vantle again.',
};

const NOBODY: ClientIdentity = { headersFor: (_address, headers = {}) => headers, noteResponseHeaders: () => {} };
const SYSTEMS = ['win32', 'darwin', 'linux'];

const hasExited = ({ child }: EngineProcess) => child.exitCode !== null || child.signalCode !== null;

export type StandAloneHost = ReturnType<typeof createEngineHost>;

export function createEngineHost(options: EngineHostOptions) {
  for (const name of ['binary', 'dataRoot'] as const) {
    if (typeof options[name] !== 'string' || !isAbsolute(options[name])) throw new EngineHostError('invalid_argument', `${name} must be an absolute path`);
  }
  if (typeof options.account?.apiKey !== 'function') throw new EngineHostError('invalid_argument', 'account.apiKey must be a function');

  const { dataRoot, account, log = () => {}, gatewayOrigin = PRODUCTION_API, clientIdentity = NOBODY, fetchImpl, baseEnv = process.env } = options;
  const surface = options.surface === 'cli' ? 'cli' : 'desktop';
  const clientVersion = /^[0-9A-Za-z.+-]{1,32}$/.test(options.clientVersion ?? '') ? options.clientVersion! : '0.0.0';
  const resources = { ...resourcesFor(options.resourcesDir), ...options.resources };
  const stateDir = join(dataRoot, 'state', 'vantle');

  const state: HostState = {
    health: { state: 'stopped', engineVersion: null, apiVersion: API_VERSION, pid: null, restarts: 0, readyMs: null, lastError: null },
    engine: null,
    settings: {
      model: 'vantle-flash',
      mode: 'auto',
      profile: 'standard',
      externalSkills: false,
      disabledSkills: [],
      mcpServers: [],
      allowEditsInProject: false,
      allowShell: false,
      sandbox: { network: true, allowRead: [] },
      locale: 'en',
      skillsRoot: join(dirname(dataRoot), 'skills', 'active'),
      ...options.settings,
    },
  };
  let catalog = options.catalog;
  let relay: Relay | null = null;
  let supervisor: EngineSupervisor | null = null;
  let closeStream = () => {};
  /** Raised by each start and stop: a start that was overtaken must not go on. */
  let round = 0;
  const warmed = new Map<string, Promise<void>>();
  const listeners = new Set<{ type: string | null; listener: Listener }>();
  const frameWaiters = new Set<{ type: string; arrived: () => void }>();
  const watchers = new Set<() => void>();

  const health = (): Health => ({ ...state.health, pid: state.engine?.pid ?? null, readyMs: state.engine?.readyMs ?? null });

  function emit(event: BridgeEvent): void {
    for (const { type, listener } of [...listeners]) {
      if (type && type !== event.type) continue;
      try {
        listener(event);
      } catch {
        // A listener's fault is its own; the others still hear of the event.
      }
    }
  }

  function change(next: Partial<Health>): void {
    Object.assign(state.health, next);
    emit({ type: 'engine.state', sessionId: null, at: Date.now(), data: { ...health() } });
    for (const look of [...watchers]) look();
  }

  /** Resolves as soon as the condition holds; it is looked at with every change of state. */
  const until = (holds: () => boolean) =>
    new Promise<void>((resolve) => {
      const look = () => {
        if (!holds()) return;
        watchers.delete(look);
        resolve();
      };
      watchers.add(look);
      look();
    });

  const call = createCall(state);
  const tasks = createTaskRecords(stateDir, () => state.settings);

  function nextFrame(type: string, timeout: number): Promise<void> {
    return new Promise((resolve) => {
      const waiter = { type, arrived: () => {} };
      const timer = setTimeout(() => waiter.arrived(), timeout).unref();
      waiter.arrived = () => {
        clearTimeout(timer);
        frameWaiters.delete(waiter);
        resolve();
      };
      frameWaiters.add(waiter);
    });
  }

  /** Has the engine load a folder, so that the first turn there finds its skills and tools. */
  async function warmUp(folder: string): Promise<void> {
    const hasServers = state.settings.mcpServers.some(({ enabled }) => enabled !== false);
    const toolsChanged = hasServers ? nextFrame('mcp.tools.changed', TOOLS_CHANGED_MS) : null;
    await call('GET', '/api/skill', undefined, inFolder(folder)).catch(() => {});
    if (!toolsChanged) return;
    const deadline = Date.now() + SERVERS_READY_MS;
    while (Date.now() < deadline) {
      const servers = await call('GET', '/api/mcp', undefined, inFolder(folder)).catch(() => null);
      if (servers && !JSON.stringify(servers).includes('"pending"')) break;
      await sleep(LOOK_MS);
    }
    await toolsChanged;
  }
  function warm(folder: string): Promise<void> {
    const known = warmed.get(folder) ?? warmUp(folder);
    warmed.set(folder, known);
    return known;
  }

  function follow(engine: EngineProcess): void {
    closeStream();
    warmed.clear();
    const bridge = createEventBridge();
    closeStream = openStream(engine, (frame) => {
      for (const waiter of [...frameWaiters]) if (waiter.type === frame.type) waiter.arrived();
      for (const event of bridge.map(frame)) emit(event);
    });
  }

  const startRelay = () =>
    options.relay.createGateway(
      { apiKey: account.apiKey, expiresAt: () => account.expiresAt?.() ?? Number.POSITIVE_INFINITY },
      {
        origin: gatewayOrigin,
        clientIdentity,
        ...(fetchImpl && { fetchImpl }),
        onUsage: options.relay.usageLog(join(stateDir, 'usage.jsonl'), log),
        contract: {
          client: `${surface}/${clientVersion} (${SYSTEMS.includes(process.platform) ? process.platform : 'other'}; ${process.arch})`,
          taskState: tasks,
          onTerminal({ code, action }) {
            if (action === 'compact') return;
            const message = ACCOUNT_MESSAGES[action] ?? 'Agent Vantle needs your attention.';
            emit({ type: 'account.action_required', sessionId: null, at: Date.now(), data: { code, action, message } });
          },
        },
      },
    );

  async function loadCatalog(): Promise<unknown> {
    const response = await (fetchImpl ?? fetch)(`${gatewayOrigin}/v1/models`, {
      headers: { authorization: `Bearer ${account.apiKey()}`, accept: 'application/json' },
      redirect: 'error',
      signal: AbortSignal.timeout(CATALOG_TIMEOUT_MS),
    });
    if (response.ok) return response.json();
    throw new EngineHostError(response.status === 401 ? 'engine_unavailable' : 'engine_error', `Agent Vantle could not load your models (${response.status}).`);
  }

  async function launch(signal: AbortSignal): Promise<EngineProcess> {
    for (;;) {
      const { settings } = state;
      const launched = await launchOnce({ options, resources, settings, catalog, relay: relay!, stateDir, surface, clientVersion, log, signal });
      if (settings === state.settings) {
        state.health.engineVersion = launched.version;
        follow(launched.engine);
        return launched.engine;
      }
      // Whoever withdrew a right meanwhile must not be left with an engine that still has it.
      await launched.engine.stop();
    }
  }

  function watchEngine(): EngineSupervisor {
    return supervise(launch, {
      onEvent(event) {
        if (event.type === 'started') {
          state.engine = event.engine;
          change({ state: 'ready', lastError: null });
          return;
        }
        const { exit } = event;
        state.engine = null;
        const reason = exit.error && redact(exit.error);
        if (event.type === 'gave-up') change({ state: 'failed', lastError: reason || 'engine stopped repeatedly' });
        else change({ state: 'restarting', restarts: event.attempt, lastError: reason || `engine exited (${exit.code ?? exit.signal ?? 'unknown'})` });
      },
    });
  }

  async function release(): Promise<void> {
    closeStream();
    const [running, serving] = [supervisor, relay];
    supervisor = null;
    await running?.stop();
    state.engine = null;
    relay = null;
    await serving?.close();
  }

  async function stop(): Promise<void> {
    round += 1;
    await release();
    if (state.health.state !== 'stopped') change({ state: 'stopped' });
  }

  async function start(): Promise<Health> {
    if (['ready', 'starting', 'restarting'].includes(state.health.state)) return health();
    round += 1;
    const mine = round;
    const goOn = () => {
      if (mine !== round) throw new EngineHostError('engine_unavailable', 'The Agent Vantle engine did not start.');
    };
    change({ state: 'starting', lastError: null });
    try {
      // What is left of a run that gave up.
      await release();
      const started = await startRelay();
      if (mine !== round) await started.close();
      goOn();
      relay = started;
      catalog ??= await loadCatalog();
      goOn();
      supervisor = watchEngine();
      await until(() => mine !== round || state.health.state === 'ready' || state.health.state === 'failed');
      goOn();
      if (state.health.state === 'failed') throw new EngineHostError('engine_unavailable', state.health.lastError ?? 'The Agent Vantle engine did not start.');
      return health();
    } catch (error) {
      const message = redact(messageOf(error));
      if (mine === round) {
        await release().catch(() => {});
        change({ state: 'failed', lastError: message });
      }
      throw error instanceof EngineHostError ? error : new EngineHostError('engine_unavailable', message);
    }
  }

  async function configure(patch: Partial<HostSettings> = {}): Promise<Health> {
    const next = { ...state.settings, ...patch };
    if (JSON.stringify(next) === JSON.stringify(state.settings)) return health();
    // The records of tasks read the mode whenever they are asked for.
    if (Object.keys(patch).every((name) => name === 'mode')) {
      Object.assign(state.settings, patch);
      return health();
    }
    state.settings = next;
    const { engine } = state;
    if (state.health.state !== 'ready' || !engine) return health();
    await engine.stop();
    await until(
      () => (state.health.state === 'ready' && state.engine !== null && !hasExited(state.engine)) || ['failed', 'stopped'].includes(state.health.state),
    );
    return health();
  }

  function on(listener: Listener): () => void;
  function on(type: BridgeEvent['type'], listener: Listener): () => void;
  function on(first: BridgeEvent['type'] | Listener, second?: Listener): () => void {
    const entry = typeof first === 'function' ? { type: null, listener: first } : { type: first, listener: second! };
    listeners.add(entry);
    return () => void listeners.delete(entry);
  }

  return {
    apiVersion: API_VERSION,
    health,
    start,
    stop,
    configure,
    on,
    models: () => pickerModels(catalog ?? []),
    relayOrigin: () => relay?.origin ?? null,
    setConsentReference: tasks.setConsentReference,
    sessions: createChats(state, call, tasks, warm),
    approvals: createApprovals(call),
    questions: createQuestions(call),
    pty: createTerminals(state, call, baseEnv),
  };
}
