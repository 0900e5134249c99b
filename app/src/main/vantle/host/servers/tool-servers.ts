/** The engine's tool servers: which ones, and with which secrets, none of which stands in the configuration text. */
import type { WireMcpServer } from '@agent-vantle/contract/wire';
import type { BuiltinServer, McpServerEntry } from '../options';
import type { ServerMap } from '../state';

/**
 * `compileServers` splits the built-in and the person's own servers into configurations that hold
 * only `{env:NAME}` references and a separate record of the values. `resolveServers` joins the two
 * again, and `changedServers` tells which ids differ between two maps. The names that `hide` makes
 * must keep matching the pattern in `resolveServers`, or references would stay unfilled.
 */
export interface CompiledServers {
  servers: ServerMap;
  /** Environment variable to secret value. */
  secrets: Record<string, string>;
}

const SERVER_ID = /^[a-zA-Z0-9_-]{1,64}$/;

/**
 * `my-app` and `my_app` both become `MY_APP`, which is why `hide` has to look for a free name.
 */
const shout = (text: string) => text.toUpperCase().replace(/[^A-Z0-9]/g, '_');

export function compileServers(builtin: BuiltinServer[], own: McpServerEntry[]): CompiledServers {
  const servers: ServerMap = {};
  const secrets: Record<string, string> = {};

  /** Puts the value away and gives the reference to it. `my-app` and `my_app` get variables of their own. */
  function hide(name: string, value: unknown): string {
    let free = name;
    // If `AV_MCP_MY_APP_TOKEN` is taken, the next value goes to `AV_MCP_MY_APP_TOKEN_2`.
    for (let count = 2; Object.hasOwn(secrets, free); count += 1) free = `${name}_${count}`;
    secrets[free] = String(value);
    return `{env:${free}}`;
  }

  function hideAll(prefix: string, values: Record<string, string> = {}): Record<string, string> {
    return Object.fromEntries(Object.entries(values).map(([key, value]) => [key, hide(`${prefix}_${shout(key)}`, value)]));
  }

  for (const { id, command, env } of builtin) {
    const environment = env && hideAll(`AV_MCP_${shout(id)}`, env);
    servers[id] = { type: 'local', command, ...(environment && { environment }), codemode: false };
  }

  for (const entry of own) {
    // Built-in servers are already in, so an own entry can't replace one, and of two own entries
    // with the same id the first stays. Skipping happens before any `hide`, so a skipped entry
    // leaves no secret behind.
    if (!entry || typeof entry !== 'object' || !SERVER_ID.test(entry.id) || entry.enabled === false || Object.hasOwn(servers, entry.id)) continue;
    const prefix = `AV_MCP_${shout(entry.id)}`;
    if (entry.type === 'remote' && typeof entry.url === 'string') {
      servers[entry.id] = { type: 'remote', url: entry.url, ...(entry.headers && { headers: hideAll(`${prefix}_H`, entry.headers) }), codemode: false };
    } else if (Array.isArray(entry.command) && entry.command.length) {
      const environment = entry.env && hideAll(prefix, entry.env);
      const place = entry.cwd && { cwd: entry.cwd };
      servers[entry.id] = { type: 'local', command: entry.command.map(String), ...place, ...(environment && { environment }), codemode: false };
    }
  }
  return { servers, secrets };
}

/** The servers with their secrets filled in: to compare them, and to add one to a running engine. */
export function resolveServers({ servers, secrets }: CompiledServers): ServerMap {
  const fill = (values: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(values).map(([key, value]) => {
        // Only a value that is a reference from end to end is filled in; a name without a secret
        // gives an empty text.
        const name = /^\{env:([A-Z0-9_]+)\}$/.exec(value)?.[1];
        return [key, name ? (secrets[name] ?? '') : value];
      }),
    );
  const resolve = (server: WireMcpServer): WireMcpServer =>
    server.type === 'remote'
      ? { ...server, ...(server.headers && { headers: fill(server.headers) }) }
      : { ...server, ...(server.environment && { environment: fill(server.environment) }) };
  return Object.fromEntries(Object.entries(servers).map(([id, server]) => [id, resolve(server)]));
}

export function changedServers(before: ServerMap, after: ServerMap): string[] {
  // A missing server compares as null, so additions and removals count as changes. A new secret
  // behind the same reference shows only between resolved maps. The comparison is of text, so a
  // different order of keys counts too.
  const differs = (id: string) => JSON.stringify(before[id] ?? null) !== JSON.stringify(after[id] ?? null);
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(differs);
}
