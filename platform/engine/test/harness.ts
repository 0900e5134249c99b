/*
 * Runs the engine as a child process against a scripted model server and gives tests an object to
 * drive it over HTTP. Requests go out through `call`, while the event stream read by `listen`
 * fills one shared `frames` array. Waiting is done by position in that array: `until` scans from
 * an index and is woken again after each chunk of the stream. The model server, folders and
 * recorded frames outlive a restart, but the process and its address are replaced. Waits for
 * frames need a running `listen`, which `start` sets up unless the options turn it off.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, realpathSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { request as httpRequest } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineConfig, EngineFrame, WireMessage } from '@agent-vantle/contract/wire';
import { build } from 'esbuild';
import { type ModelServer, startModelServer } from './model-server';

export type Frame<T extends EngineFrame['type']> = Extract<EngineFrame, { type: T }>;
export type Assistant = Extract<WireMessage, { type: 'assistant' }>;
export type ToolPart = Extract<Assistant['content'][number], { type: 'tool' }>;

/**
 * `T` is the caller's claim about the parsed JSON; nothing checks it at run time.
 */
export interface Answer<T> {
  status: number;
  body: T;
}

export interface BenchOptions {
  config?: Partial<EngineConfig>;
  /**
   * Spread last over the engine's environment, so an entry here replaces the default of the same
   * name. From the test process itself only PATH is passed on.
   */
  env?: NodeJS.ProcessEnv;
  /** False: nobody reads the event stream until `listen`. */
  listen?: boolean;
  /** A built program to test in place of the sources. */
  program?: string;
}

const here = import.meta.dirname;
const PASSWORD = 'a-test-password-of-thirty-two-characters';
const END = /^session\.execution\.(succeeded|failed|interrupted)$/;

let program: Promise<string> | undefined;

/** The sources as one program, made once for each test process. */
function buildProgram(): Promise<string> {
  // Stores the promise rather than the path, so benches started at the same time share one build.
  program ??= (async () => {
    const outfile = join(here, '..', 'build', 'engine.cjs');
    // The process id keeps parallel builds from writing to the same file. It lies in the same
    // directory as the target, so the rename stays within one file system.
    const own = `${outfile}.${process.pid}`;
    await build({
      entryPoints: [join(here, '../src/main.ts')],
      bundle: true,
      platform: 'node',
      format: 'cjs',
      outfile: own,
      external: ['@lydell/node-pty', 'sharp'],
      logLevel: 'error',
    });
    // Test processes run side by side: each puts the same program there, in one step.
    renameSync(own, outfile);
    return outfile;
  })();
  return program;
}

export type Bench = Awaited<ReturnType<typeof startBench>>;

/** A running engine with a scripted model, spoken to over the wire like the application does. */
export async function startBench(options: BenchOptions = {}) {
  // Comes first because the engine's config below needs the port this server was given.
  const model: ModelServer = await startModelServer();
  // Resolves links in the temp path, so that comparisons with paths the engine reports as real
  // paths hold.
  const data = realpathSync(mkdtempSync(join(tmpdir(), 'engine-data-')));
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'engine-project-')));
  const file = options.program ?? (await buildProgram());
  const authorization = `Basic ${Buffer.from(`vantle:${PASSWORD}`).toString('base64')}`;
  // The overrides merge at the top level only: a test that passes `provider` replaces the whole
  // block, including the model server's address.
  const config: EngineConfig = {
    provider: {
      agentvantle: {
        options: { baseURL: model.baseURL, apiKey: '{env:VANTLE_RELAY_TOKEN}', timeout: 20_000 },
        models: { 'vantle-flash': { limit: { context: 200_000, output: 8_000 }, interleaved: { field: 'reasoning_content' } } },
      },
    },
    model: 'agentvantle/vantle-flash',
    small_model: 'agentvantle/vantle-flash',
    permission: { '*': 'allow' },
    ...options.config,
  };
  // Only appended to here, also across restarts, so an index taken earlier keeps pointing at the
  // same place.
  const frames: EngineFrame[] = [];
  const watchers = new Set<() => void>();
  const listeners = new Set<(frame: EngineFrame) => void>();
  let readyMs = 0;
  let engine: ChildProcess;
  let url = '';
  let output = '';

  async function start() {
    // Output piles up over restarts. Searching from this offset keeps the previous run's
    // "listening on" line, with its old port, from being taken for the new one.
    const from = output.length;
    const started = performance.now();
    engine = spawn(process.execPath, [file, 'serve', '--hostname', '127.0.0.1', '--port', '0'], {
      cwd: folder,
      env: {
        PATH: process.env.PATH,
        HOME: data,
        VANTLE_DB: join(data, 'data', 'engine.db'),
        VANTLE_PASSWORD: PASSWORD,
        VANTLE_RELAY_TOKEN: 'relay-secret',
        VANTLE_CONFIG_CONTENT: JSON.stringify(config),
        ...options.env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: true,
    });
    url = await new Promise<string>((resolve, reject) => {
      const read = (text: Buffer) => {
        output += text;
        const ready = /listening on (\S+)/.exec(output.slice(from))?.[1];
        if (ready) resolve(ready);
      };
      engine.stdout!.on('data', read);
      engine.stderr!.on('data', read);
      // Matters only before the address is known; once the promise is resolved, a later exit
      // changes nothing here.
      engine.on('exit', (code) => reject(new Error(`the engine ended with ${code}: ${output.slice(from)}`)));
    });
    readyMs = performance.now() - started;
    if (options.listen !== false) await listen();
  }

  async function stop(signal: NodeJS.Signals) {
    // A process that has already ended emits no second exit event, so waiting for one would hang.
    if (engine.exitCode !== null || engine.signalCode !== null) return;
    const exit = new Promise((resolve) => engine.once('exit', resolve));
    engine.kill(signal);
    await exit;
  }

  function listen(): Promise<() => void> {
    return new Promise((resolve, reject) => {
      const request = httpRequest(`${url}/api/event`, { headers: { authorization } }, (response) => {
        let rest = '';
        response.setEncoding('utf8').on('data', (text: string) => {
          // A chunk can end in the middle of an event. The last piece is held back until its blank
          // line arrives: after `data: {"a"` there are no blocks, and `:1}` with a blank line then
          // completes one.
          const blocks = (rest + text).split('\n\n');
          rest = blocks.pop()!;
          for (const block of blocks) {
            if (!block.startsWith('data: ')) continue;
            const frame: EngineFrame = JSON.parse(block.slice(6));
            frames.push(frame);
            for (const listener of listeners) listener(frame);
          }
          // Runs after all frames of the chunk are stored and the listeners have seen them. The
          // copy keeps the round fixed while watchers remove themselves.
          for (const look of [...watchers]) look();
        });
        // A killed engine breaks its stream off.
        response.on('error', () => {});
        resolve(() => request.destroy());
      });
      request.on('error', reject);
      request.end();
    });
  }

  // A string body is sent as it is, so a test can post text that is not valid JSON. Error statuses
  // are returned, not thrown, and an empty response gives null.
  async function call<T = Record<string, unknown>>(method: string, path: string, body?: unknown): Promise<Answer<T>> {
    const response = await fetch(url + path, {
      method,
      headers: { authorization, ...(body === undefined ? {} : { 'content-type': 'application/json' }) },
      body: body === undefined ? undefined : typeof body === 'string' ? body : JSON.stringify(body),
    });
    const text = await response.text();
    return { status: response.status, body: text ? JSON.parse(text) : null };
  }

  /** Waits for a frame that came at or after position `from`. */
  function until(wanted: (frame: EngineFrame) => boolean, what: string, from = frames.length): Promise<EngineFrame> {
    // Kept between looks, so no frame is tested twice. From 5 with 7 frames and no match it stops
    // at 7, and the next look starts there.
    let position = from;
    return new Promise((resolve, reject) => {
      const limit = setTimeout(() => {
        watchers.delete(look);
        reject(new Error(`no ${what} came. Last frames: ${JSON.stringify(frames.slice(-4)).slice(0, 1500)}\n${output.slice(-1500)}`));
      }, 12_000);
      const look = () => {
        while (position < frames.length && !wanted(frames[position]!)) position++;
        const found = frames[position];
        if (!found) return;
        clearTimeout(limit);
        watchers.delete(look);
        resolve(found);
      };
      watchers.add(look);
      // The wanted frame may already be stored when `from` lies in the past.
      look();
    });
  }

  const prompt = (chat: string, text: string, extra: object = {}) => call<WireMessage>('POST', `/api/session/${chat}/prompt`, { text, ...extra });
  // Failed and interrupted turns count as ended too; the caller tells them apart by the frame's
  // type.
  const ended = (chat: string, from?: number) =>
    until((frame) => END.test(frame.type) && (frame.data as { sessionID: string }).sessionID === chat, 'end of the turn', from);

  await start();
  return {
    model,
    folder,
    data,
    frames,
    authorization,
    call,
    listen,
    prompt,
    ended,
    // A getter, because a restart assigns a new address that a copied value would miss.
    get url() {
      return url;
    },
    get engine() {
      return engine;
    },
    get readyMs() {
      return readyMs;
    },
    onFrame(listener: (frame: EngineFrame) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    get output() {
      return output;
    },
    frame: <T extends EngineFrame['type']>(type: T, match: (frame: Frame<T>) => boolean = () => true, from?: number) =>
      until((frame) => frame.type === type && match(frame as Frame<T>), type, from) as Promise<Frame<T>>,
    async newChat(extra: object = {}): Promise<string> {
      const { status, body } = await call<{ id: string }>('POST', '/api/session', { location: { directory: folder }, ...extra });
      if (status !== 200) throw new Error(JSON.stringify(body));
      return body.id;
    },
    /** Sends a prompt and waits for the turn's end frame. */
    async ask(chat: string, text: string, extra?: object): Promise<EngineFrame> {
      // Taken before the prompt is sent, since the end frame can arrive before the POST is
      // answered.
      const from = frames.length;
      const { status, body } = await prompt(chat, text, extra);
      if (status !== 200) throw new Error(JSON.stringify(body));
      return ended(chat, from);
    },
    messages: async (chat: string) => (await call<{ data: WireMessage[] }>('GET', `/api/session/${chat}/message?order=asc&limit=1000`)).body.data,
    // `meanwhile` runs while no engine is up, for example to change files in `data`. It is not
    // awaited, so its work must be synchronous.
    async restart(signal: NodeJS.Signals = 'SIGKILL', meanwhile = () => {}) {
      await stop(signal);
      meanwhile();
      await start();
    },
    stop,
    async close() {
      await stop('SIGTERM');
      await model.close();
      // What the engine started may take a moment to leave them.
      for (const path of [data, folder]) await rm(path, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** The tool calls of a chat, in order. */
export const toolParts = (messages: WireMessage[]) =>
  messages.flatMap((message) => (message.type === 'assistant' ? message.content.filter((part): part is ToolPart => part.type === 'tool') : []));

/**
 * A missing part gives an empty string.
 */
export const resultOf = (part: ToolPart | undefined) => (part?.state.content ?? []).map((item) => (item.type === 'text' ? item.text : item.uri)).join('\n');
