// Starts the test application in a real Chromium and runs scripts in its main process and its page.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../../../', import.meta.url));

export interface Driver {
  /**
   * The data folder is also the mark by which processesOf() finds the application's processes.
   */
  home: string;
  process: ChildProcess;
  /** Runs in the main process with every Electron name, `window` and `webContents` in scope. */
  // biome-ignore lint/suspicious/noExplicitAny: tests know what their own scripts answer.
  main(code: string): Promise<any>;
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  page(code: string): Promise<any>;
  /** What the application said, in order. */
  events: { name: string; value: unknown }[];
  /**
   * Gives the value of the first event with this name, at once if it was already said. Events are
   * not used up, so a second call for the same name gets the first value again.
   */
  heard(name: string): Promise<unknown>;
  output(): string;
  ended: Promise<{ code: number | null; signal: string | null }>;
  /** Ends whatever is left and removes the data folder. */
  dispose(): Promise<void>;
}

export const makeHome = () => mkdtempSync(join(tmpdir(), 'av-desktop-test-'));

export interface StartOptions {
  home?: string;
  args?: string[];
  /**
   * Added over the defaults, so AV_HEADLESS can be changed here, but AV_HOME is set last and
   * always follows home.
   */
  env?: NodeJS.ProcessEnv;
}

export async function startApp({ home = makeHome(), args = [], env = {} }: StartOptions = {}): Promise<Driver> {
  const child = spawn(process.execPath, [join(root, 'platform/desktop/build/run.mjs'), join(root, 'platform/desktop/test-app'), ...args], {
    env: { ...process.env, AV_HEADLESS: '1', ...env, AV_HOME: home },
    stdio: 'pipe',
  });
  const events: Driver['events'] = [];
  const listeners = new Set<() => void>();
  const answers = new Map<number, (answer: { value?: unknown; error?: string }) => void>();
  let text = '';
  let nextId = 0;
  child.stderr.on('data', (part) => {
    text += part;
  });
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (!line.startsWith('@')) {
      text += `${line}\n`;
      return;
    }
    // A line that starts with @ carries JSON. For example,
    // @{"name":"answer","value":{"id":3,"value":true}} settles the third call of main(); other
    // names are events. Lines without @ are kept as output.
    const { name, value } = JSON.parse(line.slice(1));
    if (name === 'answer') return answers.get(value.id)?.(value);
    events.push({ name, value });
    for (const listener of listeners) listener();
  });
  const ended = new Promise<{ code: number | null; signal: string | null }>((resolve) => child.on('exit', (code, signal) => resolve({ code, signal })));

  const driver: Driver = {
    home,
    process: child,
    events,
    ended,
    output: () => text,
    main: (code) =>
      new Promise((resolve, reject) => {
        const id = ++nextId;
        answers.set(id, ({ value, error }) => (error === undefined ? resolve(value) : reject(new Error(error))));
        // JSON escapes line breaks, so a script of many lines still travels as one line.
        child.stdin.write(`${JSON.stringify({ id, code })}\n`);
        // Without this a call would wait forever once the process is gone. For a call that is
        // already settled it does nothing.
        void ended.then(() => reject(new Error('The application ended.')));
      }),
    // The code is stringified into a literal inside the main script, so its quotes and line breaks
    // survive. The final true runs it as a user's gesture.
    page: (code) => driver.main(`return webContents.executeJavaScript(${JSON.stringify(`(async () => { ${code} })()`)}, true)`),
    heard: (name) =>
      new Promise((resolve) => {
        const look = () => {
          const event = events.find((item) => item.name === name);
          if (!event) return;
          listeners.delete(look);
          resolve(event.value);
        };
        listeners.add(look);
        // Looks once right away, for an event that came before anyone asked.
        look();
      }),
    async dispose() {
      child.kill('SIGKILL');
      await ended;
      // Killing the child leaves its descendants running, so they are found by the folder; only
      // then is the folder removed, with retries while something still writes to it.
      for (const pid of processesOf(home)) {
        try {
          process.kill(pid, 'SIGKILL');
        } catch {
          // It ended by itself in the meantime.
        }
      }
      rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
    },
  };
  // heard('ready') never fails by itself, so an early end has to win the race; its error brings
  // along the output so far.
  await Promise.race([
    driver.heard('ready'),
    ended.then(({ code }) => {
      throw new Error(`The application ended with code ${code} before it was ready.\n${text}`);
    }),
  ]);
  return driver;
}

/** Every process whose command line names the data folder: the application's own and Chromium's. */
export function processesOf(home: string): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .filter((pid) => {
      try {
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(home);
      } catch {
        // The process ended between the listing and the reading, so it does not count.
        return false;
      }
    })
    .map(Number);
}

export async function until(condition: () => boolean, patience = 5000): Promise<boolean> {
  for (const end = Date.now() + patience; Date.now() < end; ) {
    if (condition()) return true;
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
  // One last look after the time is up. The result is false and not an error, so a caller has to
  // check it.
  return condition();
}
