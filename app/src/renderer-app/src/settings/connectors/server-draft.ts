/** A tool server as its form shows it, and back. What the form doesn't show stays as it is stored. */
import type { McpServerConfig } from '@agent-vantle/contract';

export interface ServerDraft {
  name: string;
  kind: 'local' | 'remote';
  /** The program and its arguments in one line. */
  command: string;
  url: string;
  /** Environment variables of a program, headers of an address: one NAME=value a line. */
  env: string;
  disabled: boolean;
}

export const NEW_SERVER: ServerDraft = { name: '', kind: 'local', command: '', url: '', env: '', disabled: false };

const kindOf = ({ transport }: McpServerConfig): ServerDraft['kind'] => (transport === 'streamable-http' ? 'remote' : 'local');

/** A quote inside a part has no spelling. */
const quoted = (part: string) => (part === '' || /\s/.test(part) ? `"${part}"` : part);

export const commandLine = ({ command = '', args = [] }: McpServerConfig): string => [command, ...args].map(quoted).join(' ');

export function toDraft(name: string, server: McpServerConfig): ServerDraft {
  const kind = kindOf(server);
  const pairs = Object.entries((kind === 'remote' ? server.headers : server.env) ?? {});
  return {
    name,
    kind,
    command: kind === 'local' ? commandLine(server) : '',
    url: server.url ?? '',
    env: pairs.map(([key, value]) => `${key}=${value}`).join('\n'),
    disabled: server.disabled === true,
  };
}

function pairsOf(text: string): Record<string, string> | undefined {
  const lines = text.split('\n').flatMap((line) => line.trim() || []);
  const pairs = lines.map((line) => {
    const at = line.indexOf('=');
    return at > 0 ? [line.slice(0, at).trim(), line.slice(at + 1).trim()] : [line, ''];
  });
  return pairs.length > 0 ? Object.fromEntries(pairs) : undefined;
}

function partsOf(line: string): string[] {
  return [...line.trim().matchAll(/"([^"]*)"|\S+/g)].map(([part, inQuotes]) => inQuotes ?? part.replace(/^"|"$/g, ''));
}

const given = <T extends object>(fields: T): T => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;

export function fromDraft(draft: ServerDraft, stored?: McpServerConfig): McpServerConfig {
  const { kind, command, url, disabled } = draft;
  const same = stored && kindOf(stored) === kind ? stored : undefined;
  const pairs = pairsOf(draft.env);
  if (kind === 'remote') return given({ ...same, transport: 'streamable-http', url: url.trim(), headers: pairs, disabled });
  const [program = '', ...args] = partsOf(command);
  const start = same && command === commandLine(same) ? {} : { command: program, args };
  return given({ ...same, ...start, transport: 'stdio', env: pairs, disabled });
}
