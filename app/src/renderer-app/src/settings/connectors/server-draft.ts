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
}

export const NEW_SERVER: ServerDraft = { name: '', kind: 'local', command: '', url: '', env: '' };

const kindOf = ({ transport }: McpServerConfig): ServerDraft['kind'] => (transport === 'streamable-http' ? 'remote' : 'local');

/** As a shell reads them: a quoted piece may stand anywhere in a part, and pieces without a space between them are one. */
const PART = /(?:"(?:\\"|[^"])*"|'[^']*'|\S)+/g;
const QUOTED = /"((?:\\"|[^"])*)"|'([^']*)'/g;

function quoted(part: string): string {
  if (part !== '' && !/[\s"']/.test(part)) return part;
  // In single quotes everything is itself, but for their own sign.
  return /"|\\$/.test(part)
    ? part
        .split("'")
        .map((piece) => `'${piece}'`)
        .join(`"'"`)
    : `"${part}"`;
}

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

const partsOf = (line: string): string[] =>
  [...line.matchAll(PART)].map(([part]) => part.replace(QUOTED, (_, inDouble?: string, inSingle = '') => inDouble?.replaceAll('\\"', '"') ?? inSingle));

const given = <T extends object>(fields: T): T => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;

export function fromDraft(draft: ServerDraft, stored?: McpServerConfig): McpServerConfig {
  const { kind, command, url } = draft;
  const { disabled = false } = stored ?? {};
  const same = stored && kindOf(stored) === kind ? stored : undefined;
  const pairs = pairsOf(draft.env);
  if (kind === 'remote') return given({ ...same, transport: 'streamable-http', url: url.trim(), headers: pairs, disabled });
  const [program = '', ...args] = partsOf(command);
  return given({ ...same, command: program, args, transport: 'stdio', env: pairs, disabled });
}
