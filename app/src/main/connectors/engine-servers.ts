/** The person's tool servers as the engine gets them. */
import { existsSync, mkdirSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import type { McpServerConfig } from '@agent-vantle/contract';
import { pathName } from '@agent-vantle/system/programs';
import type { McpServerEntry } from '../vantle/host/options';
import type { OAuthProxyRow } from './oauth';

export interface EngineServersOptions {
  home: string;
  resourcesDir: string;
  env?: NodeJS.ProcessEnv;
}

export function createEngineServers({ home, resourcesDir, env = process.env }: EngineServersOptions) {
  const folder = join(home, 'connectors');
  const shipped = join(resourcesDir, 'node', process.platform === 'win32' ? 'node.exe' : 'bin/node');
  const path = pathName(env);

  /**
   * Servers are often started by name or through a package runner, both of which look into the working folder first.
   * In the chat's folder a stranger's project could put its own program there, so they start in one of the application's.
   */
  function place(): string {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
  }

  /** A computer without Node.js can still run the servers that need it. */
  const searchPath = () => [dirname(existsSync(shipped) ? shipped : process.execPath), env[path]].filter(Boolean).join(delimiter);

  /** What is started or called, for the engine and for the connection check alike; null for an app whose sign-in is gone. */
  function resolve(server: McpServerConfig, rows: Record<string, OAuthProxyRow>): McpServerConfig | null {
    if (server.oauthProvider) {
      const row = Object.hasOwn(rows, server.oauthProvider) ? rows[server.oauthProvider] : undefined;
      return row ? { ...server, ...row } : null;
    }
    if (server.transport === 'streamable-http') return server;
    return { ...server, cwd: server.cwd ?? place(), env: { [path]: searchPath(), ...server.env } };
  }

  function entry(id: string, { disabled, url, headers = {}, command = '', args = [], cwd, env: own }: McpServerConfig): McpServerEntry {
    const enabled = !disabled;
    return url ? { id, type: 'remote', url, headers, enabled } : { id, type: 'local', command: [command, ...args], cwd, env: own, enabled };
  }

  return {
    resolve,
    entries: (servers: Record<string, McpServerConfig>, rows: Record<string, OAuthProxyRow>): McpServerEntry[] =>
      Object.entries(servers)
        // These names belong to the application's own servers.
        .filter(([id]) => !id.startsWith('agent-vantle-'))
        .flatMap(([id, server]) => {
          const resolved = resolve(server, rows);
          return resolved ? [entry(id, resolved)] : [];
        }),
  };
}

/** Back from the engine's form, for the connection check. */
export function serverOf({ url, headers, command = [], env, cwd }: McpServerEntry): McpServerConfig {
  if (url) return { transport: 'streamable-http', disabled: false, url, headers };
  const [program = '', ...args] = command;
  return { transport: 'stdio', disabled: false, command: program, args, env, cwd };
}
