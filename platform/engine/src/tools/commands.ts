/** Runs shell commands, each to its end or in the background. */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { WireShell } from '@agent-vantle/contract/wire';
import { POWERSHELL } from '@agent-vantle/system/programs';
import type { ShellRegistry } from '../tool';
import type { OutputFolder } from './output';
import { createOutputLog, type OutputLog } from './output-log';
import { endProcesses, isInGroup, leftBehind, lives, MARK } from './processes';

export interface Finished {
  exit: number | null;
  signal: NodeJS.Signals | null;
  reason: 'ended' | 'timeout' | 'aborted';
  size: number;
  lost: OutputLog['lost'];
  /** Any part of what was printed until now. */
  read(cursor: number, limit: number): string;
  /** A file with everything printed; null when there was no room for one. */
  file(): string | null;
  /** Something the command started goes on: how to name it for "kill". */
  lasting: string | null;
  /** What goes on still writes to the command's output. */
  writes: boolean;
  /** Lets go of the output; its file stays only when named in the result. */
  release(): void;
}

/** What runs in place of a command that only looks, in a shell whose quotes are known. */
export interface Looking {
  command: string;
  env: NodeJS.ProcessEnv;
}

export interface Commands extends ShellRegistry {
  readonly shell: string;
  run(options: {
    command: string;
    directory: string;
    sessionID: string;
    chat: string;
    timeout: number;
    signal: AbortSignal;
    looking?: Looking;
  }): Promise<Finished>;
}

interface Running extends WireShell {
  directory: string;
  /** Among all commands, counted from 1. */
  number: number;
  mark: string;
  pid: number;
  /** What a command that has ended left running. */
  left: number[];
  log: OutputLog;
  /** Set while it is being ended. */
  ending?: Promise<void>;
}

// Nobody can answer a question or leave a pager here: programs must not wait for one. Without its optional locks git only
// looks when it is asked to look: else "git status" writes its index, and runs the repository's hook for that.
const UNATTENDED: NodeJS.ProcessEnv = {
  ...(process.platform === 'win32' && {
    // Else a script of the project may take a program's name there.
    NoDefaultCurrentDirectoryInExePath: '1',
    PYTHONIOENCODING: 'utf-8',
  }),
  TERM: 'dumb',
  // Else "cd" may lead to a folder of the same name elsewhere.
  CDPATH: '',
  PAGER: 'cat',
  GIT_PAGER: 'cat',
  GIT_EDITOR: 'true',
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  NO_COLOR: '1',
  NPM_CONFIG_UPDATE_NOTIFIER: 'false',
};

/** Signs of a command that starts something and does not wait for it. */
const LEAVING = /(?<![&>])&(?![&>\d])|\b(?:setsid|daemon|start|up)\b/;

/** A plain shell rather than the person's own: that is what models write commands for. */
function chooseShell(wanted: string | undefined): string {
  if (wanted) return wanted;
  if (process.platform === 'win32') return POWERSHELL;
  return ['/bin/bash', '/usr/bin/bash', '/usr/local/bin/bash'].find((path) => existsSync(path)) ?? '/bin/sh';
}

export const isPowerShell = (shell: string) => /^(?:powershell|pwsh)(?:\.exe)?$/i.test(win32.basename(shell));

/** Else output comes in the encoding that the system had before there was one for all languages. Without a console there is nothing to set. */
const IN_UTF8 = 'try { [Console]::OutputEncoding = $OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}';

export function startOf(shell: string, command: string): { file: string; args: string[]; verbatim?: boolean } {
  if (/^cmd(?:\.exe)?$/i.test(win32.basename(shell))) return { file: shell, args: ['/d', '/s', '/c', `"chcp 65001 >nul & ${command}"`], verbatim: true };
  if (isPowerShell(shell)) return { file: shell, args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', `${IN_UTF8}\n${command}`] };
  if (process.platform === 'win32') return { file: shell, args: ['-c', command] };
  // One pipe for both streams keeps errors between the lines they belong to.
  return { file: '/bin/sh', args: ['-c', 'exec "$@" 2>&1', 'sh', shell, '-c', command] };
}

export function createCommands({ env, shell: wanted, output }: { env: NodeJS.ProcessEnv; shell?: string; output: OutputFolder }): Commands {
  const shell = chooseShell(wanted);
  const running = new Map<string, Running>();
  let started = 0;

  /** Lasting programs end by themselves, too; some replace themselves by another process. */
  const forgetEnded = () => {
    for (const each of running.values()) {
      if (!each.lasting || each.left.some(lives)) continue;
      each.left = leftBehind(each.pid, each.mark);
      if (!each.left.length) running.delete(each.id);
    }
  };

  /** The number of the command in a process's mark. */
  const numberIn = (mark: string) => Number(mark.split('/')[3]);

  async function endAll(meant: readonly Running[], isOurs: (mark: string) => boolean): Promise<void> {
    // Those just being ended would only be asked a second time.
    await Promise.all(meant.map((each) => each.ending));
    forgetEnded();
    const groups = meant.filter(({ id, pid, lasting, left }) => running.has(id) && (!lasting || left.some((each) => isInGroup(each, pid))));
    await endProcesses(
      groups.map(({ pid }) => pid),
      isOurs,
    );
    forgetEnded();
  }

  return {
    shell,
    get started() {
      return started;
    },
    list(directory) {
      forgetEnded();
      return [...running.values()]
        .filter((each) => !directory || each.directory === directory)
        .sort((a, b) => Number(b.lasting ?? false) - Number(a.lasting ?? false))
        .map(({ id, command, metadata, time, lasting }) => ({ id, command, metadata, time, ...(lasting && { lasting }) }));
    },

    output(id, cursor, limit) {
      const found = running.get(id);
      return found ? { size: found.log.size, output: found.log.read(cursor, limit) } : null;
    },

    async stop(sessionID, after = 0) {
      const prefix = `${process.pid}/chat/${sessionID ? `${sessionID}/` : ''}`;
      const meant = [...running.values()].filter(({ mark, number }) => mark.startsWith(prefix) && number > after);
      await endAll(meant, (mark) => mark.startsWith(prefix) && numberIn(mark) > after);
    },

    async end(id) {
      const found = running.get(id);
      if (found) await endAll([found], (mark) => mark === found.mark);
      return found !== undefined;
    },

    run({ command, directory, sessionID, chat, timeout, signal, looking }) {
      const id = `sh_${randomBytes(10).toString('hex')}`;
      const number = ++started;
      const mark = `${process.pid}/chat/${sessionID}/${number}`;
      const log = createOutputLog(() => join(output.of(chat).path(), `${id}.txt`));
      const { file, args, verbatim } = looking ? startOf(chooseShell(undefined), looking.command) : startOf(shell, command);

      return new Promise<Finished>((resolve, reject) => {
        const child = spawn(file, args, {
          cwd: directory,
          env: { ...(looking?.env ?? env), ...UNATTENDED, PWD: directory, [MARK]: mark },
          stdio: ['ignore', 'pipe', 'pipe'],
          detached: process.platform !== 'win32',
          windowsHide: true,
          windowsVerbatimArguments: verbatim,
        });
        let reason: Finished['reason'] = 'ended';
        let lastData = Date.now();
        let ending: Promise<void> | undefined;
        let closed = false;
        let released = false;
        let named = false;

        for (const stream of [child.stdout, child.stderr]) {
          const decoder = new StringDecoder('utf8');
          stream.on('data', (data: Buffer) => {
            lastData = Date.now();
            log.add(decoder.write(data));
          });
          stream.on('end', () => log.add(decoder.end()));
          stream.on('error', () => undefined); // "close" follows
        }

        const end = (why: 'timeout' | 'aborted') => {
          if (reason !== 'ended') return;
          reason = why;
          ending = endProcesses(child.pid ? [child.pid] : [], (each) => each === mark);
          const known = running.get(id);
          if (known) known.ending = ending;
        };
        const timer = setTimeout(() => end('timeout'), timeout);
        const onAbort = () => end('aborted');
        child.once('error', (error) => {
          clearTimeout(timer);
          signal.removeEventListener('abort', onAbort);
          running.delete(id);
          log.close(false);
          reject(error);
        });
        child.once('close', () => {
          closed = true;
          if (released) log.close(named);
        });
        child.once('exit', async (exit, by) => {
          // What the command printed last may still be on its way; a server left in the background never closes the pipe.
          const ended = Date.now();
          const wait = async (goesOn: () => boolean) => {
            while (!closed && goesOn()) await new Promise((done) => setTimeout(done, 10));
          };
          await wait(() => Date.now() - lastData < 100 && Date.now() - ended < 1000);
          // With nobody left to hold it open, the pipe's end is only late.
          if (!closed && reason === 'ended' && !(child.pid && lives(-child.pid))) await wait(() => Date.now() - ended < 1000);
          await ending;
          clearTimeout(timer);
          signal.removeEventListener('abort', onAbort);
          const known = running.get(id);
          // Most commands can't leave anything, and looking for it means going through all processes.
          const left = known && (!closed || LEAVING.test(command)) ? leftBehind(known.pid, mark) : [];
          if (known && left.length && reason === 'ended') Object.assign(known, { lasting: true, left });
          else running.delete(id);
          resolve({
            exit,
            signal: by,
            reason,
            size: log.size,
            lost: log.lost,
            read: log.read,
            lasting: reason !== 'ended' || !known || !left.length ? null : lives(-known.pid) ? `-${known.pid}` : left.join(' '),
            writes: !closed && reason === 'ended',
            file() {
              const path = log.file();
              named ||= path !== null;
              return path;
            },
            release() {
              released = true;
              if (closed) log.close(named);
            },
          });
        });

        if (child.pid) {
          running.set(id, { id, command, metadata: { sessionID }, time: { started: Date.now() }, directory, number, mark, pid: child.pid, left: [], log });
        }
        if (signal.aborted) onAbort();
        else signal.addEventListener('abort', onAbort, { once: true });
      });
    },
  };
}
