/** Watches the person's connected apps in the running engine: their state, their tools, and another try when one fails. */
import type { ConnectorView } from '@agent-vantle/contract';
import type { WireMcpStatus } from '@agent-vantle/contract/wire';
import type { StepLog } from '../chats/step-log';
import { type Calls, loc, sessionPath } from '../engine/calls';
import { messageOf, refuse } from '../errors';
import type { Events } from '../events';
import { abilitiesOf } from '../instructions/abilities';
import type { ConnectorOperations } from '../options';
import { createBuiltinServers, isBuiltin } from '../servers/builtin-servers';
import { createServerSync, DEFAULT_LOCATION } from '../servers/server-sync';
import { changedServers } from '../servers/tool-servers';
import { type HostState, RecentMap, type ServerMap } from '../state';
import type { Steer } from '../steer';
import { type Connector, connectorNamed, connectorsOf, isNamedIn, isUserServer } from './list';
import { createConnectorNews } from './news';
import { appsNote } from './notes';

/**
 * What is known of one connector. An id without an entry is treated as starting; built-in servers
 * have no entry here.
 */
interface Connection {
  status: 'starting' | 'connected' | 'failed';
  error: string | null;
  /**
   * Null as long as the list isn't known; an empty list means that the app is connected but offers
   * nothing, which the view shows as no-tools.
   */
  tools: string[] | null;
  /** Retries since it was last connected. */
  attempt: number;
  startedAt: number;
  /** When the state last changed. */
  at: number;
  /**
   * The pending timer. It also tells that a retry is already planned and makes the view say
   * retrying, so it must be cleared when the timer fires or is cancelled.
   */
  retry?: NodeJS.Timeout;
  /**
   * Outranks the status in the view and blocks retries, until a reconnect by the person or a
   * changed configuration clears it.
   */
  expired?: boolean;
  /** It failed or expired and has not been connected since, whatever was tried meanwhile. */
  lost?: boolean;
}

export interface Connectors {
  mcp: ConnectorOperations;
  /** Gives the folder's engine location the current servers. */
  syncFolder(folder: string | null): Promise<void>;
  /** Before a prompt: waits a moment for apps that are starting, logs them once, and answers what the agent is told. */
  prepareChat(chat: string, folder: string | null, text: string): Promise<string>;
  /** Brings changed servers to the running engine. */
  applyLive(before: ServerMap): Promise<string[]>;
  engineStarted(): void;
  stop(): void;
  poll(): Promise<void>;
}

const LONGEST_ERROR = 300;
const MOST_TOOLS = 500;
const POLL_MS = 3000;
const JUST_CONNECTED_MS = 1500;
const SETTLE_MS = { first: 3000, later: 1000 };
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const NOT_SET_UP = 'That connector is not set up.';

export interface ConnectorNeeds {
  state: HostState;
  events: Events;
  calls: Calls;
  steer: Steer;
  steps: StepLog;
}

export function createConnectors({ state, events, calls, steer, steps }: ConnectorNeeds): Connectors {
  const { options } = state;
  const connections = new Map<string, Connection>();
  // The location that polls ask about: the folder of the latest prompt that had one.
  let pollFolder = DEFAULT_LOCATION;
  let polling = false;
  let timer: NodeJS.Timeout | undefined;

  // Back to starting, so that the next connected report counts as a change in note() and loads the
  // tools again. The marks for lost and expired stay.
  const servers = createServerSync(state, calls, (id, at) => {
    const known = connections.get(id);
    if (known) Object.assign(known, { status: 'starting', tools: null, startedAt: at, at });
  });
  const builtin = createBuiltinServers(state, servers);
  // The names with the connector's id in front: "send" of "mail" becomes "mail_send". Null while
  // the list is unknown.
  const toolsOf = (id: string) => connections.get(id)?.tools?.map((tool) => `${id}_${tool}`) ?? null;
  /** The latest message of each chat that has had one since the application started. */
  const asked = new RecentMap<string, string>(500);
  const names = (chat: string, id: string) => isNamedIn(asked.get(chat) ?? '', connectorNamed(options, id));
  const news = createConnectorNews({ state, steer, steps, names, toolsOf });
  const entryOf = (id: string) => state.settings.mcpServers.find((entry) => entry?.id === id);

  function view({ id, app, name }: Connector): ConnectorView {
    const known = connections.get(id);
    // The order matters: expired wins over whatever the engine reports, and only a known, empty
    // list turns connected into no-tools.
    const status = !known ? 'starting' : known.expired ? 'expired' : known.status === 'connected' && known.tools?.length === 0 ? 'no-tools' : known.status;
    return { id, app, name, status, error: known?.error ?? null, tools: toolsOf(id), retrying: !!known?.retry, since: known?.at ?? null };
  }
  const views = () => connectorsOf(state).map(view);
  const viewOf = (id: string) => views().find((entry) => entry.id === id) ?? null;
  const publish = () => events.emit({ type: 'connectors.state', at: Date.now(), data: { connectors: views() } });

  // Counts from the engine's start where there is one, so the log tells how long the connector
  // took since then.
  function fresh(): Connection {
    const now = Date.now();
    return { status: 'starting', error: null, tools: null, attempt: 0, startedAt: state.engine?.startedAt ?? now, at: now };
  }

  // Clearing the field matters as much as stopping the timer: scheduleRetry() plans nothing while
  // it is set.
  function cancelRetry(known: Connection | undefined): void {
    clearTimeout(known?.retry);
    if (known) known.retry = undefined;
  }

  function forget(id: string): void {
    cancelRetry(connections.get(id));
    connections.delete(id);
  }

  // Asks for the tools through the host's own check and not through the engine. A failure is
  // logged and leaves the earlier list in place.
  async function loadTools(id: string): Promise<void> {
    const entry = entryOf(id);
    if (!options.listTools || !entry) return;
    const started = Date.now();
    const answer = await options.listTools(entry).catch((error) => ({ ok: false, error: messageOf(error), tools: undefined }));
    // Looked up only after the wait, since the connector may have been removed meanwhile; its
    // tools are then logged but not kept.
    const known = connections.get(id);
    if (!answer.ok) state.log(`connector ${id}: tool list failed (${answer.error ?? 'error'})`);
    else {
      const tools = (answer.tools ?? []).slice(0, MOST_TOOLS).map(String);
      if (known) known.tools = tools;
      const summary = tools.length ? `${tools.length} tools in ${Date.now() - started} ms: ${tools.slice(0, 40).join(', ')}` : 'connected, no tools available';
      state.log(`connector ${id}: ${summary}`);
    }
    publish();
  }

  /** One place after another: a local program that starts in all of them at once would be slow in each. */
  async function everywhere(step: (folder: string) => Promise<void>): Promise<void> {
    // A folder where it fails shows as the connector's state at the next poll.
    for (const folder of servers.folders()) await step(folder).catch(() => {});
  }

  // One retry: connects in each folder in turn, polls for the result, and plans the next try if it
  // is still not connected.
  async function tryAgain(id: string): Promise<void> {
    const known = connections.get(id);
    if (!known) return;
    known.retry = undefined;
    // Things may have changed while the timer ran: the engine gone, the server removed, the
    // connection back or the sign-in expired.
    if (!state.engine || !state.servers[id] || known.status === 'connected' || known.expired) return;
    known.attempt += 1;
    state.log(`connector ${id}: reconnecting (attempt ${known.attempt})`);
    await everywhere((folder) => servers.connect(id, folder));
    await poll();
    // Needed because a poll that finds the same failure with the same error changes nothing in
    // note() and so plans no retry. If the poll did plan one, this call does nothing.
    if (connections.get(id)?.status !== 'connected') scheduleRetry(id);
  }

  function scheduleRetry(id: string): void {
    const known = connections.get(id);
    if (!known || known.retry || known.expired) return;
    // Attempts 0, 1, 2 and 3 give 2, 4, 8 and 16 seconds; from 4 on the result is 32, capped at
    // 30.
    const delay = Math.min(2000 * 2 ** Math.min(known.attempt, 4), 30_000);
    // Unref, so that a waiting retry doesn't keep the process running.
    known.retry = setTimeout(() => void tryAgain(id), delay).unref();
    publish();
  }

  // Takes in one polled state. Only a change of status or error goes further: to the log, the
  // tools or a retry, the chats and the window.
  function note(id: string, status: 'connected' | 'failed', error: string | null): void {
    const known = connections.get(id) ?? fresh();
    // Has to be read before the entry is stored. Null marks a connector seen for the first time,
    // which never equals a status, so the first report always passes the check below.
    const before = connections.has(id) ? known.status : null;
    connections.set(id, known);
    if (before === status && known.error === error) return;
    Object.assign(known, { status, error, at: Date.now() });
    const reason = error ? ` (${error.slice(0, 200)})` : '';
    state.log(`connector ${id}: ${before ?? 'starting'} -> ${status} after ${Date.now() - known.startedAt} ms${reason}`);
    if (status === 'connected') {
      cancelRetry(known);
      known.attempt = 0;
      // Not awaited, so that a slow tool list doesn't hold up the poll; it publishes again when it
      // is done.
      void loadTools(id);
      // The engine may hold the connection of an app whose sign-in has expired; that one is not back.
      if (known.lost && !known.expired) {
        known.lost = false;
        news.announce(id, 'reconnected', null);
      }
    } else {
      // Also set when the very first connection fails, so a later success is announced as
      // reconnected.
      known.lost = true;
      scheduleRetry(id);
      // Only a connector that was connected just before counts as disconnected. One that fails
      // while starting, as after a new attempt, has failed.
      news.announce(id, known.expired ? 'expired' : before === 'connected' ? 'disconnected' : 'failed', error);
    }
    publish();
  }

  // Asks the engine for its servers at one location. Besides answering, it passes the state of
  // built-in servers on to their own handling, which a poll therefore does too. A failed request
  // rejects here.
  async function status(folder?: string): ReturnType<ConnectorOperations['status']> {
    const rows = await calls.data<WireMcpStatus[]>('GET', '/api/mcp', { query: loc(folder) });
    const found = (Array.isArray(rows) ? rows : []).map(({ name, status: reported }) => ({
      name,
      status: reported?.status ?? 'unknown',
      ...(reported?.error && { error: String(reported.error).slice(0, LONGEST_ERROR) }),
    }));
    for (const { name, status: reported } of found) {
      if (!isBuiltin(name)) continue;
      if (reported === 'failed') builtin.failed(name, folder ?? DEFAULT_LOCATION);
      if (reported === 'connected') builtin.connected(name);
    }
    return found;
  }

  async function poll(): Promise<void> {
    // Polls don't overlap: a second caller returns at once without fresh states, which is why the
    // waiting functions below poll in a loop.
    if (polling || state.phase !== 'ready') return;
    polling = true;
    try {
      const ids = new Set(connectorsOf(state).map(({ id }) => id));
      for (const server of await status(pollFolder)) {
        // A pending server is left as it was; without an entry it goes on counting as starting.
        if (!ids.has(server.name) || server.status === 'pending') continue;
        if (server.status === 'connected') note(server.name, 'connected', null);
        else note(server.name, 'failed', server.error ?? server.status);
      }
      // Connectors that are no longer configured lose their entry and their timer here.
      const gone = [...connections.keys()].filter((id) => !ids.has(id));
      gone.forEach(forget);
      if (gone.length) publish();
    } catch {
      // The engine is busy or restarting; the next poll comes in seconds.
    } finally {
      polling = false;
    }
  }

  // Whether waiting could still change the picture. A failed connector is settled. A connected one
  // isn't until its tools are known, where they can be listed, and until it has been connected for
  // 1500 ms.
  function unsettled(): boolean {
    return connectorsOf(state).some(({ id }) => {
      const known = connections.get(id);
      if (!known || known.status === 'starting') return true;
      return known.status === 'connected' && ((!known.tools && !!options.listTools) || Date.now() - known.at < JUST_CONNECTED_MS);
    });
  }

  // Polls at once and then every 250 ms until nothing is unsettled or the time is up. The limit is
  // checked between rounds, so a poll in progress is not cut short.
  async function settle(ms: number): Promise<void> {
    for (const until = Date.now() + ms; Date.now() < until; await sleep(250)) {
      await poll();
      if (!unsettled()) return;
    }
  }

  /** What the chat had to work with when it began, once in its steps. */
  function logApps(chat: string): void {
    // Each connector lands in one of three groups: connected, connected without tools, or the rest
    // with a reason. The tool count is null while the list isn't known.
    const all = views();
    const name = ({ id, name: shown }: ConnectorView) => ({ id, name: shown });
    steps.log(chat, {
      kind: 'connectors',
      loaded: all.filter((entry) => entry.status === 'connected').map((entry) => ({ ...name(entry), tools: entry.tools?.length ?? null })),
      empty: all.filter((entry) => entry.status === 'no-tools').map(name),
      failed: all
        .filter((entry) => !['connected', 'no-tools'].includes(entry.status))
        .map((entry) => ({
          ...name(entry),
          reason: entry.status === 'expired' ? 'sign-in expired' : entry.status === 'starting' ? 'still starting' : (entry.error ?? 'failed'),
        })),
    });
  }

  async function syncFolder(folder: string | null): Promise<void> {
    await servers.sync(folder ?? DEFAULT_LOCATION);
  }

  /** Gives starting connectors up to five seconds to show what becomes of them. */
  async function watchStart(ids: string[]): Promise<void> {
    // An id without an entry doesn't count as starting here, unlike in the view, so callers must
    // store the entry first or the wait ends at once.
    const starting = () => ids.some((id) => connections.get(id)?.status === 'starting');
    // Twenty rounds of 250 ms make the five seconds, not counting the time that the polls take.
    for (let count = 0; count < 20 && starting(); count += 1) {
      await poll();
      if (starting()) await sleep(250);
    }
  }

  // Tells of new or changed connectors that made it. note() is silent about their success, because
  // applyLive() has cleared the lost mark; failures are announced there.
  async function announceConnected(ids: string[]): Promise<void> {
    await watchStart(ids);
    for (const id of ids) if (connections.get(id)?.status === 'connected') news.announce(id, 'connected', null);
  }

  return {
    poll,
    syncFolder,
    async prepareChat(chat, folder, text) {
      if (folder) {
        // Set before the wait below, so that its polls ask about the folder that this prompt runs
        // in.
        pollFolder = folder;
        await syncFolder(folder);
      }
      const connectors = connectorsOf(state);
      const log = steps.read(chat);
      // A chat without steps is taken for a new one and may wait up to three seconds, a later
      // prompt up to one.
      if (connectors.length) await settle(log.length ? SETTLE_MS.later : SETTLE_MS.first);
      if (!log.some(({ kind }) => kind === 'connectors')) logApps(chat);
      // Earlier versions closed a chat to the apps that nobody had named in it.
      if (!asked.has(chat)) await calls.call('PATCH', sessionPath(chat), { body: { permissions: [] } });
      // Stored after the check for a first message and before the note is written, since the note
      // looks up in this text which connectors are named.
      asked.set(chat, text);
      return connectors.length ? appsNote(views(), connectors, (id) => names(chat, id), abilitiesOf(state)) : '';
    },
    // Compares the earlier servers with those in the state, which must hold the new ones by now.
    // Removed connectors are forgotten; new and changed ones start over, free of an old expiry.
    // Answers the changed ids, built-in servers included.
    async applyLive(before) {
      const changed = changedServers(before, state.servers);
      if (!changed.length) return changed;
      state.log(`MCP change applied live: ${changed.join(', ')}`);
      for (const folder of servers.folders()) await servers.sync(folder);
      const own = changed.filter((id) => isUserServer(options, id));
      for (const id of own.filter((changedId) => !state.servers[changedId])) {
        forget(id);
        news.announce(id, 'removed', null);
      }
      const restarted = own.filter((id) => state.servers[id]);
      for (const id of restarted) {
        const known = connections.get(id) ?? fresh();
        // A retry planned for the old configuration must not run against the new one.
        cancelRetry(known);
        connections.set(
          id,
          Object.assign(known, { status: 'starting', error: null, tools: null, expired: false, lost: false, startedAt: Date.now(), at: Date.now() }),
        );
      }
      publish();
      // Not awaited: the caller gets its answer without the wait of up to five seconds.
      void announceConnected(restarted);
      return changed;
    },
    engineStarted() {
      // Ends the polling of an earlier start, or two intervals would run side by side.
      clearInterval(timer);
      timer = setInterval(() => void poll(), POLL_MS).unref();
      servers.reset();
      // The new engine has yet to connect. The marks for lost and expired stay, so a connector
      // that was away before the restart is still announced when it returns.
      for (const known of connections.values()) Object.assign(known, { status: 'starting', tools: null, startedAt: Date.now(), at: Date.now() });
    },
    // Ends the polling and the planned retries; the known states stay and are set back at the next
    // start.
    stop() {
      clearInterval(timer);
      for (const known of connections.values()) cancelRetry(known);
    },
    mcp: {
      status,
      probe: builtin.probe,
      connectors: views,
      // Refuses ids that aren't the person's own or have no server. The lost mark is kept on
      // purpose of note(), which then announces the return. Answers the view after at most some
      // five seconds, even if it is still starting.
      async reconnect(id) {
        if (!isUserServer(options, id) || !state.servers[id]) throw refuse(NOT_SET_UP);
        const known = connections.get(id) ?? fresh();
        connections.set(id, known);
        cancelRetry(known);
        // Starting makes the wait below wait at all, and makes a connected report count as a
        // change even if the connector was connected before.
        Object.assign(known, { status: 'starting', error: null, expired: false, startedAt: Date.now() });
        publish();
        state.log(`connector ${id}: reconnect requested`);
        await everywhere(async (folder) => {
          // It may not be connected there; then there is nothing to end.
          await servers.disconnect(id, folder).catch(() => {});
          await servers.connect(id, folder);
        });
        await watchStart([id]);
        return viewOf(id);
      },
      // Checks the configured entry directly, without the engine, so the connection's status stays
      // as it is. Only the tool list of a known connection is updated.
      async test(id) {
        const entry = entryOf(id);
        if (!entry || !options.listTools) return { ok: false, error: NOT_SET_UP };
        // A rejected check becomes an ordinary negative answer, so the caller has one shape to
        // handle.
        const answer = await options.listTools(entry).catch((error) => ({ ok: false, error: messageOf(error), tools: undefined, read: undefined }));
        if (!answer.ok) return { ok: false, error: answer.error ?? 'The connection check failed.' };
        const tools = (answer.tools ?? []).slice(0, MOST_TOOLS).map(String);
        const known = connections.get(id);
        if (known) known.tools = tools;
        publish();
        return { ok: true, tools: tools.map((tool) => `${id}_${tool}`), read: answer.read ?? 'ping' };
      },
      // Marks the connector as expired and stops its retries; the status from the engine stays
      // beneath. It is marked as lost too, so that a reconnect by the person is announced as a
      // return.
      authExpired(id) {
        if (!isUserServer(options, id)) return;
        // A new entry starts as failed here, because starting would make prompts wait for an app
        // that can't come back by itself.
        const known = connections.get(id) ?? { ...fresh(), status: 'failed' as const };
        connections.set(id, known);
        cancelRetry(known);
        Object.assign(known, { expired: true, lost: true, at: Date.now() });
        state.log(`connector ${id}: sign-in expired or revoked`);
        news.announce(id, 'expired', null);
        publish();
      },
    },
  };
}
