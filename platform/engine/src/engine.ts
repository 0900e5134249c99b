/** Puts the engine together from its parts, and ends them in order. */
import { dirname, join } from 'node:path';
import { type Chats, createChats, markCutOff } from './chats';
import { type Configuration, readConfiguration } from './configuration';
import { commandEnvironment } from './environment';
import { createEventStream, type EventStream } from './events';
import { createMcpHub } from './mcp';
import { createModelClient } from './model/client';
import { createRequests, type Requests } from './requests';
import { createSnapshots } from './snapshots';
import { createStore, type Store } from './store/store';
import { createTerminals } from './terminals';
import type { McpHub, NativeTools, Snapshots, Terminals } from './tool';
import { createNativeTools } from './tools';
import { createSeen } from './tools/seen';
import { type Authority, createAuthority } from './turn/authority';
import { createSummariser } from './turn/summary';

/**
 * The parts of one running engine. They share one store and one event stream, so they belong
 * together and end together through `close`.
 */
export interface Engine {
  configuration: Configuration;
  store: Store;
  events: EventStream;
  chats: Chats;
  requests: Requests;
  authority: Authority;
  native: NativeTools;
  servers: McpHub;
  snapshots: Snapshots;
  terminals: Terminals;
  /** Ends every turn, command, terminal and tool server. */
  close(): Promise<void>;
}

export interface EngineOptions {
  env: NodeJS.ProcessEnv;
  log(message: string): void;
  retryDelay?: number;
}

/**
 * In milliseconds: 10 * 60,000 is 600,000, ten minutes.
 */
const TIDY_EVERY = 10 * 60_000;

export function createEngine({ env, log, retryDelay = 1000 }: EngineOptions): Engine {
  // An empty value is refused as well. The folder of this path also holds the tool lists and the
  // folder records: "/data/chats.db" gives "/data/tool-lists.json".
  if (!env.VANTLE_DB) throw new Error('VANTLE_DB must name the place of the chats.');
  const configuration = readConfiguration(env);
  const store = createStore(env.VANTLE_DB);
  // Must run before `createChats`, which commits noted undos as it starts: by then open steps are
  // closed and prompts left waiting are in the history, so an undo takes them along.
  markCutOff({ store, log });

  const events = createEventStream();
  const requests = createRequests(events);
  const authority = createAuthority({ store, configuration, requests });
  const model = createModelClient(configuration.provider);
  const childEnv = commandEnvironment(env);
  const { shell } = configuration.raw;
  // One object for both the built-in tools and the tool servers, so that the two work with the
  // same record.
  const seen = createSeen();
  const native = createNativeTools({ childEnv, shell, skillPaths: configuration.raw.skills?.paths ?? [] }, seen);
  const servers = createMcpHub({ env, servers: configuration.servers, seen, log, toolLists: join(dirname(env.VANTLE_DB), 'tool-lists.json') });
  const snapshots = createSnapshots({ dataRoot: dirname(env.VANTLE_DB), log });
  const hasChat = (id: string) => store.session(id) !== undefined;
  // `unref` lets the process end although the timer is still set. A failed round is logged and the
  // next one tries again.
  setInterval(() => void snapshots.removeOld(hasChat).catch((error: Error) => log(`folder records: ${error.message}`)), TIDY_EVERY).unref();
  const terminals = createTerminals({ env: childEnv, shell });
  servers.onChange((directory, server) => events.publish({ type: 'mcp.tools.changed', data: { directory, server } }));

  const summarise = createSummariser({ configuration, model, events, retryDelay });
  // Comes last because turns use nearly all the other parts, and prompts are worked off from here.
  const chats = createChats({ store, events, configuration, model, native, servers, snapshots, requests, authority, summarise, log, retryDelay });

  return {
    configuration,
    store,
    events,
    chats,
    requests,
    authority,
    native,
    servers,
    snapshots,
    terminals,
    async close() {
      terminals.close();
      // Awaited before the next line: turns that are ending may still use commands and tool
      // servers. After that, `stop` without a chat also ends commands that outlived their turn.
      await chats.close();
      await Promise.all([native.shells.stop(), servers.close()]);
    },
  };
}
