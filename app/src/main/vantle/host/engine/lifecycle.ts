/** Starts and stops the relay and the supervised engine, and brings new settings to them. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Health, HOST_ERRORS } from '@agent-vantle/contract';
import { compileCatalog } from '@agent-vantle/engine-host/configuration';
import { buildEngineEnv } from '@agent-vantle/engine-host/environment';
import { type EngineProcess, launchEngine } from '@agent-vantle/engine-host/launch';
import { type EngineSupervisor, type SupervisorEvent, supervise } from '@agent-vantle/engine-host/supervise';
import { writeAtomic } from '../../../../base/atomic-file';
import { within } from '../../../../base/time-limit';
import { isFile } from '../../../on-disk';
import type { SessionMemory } from '../../memory';
import type { Resume } from '../chats/resume';
import type { Connectors } from '../connectors';
import { EngineHostError, EngineStartError, isDiskFull, messageOf } from '../errors';
import type { Events } from '../events';
import { API_VERSION, type ConfigureResult, type EngineHost, type HostPatch } from '../options';
import { type EngineHandle, ensureFolder, type HostState } from '../state';
import type { Stopping } from '../stopping';
import type { Calls } from './calls';
import { type BuiltConfig, buildConfig } from './configuration';
import { connectEvents, type EventStream } from './event-stream';
import type { Frames } from './frames';
import { startRelay } from './relay';

const ENGINE_LINE = 'v2';
const READY_TIMEOUT_MS = 30_000;
const RESUME_DELAY_MS = 1500;
/** The chats on this computer don't wait longer for what the service knows of the person. */
const PROFILE_PATIENCE_MS = 1500;
const RESTART_DELAY_MS = 250;
const HELPER_CHECK_MS = 30_000;
/** What the person sends waits this long for settings that are just being made. */
const SETTLE_MS = 3000;
const NOT_STARTED = 'The engine could not be started.';

export interface LifecycleNeeds {
  state: HostState;
  events: Events;
  calls: Calls;
  frames: Frames;
  connectors: Connectors;
  resume: Resume;
  memory: SessionMemory;
  stopping: Stopping;
  /** The person allows more or less than before: that holds for what works now, too. */
  leaveChanged(): void;
}

export interface Lifecycle extends Pick<EngineHost, 'start' | 'stop' | 'configure' | 'health'> {
  /** Runs what must reach the engine whole: with the settings made before it, and with no restart for later ones meanwhile. */
  steady<T>(task: () => Promise<T>): Promise<T>;
}

export function createLifecycle(needs: LifecycleNeeds): Lifecycle {
  const { state, events, calls, frames, connectors, resume, memory, stopping, leaveChanged } = needs;
  const { options } = state;
  /** The latest configuration, and the one that the engine was last launched with. */
  let config: BuiltConfig | null = null;
  let launched: BuiltConfig | null = null;
  let supervisor: EngineSupervisor | null = null;
  let stream: EventStream | null = null;
  let interrupted: string[] | null = null;
  let starting: Promise<void> | null = null;
  let launching: AbortController | null = null;
  let restartPending = false;
  let underway = 0;
  let helperCheck: NodeJS.Timeout | undefined;

  // Starts, stops and settings come in any order and overlap; one at a time keeps a second engine from appearing.
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<T>(task: () => Promise<T>): Promise<T> {
    const run = last.then(task);
    last = run.catch(() => {});
    return run;
  }

  const health = (): Health => ({
    state: state.phase,
    engineVersion: state.engineVersion,
    apiVersion: API_VERSION,
    pid: state.engine?.pid ?? null,
    restarts: state.restarts,
    readyMs: state.readyMs,
    lastError: state.lastError,
  });
  const report = () => events.emit({ type: 'engine.state', at: Date.now(), data: health() });
  function enter(phase: HostState['phase']): void {
    state.phase = phase;
    report();
  }

  /** Makes what the next launch starts with from the settings as they are now. */
  function assemble(relayOrigin: string): void {
    config = buildConfig(state, relayOrigin, memory);
    state.servers = config.servers;
    const file = join(options.dataRoot, 'catalog.json');
    const catalog = JSON.stringify(compileCatalog({ models: config.models }));
    // On a full disk the chats open all the same.
    if (!isFile(file) || readFileSync(file, 'utf8') !== catalog) writeAtomic(file, catalog);
  }

  function launch(signal: AbortSignal): Promise<EngineProcess> {
    return launchEngine({
      binary: options.binary,
      line: ENGINE_LINE,
      cwd: state.settings.workDir || options.dataRoot,
      timeoutMs: READY_TIMEOUT_MS,
      signal,
      log: (chunk) => state.log(`[engine] ${chunk.trim().slice(0, 500)}`),
      env: ({ password }) => {
        // The settings may have changed while the engine was away.
        if (state.phase === 'restarting' && state.relay) assemble(state.relay.origin);
        launched = config;
        return buildEngineEnv({
          line: ENGINE_LINE,
          dataRoot: options.dataRoot,
          password,
          relayToken: state.relay?.token ?? '',
          configContent: config?.text ?? '{}',
          client: options.surface === 'cli' ? 'agentvantle-cli' : 'agentvantle-desktop',
          extra: config?.secrets,
          git: state.settings.gitEnv,
          video: state.settings.videoInput === true,
          base: { ...process.env, ...options.envOverrides },
        });
      },
    });
  }

  async function readVersion(): Promise<void> {
    // Only shown; the engine works without it.
    const info = await calls.data<{ version?: unknown }>('GET', '/api/info').catch(() => null);
    if (!info) return;
    state.engineVersion = typeof info.version === 'string' ? info.version : null;
    report();
  }

  function carryOn(engine: EngineHandle): void {
    // One that ended meanwhile leaves the work to the next.
    if (state.engine !== engine || !interrupted) return;
    void resume.carryOn(interrupted);
    interrupted = [];
  }

  function engineStarted({ url, headers, pid, readyMs }: EngineProcess): void {
    const engine = { url, headers, pid, readyMs, startedAt: Date.now() };
    state.engine = engine;
    state.readyMs = readyMs;
    state.launchServers = launched?.servers ?? {};
    connectors.engineStarted();
    stream?.close();
    stream = connectEvents(state, engine, frames.handle);
    void readVersion();
    if (interrupted?.length) setTimeout(() => carryOn(engine), RESUME_DELAY_MS).unref();
    enter('ready');
    applyPending();
  }

  function engineGone(lastError: string): void {
    state.engine = null;
    state.lastError = lastError;
    frames.engineLost();
  }

  /** Resolves when the engine first answers; what happens to it later shows in the host's state. */
  function superviseEngine(stopped: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      stopped.throwIfAborted();
      stopped.addEventListener('abort', () => reject(stopped.reason));
      const onEvent = (event: SupervisorEvent) => {
        if (event.type === 'started') {
          engineStarted(event.engine);
          resolve();
        } else if (event.type === 'restarting') {
          state.restarts = event.attempt;
          state.log(`engine stopped: ${JSON.stringify(event.exit)}, restart ${event.attempt} in ${event.delay} ms`);
          engineGone('The engine stopped and is restarting.');
          enter('restarting');
        } else {
          engineGone(NOT_STARTED);
          enter('failed');
          reject(new EngineStartError(NOT_STARTED));
        }
      };
      supervisor = supervise(launch, { onEvent });
    });
  }

  async function startNow(): Promise<void> {
    if (state.phase === 'ready') return;
    resume.freeze(false);
    interrupted ??= resume.take();
    // A former engine may be on its way back up; there must be one only.
    await stopEngine();
    state.lastError = null;
    launching = new AbortController();
    const { signal } = launching;
    enter('starting');
    try {
      ensureFolder(options.dataRoot);
      const profile = memory.refresh();
      const known = within(PROFILE_PATIENCE_MS, profile, () => {
        // What the service says later is taken up as a changed setting is.
        void profile.then(() => {
          restartPending = true;
          applyPending();
        });
      });
      state.relay ??= await startRelay(state, events);
      await known;
      assemble(state.relay.origin);
      helperCheck = setInterval(frames.wakeSilent, HELPER_CHECK_MS).unref();
      await superviseEngine(signal);
    } catch (error) {
      if (signal.aborted) {
        await stopStack();
        throw new EngineStartError(NOT_STARTED);
      }
      state.lastError = error instanceof EngineHostError ? error.message : isDiskFull(error) ? HOST_ERRORS.noSpace : NOT_STARTED;
      if (!(error instanceof EngineHostError)) state.log(`engine start: ${messageOf(error, 'failed')}`);
      // An engine that was given up has been reported already.
      if (state.phase !== 'failed') enter('failed');
      await stopStack();
      throw error instanceof EngineStartError ? error : new EngineStartError(state.lastError);
    } finally {
      launching = null;
    }
  }

  async function stopEngine(): Promise<void> {
    clearInterval(helperCheck);
    connectors.stop();
    stream?.close();
    stream = null;
    const former = supervisor;
    supervisor = null;
    state.engine = null;
    // Its process group is gone or going; nothing more can be done about it here.
    await former?.stop().catch(() => {});
  }

  async function stopStack(): Promise<void> {
    await stopEngine();
    const { relay } = state;
    state.relay = null;
    await Promise.resolve(relay?.close()).catch(() => {});
    state.busy.clear();
  }

  async function stopNow(): Promise<void> {
    await stopStack();
    if (state.phase !== 'failed') enter('stopped');
  }

  async function activeChats(): Promise<number> {
    try {
      const active = await calls.data('GET', '/api/session/active');
      return active && typeof active === 'object' ? Object.keys(active).length : 0;
    } catch {
      return state.busy.size;
    }
  }

  function take({ catalog, ...patch }: HostPatch): void {
    if (catalog !== undefined) state.catalog = catalog;
    const given = Object.entries(patch).filter(([, value]) => value !== undefined);
    if (given.length) state.settings = { ...state.settings, ...Object.fromEntries(given) };
  }

  async function restart(): Promise<void> {
    await stopEngine();
    state.busy.clear();
    enter('stopped');
    await startNow();
  }

  async function apply(): Promise<ConfigureResult> {
    if (!state.relay || state.phase !== 'ready') {
      // An engine on its way back up may have been given the former settings already.
      if (state.phase === 'restarting') restartPending = true;
      return { restarted: false };
    }
    await stopping.stopOthers();
    await memory.followAccount();
    config = buildConfig(state, state.relay.origin, memory);
    const before = state.servers;
    state.servers = config.servers;
    const live = (await connectors.applyLive(before)).length > 0;
    if (config.restartKey === launched?.restartKey) {
      restartPending = false;
      return { restarted: false, ...(live && { live }) };
    }
    if ((await activeChats()) + underway > 0) {
      restartPending = true;
      return { restarted: false, pending: true };
    }
    restartPending = false;
    // The relay stays: it may still be bringing a chat its title.
    state.comingBack = restart();
    await state.comingBack.finally(() => {
      state.comingBack = null;
    });
    return { restarted: true };
  }

  function applyPending(): void {
    if (!restartPending) return;
    setTimeout(() => {
      if (restartPending) inTurn(apply).catch((error) => state.log(`pending settings: ${messageOf(error, 'failed')}`));
    }, RESTART_DELAY_MS).unref();
  }
  for (const type of ['turn.completed', 'turn.failed', 'turn.interrupted'] as const) events.on(type, applyPending);

  return {
    health,
    async steady(task) {
      await Promise.race([last, new Promise((resolve) => setTimeout(resolve, SETTLE_MS).unref())]);
      underway += 1;
      try {
        return await task();
      } finally {
        underway -= 1;
        applyPending();
      }
    },
    start() {
      if (state.phase === 'ready') return Promise.resolve();
      starting ??= inTurn(startNow).finally(() => {
        starting = null;
      });
      return starting;
    },
    stop() {
      // A start under way gives up at once instead of keeping the stop waiting.
      launching?.abort();
      resume.freeze(true);
      // What the engine says while it ends must not look like the end of the chats' work.
      stream?.close();
      return inTurn(stopNow);
    },
    configure(patch) {
      take(patch);
      leaveChanged();
      return inTurn(apply);
    },
  };
}
