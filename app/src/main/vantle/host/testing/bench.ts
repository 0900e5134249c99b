/** A whole engine host for tests: the real engine, a scripted model in place of the relay, and folders of its own. */
import { mkdtempSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineEvent, EngineEventType, EventOf } from '@agent-vantle/contract';
import { type Asked, type ModelServer, type Reply, startModelServer } from '../../../../../../platform/engine/test/model-server';
import { locate } from '../../engine-binary';
import { createOwners } from '../../owners';
import { createRuntimeHost, type EngineHost, type HostOptions } from '..';

const root = join(import.meta.dirname, '../../../../../..');
const { binary } = locate({ resourcesDir: '', repoRoot: join(root, 'app'), packaged: false, env: {} });

/** Only what never comes should end a wait, also on a busy machine or where programs start slowly. */
export const PATIENCE = 45_000;

type Answer = Reply | ((asked: Asked) => Reply);

export interface Bench {
  host: EngineHost;
  model: ModelServer;
  home: string;
  project: string;
  log: string[];
  events: EngineEvent[];
  /** Signs another account in, or nobody. */
  signIn(email: string | null): void;
  /** The model's next answers; titles are answered apart. */
  say(...answers: Answer[]): void;
  /** Drops the answers that were not asked for. */
  hush(): void;
  /** The first such event from now on, or from `from`. */
  event<T extends EngineEventType>(type: T, match?: (event: EventOf<T>) => boolean, from?: number): Promise<EventOf<T>>;
  chat(options?: { directory?: string }): Promise<string>;
  /** Sends a message and waits for the turn's end. */
  ask(chat: string, text: string): Promise<void>;
  /** The same application, started again. */
  reopen(options?: Partial<HostOptions>): EngineHost;
  close(): Promise<void>;
}

export async function startBench(options: Partial<HostOptions> = {}): Promise<Bench> {
  const model = await startModelServer();
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'host-home-')));
  const project = realpathSync(mkdtempSync(join(tmpdir(), 'host-project-')));
  const answers: Answer[] = [];
  const hosts: EngineHost[] = [];
  let email: string | null = null;

  model.always((asked) => {
    if ((asked.headers['x-agent-vantle-purpose'] ?? 'summary') !== 'summary')
      return { status: 200, body: { choices: [{ message: { content: 'A better title' } }] } };
    const next = answers.shift() ?? { text: 'Done.' };
    return typeof next === 'function' ? next(asked) : next;
  });

  const bench: Bench = {
    model,
    home,
    project,
    log: [],
    events: [],
    host: undefined as unknown as EngineHost,
    signIn(next) {
      email = next;
    },
    say: (...next) => void answers.push(...next),
    hush: () => void answers.splice(0),
    async event(type, match = () => true, from = bench.events.length) {
      for (const until = Date.now() + PATIENCE; Date.now() < until; await sleep(10)) {
        const found = bench.events.slice(from).find((event) => event.type === type && match(event as EventOf<typeof type>));
        if (found) return found as EventOf<typeof type>;
      }
      const seen = bench.events.slice(from).map((event) => event.type);
      throw new Error(`no ${type}; seen: ${seen.join(', ')}\n${bench.log.slice(-20).join('\n')}`);
    },
    chat: async ({ directory = project } = {}) => (await bench.host.sessions.create({ directory })).id,
    async ask(chat, text) {
      const from = bench.events.length;
      await bench.host.sessions.promptAsync(chat, { text });
      await bench.event('turn.completed', ({ sessionId }) => sessionId === chat, from);
    },
    reopen(changes = {}) {
      const host = createRuntimeHost({
        binary,
        dataRoot: join(home, 'engine', 'vantle'),
        account: { apiKey: () => '' },
        // Nothing listens there: the service is away.
        gatewayOrigin: 'http://127.0.0.1:9',
        log: (line) => bench.log.push(line),
        owners: createOwners(join(home, 'engine', 'session-owners.json'), () => (email ? { email } : null)),
        startRelay: async () => ({ origin: model.baseURL.replace(/\/v1$/, ''), token: 'relay-secret', close: async () => {} }),
        ...options,
        ...changes,
      });
      host.on((event) => void bench.events.push(event));
      hosts.push(host);
      bench.host = host;
      return host;
    },
    async close() {
      await Promise.all(hosts.map((host) => host.stop()));
      await model.close();
      for (const folder of [home, project]) await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
  bench.reopen();
  return bench;
}
