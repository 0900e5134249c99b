/** Terminals that the person works in beside a chat. */
import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, resolve } from 'node:path';
import type { WirePty } from '@agent-vantle/contract/wire';
import { findProgram, POWERSHELL, pathFolders } from '@agent-vantle/programs/find';
import type { IPty } from '@lydell/node-pty';
import { Refusal } from '../refusal';
import type { Terminals } from '../tool';

const REPLAY = 200_000;

interface Terminal {
  record: WirePty;
  directory: string;
  pty: IPty;
  recent: string[];
  size: number;
  exit: number | null;
  listeners: Set<{ data(text: string): void; exit(code: number): void }>;
}

// Found beside the running program, and only when the first terminal opens: an engine without it still does all else.
const loadPty = (): typeof import('@lydell/node-pty') => createRequire(resolve(process.argv[1] ?? 'engine'))('@lydell/node-pty');

export function createTerminals({ env, shell }: { env: NodeJS.ProcessEnv; shell?: string }): Terminals {
  const terminals = new Map<string, Terminal>();
  const usual = shell ?? (process.platform === 'win32' ? POWERSHELL : (env.SHELL ?? '/bin/sh'));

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
      const record: WirePty = { id: `pty_${randomBytes(10).toString('hex')}`, pid: pty.pid, status: 'running', cwd: folder, title: title || basename(program) };
      const terminal: Terminal = { record, directory, pty, recent: [], size: 0, exit: null, listeners: new Set() };
      terminals.set(record.id, terminal);

      pty.onData((text) => {
        terminal.recent.push(text);
        terminal.size += text.length;
        while (terminal.size > REPLAY && terminal.recent.length > 1) terminal.size -= terminal.recent.shift()!.length;
        for (const listener of terminal.listeners) listener.data(text);
      });
      pty.onExit(({ exitCode }) => {
        terminal.exit = exitCode;
        record.status = 'exited';
        for (const listener of terminal.listeners) listener.exit(exitCode);
        terminal.listeners.clear();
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
      if (terminal.size) listener.data(terminal.recent.join(''));
      if (terminal.exit !== null) listener.exit(terminal.exit);
      else terminal.listeners.add(listener);
      return {
        write(text) {
          if (terminal.exit === null) terminal.pty.write(text);
        },
        detach: () => void terminal.listeners.delete(listener),
      };
    },

    close() {
      for (const terminal of terminals.values()) end(terminal);
      terminals.clear();
    },
  };
}
