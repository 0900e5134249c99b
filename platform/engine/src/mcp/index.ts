import type { WireMcpServer } from '@agent-vantle/contract/wire';
import type { McpHub } from '../tool';
import { createOutputFolder } from '../tools/output';
import type { Seen } from '../tools/seen';
import { connectServer, type Server } from './server';
import { createToolLists } from './tool-lists';

export interface McpHubOptions {
  /** The engine's whole environment: the hub itself takes out what a server must not see. */
  env: NodeJS.ProcessEnv;
  /** Configured servers, "{env:NAME}" references already resolved. */
  servers: Record<string, WireMcpServer>;
  seen: Seen;
  log(message: string): void;
  /** Milliseconds a server may take to answer its first request. */
  startLimit?: number;
  /** Milliseconds from a server's start that a step waits for its tools; later ones join at a later step. */
  patience?: number;
  /** Milliseconds after which the programs of a folder where no chat works are ended. */
  restAfter?: number;
  /** Where the lists of the application's own tools are kept between runs. */
  toolLists?: string;
}

/** One set of connections for each folder, made when the folder is first used. */
export function createMcpHub({ env, servers, seen, log, startLimit = 60_000, patience = 5_000, restAfter = 30 * 60_000, toolLists }: McpHubOptions): McpHub {
  const folders = new Map<string, Map<string, Server>>();
  const listeners = new Set<(directory: string, server: string) => void>();
  const output = createOutputFolder();
  const lists = createToolLists(toolLists, log);
  const used = new Map<string, number>();
  let closed = false;

  async function rest(directory: string): Promise<void> {
    const set = [...(folders.get(directory)?.values() ?? [])];
    await Promise.all(set.map((server) => server.rest().catch((error: Error) => log(`tool server: ${error.message}`))));
  }

  const resting = setInterval(() => {
    for (const directory of folders.keys()) if (Date.now() - (used.get(directory) ?? 0) >= restAfter) void rest(directory);
  }, restAfter / 6).unref();

  // Loaded when the engine stands and before the first chat needs it.
  setTimeout(() => void import('./library'), 300).unref();

  const make = (directory: string, name: string, config: WireMcpServer) =>
    connectServer({
      name,
      config,
      directory,
      env,
      output,
      seen,
      startLimit,
      log,
      lists,
      onChange: () => {
        for (const listener of listeners) listener(directory, name);
      },
    });

  function setOf(directory: string): Map<string, Server> {
    const known = folders.get(directory);
    if (known) return known;
    const set = new Map<string, Server>();
    folders.set(directory, set);
    used.set(directory, Date.now());
    if (!closed) for (const [name, config] of Object.entries(servers)) set.set(name, make(directory, name, config));
    return set;
  }

  return {
    async tools(directory) {
      used.set(directory, Date.now());
      const set = [...setOf(directory)];
      await Promise.all(set.map(([, server]) => server.settled(patience)));
      // By its name, `mail_team_pay` is a tool of `mail_team`: `mail` can't pass for that one.
      const isOthers = (tool: string, own: string) => set.some(([other]) => other.length > own.length && tool.startsWith(`${other}_`));
      return set.flatMap(([own, server]) => server.tools().filter(({ name }) => !isOthers(name, own)));
    },
    status: (directory) => [...setOf(directory)].map(([name, server]) => ({ name, status: server.status() })),
    put(directory, name, config) {
      const set = setOf(directory);
      void set.get(name)?.stop();
      set.set(name, make(directory, name, config));
    },
    async remove(directory, name) {
      const set = setOf(directory);
      const server = set.get(name);
      set.delete(name);
      await server?.stop();
      if (server) for (const listener of listeners) listener(directory, name);
    },
    connect: (directory, name) => setOf(directory).get(name)?.start(),
    async disconnect(directory, name) {
      await setOf(directory).get(name)?.stop();
    },
    rest,
    onChange: (listener) => void listeners.add(listener),
    async close() {
      closed = true;
      clearInterval(resting);
      const all = [...folders.values()].flatMap((set) => [...set.values()]);
      folders.clear();
      await Promise.all(all.map((server) => server.stop()));
    },
  };
}
