/** Terminals that the person works in beside a chat. */
import { randomBytes } from 'node:crypto';
import { closeSync, constants, openSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, resolve } from 'node:path';
import type { WirePty } from '@agent-vantle/contract/wire';
import { findProgram, POWERSHELL, pathFolders } from '@agent-vantle/system/programs';
import type { IPty } from '@lydell/node-pty';
import { Refusal } from '../refusal';
import type { TerminalListener, Terminals } from '../tool';

const REPLAY = 200_000;
/** Characters that may wait for a slow reader before the programs in the terminal wait too. */
const WAITING = 65_536;
const LOOK_MS = 25;

interface Reader {
  take(text: string): void;
  isBehind(): boolean;
  /** What is left, without waiting any more, and then the end. */
  finish(code: number): void;
}

interface Terminal {
  record: WirePty;
  directory: string;
  pty: IPty;
  recent: string[];
  size: number;
  exit: number | null;
  readers: Set<Reader>;
  /** Set while the programs wait for the readers. */
  held: NodeJS.Timeout | null;
}

/** Hands text on in one piece at a time: what comes until that piece is dealt with forms the next. */
function createReader(listener: TerminalListener, changed: () => void): Reader {
  let waiting: string[] = [];
  let size = 0;
  let busy = false;
  const pass = () => {
    const text = waiting.join('');
    waiting = [];
    size = 0;
    busy = true;
    listener.data(text, () => {
      busy = false;
      if (size) pass();
      changed();
    });
  };
  return {
    take(text) {
      waiting.push(text);
      size += text.length;
      if (!busy) pass();
    },
    isBehind: () => size > WAITING,
    finish(code) {
      if (size) pass();
      listener.exit(code);
    },
  };
}

// Found beside the running program, and only when the first terminal opens: an engine without it still does all else.
const loadPty = (): typeof import('@lydell/node-pty') => createRequire(resolve(process.argv[1] ?? 'engine'))('@lydell/node-pty');

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** A terminal that nobody holds open closes with its shell, and takes lines along that were not read yet. Answers how to let go. */
function holdOpen(pty: IPty): () => void {
  const { ptsName } = pty as IPty & { ptsName?: string };
  if (!ptsName) return () => {};
  const device = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY);
  return () => closeSync(device);
}

export function createTerminals({ env, shell }: { env: NodeJS.ProcessEnv; shell?: string }): Terminals {
  const terminals = new Map<string, Terminal>();
  const usual = shell ?? (process.platform === 'win32' ? POWERSHELL : (env.SHELL ?? '/bin/sh'));

  /** Reading stops while a reader is behind: then the terminal fills up, and whoever prints into it waits. */
  const follow = (terminal: Terminal) => {
    const isBehind = terminal.exit === null && [...terminal.readers].some((reader) => reader.isBehind());
    if (isBehind === Boolean(terminal.held)) return;
    if (terminal.held) {
      clearInterval(terminal.held);
      terminal.held = null;
      terminal.pty.resume();
      return;
    }
    terminal.pty.pause();
    // The terminal closes a moment after its shell has ended, read or not: the last lines are taken before.
    terminal.held = setInterval(() => {
      if (!isAlive(terminal.pty.pid)) terminal.pty.resume();
    }, LOOK_MS);
  };

  const end = (terminal: Terminal) => {
    if (terminal.exit !== null) return;
    try {
      terminal.pty.kill();
    } catch {
      // it ended by itself just now
    }
  };

  return {
    create({ directory, cwd, title, command, args }) {
      const folder = resolve(directory, cwd ?? '');
      if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Refusal(400, `The folder ${folder} does not exist.`);
      const wanted = command || usual;
      const program = findProgram(wanted, pathFolders(env));
      if (!program) throw new Refusal(400, `${wanted} is not installed.`);
      const pty = loadPty().spawn(program, args ?? [], {
        cwd: folder,
        cols: 80,
        rows: 24,
        name: 'xterm-256color',
        env: { ...env, TERM: 'xterm-256color', COLORTERM: 'truecolor' },
      });
      const letGo = holdOpen(pty);
      const record: WirePty = { id: `pty_${randomBytes(10).toString('hex')}`, pid: pty.pid, status: 'running', cwd: folder, title: title || basename(program) };
      const terminal: Terminal = { record, directory, pty, recent: [], size: 0, exit: null, readers: new Set(), held: null };
      terminals.set(record.id, terminal);

      pty.onData((text) => {
        terminal.recent.push(text);
        terminal.size += text.length;
        while (terminal.size > REPLAY && terminal.recent.length > 1) terminal.size -= terminal.recent.shift()!.length;
        for (const reader of terminal.readers) reader.take(text);
        follow(terminal);
      });
      pty.onExit(({ exitCode }) => {
        letGo();
        terminal.exit = exitCode;
        record.status = 'exited';
        if (terminal.held) clearInterval(terminal.held);
        terminal.held = null;
        for (const reader of terminal.readers) reader.finish(exitCode);
        terminal.readers.clear();
      });
      return { ...record };
    },

    list: (directory) => [...terminals.values()].filter((each) => !directory || each.directory === directory).map((each) => ({ ...each.record })),

    resize(id, { cols, rows }) {
      const terminal = terminals.get(id);
      if (!terminal) return false;
      const within = (value: number) => Math.min(1000, Math.max(1, Math.floor(value) || 1));
      if (terminal.exit === null) terminal.pty.resize(within(cols), within(rows));
      return true;
    },

    remove(id) {
      const terminal = terminals.get(id);
      if (!terminal) return false;
      terminals.delete(id);
      end(terminal);
      return true;
    },

    attach(id, listener) {
      const terminal = terminals.get(id);
      if (!terminal) return null;
      const reader = createReader(listener, () => follow(terminal));
      if (terminal.size) reader.take(terminal.recent.join(''));
      if (terminal.exit !== null) reader.finish(terminal.exit);
      else terminal.readers.add(reader);
      return {
        write(text) {
          if (terminal.exit === null) terminal.pty.write(text);
        },
        detach() {
          terminal.readers.delete(reader);
          follow(terminal);
        },
      };
    },

    close() {
      for (const terminal of terminals.values()) end(terminal);
      terminals.clear();
    },
  };
}
