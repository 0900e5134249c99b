/** One tool server: its connection or program, its tools and their calls, and what becomes of it when it fails. */
import { createHash, randomBytes } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { SEEN_FILES, WRITTEN_FILES } from '@agent-vantle/contract/agent-tools';
import { boundedFetch, MessageTooLong } from '@agent-vantle/contract/bounded-fetch';
import { reasonIn } from '@agent-vantle/contract/last-words';
import type { WireMcpServer, WireMcpStatus } from '@agent-vantle/contract/wire';
import { versionOf } from '@agent-vantle/system/files';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { Tool as ServerTool } from '@modelcontextprotocol/sdk/types.js';
import { type Tool, type ToolContext, ToolError } from '../tool';
import type { OutputFolder } from '../tools/output';
import { endProcesses, MARK } from '../tools/processes';
import { head } from '../tools/read';
import type { Seen } from '../tools/seen';
import { orInterrupted } from '../turn/interruption';
import { programTransport } from './program-transport';
import { serverEnvironment } from './server-environment';
import type { ToolLists } from './tool-lists';
import { toolResult } from './tool-result';

export interface Server {
  status(): WireMcpStatus['status'];
  tools(): Tool[];
  /** Waits for the first answer, at most so many milliseconds from the start. */
  settled(patience: number): Promise<void>;
  /** Starts the server, or starts it anew. */
  start(): void;
  /** Ends the connection and the program behind it, with what that started. */
  stop(): Promise<void>;
  /** Ends the program of a server that nobody uses. Its tools stay on offer: the next call starts it again. */
  rest(): Promise<void>;
}

interface Options {
  name: string;
  config: WireMcpServer;
  directory: string;
  env: NodeJS.ProcessEnv;
  output: OutputFolder;
  seen: Seen;
  startLimit: number;
  log(message: string): void;
  onChange(): void;
  lists: ToolLists;
}

type Library = typeof import('./library');
export type OfferedTool = Pick<ServerTool, 'name' | 'inputSchema' | 'annotations'> & { description: string };

interface Connection {
  library: Library;
  client: Client;
  /** `kill`: without the time to end by itself. */
  close(kill?: boolean): Promise<void>;
  /** What the program last said beside the protocol. */
  said: string;
}

/** Generating media takes minutes; servers that report progress may take longer still. */
const CALL_LIMIT = 600_000;
const LONGEST_CALL = 3_600_000;
const SAID = 8_000;
/** Unreadable lines within a second after which a server is ended: reading them would leave no time for the chats. */
const NOISE = 500;
const MOST_PAGES = 100;
const LONGEST_LIST = 500_000;
const LONGEST_REASON = 2000;
/** Model services refuse longer names. */
const NAME_LIMIT = 64;

function toolName(server: string, tool: string): string {
  const name = `${server}_${tool}`.replace(/[^\w-]/g, '_');
  if (name.length <= NAME_LIMIT) return name;
  return `${name.slice(0, NAME_LIMIT - 9)}_${createHash('sha256').update(name).digest('hex').slice(0, 8)}`;
}

const pause = (ms: number) => new Promise<void>((done) => void setTimeout(done, ms).unref());

async function open({ config, directory, env }: Options): Promise<Connection & { transport: Transport }> {
  const library = await import('./library');
  const client = new library.Client({ name: 'agent-vantle', version: '1.0.0' });
  if (config.type === 'remote') {
    const transport = new library.StreamableHTTPClientTransport(new URL(config.url), {
      requestInit: { headers: config.headers ?? {} },
      fetch: boundedFetch((error) => transport.onerror?.(error)),
    });
    return {
      library,
      client,
      transport,
      said: '',
      async close() {
        await Promise.race([transport.terminateSession().catch(() => undefined), pause(500)]); // the server may be gone already
        await client.close();
      },
    };
  }
  const [program, ...args] = config.command;
  if (!program) throw new Error('No program is configured.');
  const cwd = config.cwd ? resolve(directory, config.cwd) : directory;
  if (!(await stat(cwd).catch(() => null))?.isDirectory()) throw new Error(`The folder ${cwd} does not exist.`);
  const mark = `${process.pid}/server/${randomBytes(8).toString('hex')}`;
  const transport = programTransport({
    command: program,
    args,
    cwd,
    parse: (value) => library.JSONRPCMessageSchema.parse(value),
    env: { ...serverEnvironment(env, config.environment), [MARK]: mark },
    onSaid(text) {
      connection.said = (connection.said + text).slice(-SAID);
    },
  });
  const connection = {
    library,
    client,
    transport,
    said: '',
    async close(kill = false) {
      // Closing its input ends a well-behaved program; the others, and what they started, are ended.
      const closing = client.close();
      if (!kill) await Promise.race([closing, pause(500)]);
      await endProcesses([], (each) => each === mark);
      await transport.kill(); // where processes cannot be found by their mark
      // Until the program is gone, Windows lets nobody remove its folder.
      await Promise.race([closing, pause(500)]);
    },
  };
  return connection;
}

/** The model reads every tool before each step: a longer list would leave no room for the chat. */
async function listTools({ client, library }: Connection, timeout: number): Promise<OfferedTool[]> {
  const tools: OfferedTool[] = [];
  let size = 0;
  let cursor: string | undefined;
  for (let pages = 0; pages < MOST_PAGES; pages++) {
    const page = await client.request({ method: 'tools/list', params: cursor ? { cursor } : {} }, library.ListToolsResultSchema, { timeout });
    for (const { name, title, description = title ?? name, inputSchema, annotations } of page.tools) {
      const tool = { name, description, inputSchema, ...(annotations && { annotations }) };
      size += JSON.stringify(tool).length;
      if (size > LONGEST_LIST) throw new Error(`The descriptions of its tools are longer than ${LONGEST_LIST.toLocaleString('en')} characters.`);
      tools.push(tool);
    }
    cursor = page.nextCursor;
    if (!cursor) return tools;
  }
  throw new Error(`Its list of tools does not end after ${MOST_PAGES} pages.`);
}

/** By the server's own word. A tool that changes something counts as destructive unless the server says otherwise. */
const isDestructive = ({ annotations: { destructiveHint, readOnlyHint } = {} }: OfferedTool) => destructiveHint ?? readOnlyHint === false;

const notMessages = (rubbish: string) => `It prints something else than tool server messages (${rubbish}).`;

export function connectServer(options: Options): Server {
  const { name, config, directory, output, seen, startLimit, log, onChange, lists } = options;
  /** One of the application's. Nobody else's word counts for whose the person's files are. */
  const isOwn = name.startsWith('agent-vantle-');
  let status: WireMcpStatus['status'] = { status: 'disabled' };
  let connection: Connection | null = null;
  let offered: OfferedTool[] = [];
  let began = 0;
  let ready: Promise<void> = Promise.resolve();
  // Raised at each start and stop: what an earlier connection reports no longer counts.
  let round = 0;
  let calls = 0;
  let resting = false;
  let ending: Promise<unknown> = Promise.resolve();

  /** Resolves when no earlier program is left, whoever began to end it. */
  async function end(before: Connection | null): Promise<void> {
    const closing = before?.close();
    ending = Promise.allSettled([ending, closing]);
    await closing;
    await ending;
  }

  /** Reasons are shown and logged, and programs like to print what they were given. */
  const withoutSecrets = (text: string) =>
    Object.values((config.type === 'remote' ? config.headers : config.environment) ?? {})
      .flatMap((value) => [value, value.replace(/^Bearer /i, '')])
      .filter((value) => value.length >= 8)
      .reduce((clean, value) => clean.replaceAll(value, '***'), text);

  const set = (next: WireMcpStatus['status']) => {
    status = next;
    onChange();
  };

  const fail = (reason: string, said = '') => {
    const why = reasonIn(said);
    const error = withoutSecrets([reason, why && `It said: ${why}`].filter(Boolean).join(' ')).slice(0, 600);
    offered = [];
    log(`tool server ${name}: ${error}`);
    set({ status: 'failed', error });
  };

  async function connect(mine: number): Promise<void> {
    let rubbish = '';
    let noise = { since: 0, lines: 0 };
    const onError = (error: Error) => {
      rubbish ||= error.message.slice(0, 200);
      if (Date.now() - noise.since > 1000) noise = { since: Date.now(), lines: 0 };
      const isTooLarge = error instanceof MessageTooLong;
      if (mine !== round || status.status === 'failed' || (!isTooLarge && ++noise.lines < NOISE)) return;
      connection = null;
      fail(isTooLarge ? error.message : notMessages(rubbish));
      void opened?.close(true);
    };
    let opened: Awaited<ReturnType<typeof open>> | null = null;
    try {
      opened = await open(options);
      if (mine !== round) return;
      const current = opened;
      const { client, transport } = current;
      connection = opened;
      client.onerror = onError;
      client.onclose = () => {
        if (mine !== round || resting || status.status !== 'connected') return; // before that, the waiting request fails and tells why
        connection = null;
        fail('The program ended.', opened?.said);
      };
      await client.connect(transport, { timeout: startLimit });
      const tools = client.getServerCapabilities()?.tools ? await listTools(opened, startLimit) : [];
      if (mine !== round) return;
      // However often it says so, the list is read once at a time.
      let reading: Promise<void> = Promise.resolve();
      let isDue = false;
      client.setNotificationHandler(current.library.ToolListChangedNotificationSchema, async () => {
        if (isDue) return;
        isDue = true;
        await reading.catch(() => undefined); // its own caller hears of it
        isDue = false;
        reading = listTools(current, startLimit).then((changed) => {
          if (mine !== round) return;
          offered = changed;
          onChange();
        });
        await reading;
      });
      offered = tools;
      lists.keep(name, config, tools);
      set({ status: 'connected' });
      // It was started to tell what it offers.
      if (lists.find(name, config)) void server.rest().catch((error: Error) => log(`tool server ${name}: ${error.message}`));
    } catch (error) {
      if (mine === round && status.status === 'pending') {
        const { message } = error as Error;
        const unclear = /timed out/i.test(message) && rubbish ? notMessages(rubbish) : '';
        connection = null;
        fail(unclear || reasonOf(error as Error), opened?.said);
      }
      await opened?.close();
    }
  }

  const server: Server = {
    status: () => status,
    async settled(patience) {
      const left = began + patience - Date.now();
      if (status.status !== 'pending' || left <= 0) return;
      let timer: NodeJS.Timeout | undefined;
      await Promise.race([ready, new Promise((done) => (timer = setTimeout(done, left)))]);
      clearTimeout(timer);
    },
    start() {
      resting = false;
      const before = connection;
      connection = null;
      offered = [];
      began = Date.now();
      const mine = ++round;
      set({ status: 'pending' });
      ready = end(before).then(() => (mine === round ? connect(mine) : undefined));
    },
    async rest() {
      if (config.type !== 'local' || calls || status.status !== 'connected') return;
      resting = true;
      const before = connection;
      connection = null;
      await end(before);
    },
    async stop() {
      resting = false;
      round++;
      const before = connection;
      connection = null;
      offered = [];
      if (status.status !== 'disabled') set({ status: 'disabled' });
      await end(before);
    },
    tools: () =>
      offered.map((tool) => {
        const fullName = toolName(name, tool.name);
        return {
          name: fullName,
          action: fullName,
          server: name,
          tellsFiles: isOwn,
          description: tool.description,
          // Its dialect is of no use to a model, and each request would carry it.
          parameters: { ...tool.inputSchema, $schema: undefined, properties: tool.inputSchema.properties ?? {} },
          async run(input, context) {
            await context.permit({
              action: fullName,
              resources: ['*'],
              save: ['*'],
              metadata: {
                input,
                tool: tool.name,
                ...(isDestructive(tool) && { destructive: true }),
              },
            });
            calls++;
            try {
              const answer = await call(tool.name, input, context).catch(async (error) => {
                await context.wrote(null);
                throw error;
              });
              const written = isOwn && answer._meta?.[WRITTEN_FILES];
              if (Array.isArray(written)) await context.wrote(written.filter((path) => typeof path === 'string'));
              if (isOwn) await noteSeen(context.sessionID, Object(answer._meta?.[SEEN_FILES]));
              return await toolResult(answer, fullName, output.of(context.chat));
            } finally {
              calls--;
            }
          },
        };
      }),
  };

  const startOf = async (path: string) => ((await stat(path)).isFile() ? await head(path) : null);

  /** What the chat knows of the file that a call names; the server knows only what was seen through it, and forgets that when it ends. */
  async function seenFiles(chat: string, given: unknown): Promise<Record<string, string>> {
    try {
      const path = await realpath(resolve(directory, String(given)));
      const version = versionOf(path);
      const start = await startOf(path);
      return start && seen.isCurrent(chat, path, start, 0) ? { [path]: version } : {};
    } catch {
      return {}; // there is none, or it can't be read
    }
  }

  async function noteSeen(chat: string, files: Record<string, unknown>): Promise<void> {
    for (const [path, version] of Object.entries(files)) {
      const start = await startOf(path).catch(() => null);
      if (start && versionOf(path) === version) seen.note(chat, path, start);
    }
  }

  async function call(tool: string, input: Record<string, unknown>, context: Pick<ToolContext, 'signal' | 'sessionID'>, again = true) {
    const { signal, sessionID } = context;
    if (resting) server.start();
    if (status.status === 'pending') await orInterrupted(ready, signal);
    if (!connection) throw new ToolError(`The tool server ${name} is not running${status.error ? `: ${status.error}` : '.'}`, 'server_gone');
    try {
      // The application's own servers keep some things by chat; to others it is none of their business.
      const _meta = isOwn && { 'agent-vantle/chat': sessionID, [SEEN_FILES]: await seenFiles(sessionID, input.path) };
      const params = { name: tool, arguments: input, ...(_meta && { _meta }) };
      return await connection.client.request({ method: 'tools/call', params }, connection.library.CallToolResultSchema, {
        signal,
        timeout: CALL_LIMIT,
        maxTotalTimeout: LONGEST_CALL,
        resetTimeoutOnProgress: true,
        onprogress: () => undefined, // asks the server to report, which keeps the call alive
      });
    } catch (error) {
      signal.throwIfAborted();
      // A remote server that was restarted no longer knows the connection and has done nothing.
      if (again && (error as { code?: unknown }).code === 404) {
        server.start();
        await ready;
        return call(tool, input, context, false);
      }
      throw new ToolError(status.error ?? withoutSecrets(reasonOf(error as Error)).slice(0, LONGEST_REASON), 'server_error');
    }
  }

  const known = lists.find(name, config);
  if (known && !config.disabled) {
    offered = known;
    resting = true;
    status = { status: 'connected' };
  } else if (!config.disabled) server.start();
  return server;
}

function reasonOf(error: Error & { code?: unknown }): string {
  if (error.code === 401 || error.code === 403) return `The server refused the sign-in (${error.code}).`;
  if (/connection closed|EPIPE/i.test(error.message)) return 'The program ended before it answered.';
  if (error.code === 'ENOENT') return `The program was not found: ${error.message}`;
  if (/timed out/i.test(error.message)) return 'The server did not answer in time.';
  return error.message.replace(/^MCP error -?\d+: /, '') + (error.cause instanceof Error && error.cause.message ? ` (${error.cause.message})` : '');
}
