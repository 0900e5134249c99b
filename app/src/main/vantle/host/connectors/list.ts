/** The person's own tool servers, as the settings and the catalog of known services describe them. */
import type { ConnectorRow, HostOptions } from '../options';
import type { HostState } from '../state';

export interface Connector extends Required<ConnectorRow> {}

/** The application's own servers are tools like any other, not connectors. */
export function isUserServer({ builtinMcp = [] }: HostOptions, id: unknown): id is string {
  return typeof id === 'string' && !id.startsWith('agent-vantle-') && !builtinMcp.some((server) => server.id === id);
}

export function connectorNamed({ connectorCatalog = [] }: HostOptions, id: string): Connector {
  const row = connectorCatalog.find((entry) => entry.id === id);
  const name = row?.name ?? id;
  const aliases = (row?.aliases ?? []).filter((alias) => alias !== name);
  return { id, app: row?.app ?? id, name, aliases, isWord: row?.isWord === true, paid: row?.paid === true };
}

export function connectorsOf({ settings, options }: HostState): Connector[] {
  const own = settings.mcpServers.filter((entry) => entry && entry.enabled !== false && isUserServer(options, entry.id));
  return own.map(({ id }) => connectorNamed(options, id));
}

/** Whether the text names the connector as a whole word, in any script. */
export function isNamedIn(text: string, { id, name, aliases = [] }: { id: string; name: string; aliases?: readonly string[] }): boolean {
  return [id, name, ...aliases].some((word) => {
    const plain = word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
    return new RegExp(`(?<![\\p{L}\\p{N}])${plain}(?![\\p{L}\\p{N}])`, 'iu').test(text);
  });
}
