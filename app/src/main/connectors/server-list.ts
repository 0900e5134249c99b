/**
 * The person's own tool servers: `mcp.json` in the application's home folder, which they may also edit by hand. Secrets
 * stand in it readably, so no page ever gets it as it is, and a file that can't be read is never written over.
 */

import { readFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { McpServerConfig } from '@agent-vantle/contract';
import { isRecord, isText } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../../base/atomic-file';
import { isService } from './services';

/**
 * Reads, checks and rewrites `mcp.json`. Whatever comes in, from disk or from a caller, goes
 * through `normalize`, which builds new server objects from known fields and throws at the first
 * fault. A page gets its copy from `publicConfig` with the secrets masked, and `save` puts the
 * stored secrets back where the mask returns. `change` is a read and merge that ends in `save`. No
 * list is held in memory, so each call sees the file as it is then.
 */
export interface ServerDocument {
  mcpServers: Record<string, McpServerConfig>;
}

/**
 * Stands for "unchanged" on the way back: `save` takes a value equal to it as a request for the
 * stored secret.
 */
const MASK = '********';
const MOST_SERVERS = 50;
const NAME = /^[A-Za-z0-9_-]{1,32}$/;
const UNREADABLE = 'MCP configuration could not be read. Restore or repair mcp.json before saving.';
const SECRETS = ['env', 'headers'] as const;

/** By own keys only: a server may be called `constructor`, and even `__proto__`. */
const mapped = <T, U>(values: Record<string, T>, change: (value: T, key: string) => U): Record<string, U> =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, change(value, key)]));

/**
 * Only `undefined` gives `args` its default, so a `null` there is refused. The command is trimmed
 * after the check for line breaks and NUL, so a trailing newline is an error and trailing spaces
 * are not.
 */
function readProgram({ command, args = [], cwd }: Record<string, unknown>, fail: (why: string) => never) {
  const program = isText(command) && !/[\r\n\0]/.test(command) ? command.trim() : '';
  if (!program) fail(': command is required.');
  if (!Array.isArray(args) || !args.every(isText)) return fail(': args must be an array of strings.');
  if (cwd !== undefined && !(isText(cwd) && isAbsolute(cwd))) return fail(': cwd must be an absolute path.');
  return { command: program, args: [...args], ...(cwd !== undefined && { cwd }) };
}

/**
 * Gives back the parsed `href`, so the stored address may differ in spelling from the typed one,
 * for example by a lower-case host.
 */
function readAddress({ url }: Record<string, unknown>, fail: (why: string) => never) {
  if (!isText(url) || !URL.canParse(url)) return fail(': a valid MCP URL is required.');
  const { protocol, username, password, href } = new URL(url);
  if (!/^https?:$/.test(protocol) || username || password) fail(': use an HTTP(S) URL without credentials; use headers for authentication.');
  return { url: href };
}

function readServer(name: string, given: unknown): McpServerConfig {
  const fail = (why: string): never => {
    throw new Error(`${name}${why}`);
  };
  if (!isRecord(given)) return fail(': expected a server object.');
  // Without a transport, a non-empty `url` decides: `{ url }` becomes streamable-http and `{
  // command }` becomes stdio. An explicit stdio wins over a `url`, which is then dropped.
  const transport = given.transport ?? (given.url ? 'streamable-http' : 'stdio');
  const { oauthProvider } = given;
  // An `oauthProvider` has to be a known service, equal the server's own name and use HTTP. A
  // server named `vercel` can therefore claim `vercel` and no other service.
  if (oauthProvider !== undefined && !(isText(oauthProvider) && isService(oauthProvider) && oauthProvider === name && transport === 'streamable-http')) {
    fail(': invalid OAuth ownership.');
  }
  if (transport !== 'stdio' && transport !== 'streamable-http') return fail(': supported transports are stdio and streamable-http.');
  const server: McpServerConfig = {
    transport,
    disabled: given.disabled === true,
    ...(oauthProvider !== undefined && { oauthProvider: name }),
    ...(transport === 'stdio' ? readProgram(given, fail) : readAddress(given, fail)),
  };
  for (const section of SECRETS) {
    const values = given[section];
    if (values === undefined) continue;
    if (!isRecord(values) || !Object.values(values).every(isText)) return fail(`: ${section} must contain string values.`);
    // Copies the section, so that the values filled in later by `save` don't end up in the
    // caller's object.
    server[section] = mapped(values as Record<string, string>, (value) => value);
  }
  return server;
}

/** The document in its one form, or an error that says what is wrong with it. */
export function normalize(document: unknown): ServerDocument {
  const servers = isRecord(document) ? document.mcpServers : undefined;
  if (!isRecord(servers)) throw new Error('Provide a JSON object with an mcpServers object.');
  if (Object.keys(servers).length > MOST_SERVERS) throw new Error('A maximum of 50 servers is supported.');
  return {
    mcpServers: mapped(servers, (server, name) => {
      if (!NAME.test(name)) throw new Error('Server names must contain 1–32 letters, numbers, underscores or hyphens.');
      return readServer(name, server);
    }),
  };
}

export type ServerList = ReturnType<typeof createServerList>;

export function createServerList({ home }: { home: string }) {
  const file = join(home, 'mcp.json');

  function readText(): string | null {
    try {
      return readFileSync(file, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw new Error(UNREADABLE);
    }
  }

  // A missing file is an empty list, but broken JSON or one invalid server makes the whole file
  // unreadable. The precise reason is replaced by the general sentence.
  function parse(text: string | null): ServerDocument {
    if (text === null) return { mcpServers: {} };
    try {
      return normalize(JSON.parse(text));
    } catch {
      throw new Error(UNREADABLE);
    }
  }

  const read = () => parse(readText());

  /** For a page: every secret masked, every name as it is. */
  function publicConfig(): ServerDocument {
    const mask = (server: McpServerConfig): McpServerConfig => {
      // A section the server lacks stays absent instead of turning up as an empty one.
      const hidden = SECRETS.flatMap((section) => (server[section] ? [[section, mapped(server[section], () => MASK)]] : []));
      return { ...server, ...Object.fromEntries(hidden) };
    };
    return { mcpServers: mapped(read().mcpServers, mask) };
  }

  /** Takes a document as `publicConfig` gave it, changed or not: a masked secret stays what it was, also under a new name. */
  function save(document: unknown, renamed: Record<string, string> = {}): ServerDocument {
    const next = normalize(document);
    // The text is read once and serves both as the source of kept secrets and as the backup.
    // `parse` throws before anything is written if the present file is unreadable.
    const text = readText();
    const stored = parse(text).mcpServers;
    for (const [name, server] of Object.entries(next.mcpServers)) {
      // `renamed` goes from new name to old. With `{ b: 'a' }`, a masked `TOKEN` of server `b`
      // takes the value that `a` has in the file.
      const before = Object.hasOwn(renamed, name) ? renamed[name]! : name;
      const former = Object.hasOwn(stored, before) ? stored[before] : undefined;
      for (const section of SECRETS) {
        const kept = former?.[section] ?? {};
        if (!server[section]) continue;
        server[section] = mapped(server[section], (value, key) => {
          if (value !== MASK) return value;
          // A mask with no stored value behind it is an error; otherwise the asterisks themselves
          // would be saved as the secret.
          if (Object.hasOwn(kept, key)) return kept[key]!;
          throw new Error(`${name}: supply a value for ${key}.`);
        });
      }
    }
    // The backup comes first, so the former text is already on disk when the main file is
    // replaced. A first save has nothing to back up.
    if (text !== null) writeAtomic(`${file}.bak`, text);
    writeAtomic(file, `${JSON.stringify(next, null, 2)}\n`);
    return next;
  }

  /** Changes single servers of the list as it is now; null removes one. */
  function change(servers: Record<string, McpServerConfig | null>): void {
    // Given servers replace stored ones of the same name whole, without merging their fields.
    // Going through `save` means that the limit of 50 counts after removals.
    const entries = Object.entries({ ...read().mcpServers, ...servers });
    save({ mcpServers: Object.fromEntries(entries.filter(([, server]) => server !== null)) });
  }

  return { FILE: file, read, publicConfig, save, change };
}
